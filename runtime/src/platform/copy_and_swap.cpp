#include <orvane/core/endian.h>
#include <orvane/platform/copy_and_swap.h>
#include <tmmintrin.h>

#include <cstring>

namespace orvane::memory {
namespace {

constexpr size_t kBlock = 16;
enum class Address { kAligned, kAny };

// One element type with its two ways of swapping: 16 bytes at once, and one element.
template <typename Element>
struct Reversed {
  using Type = Element;
  static Element Swap(Element value) { return ByteSwap(value); }
  static __m128i Shuffle() {
    char order[kBlock];
    for (size_t i = 0; i < kBlock; ++i) order[i] = static_cast<char>(i ^ (sizeof(Element) - 1));
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(order));
  }
};
struct HalvesExchanged {
  using Type = uint32_t;
  static uint32_t Swap(uint32_t value) { return value << 16 | value >> 16; }
  static __m128i Shuffle() {
    return _mm_setr_epi8(2, 3, 0, 1, 6, 7, 4, 5, 10, 11, 8, 9, 14, 15, 12, 13);
  }
};

template <typename Swapper, Address kAddress>
void Copy(void* dest, const void* src, size_t count) {
  using Element = typename Swapper::Type;
  constexpr size_t kPerBlock = kBlock / sizeof(Element);
  const __m128i order = Swapper::Shuffle();
  auto* to = static_cast<char*>(dest);
  auto* from = static_cast<const char*>(src);
  for (; count >= kPerBlock; count -= kPerBlock, to += kBlock, from += kBlock) {
    auto* const target = reinterpret_cast<__m128i*>(to);
    auto* const source = reinterpret_cast<const __m128i*>(from);
    if constexpr (kAddress == Address::kAligned) {
      _mm_store_si128(target, _mm_shuffle_epi8(_mm_load_si128(source), order));
    } else {
      _mm_storeu_si128(target, _mm_shuffle_epi8(_mm_loadu_si128(source), order));
    }
  }
  for (; count != 0; --count, to += sizeof(Element), from += sizeof(Element)) {
    Element value;
    std::memcpy(&value, from, sizeof value);
    value = Swapper::Swap(value);
    std::memcpy(to, &value, sizeof value);
  }
}

}  // namespace

void CopyAndSwap16Aligned(void* dest, const void* src, size_t count) {
  Copy<Reversed<uint16_t>, Address::kAligned>(dest, src, count);
}
void CopyAndSwap16Unaligned(void* dest, const void* src, size_t count) {
  Copy<Reversed<uint16_t>, Address::kAny>(dest, src, count);
}
void CopyAndSwap32Aligned(void* dest, const void* src, size_t count) {
  Copy<Reversed<uint32_t>, Address::kAligned>(dest, src, count);
}
void CopyAndSwap32Unaligned(void* dest, const void* src, size_t count) {
  Copy<Reversed<uint32_t>, Address::kAny>(dest, src, count);
}
void CopyAndSwap64Aligned(void* dest, const void* src, size_t count) {
  Copy<Reversed<uint64_t>, Address::kAligned>(dest, src, count);
}
void CopyAndSwap64Unaligned(void* dest, const void* src, size_t count) {
  Copy<Reversed<uint64_t>, Address::kAny>(dest, src, count);
}
void CopyAndSwap16In32Aligned(void* dest, const void* src, size_t count) {
  Copy<HalvesExchanged, Address::kAligned>(dest, src, count);
}
void CopyAndSwap16In32Unaligned(void* dest, const void* src, size_t count) {
  Copy<HalvesExchanged, Address::kAny>(dest, src, count);
}

void Copy128(void* dest, const void* src, size_t count) {
  std::memmove(dest, src, count * kBlock);
}

}  // namespace orvane::memory
