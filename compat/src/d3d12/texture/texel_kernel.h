// Texels of every format as vectors of floats. See texels.h. Everything here is in the instruction
// set's own namespace or is a plain structure, so that no code for the newer processors can end up
// in programs of the older ones.
#pragma once

#include <dxgiformat.h>

#include "d3d12/resources/format_list.h"
#include "fetch_kernel.h"
#include "texels.h"

namespace compat::d3d12 {
inline namespace COMPAT_INSTRUCTION_SET {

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

inline Floats One(bool is_integer) {
  return is_integer ? (Floats)Broadcast(1u) : Broadcast(1.0f);
}

// Texels of one format: their numbers as they are, to be divided by the largest afterwards.
template <Layout kLayout, Numbers kNumbers>
struct Texels {
  using Raw = RawTexels<kLayout.size>;
  template <int kSide>
  using Square = TexelSquare<kLayout.size, kSide>;

  static constexpr int kSize = kLayout.size;
  static constexpr bool kIsInteger = kNumbers == Numbers::kUint || kNumbers == Numbers::kSint;
  static constexpr bool kIsFloat = kNumbers == Numbers::kFloat;

  static constexpr bool Has(int component) { return kLayout.components[component].bits != 0; }
  static constexpr float Largest(int component) {
    const int bits = kLayout.components[component].bits;
    return kNumbers == Numbers::kUnorm   ? static_cast<float>((uint64_t{1} << bits) - 1)
           : kNumbers == Numbers::kSnorm ? static_cast<float>((1u << (bits - 1)) - 1)
                                         : 1.0f;
  }

  // A bit for each word that holds any of these components.
  static uint32_t WordsOf(ComponentMask components) {
    uint32_t words = 0;
    for (int i = 0; i < 4; ++i) {
      if (Has(i)) words |= (components >> i & 1) << kLayout.components[i].first_bit / 32;
    }
    return words;
  }

  // Integers stay what they are.
  template <int kComponent>
  static Floats Convert(const Raw& texels) {
    constexpr Component kPlace = kLayout.components[kComponent];
    constexpr int kShift = kPlace.first_bit % 32;
    const Words word = texels.words[kPlace.first_bit / 32];
    if constexpr (kPlace.bits == 32) {
      return (Floats)word;
    } else if constexpr (kNumbers == Numbers::kSnorm || kNumbers == Numbers::kSint) {
      const Words number =
          (Words)((Ints)(word << (32 - kPlace.bits - kShift)) >> (32 - kPlace.bits));
      return kIsInteger ? (Floats)number
                        : RawMax(IntToFloat(number), Broadcast(-Largest(kComponent)));
    } else {
      const Words number = word >> kShift & ((1u << kPlace.bits) - 1);
      return kIsInteger ? (Floats)number
             : kIsFloat ? (Floats)HalfToFloat(number)
                        : IntToFloat(number);
    }
  }

  // The wanted components as shaders see them. `find` gives the number of one that the format has,
  // whose index it gets as a constant.
  template <typename Find>
  [[gnu::always_inline]] static void Normalize(ComponentMask wanted, Floats* texel, Find find) {
    const auto normalize = [&]<int kComponent>(std::integral_constant<int, kComponent> index) {
      if constexpr (!Has(kComponent)) {
        texel[index] = kComponent == 3 ? One(kIsInteger) : Floats{};
      } else if (!(wanted >> index & 1)) {
        texel[index] = Floats{};
      } else if constexpr (Largest(kComponent) == 1.0f) {
        texel[index] = find(index);
      } else {
        texel[index] = find(index) / Largest(kComponent);
      }
    };
    normalize(std::integral_constant<int, 0>());
    normalize(std::integral_constant<int, 1>());
    normalize(std::integral_constant<int, 2>());
    normalize(std::integral_constant<int, 3>());
  }

  [[gnu::always_inline]] static void Unpack(const Raw& texels, ComponentMask wanted,
                                            Floats* texel) {
    Normalize(wanted, texel, [&](auto index) { return Convert<index>(texels); });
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

  static Raw Pack(const Lanes* components, int part) {
    Floats values[4];
    for (int i = 0; i < 4; ++i) values[i] = Load<Floats>(components[i], part);
    Raw texels{};
    ConvertBack<0>(values, texels.words);
    ConvertBack<1>(values, texels.words);
    ConvertBack<2>(values, texels.words);
    ConvertBack<3>(values, texels.words);
    return texels;
  }
};

// Calls the function with the Texels of that format, if it has any.
template <typename Function>
inline void WithFormat(DXGI_FORMAT format, Function function) {
  switch (format) {
#define X(name, family, numbers, layout) \
  case DXGI_FORMAT_##name:               \
    return function(Texels<layout, Numbers::numbers>());
    COMPAT_TEXEL_FORMATS(X)
#undef X
    default:
      return;
  }
}

// The components of the texture that the view makes these of.
inline ComponentMask SourcesOf(const TextureView& view, ComponentMask components) {
  ComponentMask sources = 0;
  for (int i = 0; i < 4; ++i) sources |= (components >> i & 1) << view.mapping[i];
  return sources & kAllComponents;
}

inline Floats MapComponent(const TextureView& view, const Floats* texel, int component,
                           bool is_integer = false) {
  const uint8_t source = view.mapping[component];
  return source < 4 ? texel[source] : source == TextureView::kOne ? One(is_integer) : Floats{};
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
