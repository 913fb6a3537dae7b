// Within one level of a texture: finds the texels around coordinates, and mixes them. See texels.h.
#pragma once

#include "texel_kernel.h"

namespace compat::d3d12 {
inline namespace COMPAT_INSTRUCTION_SET {

// The texels around a coordinate on one axis.
struct Neighbours {
  Words first{};
  Words second{};
  Floats weight{};  // Of the second.
  // Where a border has to take their place.
  Words first_outside{};
  Words second_outside{};
};

[[gnu::always_inline]] inline Neighbours FindNeighbours(Floats coordinate, AddressMode mode,
                                                        uint32_t size, bool is_linear) {
  if (mode == AddressMode::kWrap) {
    coordinate -= Floor(coordinate);
  } else if (mode == AddressMode::kMirror) {
    coordinate = Magnitude(coordinate - Nearest(coordinate * 0.5f) * 2.0f);
  } else if (mode == AddressMode::kMirrorOnce) {
    coordinate = Magnitude(coordinate);
  }
  const auto length = static_cast<float>(size);
  const Floats place = Clamp(coordinate * length - (is_linear ? 0.5f : 0.0f), -1.0f, length);
  const Words fixed = RawFloatToInt(Nearest(place * 256.0f));
  Neighbours neighbours;
  neighbours.first = (Words)((Ints)fixed >> 8);
  neighbours.second = neighbours.first + 1;
  neighbours.weight = IntToFloat(fixed & 255) * (1.0f / 256.0f);
  const Words first_outside = (Words)(neighbours.first >= size);
  const Words second_outside = (Words)(neighbours.second >= size);
  if (mode == AddressMode::kBorder) {
    neighbours.first_outside = first_outside;
    neighbours.second_outside = second_outside;
  } else if (mode == AddressMode::kWrap) {
    const Words opposite =
        Select((Words)((Ints)neighbours.first < 0), Broadcast(size - 1), Words{});
    neighbours.first = Select(first_outside, opposite, neighbours.first);
    neighbours.second = Select(second_outside, Words{}, neighbours.second);
  }
  neighbours.first = Clamp(neighbours.first, 0, static_cast<int>(size) - 1);
  neighbours.second = Clamp(neighbours.second, 0, static_cast<int>(size) - 1);
  return neighbours;
}

// Everything about an access to one level but the format.
struct Footprint {
  LevelTexels level;
  bool is_linear;
  bool is_3d;
  const float* border;  // Null when no axis has one.
  Neighbours x;
  Neighbours y;
  Neighbours z;
};

// The components of four texels, by row and column, as `number` gives them.
template <typename Number>
inline Floats MixSquare(const Neighbours& x, const Neighbours& y, Number number) {
  return Mix(Mix(number(0, 0), number(0, 1), x.weight), Mix(number(1, 0), number(1, 1), x.weight),
             y.weight);
}

// Any shape, with or without a border.
template <typename Format>
void ReadFootprint(const Footprint& footprint, Floats* texel) {
  const LevelTexels& level = footprint.level;
  // Corners are numbered by their sides: 1 for x, 2 for y, 4 for z.
  const int corner_count = !footprint.is_linear ? 1 : footprint.is_3d ? 8 : 4;
  typename Format::Raw corners[8];
  Words is_outside[8];
  for (int corner = 0; corner < corner_count; ++corner) {
    Words number{};
    is_outside[corner] = Words{};
    const auto add = [&](const Neighbours& axis, bool is_second, uint32_t length) {
      number += (is_second ? axis.second : axis.first) * length;
      is_outside[corner] |= is_second ? axis.second_outside : axis.first_outside;
    };
    add(footprint.x, corner & 1, 1);
    add(footprint.y, corner & 2, level.row_length);
    add(footprint.z, corner & 4, level.slice_length);
    corners[corner] = Format::Raw::Fetch(level.texels, number);
  }
  Format::Normalize(kAllComponents, texel, [&](auto index) {
    const auto at = [&](int corner) {
      const Floats number = Format::template Convert<index>(corners[corner]);
      if (!footprint.border) return number;
      return Choose(is_outside[corner], Broadcast(footprint.border[index] * Format::Largest(index)),
                    number);
    };
    if (!footprint.is_linear) return at(0);
    const auto slice = [&](int z) {
      return MixSquare(footprint.x, footprint.y,
                       [&](int y, int x) { return at(4 * z + 2 * y + x); });
    };
    return footprint.is_3d ? Mix(slice(0), slice(1), footprint.z.weight) : slice(0);
  });
}
using FootprintReader = void (*)(const Footprint& footprint, Floats* texel);

// The same for the usual case, a flat picture without a border, in a fraction of the time.
template <typename Format>
void ReadFlat(const LevelTexels& level, const Sampler& sampler, bool is_linear,
              const Floats* coordinates, uint32_t lanes, ComponentMask wanted, Floats* texel) {
  const Neighbours x = FindNeighbours(coordinates[0], sampler.address[0], level.width, is_linear);
  const Neighbours y = FindNeighbours(coordinates[1], sampler.address[1], level.height, is_linear);
  const uint32_t words = Format::WordsOf(wanted);
  // Floats count even without a weight: they may be infinite.
  if (is_linear && (Format::kIsFloat || SignBits((Words)(x.weight + y.weight > 0.0f)) & lanes)) {
    const typename Format::template Square<2> square(level, {x.first, x.second},
                                                     {y.first, y.second}, lanes, words);
    Format::Normalize(wanted, texel, [&](auto index) {
      return MixSquare(x, y, [&](int row, int column) {
        return Format::template Convert<index>(square.at[row][column]);
      });
    });
  } else {
    const typename Format::template Square<1> square(level, {x.first}, {y.first}, lanes, words);
    Format::Unpack(square.at[0][0], wanted, texel);
  }
}
using FlatReader = void (*)(const LevelTexels& level, const Sampler& sampler, bool is_linear,
                            const Floats* coordinates, uint32_t lanes, ComponentMask wanted,
                            Floats* texel);

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
