/*
 * Converts texels to and from four 32-bit components, and looks up what is known of a format by
 * its DXGI number. Layout and numbers are template parameters, so each plain format gets a decoder
 * and an encoder compiled for it alone, and the table keeps pointers to both. Callers find a
 * Format first and then go through its pointers, which are null for typeless formats and blocks.
 */
#include "formats.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>

#include "d3d12/shader/vector/vector.h"

namespace compat::d3d12 {
namespace {

constexpr uint32_t Mask(int bits) {
  // Shifting a 32-bit number by 32 is undefined, so the full width is handled apart. Mask(5) is
  // 31.
  return bits >= 32 ? ~0u : (1u << bits) - 1;
}

// Texels may be at any address.
template <typename T>
T Read(const uint8_t* address) {
  T value;
  std::memcpy(&value, address, sizeof value);
  return value;
}

template <Numbers kNumbers, int kBits>
uint32_t ToComponent(uint32_t bits) {
  if constexpr (kNumbers == Numbers::kUnorm) {
    constexpr auto kLargest = static_cast<float>(Mask(kBits));
    return std::bit_cast<uint32_t>(static_cast<float>(bits) / kLargest);
  } else if constexpr (kNumbers == Numbers::kSnorm || kNumbers == Numbers::kSint) {
    // Shifts the sign bit up to bit 31, and the shift back copies it down: 8 bits of 0xFF become
    // 0xFF000000, then -1.
    const int32_t number = static_cast<int32_t>(bits << (32 - kBits)) >> (32 - kBits);
    if constexpr (kNumbers == Numbers::kSint) return static_cast<uint32_t>(number);
    constexpr auto kLargest = static_cast<float>(Mask(kBits - 1));
    // The lowest number lies just beyond the range: with 8 bits, -128 / 127 is about -1.008. It is
    // raised to -1, so -128 and -127 read alike.
    return std::bit_cast<uint32_t>(std::max(static_cast<float>(number) / kLargest, -1.0f));
  } else if constexpr (kNumbers == Numbers::kFloat && kBits == 16) {
    return shader::HalfToFloat(shader::Broadcast(bits))[0];
  } else {
    return bits;
  }
}

template <Numbers kNumbers, int kBits>
uint32_t FromComponent(uint32_t component) {
  const auto value = std::bit_cast<float>(component);
  if constexpr (kNumbers == Numbers::kUnorm) {
    // NaN becomes 0. Wide numbers need more than a float for the half that is added.
    const double clamped = value > 0.0f ? std::min(value, 1.0f) : 0.0f;
    // The cast cuts off the fraction, so the added half makes it round to the nearest: 0.5 in 8
    // bits is 127.5, and is stored as 128.
    return static_cast<uint32_t>(clamped * Mask(kBits) + 0.5);
  } else if constexpr (kNumbers == Numbers::kSnorm) {
    // Only NaN differs from itself. It has to be caught here, as the cast to an integer below is
    // undefined for it.
    const double clamped = value == value ? std::clamp(value, -1.0f, 1.0f) : 0.0f;
    const double scaled = clamped * Mask(kBits - 1);
    // The half takes the sign of the number, since the cast cuts towards zero: -0.5 in 8 bits is
    // -63.5, and becomes -64. Negative results have bits set above the field, which
    // EncodeComponent masks off.
    return static_cast<uint32_t>(static_cast<int32_t>(scaled + std::copysign(0.5, scaled)));
  } else if constexpr (kNumbers == Numbers::kUint) {
    // Too large a number becomes the largest that fits, instead of losing its upper bits: 300 in 8
    // bits is stored as 255.
    return std::min(component, Mask(kBits));
  } else if constexpr (kNumbers == Numbers::kSint) {
    constexpr auto kLargest = static_cast<int32_t>(Mask(kBits - 1));
    // With 8 bits this is -128 to 127. Written as -kLargest - 1, the lower bound does not overflow
    // with 32 bits either.
    return static_cast<uint32_t>(
        std::clamp(static_cast<int32_t>(component), -kLargest - 1, kLargest));
  } else if constexpr (kBits == 16) {
    return shader::FloatToHalf(shader::Broadcast(component))[0];
  } else {
    return component;
  }
}

template <Layout kLayout, Numbers kNumbers, int kIndex>
uint32_t DecodeComponent(const uint8_t* texel) {
  constexpr Component kComponent = kLayout.components[kIndex];
  if constexpr (kComponent.bits == 0) {
    constexpr bool kIsInteger = kNumbers == Numbers::kUint || kNumbers == Numbers::kSint;
    // The 1 must suit the way it will be read: as an integer, or as the bits of 1.0f, which are
    // 0x3F800000.
    return kIndex < 3 ? 0 : kIsInteger ? 1 : std::bit_cast<uint32_t>(1.0f);
  } else {
    uint32_t word;
    if constexpr (kLayout.size == 1) {
      word = *texel;
    } else if constexpr (kLayout.size == 2) {
      word = Read<uint16_t>(texel);
    } else {
      // Reads only the 32-bit word that holds the component: one that starts at bit 48 comes from
      // byte 4 and is shifted by 16. No component may cross the border of a word.
      word = Read<uint32_t>(texel + kComponent.first_bit / 32 * 4);
    }
    return ToComponent<kNumbers, kComponent.bits>(word >> kComponent.first_bit % 32 &
                                                  Mask(kComponent.bits));
  }
}

template <Layout kLayout, Numbers kNumbers>
void DecodeTexel(const uint8_t* texel, Components components) {
  components[0] = DecodeComponent<kLayout, kNumbers, 0>(texel);
  components[1] = DecodeComponent<kLayout, kNumbers, 1>(texel);
  components[2] = DecodeComponent<kLayout, kNumbers, 2>(texel);
  components[3] = DecodeComponent<kLayout, kNumbers, 3>(texel);
}

template <Layout kLayout, Numbers kNumbers, int kIndex>
void EncodeComponent(const Components components, uint32_t* words) {
  constexpr Component kComponent = kLayout.components[kIndex];
  if constexpr (kComponent.bits != 0) {
    const uint32_t bits = FromComponent<kNumbers, kComponent.bits>(components[kIndex]);
    words[kComponent.first_bit / 32] |= (bits & Mask(kComponent.bits)) << kComponent.first_bit % 32;
  }
}

template <Layout kLayout, Numbers kNumbers>
void EncodeTexel(const Components components, uint8_t* texel) {
  // Components are or-ed in, so the words must start as zero. Bits that belong to no component are
  // stored as 0.
  uint32_t words[4]{};
  EncodeComponent<kLayout, kNumbers, 0>(components, words);
  EncodeComponent<kLayout, kNumbers, 1>(components, words);
  EncodeComponent<kLayout, kNumbers, 2>(components, words);
  EncodeComponent<kLayout, kNumbers, 3>(components, words);
  // Texels smaller than a word take its lowest bytes, which come first on a little-endian
  // processor.
  std::memcpy(texel, words, kLayout.size);
}

class Table {
 public:
  Table() {
    using enum Numbers;
#define X(name, family, numbers, layout) \
  Add({#name,                            \
       DXGI_FORMAT_##name,               \
       DXGI_FORMAT_##family,             \
       numbers,                          \
       1,                                \
       1,                                \
       (layout).size,                    \
       {},                               \
       layout,                           \
       DecodeTexel<layout, numbers>,     \
       EncodeTexel<layout, numbers>});
    COMPAT_TEXEL_FORMATS(X)
#undef X
#define X(name, size) Add({#name, DXGI_FORMAT_##name, DXGI_FORMAT_##name, kTypeless, 1, 1, size});
    COMPAT_TYPELESS_FORMATS(X)
#undef X
#define X(name, width, height, size, unpacked)                                     \
  Add({#name, DXGI_FORMAT_##name, DXGI_FORMAT_##name, kUnorm, width, height, size, \
       DXGI_FORMAT_##unpacked});
    COMPAT_BLOCK_FORMATS(X)
#undef X
  }

  const Format* Find(DXGI_FORMAT format) const {
    const auto index = static_cast<size_t>(format);
    // Numbers within the array that no list has filled still have a null name, and count as
    // unknown.
    return index < formats_.size() && formats_[index].name ? &formats_[index] : nullptr;
  }

 private:
  void Add(const Format& format) {
    // The index is not checked, so the lists may only hold formats up to the one that sizes the
    // array.
    formats_[static_cast<size_t>(format.format)] = format;
  }

  std::array<Format, DXGI_FORMAT_B4G4R4A4_UNORM + 1> formats_;
};

const Table& table() {
  // Built on the first call; threads that call meanwhile wait until it is complete. Nothing
  // changes it afterwards, so lookups need no lock.
  static const Table instance;
  return instance;
}

}  // namespace

const Format* FindFormat(DXGI_FORMAT format) {
  return table().Find(format);
}

// Never returns null, so the result can go straight into a message.
const char* FormatName(DXGI_FORMAT format) {
  const Format* found = FindFormat(format);
  return found ? found->name : format == DXGI_FORMAT_UNKNOWN ? "no format" : "an unknown format";
}

}  // namespace compat::d3d12
