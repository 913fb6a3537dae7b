// Samples textures: finds the texels around coordinates, and mixes them. See texels.h.
#pragma once

#include <initializer_list>

#include "texel_kernel.h"

namespace compat::d3d12 {
inline namespace COMPAT_INSTRUCTION_SET {

constexpr uint32_t kPartLanes = (1u << kVectorWidth) - 1;

// Exact for powers of two, elsewhere within 1/8000.
inline Floats Log2(Floats value) {
  const Words bits = (Words)value;
  const Floats exponent = IntToFloat((bits >> 23) - 127);
  const Floats t = (Floats)((bits & 0x7FFFFF) | 0x3F800000) - 1.0f;
  const Floats curve = (t * -0.0821306f + 0.2390582f) * t - 0.4387257f;
  return exponent + t + t * (t - 1.0f) * curve;
}

// The texels around a coordinate on one axis.
struct Neighbours {
  Words first{};
  Words second{};
  Floats weight{};  // Of the second.
  // Where a border has to take their place.
  Words first_outside{};
  Words second_outside{};
};

inline Neighbours FindNeighbours(Floats coordinate, AddressMode mode, uint32_t size,
                                 bool is_linear) {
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

template <typename Format, typename Function>
inline void ForEachComponent(Function function) {
  if constexpr (Format::Has(0)) function(0);
  if constexpr (Format::Has(1)) function(1);
  if constexpr (Format::Has(2)) function(2);
  if constexpr (Format::Has(3)) function(3);
}

template <typename Format>
inline void ReadTexel(const Footprint& footprint, Words number, Words outside, Floats* texel) {
  Format::Read(footprint.level.texels, number, texel);
  if (!footprint.border) return;
  ForEachComponent<Format>([&](int i) {
    const Floats border = Broadcast(footprint.border[i] * Format::Largest(i));
    texel[i] = Choose(outside, border, texel[i]);
  });
}

template <typename Format>
inline void ReadSlice(const Footprint& footprint, Words slice, Words outside, Floats* texel) {
  const Neighbours& x = footprint.x;
  const Neighbours& y = footprint.y;
  const Words upper = slice * footprint.level.slice_length + y.first * footprint.level.row_length;
  const Words upper_outside = outside | y.first_outside;
  ReadTexel<Format>(footprint, upper + x.first, upper_outside | x.first_outside, texel);
  if (!footprint.is_linear) return;
  const Words lower = slice * footprint.level.slice_length + y.second * footprint.level.row_length;
  const Words lower_outside = outside | y.second_outside;
  Floats upper_right[4];
  Floats lower_left[4];
  Floats lower_right[4];
  ReadTexel<Format>(footprint, upper + x.second, upper_outside | x.second_outside, upper_right);
  ReadTexel<Format>(footprint, lower + x.first, lower_outside | x.first_outside, lower_left);
  ReadTexel<Format>(footprint, lower + x.second, lower_outside | x.second_outside, lower_right);
  ForEachComponent<Format>([&](int i) {
    texel[i] = Mix(Mix(texel[i], upper_right[i], x.weight),
                   Mix(lower_left[i], lower_right[i], x.weight), y.weight);
  });
}

using ReadFootprint = void (*)(const Footprint& footprint, Floats* texel);

template <Layout kLayout, Numbers kNumbers>
void ReadAs(const Footprint& footprint, Floats* texel) {
  using Format = Texels<kLayout, kNumbers>;
  const Neighbours& z = footprint.z;
  ReadSlice<Format>(footprint, z.first, z.first_outside, texel);
  if (footprint.is_3d && footprint.is_linear) {
    Floats behind[4];
    ReadSlice<Format>(footprint, z.second, z.second_outside, behind);
    ForEachComponent<Format>([&](int i) { texel[i] = Mix(texel[i], behind[i], z.weight); });
  }
  ForEachComponent<Format>([&](int i) {
    if (Format::Largest(i) != 1.0f) texel[i] /= Format::Largest(i);
  });
  if constexpr (!Format::Has(3)) texel[3] = Broadcast(1.0f);
}

// Null for formats of integers, which have nothing between them.
inline ReadFootprint FindReader(DXGI_FORMAT format) {
  switch (format) {
#define X(name, family, numbers, layout)               \
  case DXGI_FORMAT_##name:                             \
    if constexpr (Numbers::numbers < Numbers::kUint) { \
      return ReadAs<layout, Numbers::numbers>;         \
    }                                                  \
    return nullptr;
    COMPAT_TEXEL_FORMATS(X)
#undef X
    default:
      return nullptr;
  }
}

// Where a direction meets the cube: the face, and a coordinate on it. `major` is the component that
// belongs to the face's normal, without its sign.
struct CubePlace {
  Words face;
  Floats u;
  Floats v;
  Floats major;
};

// Turns a vector as the faces of `direction` lie.
inline CubePlace Project(const Floats* direction, const Floats* vector) {
  const Floats x = Magnitude(direction[0]);
  const Floats y = Magnitude(direction[1]);
  const Floats z = Magnitude(direction[2]);
  const Words is_z = (Words)(z >= x) & (Words)(z >= y);
  const Words is_y = ~is_z & (Words)(y >= x);
  const Floats normal = Choose(is_z, direction[2], Choose(is_y, direction[1], direction[0]));
  const Words sign = (Words)normal & 0x80000000;
  const auto flip = [&](Floats value, Words by) { return (Floats)((Words)value ^ by); };
  const Words minus = Broadcast(0x80000000u);
  CubePlace place;
  place.face = Select(is_z, Broadcast(4u), Select(is_y, Broadcast(2u), Words{})) + (sign >> 31);
  place.u =
      Choose(is_z, flip(vector[0], sign), Choose(is_y, vector[0], flip(vector[2], sign ^ minus)));
  place.v = Choose(is_y, flip(vector[2], sign), flip(vector[1], minus));
  place.major = flip(Choose(is_z, vector[2], Choose(is_y, vector[1], vector[0])), sign);
  return place;
}

struct Access {
  const TextureView& view;
  const Sampler& sampler;
  ReadFootprint read;
  const float* border;
};

// Texels beside a face of a cube belong to the faces around it.
struct CubeTexels {
  Words face;
  Words x;
  Words y;
};

inline CubeTexels FindOnCube(uint32_t face, Words x, Words y, uint32_t size) {
  // Two units to a texel, from the middle of the face. Over an edge the way goes on along the other
  // face's side.
  const auto half = static_cast<float>(size);
  const Floats over_u = IntToFloat(x * 2 + 1) - half;
  const Floats over_v = IntToFloat(y * 2 + 1) - half;
  const Floats u = Clamp(over_u, -half, half);
  const Floats v = Clamp(over_v, -half, half);
  const Floats away =
      Choose((Words)(u != over_u) | (Words)(v != over_v), Broadcast(half - 1.0f), Broadcast(half));
  const float sign = face & 1 ? -1.0f : 1.0f;
  const Floats directions[3][3] = {
      {away * sign, -v, u * -sign}, {u, away * sign, v * sign}, {u * sign, -v, away * sign}};
  const Floats* direction = directions[face / 2];
  const CubePlace place = Project(direction, direction);
  const auto number = [&](Floats way) {
    return Clamp(RawFloatToInt((way + (half - 1.0f)) * 0.5f), 0, static_cast<int>(size) - 1);
  };
  return {place.face, number(place.u), number(place.v)};
}

// As where all four texels lie on one face, but where three faces meet there are only three, which
// stand for the fourth as well.
inline void ReadAcrossFaces(const Access& access, uint32_t level, uint32_t face, uint32_t size,
                            const Neighbours& x, const Neighbours& y, Floats* texel) {
  const Words columns[2] = {Select(x.first_outside, Broadcast(~0u), x.first),
                            Select(x.second_outside, Broadcast(size), x.second)};
  const Words rows[2] = {Select(y.first_outside, Broadcast(~0u), y.first),
                         Select(y.second_outside, Broadcast(size), y.second)};
  Floats texels[4][4]{};
  Words missing[4];
  for (int i = 0; i < 4; ++i) {
    missing[i] =
        (i & 1 ? x.second_outside : x.first_outside) & (i & 2 ? y.second_outside : y.first_outside);
    const CubeTexels places = FindOnCube(face, columns[i & 1], rows[i >> 1], size);
    uint32_t lanes = SignBits(~missing[i]);
    while (lanes) {
      const uint32_t found_face = places.face[__builtin_ctz(lanes)];
      const Words is_member = (Words)(places.face == found_face) & ~missing[i];
      lanes &= ~SignBits(is_member);
      Footprint footprint{};
      FindLevel(access.view, level, found_face, footprint.level);
      footprint.x.first = places.x & is_member;
      footprint.y.first = places.y & is_member;
      Floats read[4];
      access.read(footprint, read);
      for (int j = 0; j < 4; ++j) texels[i][j] = Choose(is_member, read[j], texels[i][j]);
    }
  }
  for (int j = 0; j < 4; ++j) {
    const Floats mean = (texels[0][j] + texels[1][j] + texels[2][j] + texels[3][j]) / 3.0f;
    for (int i = 0; i < 4; ++i) texels[i][j] = Choose(missing[i], mean, texels[i][j]);
    texel[j] = Mix(Mix(texels[0][j], texels[1][j], x.weight),
                   Mix(texels[2][j], texels[3][j], x.weight), y.weight);
  }
}

inline void ReadLevel(const Access& access, uint32_t level, uint32_t slice, bool is_linear,
                      const Floats* coordinates, uint32_t lanes, Floats* texel) {
  Footprint footprint;
  const LevelTexels& found = footprint.level;
  FindLevel(access.view, level, slice, footprint.level);
  const bool is_cube = access.view.shape == TextureView::Shape::kCube;
  const auto mode = [&](int axis) {
    return is_cube ? AddressMode::kBorder : access.sampler.address[axis];
  };
  footprint.is_linear = is_linear;
  footprint.is_3d = access.view.shape == TextureView::Shape::k3d;
  footprint.border = access.border;
  // Probes may lie beside a face; they stay on it.
  const auto coordinate = [&](int axis) {
    return is_cube ? Clamp(coordinates[axis], 0.0f, 1.0f) : coordinates[axis];
  };
  footprint.x = FindNeighbours(coordinate(0), mode(0), found.width, is_linear);
  footprint.y = FindNeighbours(coordinate(1), mode(1), found.height, is_linear);
  if (footprint.is_3d) {
    footprint.z = FindNeighbours(coordinates[2], mode(2), found.depth, is_linear);
  }
  access.read(footprint, texel);
  if (!is_cube || !is_linear) return;
  const Words is_at_edge = footprint.x.first_outside | footprint.x.second_outside |
                           footprint.y.first_outside | footprint.y.second_outside;
  if (!(SignBits(is_at_edge) & lanes)) return;
  Floats across[4];
  ReadAcrossFaces(access, level, slice, found.width, footprint.x, footprint.y, across);
  for (int i = 0; i < 4; ++i) texel[i] = Choose(is_at_edge, across[i], texel[i]);
}

// Lanes may be at different levels and in different slices: each kind has its turn.
inline void SampleAt(const Access& access, const Floats* coordinates, Words slices, Floats lod,
                     uint32_t lanes, Floats* texel) {
  const Sampler& sampler = access.sampler;
  const auto last_level = static_cast<float>(access.view.level_count - 1);
  lod = Clamp(Clamp(lod, sampler.min_lod, sampler.max_lod), 0.0f, last_level);
  const Words magnifies = (Words)(lod <= 0.0f);
  const Words is_linear = Select(magnifies, Broadcast(uint32_t{sampler.magnifies_linearly}),
                                 Broadcast(uint32_t{sampler.minifies_linearly}));
  lod = Nearest(lod * 256.0f) * (1.0f / 256.0f);
  const Floats level = Floor(sampler.blends_levels ? lod : lod + 0.5f);
  const Floats weight = sampler.blends_levels ? lod - level : Broadcast(0.0f);
  const Words kinds = slices << 8 | RawFloatToInt(level) << 1 | is_linear;
  const auto read = [&](uint32_t kind, uint32_t members, Floats* found) {
    const uint32_t number = kind >> 1 & 0x7F;
    ReadLevel(access, number, kind >> 8, kind & 1, coordinates, members, found);
    if (!(SignBits((Words)(weight > 0.0f)) & members)) return;
    Floats next[4];
    ReadLevel(access, number + 1, kind >> 8, kind & 1, coordinates, members, next);
    for (int i = 0; i < 4; ++i) found[i] = Mix(found[i], next[i], weight);
  };
  const uint32_t first_kind = kinds[__builtin_ctz(lanes)];
  const uint32_t alike = SignBits((Words)(kinds == first_kind)) & lanes;
  read(first_kind, alike, texel);
  lanes &= ~alike;
  while (lanes) {
    const uint32_t kind = kinds[__builtin_ctz(lanes)];
    const Words is_member = (Words)(kinds == kind);
    const uint32_t members = SignBits(is_member) & lanes;
    lanes &= ~members;
    Floats found[4];
    read(kind, members, found);
    for (int i = 0; i < 4; ++i) texel[i] = Choose(is_member, found[i], texel[i]);
  }
}

struct Place {
  Floats coordinates[3];
  Words slices;
  // Per pixel, in coordinates.
  Floats x_gradient[3];
  Floats y_gradient[3];
  // Squares of their lengths in texels.
  Floats x_length;
  Floats y_length;
};

// Without gradients only coordinates and slices are filled in.
template <bool kHasGradients>
inline Place FindPlace(const TexelRequest& request, int part) {
  const TextureView& view = *request.view;
  const bool is_cube = view.shape == TextureView::Shape::kCube;
  const int axis_count = view.shape == TextureView::Shape::k3d ? 3 : 2;
  Place place;
  place.slices = Words{};
  for (int i = 0; i < 3; ++i) {
    place.coordinates[i] = Load<Floats>(request.coordinates[i], part);
    if constexpr (kHasGradients) {
      place.x_gradient[i] = Load<Floats>(request.x_gradients[i], part);
      place.y_gradient[i] = Load<Floats>(request.y_gradients[i], part);
    }
  }
  if (is_cube) {
    const CubePlace center = Project(place.coordinates, place.coordinates);
    const Floats scale = 0.5f / center.major;
    const Floats u = center.u * scale;
    const Floats v = center.v * scale;
    for (Floats* gradient : {place.x_gradient, place.y_gradient}) {
      if constexpr (!kHasGradients) break;
      const CubePlace change = Project(place.coordinates, gradient);
      gradient[0] = (change.u * 0.5f - u * change.major) / center.major;
      gradient[1] = (change.v * 0.5f - v * change.major) / center.major;
    }
    place.coordinates[0] = u + 0.5f;
    place.coordinates[1] = v + 0.5f;
    place.slices = center.face;
  } else if (axis_count == 2) {
    const auto last = static_cast<float>(view.slice_count - 1);
    place.slices = RawFloatToInt(Clamp(Nearest(place.coordinates[2]), 0.0f, last));
  }
  if constexpr (!kHasGradients) return place;
  place.x_length = place.y_length = Floats{};
  for (int i = 0; i < axis_count; ++i) {
    const auto size = static_cast<float>(view.size[i]);
    const Floats x = place.x_gradient[i] * size;
    const Floats y = place.y_gradient[i] * size;
    place.x_length += x * x;
    place.y_length += y * y;
  }
  return place;
}

inline void StoreMapped(const TexelRequest& request, int part, const Floats* texel) {
  for (int i = 0; i < 4; ++i) {
    const uint8_t source = request.view->mapping[i];
    const Floats value =
        source < 4 ? texel[source] : Broadcast(source == TextureView::kOne ? 1.0f : 0.0f);
    Store(request.texels[i], part, (Words)value);
  }
}

inline void Sample(const TexelRequest& request) {
  const TextureView& view = *request.view;
  const Sampler& sampler = *request.sampler;
  const bool has_border = sampler.address[0] == AddressMode::kBorder ||
                          sampler.address[1] == AddressMode::kBorder ||
                          sampler.address[2] == AddressMode::kBorder;
  const bool is_cube = view.shape == TextureView::Shape::kCube;
  const Access access = {view, sampler, FindReader(view.texel_format),
                         has_border && !is_cube ? sampler.border : nullptr};
  for (int part = 0; part < kParts; ++part) {
    const uint32_t lanes = request.lanes >> (part * kVectorWidth) & kPartLanes;
    if (!lanes) continue;
    Floats texel[4]{};
    if (!access.read) {
      StoreMapped(request, part, texel);
      continue;
    }
    if (request.level) {
      const Place place = FindPlace<false>(request, part);
      SampleAt(access, place.coordinates, place.slices, Load<Floats>(request.level, part), lanes,
               texel);
      StoreMapped(request, part, texel);
      continue;
    }
    const Place place = FindPlace<true>(request, part);
    if (sampler.most_probes == 1) {
      const Floats length = RawMax(place.x_length, place.y_length);
      SampleAt(access, place.coordinates, place.slices, Log2(length) * 0.5f + sampler.lod_bias,
               lanes, texel);
    } else {
      // Several probes along the longer gradient, each as wide as the shorter one.
      const Words is_x_longer = (Words)(place.x_length >= place.y_length);
      const Floats longer = Choose(is_x_longer, place.x_length, place.y_length);
      const Floats shorter = Choose(is_x_longer, place.y_length, place.x_length);
      const Floats ratio = SquareRoot(longer / RawMax(shorter, Broadcast(1e-12f)));
      const Floats probes = Clamp(Nearest(ratio), 1.0f, sampler.most_probes);
      const Floats lod = Log2(longer / (probes * probes)) * 0.5f + sampler.lod_bias;
      for (int i = 0; i < sampler.most_probes; ++i) {
        const uint32_t wanted = SignBits((Words)(probes > static_cast<float>(i))) & lanes;
        if (!wanted) break;
        const Floats step = (static_cast<float>(i) + 0.5f) / probes - 0.5f;
        Floats coordinates[3];
        for (int axis = 0; axis < 3; ++axis) {
          const Floats gradient =
              Choose(is_x_longer, place.x_gradient[axis], place.y_gradient[axis]);
          coordinates[axis] = place.coordinates[axis] + gradient * step;
        }
        Floats probe[4];
        SampleAt(access, coordinates, place.slices, lod, wanted, probe);
        const Words is_wanted = (Words)(probes > static_cast<float>(i));
        for (int j = 0; j < 4; ++j) {
          texel[j] += (Floats)((Words)probe[j] & is_wanted);
        }
      }
      for (Floats& component : texel) component /= probes;
    }
    StoreMapped(request, part, texel);
  }
}

inline void QueryLevel(const TexelRequest& request) {
  const Sampler& sampler = *request.sampler;
  const auto last_level = static_cast<float>(request.view->level_count - 1);
  for (int part = 0; part < kParts; ++part) {
    const Place place = FindPlace<true>(request, part);
    const Floats lod = Log2(RawMax(place.x_length, place.y_length)) * 0.5f + sampler.lod_bias;
    const Floats clamped = Clamp(Clamp(lod, sampler.min_lod, sampler.max_lod), 0.0f, last_level);
    const Floats values[4] = {clamped, lod, {}, {}};
    for (int i = 0; i < 4; ++i) Store(request.texels[i], part, (Words)values[i]);
  }
}

// Lanes may be at different levels and in different slices here, too.
inline void LoadTexels(const TexelRequest& request) {
  const TextureView& view = *request.view;
  const ReadFootprint read = FindReader(view.texel_format);
  const bool is_3d = view.shape == TextureView::Shape::k3d;
  // The unused coordinate of a texture without slices holds anything.
  const bool has_slices = !is_3d && view.slice_count > 1;
  for (int part = 0; part < kParts; ++part) {
    const Words x = Load<Words>(request.coordinates[0], part);
    const Words y = Load<Words>(request.coordinates[1], part);
    const Words depth = Load<Words>(request.coordinates[2], part);
    const Words levels = Load<Words>(request.level_numbers, part);
    const Words slices = has_slices ? depth : Words{};
    const Words z = is_3d ? depth : Words{};
    const Words is_there =
        (Words)(levels < uint32_t{view.level_count}) & (Words)(slices < uint32_t{view.slice_count});
    uint32_t lanes = SignBits(is_there) & request.lanes >> (part * kVectorWidth) & kPartLanes;
    Words texels[4]{};
    while (lanes) {
      const int first = __builtin_ctz(lanes);
      const uint32_t level = levels[first];
      const uint32_t slice = slices[first];
      const Words is_alike = (Words)(levels == level) & (Words)(slices == slice);
      lanes &= ~SignBits(is_alike);
      Footprint footprint{};
      const LevelTexels& found = footprint.level;
      FindLevel(view, level, slice, footprint.level);
      const Words is_inside = is_alike & (Words)(x < found.width) & (Words)(y < found.height) &
                              (Words)(z < found.depth);
      footprint.x.first = x & is_inside;
      footprint.y.first = y & is_inside;
      footprint.z.first = z & is_inside;
      Floats texel[4];
      read(footprint, texel);
      for (int i = 0; i < 4; ++i) {
        const uint8_t source = view.mapping[i];
        const Floats value =
            source < 4 ? texel[source] : Broadcast(source == TextureView::kOne ? 1.0f : 0.0f);
        texels[i] |= (Words)value & is_inside;
      }
    }
    for (int i = 0; i < 4; ++i) Store(request.texels[i], part, texels[i]);
  }
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
