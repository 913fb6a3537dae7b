/*
 * Puts the Windows calls for virtual memory and page-file mappings behind the platform's own
 * access and allocation types. A single table translates an access into a page protection and a
 * view access, and a protection back into an access. Values without an entry become no access or
 * empty flags, which leaves the refusal to the system or to the caller. Failures come back as
 * null, false or kInvalidFileMapping.
 */
#include <orvane/core/cvar.h>
#include <orvane/platform/host_memory.h>
#include <windows.h>

// Offered to the user; the system itself never asks.
ORVANE_CVAR(bool, writable_executable_memory, true, "Memory",
            "Allow executable memory to be writable");

namespace orvane::memory {
namespace {

// Asked of the system once, on first use; the page size and granularity do not change while the
// process runs.
const SYSTEM_INFO& HostInfo() {
  static const SYSTEM_INFO info = [] {
    SYSTEM_INFO result;
    GetSystemInfo(&result);
    return result;
  }();
  return info;
}

// One row serves both directions, so an access added here is known to allocation, protection,
// queries and views alike.
struct AccessNames {
  PageAccess access;
  DWORD protection;
  DWORD view_access;
};
constexpr AccessNames kAccesses[] = {
    {PageAccess::kReadOnly, PAGE_READONLY, FILE_MAP_READ},
    {PageAccess::kReadWrite, PAGE_READWRITE, FILE_MAP_ALL_ACCESS},
    {PageAccess::kExecuteReadOnly, PAGE_EXECUTE_READ, FILE_MAP_READ | FILE_MAP_EXECUTE},
    {PageAccess::kExecuteReadWrite, PAGE_EXECUTE_READWRITE, FILE_MAP_ALL_ACCESS | FILE_MAP_EXECUTE},
};
// The entry for every other value.
constexpr AccessNames kNone = {PageAccess::kNoAccess, PAGE_NOACCESS, 0};

const AccessNames& NamesOf(PageAccess access) {
  for (const AccessNames& names : kAccesses) {
    if (names.access == access) return names;
  }
  return kNone;
}
PageAccess AccessOf(DWORD protection) {
  for (const AccessNames& names : kAccesses) {
    // The guard flag is masked out before comparing: PAGE_READWRITE | PAGE_GUARD still reads as
    // kReadWrite. Protections without a row, such as copy-on-write, read as no access.
    if (names.protection == (protection & ~PAGE_GUARD)) return names.access;
  }
  return kNone.access;
}

DWORD AllocationFlags(AllocationType type) {
  switch (type) {
    case AllocationType::kReserve:
      return MEM_RESERVE;
    case AllocationType::kCommit:
      return MEM_COMMIT;
    case AllocationType::kReserveCommit:
      return MEM_RESERVE | MEM_COMMIT;
  }
  // Without a flag VirtualAlloc fails, so an unknown type yields null.
  return 0;
}

// The mapping calls take 64-bit sizes and offsets in two halves: 0x11FFFFFFF is passed as 1 and
// 0x1FFFFFFF.
DWORD High(uint64_t value) {
  return static_cast<DWORD>(value >> 32);
}
DWORD Low(uint64_t value) {
  return static_cast<DWORD>(value);
}

}  // namespace

uint32_t PageSize() {
  return HostInfo().dwPageSize;
}
uint32_t AllocationGranularity() {
  return HostInfo().dwAllocationGranularity;
}

void* AllocFixed(void* address, size_t size, AllocationType type, PageAccess access) {
  return VirtualAlloc(address, size, AllocationFlags(type), NamesOf(access).protection);
}

bool DeallocFixed(void* address, size_t size, DeallocationType type) {
  switch (type) {
    case DeallocationType::kRelease:
      // Windows demands a size of 0 here and frees the whole reservation, so address must be its
      // base and the caller's size is ignored.
      return VirtualFree(address, 0, MEM_RELEASE);
    case DeallocationType::kDecommit:
      return VirtualFree(address, size, MEM_DECOMMIT);
  }
  return VirtualFree(address, size, 0);
}

bool Protect(void* address, size_t size, PageAccess access, PageAccess* old_access) {
  // Set first, so that the caller finds a defined value after a failure too.
  if (old_access) *old_access = PageAccess::kNoAccess;
  // VirtualProtect fails without a place for the old protection, so it is taken even when the
  // caller does not ask.
  DWORD old_protection = 0;
  if (!VirtualProtect(address, size, NamesOf(access).protection, &old_protection)) return false;
  if (old_access) *old_access = AccessOf(old_protection);
  return true;
}

// The length runs from the page that holds the address to the end of the pages with the same
// attributes. When the query fails, length is left untouched.
bool QueryProtect(const void* address, size_t* length, PageAccess* access) {
  *access = PageAccess::kNoAccess;
  MEMORY_BASIC_INFORMATION information;
  if (VirtualQuery(address, &information, sizeof information) == 0) return false;
  *length = information.RegionSize;
  *access = AccessOf(information.Protect);
  return true;
}

FileMappingHandle CreateFileMappingHandle(uint64_t length, PageAccess access, bool commit) {
  // With SEC_RESERVE the pages cannot be touched until AllocFixed commits them through a view.
  const DWORD protection = NamesOf(access).protection | (commit ? SEC_COMMIT : SEC_RESERVE);
  // INVALID_HANDLE_VALUE backs the mapping with the page file instead of a file on disk.
  const HANDLE mapping = CreateFileMappingW(INVALID_HANDLE_VALUE, nullptr, protection, High(length),
                                            Low(length), nullptr);
  return mapping ? mapping : kInvalidFileMapping;
}

void CloseFileMappingHandle(FileMappingHandle mapping) {
  CloseHandle(mapping);
}

void* MapFileView(FileMappingHandle mapping, void* address, size_t length, PageAccess access,
                  uint64_t offset) {
  const DWORD view_access = NamesOf(access).view_access;
  // No view exists without access, so kNoAccess and unknown values end here.
  if (view_access == 0) return nullptr;
  return MapViewOfFileEx(mapping, view_access, High(offset), Low(offset), length, address);
}

// The base address of the view is enough for Windows; the other parameters are unused.
bool UnmapFileView(FileMappingHandle, void* address, size_t) {
  return UnmapViewOfFile(address);
}

}  // namespace orvane::memory
