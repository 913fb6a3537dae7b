// All memory that this process took through VirtualAlloc and views. Every change of a page's
// protection goes through here, under one lock that fault handlers take as well: nothing done with
// the lock held can fault.
#pragma once

#include <memoryapi.h>

#include <map>
#include <memory>
#include <mutex>

#include "region.h"

namespace compat {

class FileMapping;

// What programs may use: neither the first 64 KiB nor the last.
inline constexpr uintptr_t kAddressBegin = 0x10000;
inline constexpr uintptr_t kAddressEnd = 0x7FFFFFFF0000;

// Whether memory made with the first protection may be given the second.
bool Allows(DWORD given, DWORD wanted);

class AddressSpace {
 public:
  static AddressSpace& Get();

  // Operations return an ERROR_* code and, when it is not ERROR_SUCCESS, have changed nothing.
  // Addresses and sizes are rounded to whole pages as the interfaces do it. An address of 0 lets
  // the system choose.

  DWORD Reserve(size_t size, DWORD protect, uintptr_t* address);
  DWORD Release(uintptr_t address);
  DWORD Map(const std::shared_ptr<FileMapping>& mapping, uint64_t offset, size_t size,
            DWORD protect, uintptr_t* address);
  DWORD Unmap(uintptr_t address);

  DWORD Commit(uintptr_t address, size_t size, PageState state);
  // A size of 0 means the whole region that starts there.
  DWORD Decommit(uintptr_t address, size_t size);
  DWORD Protect(uintptr_t address, size_t size, PageState state, PageState* old_state);
  DWORD Flush(uintptr_t address, size_t size);

  bool Contains(uintptr_t address);
  void Query(uintptr_t address, MEMORY_BASIC_INFORMATION* information);
  // Whether every page may be read, or written. The system calls that fill buffers do not fault on
  // a page that may not, so their callers have to ask. Memory from elsewhere counts as open.
  bool IsAccessible(const void* data, size_t size, bool write);
  // Takes the guard off the page. False when it had none.
  bool TriggerGuard(uintptr_t address);

 private:
  struct Pages {
    Region* region = nullptr;
    size_t first = 0;
    size_t count = 0;
  };

  // These need the lock held.
  Region* FindRegion(uintptr_t address);
  // No region when the range does not lie within one.
  Pages FindPages(uintptr_t address, size_t size);

  std::mutex lock_;
  std::map<uintptr_t, Region> regions_;  // by their base
};

}  // namespace compat
