// A stream over a memory block, which is how pictures in memory reach GDI+.
#include <objidl.h>
#include <winbase.h>

#include <algorithm>

#include "com/object.h"

namespace compat {
namespace {

// Reads move position_ forward from the start of the block. The block is freed with the stream
// only if the creator handed it over; otherwise it must outlive the stream.
class MemoryStream final : public ComObject<IStream> {
 public:
  MemoryStream(HGLOBAL memory, bool owns_memory) : memory_(memory), owns_memory_(owns_memory) {}
  ~MemoryStream() override {
    if (owns_memory_) GlobalFree(memory_);
  }

  HRESULT Read(void* bytes, ULONG size, ULONG* count) override {
    if (!bytes) return E_POINTER;
    // A read past the end is shortened and still succeeds, so callers must look at the count: with
    // 10 bytes and position 8, a request for 4 gives 2, and the next gives 0.
    const size_t taken = std::min<size_t>(size, GlobalSize(memory_) - position_);
    std::copy_n(static_cast<BYTE*>(GlobalLock(memory_)) + position_, taken,
                static_cast<BYTE*>(bytes));
    GlobalUnlock(memory_);
    position_ += taken;
    if (count) *count = static_cast<ULONG>(taken);
    return S_OK;
  }

 private:
  const HGLOBAL memory_;
  const bool owns_memory_;
  size_t position_ = 0;
};

}  // namespace
}  // namespace compat

HRESULT CreateStreamOnHGlobal(HGLOBAL memory, BOOL free_on_release, IStream** stream) {
  if (!memory || !stream) return E_INVALIDARG;
  *stream = new compat::MemoryStream(memory, free_on_release);
  return S_OK;
}
