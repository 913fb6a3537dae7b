// One reservation or view, with the protection of each of its pages. The table changes together
// with the system's own and so can be asked inside a fault handler. Guarded by the lock of the
// address space it belongs to.
#pragma once

#include <winnt.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace compat {

class FileMapping;

inline constexpr size_t kPageSize = 4096;
inline constexpr size_t kAllocationGranularity = 65536;

constexpr uint64_t RoundDown(uint64_t value, uint64_t unit) {
  return value & ~(unit - 1);
}
constexpr uint64_t RoundUp(uint64_t value, uint64_t unit) {
  return RoundDown(value + unit - 1, unit);
}

// 0 while the page is not committed, else its PAGE_* protection, perhaps with kGuard.
using PageState = uint8_t;
inline constexpr PageState kUncommitted = 0;
inline constexpr PageState kGuard = 0x80;

constexpr DWORD ProtectionOf(PageState state) {
  return state & kGuard ? (state & ~DWORD{kGuard}) | PAGE_GUARD : state;
}

// What the system lets one do with such a page, in PROT_* bits.
int HostAccess(PageState state);

class Region {
 public:
  // The pages are there already, without access and not committed. Private memory has no mapping.
  Region(uintptr_t base, size_t size, DWORD protect, std::shared_ptr<FileMapping> mapping = nullptr,
         uint64_t mapping_offset = 0);

  uintptr_t base() const { return base_; }
  uintptr_t end() const { return base_ + pages_.size() * kPageSize; }
  size_t page_count() const { return pages_.size(); }
  // Given when the region was made.
  DWORD protect() const { return protect_; }
  FileMapping* mapping() const { return mapping_.get(); }
  size_t first_mapping_page() const { return first_mapping_page_; }

  size_t PageAt(uintptr_t address) const { return (address - base_) / kPageSize; }
  PageState state(size_t page) const { return pages_[page]; }
  // How many pages from this one on are alike, up to the limit.
  size_t RunLength(size_t first, size_t limit) const;
  size_t RunLength(size_t first) const { return RunLength(first, page_count() - first); }
  bool IsCommitted(size_t first, size_t count) const;

  // Changes all of the pages or, when the system has no mappings left for the change, none.
  bool SetState(size_t first, size_t count, PageState state);

 private:
  bool ProtectOnHost(size_t first, size_t count, PageState state);

  uintptr_t base_;
  DWORD protect_;
  std::shared_ptr<FileMapping> mapping_;
  size_t first_mapping_page_;
  std::vector<PageState> pages_;
};

}  // namespace compat
