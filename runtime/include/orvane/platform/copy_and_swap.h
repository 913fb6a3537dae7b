// Copies between the guest's byte order and the host's. Counts are of elements, not bytes. The
// destination may be the source itself, but may not overlap it otherwise. Aligned forms need both
// pointers at multiples of 16.
#pragma once

#include <cstddef>

namespace orvane::memory {

void CopyAndSwap16Aligned(void* dest, const void* src, size_t count);
void CopyAndSwap16Unaligned(void* dest, const void* src, size_t count);
void CopyAndSwap32Aligned(void* dest, const void* src, size_t count);
void CopyAndSwap32Unaligned(void* dest, const void* src, size_t count);
void CopyAndSwap64Aligned(void* dest, const void* src, size_t count);
void CopyAndSwap64Unaligned(void* dest, const void* src, size_t count);

// Exchanges the halves of 32-bit words and keeps the bytes within each half.
void CopyAndSwap16In32Aligned(void* dest, const void* src, size_t count);
void CopyAndSwap16In32Unaligned(void* dest, const void* src, size_t count);

// 16 bytes each, unchanged.
void Copy128(void* dest, const void* src, size_t count);

}  // namespace orvane::memory
