// Memory blocks by handle. The handle of a block is its address, also for movable ones: nothing
// here ever moves.
#include <errhandlingapi.h>
#include <winbase.h>
#include <winerror.h>

#include <atomic>
#include <cstdlib>
#include <new>

namespace {

// Stands directly in front of the memory the caller sees. The alignment keeps that memory as well
// aligned as malloc's own.
struct alignas(std::max_align_t) Header {
  SIZE_T size;
  bool movable;  // only these count their locks
  std::atomic<unsigned> locks;
};

// Works only for addresses that GlobalAlloc returned.
Header& HeaderOf(HGLOBAL memory) {
  return static_cast<Header*>(memory)[-1];
}

}  // namespace

HGLOBAL GlobalAlloc(UINT flags, SIZE_T size) {
  const SIZE_T whole = size + sizeof(Header);
  void* block = nullptr;
  // A size close to the maximum wraps round in the sum; it then counts as a failed allocation.
  if (whole > size) block = flags & GMEM_ZEROINIT ? std::calloc(1, whole) : std::malloc(whole);
  if (!block) {
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return nullptr;
  }
  return new (block) Header{size, (flags & GMEM_MOVEABLE) != 0, 0} + 1;
}

HGLOBAL GlobalFree(HGLOBAL memory) {
  if (memory) std::free(&HeaderOf(memory));
  return nullptr;
}
HLOCAL LocalFree(HLOCAL memory) {
  return GlobalFree(memory);
}

LPVOID GlobalLock(HGLOBAL memory) {
  if (memory && HeaderOf(memory).movable) ++HeaderOf(memory).locks;
  return memory;
}

BOOL GlobalUnlock(HGLOBAL memory) {
  if (!HeaderOf(memory).movable) return TRUE;
  std::atomic<unsigned>& locks = HeaderOf(memory).locks;
  unsigned count = locks;
  // A failed exchange reloads the count, so it never drops below zero. Afterwards it holds the
  // value before this call: 2 gives TRUE, 1 gives FALSE with ERROR_SUCCESS, and 0 gives FALSE with
  // ERROR_NOT_LOCKED.
  while (count != 0 && !locks.compare_exchange_weak(count, count - 1)) {
  }
  SetLastError(count == 0 ? ERROR_NOT_LOCKED : ERROR_SUCCESS);
  return count > 1;
}

SIZE_T GlobalSize(HGLOBAL memory) {
  return HeaderOf(memory).size;
}
