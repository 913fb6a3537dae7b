// Single texels between memory and lanes, without any filter. See texels.h.
#pragma once

#include "texel_kernel.h"

namespace compat::d3d12 {
// The macro gives each build of this header its own namespace, so templates compiled for different
// instruction sets stay different functions to the linker.
inline namespace COMPAT_INSTRUCTION_SET {

// Lanes may be at different levels and in different slices: each kind has its turn.
template <typename Format>
void LoadTexelsAs(const TextureView& view, const TextureAccess& access) {
  const bool is_3d = view.shape == TextureView::Shape::k3d;
  const uint32_t sample_count = view.sample_count;
  // Coordinates that a texture has no use for hold anything.
  const uint32_t layer_count = is_3d ? view.size[2] : view.slice_count;
  // With a single layer, coordinate 2 is not read and layers stays 0, which passes the check below
  // whatever the caller left there.
  const bool has_layers = is_3d || layer_count > 1;
  const ComponentMask sources = SourcesOf(view, access.components);
  LevelTexels found;
  // No lane that passes the checks has this kind, since its level is below an 8-bit count. So the
  // first such lane looks up its level, and later parts reuse what was found.
  uint64_t found_kind = ~uint64_t{0};
  ForEachPart(access.lanes, [&](int part) {
    const auto coordinate = [&](int i) { return Load<Words>(*access.coordinates[i], part); };
    const Words x = coordinate(0);
    const Words y = coordinate(1);
    const Words layers = has_layers ? coordinate(2) : Words{};
    // Only textures with one sample have a level to choose. The others stay at level 0 and read
    // the sample's number instead.
    const Words levels = sample_count == 1 ? coordinate(3) : Words{};
    const Words samples = sample_count == 1 ? Words{} : Load<Words>(*access.sample, part);
    // A view with level_count 0 lets no lane pass, so FindLevel is not reached and its null
    // texture is not touched.
    const Words is_there = (Words)(levels < uint32_t{view.level_count}) &
                           (Words)(layers < layer_count) & (Words)(samples < sample_count);
    // Lanes that find no texel keep these zeros in all four components, even in one that is mapped
    // to kOne.
    Words texels[4]{};
    // Each turn takes the lowest lane left and serves all that share its level and layer: levels
    // 0, 1, 0, 1 take two turns. That lane is alike to itself, so each turn removes at least one.
    for (uint32_t lanes = SignBits(is_there) & LanesOfPart(access.lanes, part); lanes;) {
      const uint32_t level = levels[__builtin_ctz(lanes)];
      const uint32_t layer = layers[__builtin_ctz(lanes)];
      if (const uint64_t kind = uint64_t{layer} << 32 | level; kind != found_kind) {
        found_kind = kind;
        FindLevel(view, level, is_3d ? 0 : layer, found);
        // The check above used the depth of the first level, and smaller levels may have fewer
        // slices. A width of 0 keeps every lane out, also when a later part meets the same kind
        // again.
        if (is_3d && layer >= found.depth) found.width = 0;
        if (is_3d && found.width)
          found.texels += size_t{layer} * found.slice_length * Format::kSize;
      }
      // A lane of the same level and layer may still ask for a sample that does not exist;
      // is_there leaves it out.
      const Words is_alike = (Words)(levels == level) & (Words)(layers == layer) & is_there;
      const Words is_inside = is_alike & (Words)(x < found.width) & (Words)(y < found.height);
      const uint32_t members = SignBits(is_inside) & lanes;
      lanes &= ~SignBits(is_alike);
      if (!members) continue;
      // Samples lie side by side: with 4 of them, sample 2 of pixel 3 is texel 14 of its row. The
      // masks send lanes without a texel to texel 0, so no position is out of range.
      const typename Format::template Square<1> square(
          found, {(x * sample_count + samples) & is_inside}, {y & is_inside}, members,
          Format::WordsOf(sources));
      Floats texel[4];
      Format::Unpack(square.at[0][0], sources, texel);
      for (int i = 0; i < 4; ++i) {
        // A lane is alike in one turn at most, so OR never mixes two texels.
        texels[i] |= (Words)MapComponent(view, texel, i, Format::kIsInteger) & is_inside;
      }
    }
    for (int i = 0; i < 4; ++i) Store((*access.texels)[i], part, texels[i]);
  });
}

inline void LoadTexels(const TextureView& view, const TextureAccess& access) {
  WithFormat(view.texel_format,
             [&]<typename Format>(Format) { LoadTexelsAs<Format>(view, access); });
}

// All lanes, one after the other. Texels have one or two words.
template <int kSize>
inline void WriteRow(const RawTexels<kSize>& texels, uint8_t* first) {
  if constexpr (kSize == 4) {
    __builtin_memcpy(first, &texels.words[0], kVectorBytes);
  } else {
    for (uint32_t half = 0; half < 2; ++half) {
      // Puts the two words of each texel next to each other. With four lanes the order is 0 4 1 5
      // for the first half and 2 6 3 7 for the second, where 4 and above mean words[1].
      const Words order =
          kLaneNumbers / 2 + kLaneNumbers % 2 * kVectorWidth + half * kVectorWidth / 2;
      const Words words = __builtin_shuffle(texels.words[0], texels.words[1], order);
      __builtin_memcpy(first + half * kVectorBytes, &words, kVectorBytes);
    }
  }
}

template <int kSize>
void WriteTexels(const LevelTexels& level, Words x, Words y, uint32_t lanes,
                 const RawTexels<kSize>& texels) {
  // Has to come before the test for a row: a row that sticks out of the level must not be written
  // whole.
  lanes &= SignBits((Words)(x < level.width) & (Words)(y < level.height));
  const auto place = [&](int lane) {
    // Widened before it is multiplied, as the offset into a large level may not fit into 32 bits.
    return level.texels + (size_t{y[lane]} * level.row_length + x[lane]) * kSize;
  };
  if constexpr (kSize == 4 || kSize == 8) {
    // WriteRow writes every lane from the place of lane 0 on, so this holds only if no lane is
    // missing and x grows by one from lane to lane.
    if (IsRow(x, y, lanes)) return WriteRow(texels, place(0));
  }
  ForEachLane(lanes, [&](int lane) {
    uint32_t words[RawTexels<kSize>::kWordCount];
    for (int i = 0; i < RawTexels<kSize>::kWordCount; ++i) words[i] = texels.words[i][lane];
    // Copies kSize bytes and not whole words, so a texel smaller than a word leaves its neighbour
    // alone.
    __builtin_memcpy(place(lane), words, kSize);
  });
}

// Writes to the view's first level and first slice; only x and y are read from the coordinates.
// The view needs a texture, as FindLevel follows the pointer without a check.
inline void StoreTexels(const TextureView& view, const TextureAccess& access) {
  LevelTexels level;
  FindLevel(view, 0, 0, level);
  WithFormat(view.texel_format, [&]<typename Format>(Format) {
    ForEachPart(access.lanes, [&](int part) {
      WriteTexels(level, Load<Words>(*access.coordinates[0], part),
                  Load<Words>(*access.coordinates[1], part), LanesOfPart(access.lanes, part),
                  Format::Pack(access.texels->data(), part));
    });
  });
}

// Fills as many entries of `packed` as the format's texels have words; the caller provides the
// room.
inline void PackTexels(DXGI_FORMAT format, const Lanes* components, LaneMask lanes, Lanes* packed) {
  WithFormat(format, [&]<typename Format>(Format) {
    ForEachPart(lanes, [&](int part) {
      const typename Format::Raw texels = Format::Pack(components, part);
      for (int i = 0; i < texels.kWordCount; ++i) Store(packed[i], part, texels.words[i]);
    });
  });
}

inline void UnpackTexels(DXGI_FORMAT format, const Lanes* packed, LaneMask lanes,
                         Lanes* components) {
  WithFormat(format, [&]<typename Format>(Format) {
    ForEachPart(lanes, [&](int part) {
      typename Format::Raw texels;
      for (int i = 0; i < texels.kWordCount; ++i) texels.words[i] = Load<Words>(packed[i], part);
      Floats texel[4];
      Format::Unpack(texels, kAllComponents, texel);
      for (int i = 0; i < 4; ++i) Store(components[i], part, texel[i]);
    });
  });
}

template <typename Format>
void LoadBufferAs(const BufferView& view, const Lanes& numbers, LaneMask lanes,
                  ComponentMask wanted, LaneValues& elements) {
  // A rest too short for an element does not count: 10 bytes hold two elements of 4 bytes.
  const uint32_t count = view.size / Format::kSize;
  ForEachPart(lanes, [&](int part) {
    const Words number = Load<Words>(numbers, part);
    const Words is_inside = (Words)(number < count);
    Floats element[4]{};
    // Lanes out of range fetch element 0 and are cleared afterwards, which takes at least one
    // element to be there.
    if (count) {
      Format::Unpack(Format::Raw::Fetch(view.data, number & is_inside, Format::WordsOf(wanted)),
                     wanted, element);
    }
    for (int i = 0; i < 4; ++i) Store(elements[i], part, (Words)element[i] & is_inside);
  });
}

// Picks the instance once, so that loads need not look at the format again. The result is null if
// WithFormat does not call back for the format.
inline decltype(BufferView::load) FindBufferLoad(DXGI_FORMAT format) {
  decltype(BufferView::load) load = nullptr;
  WithFormat(format, [&]<typename Format>(Format) { load = LoadBufferAs<Format>; });
  return load;
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
