/*
 * Unpacks blocks of compressed or paired texels into plain rows. FindUnpackBlock maps a format to
 * a function; the BC ones are put together from two decoders, one for 5:6:5 colours and one for
 * 8-bit values, which build a small palette from two endpoints and copy entries by index bits.
 * Where a format has separate alpha, the colours go first, because they write all four bytes of a
 * texel and alpha then overwrites its own.
 */
#include "blocks.h"

#include <array>
#include <cstring>

namespace compat::d3d12 {
namespace {

template <typename T>
T Read(const uint8_t* address) {
  T value;
  // Copied, since a block need not be aligned for T.
  std::memcpy(&value, address, sizeof value);
  return value;
}

// Numerator / denominator of the largest value, to the nearest.
template <uint32_t kLargest, uint32_t kDenominator>
constexpr uint32_t Scale(uint32_t numerator) {
  // Half the denominator is added before dividing, with both sides doubled to stay in integers: 16
  // of 31 scaled to 255 is 8191 / 62 = 132. The largest use here, 1785 * 65535 * 2, still fits 32
  // bits.
  return (numerator * kLargest * 2 + kDenominator) / (2 * kDenominator);
}

constexpr uint32_t Rgba(uint32_t red, uint32_t green, uint32_t blue, uint32_t alpha) {
  return red | green << 8 | blue << 16 | alpha << 24;
}

enum class Alpha { kOneBit, kSeparate };

// Two colours of 5, 6 and 5 bits, those between them, and a choice of two bits per texel.
template <Alpha kAlpha>
void UnpackColors(const uint8_t* block, uint8_t* texels, size_t pitch) {
  constexpr uint32_t kOpaque = kAlpha == Alpha::kOneBit ? 255 : 0;
  const uint32_t first = Read<uint16_t>(block);
  const uint32_t second = Read<uint16_t>(block + 2);
  // Weights are applied to the raw components and scaled once, so nothing is rounded twice: red 31
  // and 0 mixed 2:1 gives 62 / 93 of 255, which is 170.
  const auto mix = [&]<uint32_t kFirst, uint32_t kSecond>() {
    constexpr uint32_t kParts = kFirst + kSecond;
    const auto component = [&](int shift, uint32_t mask) {
      return (first >> shift & mask) * kFirst + (second >> shift & mask) * kSecond;
    };
    return Rgba(Scale<255, 31 * kParts>(component(11, 31)),
                Scale<255, 63 * kParts>(component(5, 63)),
                Scale<255, 31 * kParts>(component(0, 31)), kOpaque);
  };
  std::array<uint32_t, 4> colors = {mix.template operator()<1, 0>(),
                                    mix.template operator()<0, 1>()};
  // With one-bit alpha the order of the endpoints is itself a flag: a first that is not greater
  // means one middle colour and transparent black. With separate alpha the order means nothing.
  if (kAlpha == Alpha::kSeparate || first > second) {
    colors[2] = mix.template operator()<2, 1>();
    colors[3] = mix.template operator()<1, 2>();
  } else {
    colors[2] = mix.template operator()<1, 1>();
    colors[3] = 0;
  }
  auto choices = Read<uint32_t>(block + 4);
  for (int y = 0; y < 4; ++y, texels += pitch) {
    for (int x = 0; x < 4; ++x, choices >>= 2) {
      std::memcpy(texels + x * 4, &colors[choices & 3], 4);
    }
  }
}

// Two values of 8 bits, those between them, and a choice of three bits per texel.
template <typename T, uint32_t kLargest>
void UnpackValues(const uint8_t* block, uint8_t* texels, size_t pitch, size_t stride) {
  const uint32_t first = block[0];
  const uint32_t second = block[1];
  std::array<T, 8> values = {static_cast<T>(Scale<kLargest, 255>(first)),
                             static_cast<T>(Scale<kLargest, 255>(second))};
  // A greater first value gives six steps between, otherwise four plus the fixed 0 and largest.
  // For 255 and 0 unpacked to 8 bits, entry 2 is 1530 / 1785 of 255, so 219.
  if (first > second) {
    for (uint32_t i = 1; i < 7; ++i) {
      values[i + 1] = static_cast<T>(Scale<kLargest, 255 * 7>(first * (7 - i) + second * i));
    }
  } else {
    for (uint32_t i = 1; i < 5; ++i) {
      values[i + 1] = static_cast<T>(Scale<kLargest, 255 * 5>(first * (5 - i) + second * i));
    }
    values[6] = 0;
    values[7] = static_cast<T>(kLargest);
  }
  // The endpoints are in the low 16 bits; the 48 above hold 16 choices of 3 bits, the first
  // texel's lowest.
  uint64_t choices = Read<uint64_t>(block) >> 16;
  for (int y = 0; y < 4; ++y, texels += pitch) {
    for (int x = 0; x < 4; ++x, choices >>= 3) {
      std::memcpy(texels + x * stride, &values[choices & 7], sizeof(T));
    }
  }
}

void UnpackBc1(const uint8_t* block, uint8_t* texels, size_t pitch) {
  UnpackColors<Alpha::kOneBit>(block, texels, pitch);
}

void UnpackBc2(const uint8_t* block, uint8_t* texels, size_t pitch) {
  UnpackColors<Alpha::kSeparate>(block + 8, texels, pitch);
  auto alphas = Read<uint64_t>(block);
  for (int y = 0; y < 4; ++y, texels += pitch) {
    for (int x = 0; x < 4; ++x, alphas >>= 4) {
      // 17 spreads 4 bits over 8: 15 becomes 255 and 10 becomes 170.
      texels[x * 4 + 3] = static_cast<uint8_t>((alphas & 15) * 17);
    }
  }
}

void UnpackBc3(const uint8_t* block, uint8_t* texels, size_t pitch) {
  UnpackColors<Alpha::kSeparate>(block + 8, texels, pitch);
  UnpackValues<uint8_t, 255>(block, texels + 3, pitch, 4);
}

void UnpackBc4(const uint8_t* block, uint8_t* texels, size_t pitch) {
  UnpackValues<uint16_t, 65535>(block, texels, pitch, 2);
}

void UnpackBc5(const uint8_t* block, uint8_t* texels, size_t pitch) {
  UnpackValues<uint16_t, 65535>(block, texels, pitch, 4);
  UnpackValues<uint16_t, 65535>(block + 8, texels + 2, pitch, 4);
}

// Two texels that share their red and blue. The bytes of each layout: where the first texel's red,
// green and blue are, and the second one's green.
template <int kRed, int kFirstGreen, int kBlue, int kSecondGreen>
void UnpackPair(const uint8_t* block, uint8_t* texels, size_t) {
  const uint32_t first = Rgba(block[kRed], block[kFirstGreen], block[kBlue], 255);
  const uint32_t second = Rgba(block[kRed], block[kSecondGreen], block[kBlue], 255);
  std::memcpy(texels, &first, 4);
  std::memcpy(texels + 4, &second, 4);
}

}  // namespace

UnpackBlock FindUnpackBlock(DXGI_FORMAT format) {
  switch (format) {
    case DXGI_FORMAT_R8G8_B8G8_UNORM:
      return UnpackPair<0, 1, 2, 3>;
    case DXGI_FORMAT_G8R8_G8B8_UNORM:
      return UnpackPair<1, 0, 3, 2>;
    case DXGI_FORMAT_BC1_UNORM:
      return UnpackBc1;
    case DXGI_FORMAT_BC2_UNORM:
      return UnpackBc2;
    case DXGI_FORMAT_BC3_UNORM:
      return UnpackBc3;
    case DXGI_FORMAT_BC4_UNORM:
      return UnpackBc4;
    case DXGI_FORMAT_BC5_UNORM:
      return UnpackBc5;
    default:
      // Null for every other format, so callers have to test before they call.
      return nullptr;
  }
}

}  // namespace compat::d3d12
