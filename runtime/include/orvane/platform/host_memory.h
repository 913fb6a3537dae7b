// The host's pages and page-file mappings, on which guest memory is built. Every function passes on
// what the host answers and logs nothing.
#pragma once

#include <cstddef>
#include <cstdint>

namespace orvane::memory {

// Bits 0 to 2: read, write, execute. Other combinations count as no access.
enum class PageAccess : uint32_t {
  kNoAccess = 0,
  kReadOnly = 1,
  kReadWrite = 3,
  kExecuteReadOnly = 5,
  kExecuteReadWrite = 7,
};
enum class AllocationType : uint32_t { kReserve = 1, kCommit = 2, kReserveCommit = 3 };
enum class DeallocationType : uint32_t {
  kRelease = 1,  // the whole region, whatever size is given
  kDecommit = 2,
};

uint32_t PageSize();
uint32_t AllocationGranularity();

// Commits pages inside mapped views, too. Null when the host refuses.
void* AllocFixed(void* address, size_t size, AllocationType type, PageAccess access);
bool DeallocFixed(void* address, size_t size, DeallocationType type);
bool Protect(void* address, size_t size, PageAccess access, PageAccess* old_access = nullptr);
// How many bytes, from the start of the page that holds the address, have this access. May be
// called, as Protect may, while a fault is handled.
bool QueryProtect(const void* address, size_t* length, PageAccess* access);

// Memory that several views show. It has no name, so no other process can open it.
using FileMappingHandle = void*;
inline const FileMappingHandle kInvalidFileMapping = reinterpret_cast<void*>(intptr_t{-1});

// Without commit, pages are committed with AllocFixed, through any of the views for all of them.
FileMappingHandle CreateFileMappingHandle(uint64_t length, PageAccess access, bool commit);
void CloseFileMappingHandle(FileMappingHandle mapping);
// At exactly the address, or where the host likes when it is null.
void* MapFileView(FileMappingHandle mapping, void* address, size_t length, PageAccess access,
                  uint64_t offset);
bool UnmapFileView(FileMappingHandle mapping, void* address, size_t length);

}  // namespace orvane::memory
