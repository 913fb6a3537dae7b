// Samples textures: chooses faces, levels and probes, and mixes what their filters find. See
// texels.h.
#pragma once

#include <initializer_list>

#include "filter_kernel.h"

namespace compat::d3d12 {
// The two builds of this header define the same inline functions for different instruction sets. A
// namespace for each keeps the linker from merging them, which could run AVX2 code on a processor
// without it.
inline namespace COMPAT_INSTRUCTION_SET {

// Exact for powers of two, elsewhere within 1/8000.
inline Floats Log2(Floats value) {
  // Splits the float into exponent and mantissa. The curve is multiplied by t and t - 1, so it
  // vanishes at both ends of an octave and the pieces join: 3 is 1 + 0.5 + 0.0849 = 1.5849. Zero
  // gives -127 instead of minus infinity, which later clamps to the most detailed level. Negative
  // values are not handled, as their sign would land in the exponent.
  const Words bits = (Words)value;
  const Floats exponent = IntToFloat((bits >> 23) - 127);
  const Floats t = (Floats)((bits & 0x7FFFFF) | 0x3F800000) - 1.0f;
  const Floats curve = (t * -0.0821306f + 0.2390582f) * t - 0.4387257f;
  return exponent + t + t * (t - 1.0f) * curve;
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
  // Ties go to z, then y, then x, so each lane gets exactly one face even on an edge.
  const Words is_z = (Words)(z >= x) & (Words)(z >= y);
  const Words is_y = ~is_z & (Words)(y >= x);
  const Floats normal = Choose(is_z, direction[2], Choose(is_y, direction[1], direction[0]));
  // Just the sign bit, so that an exclusive or with it negates a value where the face is a
  // negative one.
  const Words sign = (Words)normal & 0x80000000;
  const auto flip = [&](Floats value, Words by) { return (Floats)((Words)value ^ by); };
  const Words minus = Broadcast(0x80000000u);
  CubePlace place;
  // Positive faces are 0, 2 and 4, the negative ones follow them. The direction (0.2, -1, 0.5)
  // gives face 3, and projecting it on itself gives u 0.2, v -0.5 and major 1.
  place.face = Select(is_z, Broadcast(4u), Select(is_y, Broadcast(2u), Words{})) + (sign >> 31);
  place.u =
      Choose(is_z, flip(vector[0], sign), Choose(is_y, vector[0], flip(vector[2], sign ^ minus)));
  place.v = Choose(is_y, flip(vector[2], sign), flip(vector[1], minus));
  // Positive for the direction itself, but a gradient that points away from the face gets a
  // negative one.
  place.major = flip(Choose(is_z, vector[2], Choose(is_y, vector[1], vector[0])), sign);
  return place;
}

// What the parts of one access share.
struct Access {
  Access(const TextureView& view, const Sampler& sampler, ComponentMask components)
      : view(view), sampler(sampler), sources(SourcesOf(view, components)) {
    const auto has_border = [&](int axis) { return sampler.address[axis] == AddressMode::kBorder; };
    const bool is_cube = view.shape == TextureView::Shape::kCube;
    // A cube has no border: beyond an edge come the texels of the next face.
    if (!is_cube && (has_border(0) || has_border(1) || has_border(2))) border = sampler.border;
    const bool is_flat =
        view.shape == TextureView::Shape::kArray && !has_border(0) && !has_border(1);
    // For integer formats both readers stay null, and SampleParts then leaves the texel at zero.
    WithFormat(view.texel_format, [&]<typename Format>(Format) {
      if constexpr (!Format::kIsInteger) {
        read = ReadFootprint<Format>;
        if (is_flat) read_flat = ReadFlat<Format>;
      }
    });
  }

  // Remembers the last even and the last odd one.
  const LevelTexels& Level(uint32_t level, uint32_t slice) const {
    // Blending reads a level and the next one, of which one is even and one odd, so they do not
    // push each other out. Slice 3 of level 5 has the kind 0x305 and sits in entry 1. The
    // reference is good until another level of the same parity is asked for.
    auto& [kind, texels] = known_levels[level % 2];
    if (const uint32_t wanted = slice << 8 | level; kind != wanted) {
      kind = wanted;
      FindLevel(view, level, slice, texels);
    }
    return texels;
  }

  // Only referred to, so view and sampler have to outlive the access.
  const TextureView& view;
  const Sampler& sampler;
  const ComponentMask sources;
  const float* border = nullptr;
  // Null for formats of integers, which have nothing between them.
  FootprintReader read = nullptr;
  FlatReader read_flat = nullptr;  // Null where it is not enough.
  // Written from a const method without a lock, which works because each sampling call makes its
  // own Access on the stack.
  mutable struct {
    uint32_t kind = ~0u;
    LevelTexels texels;
  } known_levels[2];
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
  // For a size of 4, column -1 is at -5 and is clamped to the edge at -4.
  const Floats over_u = IntToFloat(x * 2 + 1) - half;
  const Floats over_v = IntToFloat(y * 2 + 1) - half;
  const Floats u = Clamp(over_u, -half, half);
  const Floats v = Clamp(over_v, -half, half);
  // Past an edge the direction is pulled in by half a texel, so the clamped coordinate becomes the
  // largest component and Project picks the neighbouring face. On face 0 of size 4, column -1 and
  // row 1 give the direction (3, 1, 4), which is column 3, row 1 of face 4.
  const Floats away =
      Choose((Words)(u != over_u) | (Words)(v != over_v), Broadcast(half - 1.0f), Broadcast(half));
  const float sign = face & 1 ? -1.0f : 1.0f;
  const Floats directions[3][3] = {
      {away * sign, -v, u * -sign}, {u, away * sign, v * sign}, {u * sign, -v, away * sign}};
  const Floats* direction = directions[face / 2];
  const CubePlace place = Project(direction, direction);
  // Undoes the step to two units per texel. No division by `major` is needed: it equals half here,
  // on the old face as on the new one.
  const auto number = [&](Floats way) {
    return Clamp(RawFloatToInt((way + (half - 1.0f)) * 0.5f), 0, static_cast<int>(size) - 1);
  };
  return {place.face, number(place.u), number(place.v)};
}

// As where all four texels lie on one face, but where three faces meet there are only three, which
// stand for the fourth as well.
inline void ReadAcrossFaces(const Access& access, uint32_t level, uint32_t face, uint32_t size,
                            const Neighbours& x, const Neighbours& y, Floats* texel) {
  // FindNeighbours has already clamped the outside texels back onto the face, so their real places
  // are restored. As the coordinates are within 0 to 1, a first one can only be outside at -1 and
  // a second one only at `size`.
  const Words columns[2] = {Select(x.first_outside, Broadcast(~0u), x.first),
                            Select(x.second_outside, Broadcast(size), x.second)};
  const Words rows[2] = {Select(y.first_outside, Broadcast(~0u), y.first),
                         Select(y.second_outside, Broadcast(size), y.second)};
  Floats texels[4][4]{};
  Words missing[4];
  for (int i = 0; i < 4; ++i) {
    // Outside on both axes is beyond a corner of the cube, where no texel exists.
    missing[i] =
        (i & 1 ? x.second_outside : x.first_outside) & (i & 2 ? y.second_outside : y.first_outside);
    const CubeTexels places = FindOnCube(face, columns[i & 1], rows[i >> 1], size);
    uint32_t lanes = SignBits(~missing[i]);
    // A reader takes one slice at a time, so the lanes are handled face by face, each round
    // removing those that share the first remaining lane's face.
    while (lanes) {
      const uint32_t found_face = places.face[__builtin_ctz(lanes)];
      const Words is_member = (Words)(places.face == found_face) & ~missing[i];
      lanes &= ~SignBits(is_member);
      Footprint footprint{};
      FindLevel(access.view, level, found_face, footprint.level);
      // Lanes of other faces read texel 0, which is within the level, and their result is dropped
      // below.
      footprint.x.first = places.x & is_member;
      footprint.y.first = places.y & is_member;
      Floats read[4];
      access.read(footprint, read);
      for (int j = 0; j < 4; ++j) texels[i][j] = Choose(is_member, read[j], texels[i][j]);
    }
  }
  for (int j = 0; j < 4; ++j) {
    // The missing texel was left at 0, so the sum of four is that of the three real ones. Lanes
    // without a missing texel do not use the mean.
    const Floats mean = (texels[0][j] + texels[1][j] + texels[2][j] + texels[3][j]) / 3.0f;
    for (int i = 0; i < 4; ++i) texels[i][j] = Choose(missing[i], mean, texels[i][j]);
    texel[j] = Mix(Mix(texels[0][j], texels[1][j], x.weight),
                   Mix(texels[2][j], texels[3][j], x.weight), y.weight);
  }
}

[[gnu::noinline]] inline void ReadAnyLevel(const Access& access, uint32_t level, uint32_t slice,
                                           bool is_linear, const Floats* coordinates,
                                           uint32_t lanes, Floats* texel) {
  Footprint footprint;
  const LevelTexels& found = footprint.level;
  footprint.level = access.Level(level, slice);
  const bool is_cube = access.view.shape == TextureView::Shape::kCube;
  // Border mode makes FindNeighbours report which texels are outside. No border colour gets in, as
  // the access of a cube has none.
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
  // Otherwise z keeps its zeros and adds nothing to the texel numbers.
  if (footprint.is_3d) {
    footprint.z = FindNeighbours(coordinates[2], mode(2), found.depth, is_linear);
  }
  access.read(footprint, texel);
  // Without a linear filter the face alone is enough: a coordinate of 1 points at column `width`,
  // which FindNeighbours has clamped to the last texel.
  if (!is_cube || !is_linear) return;
  const Words is_at_edge = footprint.x.first_outside | footprint.x.second_outside |
                           footprint.y.first_outside | footprint.y.second_outside;
  // Crossing faces costs at least four more reads, so it is left out unless a lane in use needs
  // it.
  if (!(SignBits(is_at_edge) & lanes)) return;
  Floats across[4];
  ReadAcrossFaces(access, level, slice, found.width, footprint.x, footprint.y, across);
  for (int i = 0; i < 4; ++i) texel[i] = Choose(is_at_edge, across[i], texel[i]);
}

inline void ReadLevel(const Access& access, uint32_t level, uint32_t slice, bool is_linear,
                      const Floats* coordinates, uint32_t lanes, Floats* texel) {
  if (!access.read_flat)
    return ReadAnyLevel(access, level, slice, is_linear, coordinates, lanes, texel);
  access.read_flat(access.Level(level, slice), access.sampler, is_linear, coordinates, lanes,
                   access.sources, texel);
}

// Lanes may be at different levels and in different slices: each kind has its turn.
inline void SampleAt(const Access& access, const Floats* coordinates, Words slices, Floats lod,
                     uint32_t lanes, Floats* texel) {
  // Needs at least one lane in `lanes`, since the search for the first one is undefined for zero.
  const Sampler& sampler = access.sampler;
  const auto last_level = static_cast<float>(access.view.level_count - 1);
  // The view's levels have the last word, so a sampler cannot lead to a level that does not exist.
  lod = Clamp(Clamp(lod, sampler.min_lod, sampler.max_lod), 0.0f, last_level);
  // Decided before the rounding below, so a level of 0.001 already uses the minifying filter,
  // although it reads level 0.
  const Words magnifies = (Words)(lod <= 0.0f);
  const Words is_linear = Select(magnifies, Broadcast(uint32_t{sampler.magnifies_linearly}),
                                 Broadcast(uint32_t{sampler.minifies_linearly}));
  // Close to a whole level the weight becomes exactly 0 and the second read falls away: 1.999
  // turns into 2. A weight above 0 also means that the level is below the last, so the next one
  // exists.
  lod = Nearest(lod * 256.0f) * (1.0f / 256.0f);
  const Floats level = Floor(sampler.blends_levels ? lod : lod + 0.5f);
  const Floats weight = sampler.blends_levels ? lod - level : Broadcast(0.0f);
  // The filter is in bit 0, the level in bits 1 to 7 and the slice above them: slice 2, level 3
  // and linear make 519.
  const Words kinds = slices << 8 | RawFloatToInt(level) << 1 | is_linear;
  const auto read = [&](uint32_t kind, uint32_t members, Floats* found) {
    const uint32_t number = kind >> 1 & 0x7F;
    ReadLevel(access, number, kind >> 8, kind & 1, coordinates, members, found);
    // The others must not see the next level, which may be infinite, for their neighbours' sake.
    const Words is_between = (Words)(weight > 0.0f);
    if (!(SignBits(is_between) & members)) return;
    Floats next[4];
    ReadLevel(access, number + 1, kind >> 8, kind & 1, coordinates, members, next);
    for (int i = 0; i < 4; ++i) {
      found[i] = Choose(is_between, Mix(found[i], next[i], weight), found[i]);
    }
  };
  const uint32_t first_kind = kinds[__builtin_ctz(lanes)];
  const uint32_t alike = SignBits((Words)(kinds == first_kind)) & lanes;
  // The first kind writes straight to the result, as often all lanes are of it. What it leaves in
  // the other lanes is replaced by their own kinds, so it has to come first.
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
  // The face of a cube, the slice of an array, or 0 for a 3D texture.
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
inline Place FindPlace(const TextureView& view, const TextureAccess& request, int part) {
  const bool is_cube = view.shape == TextureView::Shape::kCube;
  const int axis_count = view.shape == TextureView::Shape::k3d ? 3 : 2;
  Place place;
  place.slices = Words{};
  for (int i = 0; i < 3; ++i) {
    place.coordinates[i] = Load<Floats>(*request.coordinates[i], part);
    if constexpr (kHasGradients) {
      place.x_gradient[i] = Load<Floats>(*request.x_gradients[i], part);
      place.y_gradient[i] = Load<Floats>(*request.y_gradients[i], part);
    }
  }
  if (is_cube) {
    // The direction is projected on itself, so `major` is its largest component without the sign.
    // Dividing by twice that brings the face to -0.5 to 0.5: (2, 0, 1) ends up at 0.25, 0.5 on
    // face 0.
    const CubePlace center = Project(place.coordinates, place.coordinates);
    const Floats scale = 0.5f / center.major;
    const Floats u = center.u * scale;
    const Floats v = center.v * scale;
    for (Floats* gradient : {place.x_gradient, place.y_gradient}) {
      if constexpr (!kHasGradients) break;
      const CubePlace change = Project(place.coordinates, gradient);
      // The quotient rule for u / (2 * major), with `u` already divided. Both gradients need the
      // original direction, so the coordinates are replaced only after this loop.
      gradient[0] = (change.u * 0.5f - u * change.major) / center.major;
      gradient[1] = (change.v * 0.5f - v * change.major) / center.major;
    }
    place.coordinates[0] = u + 0.5f;
    place.coordinates[1] = v + 0.5f;
    place.slices = center.face;
  } else if (axis_count == 2) {
    const auto last = static_cast<float>(view.slice_count - 1);
    // The third coordinate of an array is a slice number and not a fraction: 7.2 in an array of 4
    // takes slice 3.
    place.slices = RawFloatToInt(Clamp(Nearest(place.coordinates[2]), 0.0f, last));
  }
  if constexpr (!kHasGradients) return place;
  // Left as squares, because halving the logarithm later does the work of the root.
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

// How an access goes along the longer gradient: with several probes, each as wide as the shorter
// one as far as their number allows.
struct Probes {
  Words is_x_longer;
  // A whole number from 1 to the sampler's most probes.
  Floats count;
  // With the bias, but not yet within the limits of sampler and view.
  Floats lod;
};

inline Probes FindProbes(const Place& place, const Sampler& sampler) {
  Probes probes;
  probes.is_x_longer = (Words)(place.x_length >= place.y_length);
  const Floats longer = Choose(probes.is_x_longer, place.x_length, place.y_length);
  const Floats shorter = Choose(probes.is_x_longer, place.y_length, place.x_length);
  // The least divisor keeps a shorter gradient of zero from dividing by zero. If both are zero the
  // ratio is 0 and the clamp makes it one probe.
  const Floats ratio = SquareRoot(longer / RawMax(shorter, Broadcast(1e-12f)));
  probes.count = Clamp(Nearest(ratio), 1.0f, sampler.most_probes);
  // Gradients of 8 and 2 texels have the squares 64 and 4, so four probes and level 1. If the
  // sampler allows just two probes, each has to be wider, which gives level 2.
  probes.lod = Log2(longer / (probes.count * probes.count)) * 0.5f + sampler.lod_bias;
  return probes;
}

inline void SampleProbes(const Access& access, const Place& place, uint32_t lanes, Floats* texel) {
  const Sampler& sampler = access.sampler;
  const Probes probes = FindProbes(place, sampler);
  for (int i = 0; i < sampler.most_probes; ++i) {
    // Lanes may want different numbers of probes; those that have theirs drop out, and the loop
    // ends once none is left.
    const Words is_wanted = (Words)(probes.count > static_cast<float>(i));
    const uint32_t wanted = SignBits(is_wanted) & lanes;
    if (!wanted) break;
    // Spreads the probes evenly around the middle: four of them are at -0.375, -0.125, 0.125 and
    // 0.375 of the gradient.
    const Floats step = (static_cast<float>(i) + 0.5f) / probes.count - 0.5f;
    Floats coordinates[3];
    for (int axis = 0; axis < 3; ++axis) {
      const Floats gradient =
          Choose(probes.is_x_longer, place.x_gradient[axis], place.y_gradient[axis]);
      coordinates[axis] = place.coordinates[axis] + gradient * step;
    }
    Floats probe[4];
    SampleAt(access, coordinates, place.slices, probes.lod, wanted, probe);
    for (int j = 0; j < 4; ++j) {
      // Adds to what is there, so `texel` has to start at zero. The mask turns the results of
      // finished lanes, which mean nothing, into 0.
      texel[j] += (Floats)((Words)probe[j] & is_wanted);
    }
  }
  for (int i = 0; i < 4; ++i) texel[i] /= probes.count;
}

inline Floats LevelOf(const Place& place, const Sampler& sampler) {
  // The same choice as in SampleGradient, so that a query gives the level that sampling uses.
  if (sampler.most_probes > 1) return FindProbes(place, sampler).lod;
  // A square of 16 is 4 texels per pixel, and half its logarithm is level 2.
  return Log2(RawMax(place.x_length, place.y_length)) * 0.5f + sampler.lod_bias;
}

// `sample` finds the texels of a part, which are 0 before.
template <typename Sample>
inline void SampleParts(const Access& access, const TextureAccess& request, Sample sample) {
  ForEachPart(request.lanes, [&](int part) {
    const uint32_t lanes = LanesOfPart(request.lanes, part);
    // Parts without lanes are skipped, as SampleAt must have one.
    if (!lanes) return;
    Floats texel[4]{};
    // Without a reader the zeros still go through MapComponent.
    if (access.read) sample(part, lanes, texel);
    for (int i = 0; i < 4; ++i) {
      if (!(request.components >> i & 1)) continue;
      Store((*request.texels)[i], part, MapComponent(access.view, texel, i));
    }
  });
}

// With one picture and one filter there is nothing to choose.
inline bool HasNoChoice(const Access& access) {
  // With one level and one slice, neither lod nor slice can change the result, so both need not be
  // computed. SampleGradient also asks for a single probe, since several would spread over the
  // level.
  return access.read_flat && access.view.level_count == 1 && access.view.slice_count == 1 &&
         access.sampler.magnifies_linearly == access.sampler.minifies_linearly;
}

// As in the plain areas of an interface, which are drawn with one texel.
inline bool IsOnePlace(const TextureAccess& request) {
  const Lanes& u = *request.coordinates[0];
  const Lanes& v = *request.coordinates[1];
  // One result is stored for all lanes, so all must be in use. Comparing the first lane with the
  // last turns most other requests away before the full check.
  if (request.lanes != kAllLanes || u.words[0] != u.words[kLaneCount - 1]) return false;
  Words differences{};
  for (int part = 0; part < kParts; ++part) {
    // Compares bits and not numbers: 0 and -0 count as different, which costs speed but not
    // correctness.
    differences |= (Load<Words>(u, part) ^ u.words[0]) | (Load<Words>(v, part) ^ v.words[0]);
  }
  return !SignBits((Words)(differences != 0));
}

inline void SampleOnlyLevel(const Access& access, const TextureAccess& request) {
  const auto read = [&](int part, uint32_t lanes, Floats* texel) {
    const Floats coordinates[3] = {Load<Floats>(*request.coordinates[0], part),
                                   Load<Floats>(*request.coordinates[1], part)};
    ReadLevel(access, 0, 0, access.sampler.magnifies_linearly, coordinates, lanes, texel);
  };
  if (!IsOnePlace(request)) return SampleParts(access, request, read);
  Floats texel[4];
  // One part is sampled, and its value serves all the others.
  read(0, LanesOfPart(kAllLanes, 0), texel);
  for (int i = 0; i < 4; ++i) {
    const Floats value = MapComponent(access.view, texel, i);
    for (int part = 0; part < kParts; ++part) Store((*request.texels)[i], part, value);
  }
}

inline void SampleLevel(const TextureView& view, const Sampler& sampler,
                        const TextureAccess& request) {
  const Access access(view, sampler, request.components);
  if (HasNoChoice(access)) return SampleOnlyLevel(access, request);
  SampleParts(access, request, [&](int part, uint32_t lanes, Floats* texel) {
    const Place place = FindPlace<false>(view, request, part);
    SampleAt(access, place.coordinates, place.slices, Load<Floats>(*request.level, part), lanes,
             texel);
  });
}

inline void SampleGradient(const TextureView& view, const Sampler& sampler,
                           const TextureAccess& request) {
  const Access access(view, sampler, request.components);
  if (HasNoChoice(access) && sampler.most_probes == 1) return SampleOnlyLevel(access, request);
  SampleParts(access, request, [&](int part, uint32_t lanes, Floats* texel) {
    const Place place = FindPlace<true>(view, request, part);
    // The level limits are applied inside SampleAt, for each probe as for a single access.
    if (sampler.most_probes > 1) return SampleProbes(access, place, lanes, texel);
    SampleAt(access, place.coordinates, place.slices, LevelOf(place, sampler), lanes, texel);
  });
}

inline void QueryLevel(const TextureView& view, const Sampler& sampler,
                       const TextureAccess& request) {
  const auto last_level = static_cast<float>(view.level_count - 1);
  ForEachPart(request.lanes, [&](int part) {
    const Floats lod = LevelOf(FindPlace<true>(view, request, part), sampler);
    // The same two clamps in the same order as in SampleAt; the second result is the value before
    // them.
    const Floats clamped = Clamp(Clamp(lod, sampler.min_lod, sampler.max_lod), 0.0f, last_level);
    const Floats values[4] = {clamped, lod, {}, {}};
    for (int i = 0; i < 4; ++i) Store((*request.texels)[i], part, values[i]);
  });
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
