/*
 * Implements the Windows calls that reserve, commit, protect, free and query memory on top of the
 * single AddressSpace. Arguments are checked here first, and protections are translated by StateOf
 * into the one-byte form of the page table. Results of the address space then pass through Report,
 * which decides between success and failure for the caller.
 */
#include <memoryapi.h>

#include <optional>

#include "address_space.h"
#include "faults.h"
#include "kernel/result.h"

namespace compat {
namespace {

// Nothing for what is not one protection, with or without a guard.
std::optional<PageState> StateOf(DWORD protect) {
  const bool guard = protect & PAGE_GUARD;
  switch (protect & ~PAGE_GUARD) {
    case PAGE_NOACCESS:
      if (guard) return std::nullopt;
      break;
    case PAGE_READONLY:
    case PAGE_READWRITE:
    case PAGE_EXECUTE_READ:
    case PAGE_EXECUTE_READWRITE:
      break;
    default:
      return std::nullopt;
  }
  // The handler has to be in place before any page can be guarded, or the first touch would find
  // nobody to deal with it.
  if (guard) InstallFaultHandler();
  // PAGE_GUARD does not fit into the byte and is cut off, so kGuard carries it: PAGE_READWRITE |
  // PAGE_GUARD is 0x104, becomes 0x184 and ends as 0x84.
  return static_cast<PageState>(protect | (guard ? kGuard : 0));
}

}  // namespace
}  // namespace compat

LPVOID VirtualAlloc(LPVOID address, SIZE_T size, DWORD allocation_type, DWORD protect) {
  using namespace compat;
  const std::optional<PageState> state = StateOf(protect);
  if (!state || size == 0 || allocation_type == 0 ||
      allocation_type & ~(MEM_RESERVE | MEM_COMMIT)) {
    Report(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  AddressSpace& memory = AddressSpace::Get();
  uintptr_t base = reinterpret_cast<uintptr_t>(address);
  // A commit without an address has no reservation to work in, so it goes on below and makes one
  // first.
  if (!(allocation_type & MEM_RESERVE) && address) {
    if (!Report(memory.Commit(base, size, *state))) return nullptr;
    return reinterpret_cast<void*>(RoundDown(base, kPageSize));
  }
  if (!Report(memory.Reserve(size, protect, &base))) return nullptr;
  if (allocation_type & MEM_COMMIT) {
    // The start may have moved down, and then there is more to commit.
    const size_t moved = address ? reinterpret_cast<uintptr_t>(address) - base : 0;
    // For 4096 bytes at 4101 past a granule, moved is 4101 and the commit covers 8197 bytes, which
    // touch three pages. If it fails, the new reservation must go too, since the caller never
    // learns its address.
    if (!Report(memory.Commit(base, size + moved, *state))) {
      memory.Release(base);
      return nullptr;
    }
  }
  return reinterpret_cast<void*>(base);
}

BOOL VirtualFree(LPVOID address, SIZE_T size, DWORD free_type) {
  using namespace compat;
  const auto start = reinterpret_cast<uintptr_t>(address);
  AddressSpace& memory = AddressSpace::Get();
  if (free_type == MEM_DECOMMIT) return Report(memory.Decommit(start, size));
  // A release takes the whole reservation, so a size other than 0 is refused rather than ignored.
  if (free_type == MEM_RELEASE && size == 0) return Report(memory.Release(start));
  return Report(ERROR_INVALID_PARAMETER);
}

BOOL VirtualProtect(LPVOID address, SIZE_T size, DWORD protect, DWORD* old_protect) {
  using namespace compat;
  if (!old_protect) return Report(ERROR_NOACCESS);
  const std::optional<PageState> state = StateOf(protect);
  if (!state || size == 0) return Report(ERROR_INVALID_PARAMETER);
  // Filled in by a successful Protect only; after a failure the caller's old_protect stays as it
  // was.
  PageState old_state;
  if (!Report(AddressSpace::Get().Protect(reinterpret_cast<uintptr_t>(address), size, *state,
                                          &old_state))) {
    return FALSE;
  }
  *old_protect = ProtectionOf(old_state);
  return TRUE;
}

SIZE_T VirtualQuery(LPCVOID address, MEMORY_BASIC_INFORMATION* information, SIZE_T length) {
  using namespace compat;
  const auto asked = reinterpret_cast<uintptr_t>(address);
  if (length < sizeof *information) return Report(ERROR_BAD_LENGTH);
  if (asked >= kAddressEnd) return Report(ERROR_INVALID_PARAMETER);
  AddressSpace::Get().Query(asked, information);
  return sizeof *information;
}
