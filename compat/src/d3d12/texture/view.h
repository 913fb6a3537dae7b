// What a descriptor says about a texture, and about how to sample it.
#pragma once

#include <dxgiformat.h>

#include <cstdint>

namespace compat::d3d12 {

class Resource;
struct Format;

struct TextureView {
  enum class Shape : uint8_t { kArray, k3d, kCube };

  // A component of the texel, or one of these.
  static constexpr uint8_t kZero = 4;
  static constexpr uint8_t kOne = 5;

  Resource* texture = nullptr;     // Null for a view of nothing, whose texels are 0.
  const Format* format = nullptr;  // Of single texels.
  DXGI_FORMAT texel_format = DXGI_FORMAT_UNKNOWN;
  Shape shape = Shape::kArray;
  uint8_t mapping[4] = {0, 1, 2, 3};
  uint8_t first_level = 0;
  uint8_t level_count = 0;
  uint8_t sample_count = 1;
  uint16_t first_slice = 0;
  uint16_t slice_count = 0;
  uint32_t size[3]{};  // Of the first level.
};

enum class AddressMode : uint8_t { kWrap, kMirror, kClamp, kBorder, kMirrorOnce };

// One level of a view, ready to be read or written. The samples of a pixel count as texels in a
// row.
struct LevelTexels {
  uint8_t* texels = nullptr;
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t depth = 0;
  uint32_t row_length = 0;  // In texels.
  uint32_t slice_length = 0;
};

void FindLevel(const TextureView& view, uint32_t level, uint32_t slice, LevelTexels& texels);

}  // namespace compat::d3d12

namespace compat::shader {

struct Sampler {
  d3d12::AddressMode address[3]{};
  bool magnifies_linearly = false;
  bool minifies_linearly = false;
  bool blends_levels = false;
  uint8_t most_probes = 1;  // Along the longer side of a pixel's footprint.
  float lod_bias = 0.0f;
  float min_lod = 0.0f;
  float max_lod = 0.0f;
  float border[4]{};
};

}  // namespace compat::shader
