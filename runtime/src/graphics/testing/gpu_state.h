// The state of the console's GPU as records for cmd::Stream::Set. A record that is left at its
// defaults does the ordinary thing, so a test names only what it is about:
//
//   stream.Set(cmd::Blend{.source = BlendFactor::kSrcAlpha, .dest = BlendFactor::kOne});
//
// Where their bits go is written down here a second time, on purpose: a position shared with the
// decoder could be wrong in both without any test noticing.
#pragma once

#include <orvane/graphics/registers/xenos.h>

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace orvane::graphics::cmd {

using Float4 = std::array<float, 4>;

// Render targets

struct Surface {
  uint32_t pitch = 0;  // in pixels
  xenos::MsaaSamples samples = xenos::MsaaSamples::k1X;
};

struct ColorTarget {
  uint32_t slot = 0;
  uint32_t base = 0;  // in tiles
  ColorRenderTargetFormat format = ColorRenderTargetFormat::k_8_8_8_8;
  int32_t exponent_bias = 0;
};

struct DepthTarget {
  uint32_t base = 0;
  DepthRenderTargetFormat format = DepthRenderTargetFormat::kD24S8;
};

// Sets every record of this file, but for fetch constants and Copy, for plain drawing into one
// colour target: the viewport and the scissors cover it; nothing is culled, blended or tested.
struct Target {
  uint32_t width = 64;
  uint32_t height = 64;
  ColorRenderTargetFormat format = ColorRenderTargetFormat::k_8_8_8_8;
  xenos::MsaaSamples samples = xenos::MsaaSamples::k1X;
  DepthRenderTargetFormat depth_format = DepthRenderTargetFormat::kD24S8;
  uint32_t color_base = 0;
  std::optional<uint32_t> depth_base;  // after the colour
};

// Output

struct StencilFace {
  xenos::CompareFunction function = xenos::CompareFunction::kAlways;
  xenos::StencilOp fail = xenos::StencilOp::kKeep;
  xenos::StencilOp pass = xenos::StencilOp::kKeep;
  xenos::StencilOp depth_fail = xenos::StencilOp::kKeep;
  uint8_t reference = 0;
  uint8_t read_mask = 0xFF;
  uint8_t write_mask = 0xFF;
};

// A test that has no value is off.
struct DepthStencil {
  std::optional<xenos::CompareFunction> depth;
  bool depth_write = true;
  std::optional<StencilFace> stencil;
  std::optional<StencilFace> back_stencil;
};

struct Blend {
  uint32_t slot = 0;
  xenos::BlendFactor source = xenos::BlendFactor::kOne;
  xenos::BlendFactor dest = xenos::BlendFactor::kZero;
  xenos::BlendOp op = xenos::BlendOp::kAdd;
  // As the colour's.
  std::optional<xenos::BlendFactor> alpha_source;
  std::optional<xenos::BlendFactor> alpha_dest;
  std::optional<xenos::BlendOp> alpha_op;
};

struct BlendConstant {
  Float4 color{};
};

struct ColorMask {
  uint32_t components = 0xFFFF;  // four bits for each target
};

struct AlphaTest {
  std::optional<xenos::CompareFunction> function;
  float reference = 0;
  bool alpha_to_mask = false;
  uint8_t alpha_to_mask_offsets = 0xAA;
};

// Rasterization

// Without the right column and the bottom row.
struct Rectangle {
  int32_t left = 0;
  int32_t top = 0;
  int32_t right = 0;
  int32_t bottom = 0;
};

struct Scissor {
  Rectangle area = {0, 0, 8192, 8192};
  bool ignores_window_offset = false;
};

struct ScreenScissor {
  Rectangle area = {0, 0, 8192, 8192};
};

struct WindowOffset {
  int32_t x = 0;
  int32_t y = 0;
};

// Shaders give positions in clip space, with +y at the top.
struct Viewport {
  float x = 0;
  float y = 0;
  float width = 0;
  float height = 0;
  float min_depth = 0;
  float max_depth = 1;
};

// In place of a viewport: shaders give positions in pixels. Also sets Clipping, to disabled.
struct PixelCoordinates {};

struct Clipping {
  bool is_disabled = false;
  bool is_direct3d = true;  // depth from 0, not from -w
  uint32_t user_planes = 0;
  bool user_planes_cull_only = false;
  bool vertex_kill_or = false;
  uint32_t point_mode = 0;
};

struct PixelCenter {
  bool is_at_halves = true;  // games mostly have it at whole numbers
};

struct PolygonOffset {
  float scale = 0;
  float offset = 0;
};

struct Rasterizer {
  bool cull_front = false;
  bool cull_back = false;
  bool front_is_clockwise = false;
  xenos::PolygonType front_type = xenos::PolygonType::kTriangles;
  xenos::PolygonType back_type = xenos::PolygonType::kTriangles;
  std::optional<PolygonOffset> front_offset;
  std::optional<PolygonOffset> back_offset;
  bool offsets_points_and_lines = false;  // by the front's
  bool vertex_window_offset = false;
  std::optional<uint32_t> reset_index;
};

// Diameters in pixels.
struct Points {
  float width = 1;
  float height = 1;
  float min_size = 0;
  float max_size = 4096;
};

// Vertices and shaders

struct IndexRange {
  uint32_t offset = 0;
  uint32_t min = 0;
  uint32_t max = 0xFFFFFF;
};

struct Tessellation {
  std::optional<xenos::TessellationMode> mode;
  float min_level = 0;
  float max_level = 0;
};

struct ShaderState {
  uint32_t vertex_registers = 16;
  uint32_t pixel_registers = 16;
  std::optional<uint32_t> parameter_interpolator;
  xenos::VertexExportMode export_mode = xenos::VertexExportMode::kPositionOnly;
  xenos::SampleControl sample_control = xenos::SampleControl::kCenters;
  uint32_t sampling_pattern = 0;
  uint32_t vertex_constant_base = 0;
  uint32_t pixel_constant_base = 256;
};

struct LoopConstant {
  uint32_t slot = 0;
  uint8_t count = 0;
  uint8_t start = 0;
  int8_t step = 1;
};

// Fetch constants

// Vertex buffers are counted from the end that textures leave free.
inline constexpr uint32_t kDefaultVertexSlot = 95;

struct VertexBuffer {
  std::array<uint32_t, 2> Words() const;

  uint32_t address = 0;
  uint32_t size = 0;  // in bytes
  xenos::Endian endian = xenos::Endian::kSwapBytesIn32;
  xenos::FetchConstantType type = xenos::FetchConstantType::kVertex;
};

// Where a shader exports to: the words of a constant. Each element is four big-endian floats.
struct ExportStream {
  std::array<uint32_t, 4> Words() const;

  uint32_t address = 0;
  uint32_t element_count = 0;
};

// Also what is resolved into, and what is swapped. An Arena gives it its address.
struct Texture {
  std::array<uint32_t, 6> Words() const;

  uint32_t width = 1;
  uint32_t height = 1;
  xenos::TextureFormat format = xenos::TextureFormat::k_8_8_8_8;
  xenos::Endian endian = xenos::Endian::kSwapBytesIn32;
  bool is_tiled = true;
  TextureDimension dimension = TextureDimension::k2D;
  uint32_t depth = 1;  // or the layers of a 2D one; a cube has six by itself

  uint32_t address = 0;
  uint32_t pitch = 0;  // in texels; 0 for the least that does
  uint32_t mip_address = 0;
  uint32_t min_level = 0;
  uint32_t max_level = 0;
  bool has_packed_mips = false;

  std::string swizzle = "xyzw";  // also 0 and 1
  std::array<xenos::TextureSign, 4> signs{};
  int32_t exponent_bias = 0;
  std::array<xenos::ClampMode, 3> clamp{};
  uint32_t border_color = 0;
  TextureFilter mag_filter = TextureFilter::kPoint;
  TextureFilter min_filter = TextureFilter::kPoint;
  TextureFilter mip_filter = TextureFilter::kPoint;
  AnisoFilter aniso_filter = AnisoFilter::kDisabled;
  bool filters_between_layers = false;
  float lod_bias = 0;
  xenos::FetchConstantType type = xenos::FetchConstantType::kTexture;
};

// Resolves

struct Copy {
  static constexpr uint32_t kDepth = 4;

  uint32_t source = 0;            // a colour target's slot, or kDepth
  std::optional<Rectangle> area;  // the destination's size; the same place in both
  xenos::CopySampleSelect samples = xenos::CopySampleSelect::k0;
  xenos::CopyCommand command = xenos::CopyCommand::kConvert;
  int32_t exponent_bias = 0;
  bool swaps_red_and_blue = false;
  uint32_t slice = 0;
  // What the area is filled with afterwards, as it lies in the embedded memory. A colour of 32 bits
  // goes into color_clear alone.
  std::optional<uint32_t> color_clear;
  uint32_t color_clear_lo = 0;
  std::optional<uint32_t> depth_clear;  // depth << 8 | stencil
};

}  // namespace orvane::graphics::cmd
