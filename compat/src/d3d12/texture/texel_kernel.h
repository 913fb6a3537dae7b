// Texels of every format as vectors of floats. See texels.h. Everything here stands in the
// instruction set's own namespace or is a plain structure, so that no code for the newer processors
// can end up in programs of the older ones.
#pragma once

#include <dxgiformat.h>

#include "d3d12/resources/format_list.h"
#include "d3d12/shader/engine/vector.h"
#include "texels.h"

namespace compat::d3d12 {
inline namespace COMPAT_INSTRUCTION_SET {

using namespace shader;  // NOLINT: vectors

constexpr int kParts = kTexelLanes / kVectorWidth;

template <typename T>
inline T Load(const void* lanes, int part) {
  return static_cast<const T*>(lanes)[part];
}
inline void Store(void* lanes, int part, Words value) {
  static_cast<Words*>(lanes)[part] = value;
}
inline Floats Choose(Words mask, Floats yes, Floats no) {
  return (Floats)Select(mask, (Words)yes, (Words)no);
}
inline Floats Magnitude(Floats value) {
  return (Floats)((Words)value & 0x7FFFFFFF);
}
inline Floats Floor(Floats value) {
  return Round<_MM_FROUND_TO_NEG_INF>(value);
}
inline Floats Nearest(Floats value) {
  return Round<_MM_FROUND_TO_NEAREST_INT>(value);
}
// NaN becomes the lower limit.
inline Floats Clamp(Floats value, float low, float high) {
  return RawMin(RawMax(value, Broadcast(low)), Broadcast(high));
}
inline Words Clamp(Words value, int low, int high) {
  return MinSigned(MaxSigned(value, Broadcast(static_cast<uint32_t>(low))),
                   Broadcast(static_cast<uint32_t>(high)));
}
inline Floats Mix(Floats a, Floats b, Floats weight) {
  return a + (b - a) * weight;
}

// Texels of one format: their numbers as they are, to be divided by the largest afterwards.
template <Layout kLayout, Numbers kNumbers>
struct Texels {
  static constexpr bool Has(int component) { return kLayout.components[component].bits != 0; }
  static constexpr float Largest(int component) {
    const int bits = kLayout.components[component].bits;
    return kNumbers == Numbers::kUnorm   ? static_cast<float>((uint64_t{1} << bits) - 1)
           : kNumbers == Numbers::kSnorm ? static_cast<float>((1u << (bits - 1)) - 1)
                                         : 1.0f;
  }

  template <int kComponent>
  static Floats Convert(const Words* words) {
    constexpr Component kPlace = kLayout.components[kComponent];
    if constexpr (kPlace.bits == 0) {
      return Broadcast(0.0f);
    } else {
      constexpr int kShift = kPlace.first_bit % 32;
      const Words word = words[kPlace.first_bit / 32];
      if constexpr (kNumbers == Numbers::kSnorm) {
        const Words number =
            (Words)((Ints)(word << (32 - kPlace.bits - kShift)) >> (32 - kPlace.bits));
        return RawMax(IntToFloat(number), Broadcast(-Largest(kComponent)));
      } else if constexpr (kPlace.bits == 32) {
        return (Floats)word;
      } else {
        const Words number = word >> kShift & ((1u << kPlace.bits) - 1);
        return kNumbers == Numbers::kFloat ? (Floats)HalfToFloat(number) : IntToFloat(number);
      }
    }
  }

  static void Read(const uint8_t* texels, Words numbers, Floats* components) {
    constexpr int kSize = kLayout.size;
    constexpr int kWordCount = kSize < 4 ? 1 : kSize / 4;
    const Words all = Broadcast(~0u);
    Words words[kWordCount];
    if constexpr (kSize < 4) {
      constexpr int kPerWordLog2 = kSize == 1 ? 2 : 1;
      const Words shift = (numbers & (4 / kSize - 1)) * (8 * kSize);
      words[0] = ShiftRight(Gather(texels, numbers >> kPerWordLog2, all), shift);
    } else {
      for (int i = 0; i < kWordCount; ++i) {
        words[i] = Gather(texels, numbers * kWordCount + static_cast<uint32_t>(i), all);
      }
    }
    components[0] = Convert<0>(words);
    components[1] = Convert<1>(words);
    components[2] = Convert<2>(words);
    components[3] = Convert<3>(words);
  }

  template <int kComponent>
  static void ConvertBack(const Floats* components, Words* words) {
    constexpr Component kPlace = kLayout.components[kComponent];
    if constexpr (kPlace.bits != 0) {
      constexpr uint32_t kMask = kPlace.bits == 32 ? ~0u : (1u << kPlace.bits) - 1;
      const Floats value = components[kComponent];
      Words number = (Words)value;
      if constexpr (kNumbers == Numbers::kUnorm) {
        number = ScaledToInt(Clamp(value, 0.0f, 1.0f), kMask);
      } else if constexpr (kNumbers == Numbers::kSnorm) {
        const Words size = ScaledToInt(Clamp(Magnitude(value), 0.0f, 1.0f), kMask >> 1);
        number = Select((Words)((Ints)number < 0), -size, size) & kMask;
      } else if constexpr (kNumbers == Numbers::kUint) {
        number = MinUnsigned(number, Broadcast(kMask));
      } else if constexpr (kNumbers == Numbers::kSint) {
        constexpr auto kLargest = static_cast<int>(kMask >> 1);
        number = Clamp(number, -kLargest - 1, kLargest) & kMask;
      } else if constexpr (kPlace.bits == 16) {
        number = FloatToHalf(number);
      }
      words[kPlace.first_bit / 32] |= number << kPlace.first_bit % 32;
    }
  }

  static void Pack(const float* const* components, PackedTexels& packed) {
    constexpr int kWordCount = kLayout.size < 4 ? 1 : kLayout.size / 4;
    for (int part = 0; part < kParts; ++part) {
      Floats values[4];
      for (int i = 0; i < 4; ++i) values[i] = Load<Floats>(components[i], part);
      Words words[kWordCount]{};
      ConvertBack<0>(values, words);
      ConvertBack<1>(values, words);
      ConvertBack<2>(values, words);
      ConvertBack<3>(values, words);
      for (int i = 0; i < kWordCount; ++i) Store(packed.words[i], part, words[i]);
    }
  }
};

inline void PackTexels(DXGI_FORMAT format, const float* const* components, PackedTexels& packed) {
  switch (format) {
#define X(name, family, numbers, layout) \
  case DXGI_FORMAT_##name:               \
    return Texels<layout, Numbers::numbers>::Pack(components, packed);
    COMPAT_TEXEL_FORMATS(X)
#undef X
    default:
      packed = {};
  }
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
