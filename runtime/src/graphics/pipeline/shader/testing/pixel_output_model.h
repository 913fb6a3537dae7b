// For tests: what the console does with a finished pixel, one sample and one component after the
// other, and the state of the console that decides it.
#pragma once

#include <orvane/graphics/pipeline/shader/system_constants.h>
#include <orvane/graphics/registers/edram_geometry.h>
#include <orvane/graphics/registers/edram_layout.h>
#include <orvane/graphics/registers/value_conversions.h>

#include <array>
#include <cstdint>
#include <optional>
#include <span>

namespace orvane::graphics {

using Rgba = std::array<float, 4>;

// Relations in which a test passes: less, equal, greater.
constexpr uint32_t kLess = 1, kEqual = 2, kGreater = 4, kAlways = 7;

struct StencilSide {
  uint32_t reference = 0;
  uint32_t read_mask = 0xFF;
  uint32_t write_mask = 0xFF;
  uint32_t function = kAlways;  // The reference to the stored value.
  uint32_t on_stencil_fail = 0;
  uint32_t on_pass = 0;
  uint32_t on_depth_fail = 0;
};

struct BlendEquation {
  uint32_t source_factor = 1;
  uint32_t operation = 0;
  uint32_t destination_factor = 0;
};

struct ColorTarget {
  ColorRenderTargetFormat format = ColorRenderTargetFormat::k_8_8_8_8;
  uint32_t base_tile = 0;
  uint32_t write_mask = 0b1111;
  float scale = 1.0f;
  BlendEquation color;
  BlendEquation alpha;
};

struct PixelOutputState {
  // As the host tells it to the shaders.
  SystemConstants MakeConstants() const;

  uint32_t sample_count = 1;  // 1, 2 or 4.
  EdramLayout edram;
  uint32_t pitch_tiles = 1;

  uint32_t alpha_function = kAlways;
  float alpha_reference = 0.0f;
  // Alpha tells how many samples are covered: four offsets of two bits, for pixels in a square.
  std::optional<uint32_t> alpha_to_mask;

  bool has_depth_stencil = false;
  bool is_depth_float = false;
  uint32_t depth_base_tile = 0;
  uint32_t depth_function = kAlways;
  bool writes_depth = false;
  std::array<std::array<float, 2>, 2> polygon_offsets{};  // Front and back: by slope, constant.
  bool has_stencil = false;
  std::array<StencilSide, 2> stencil;

  std::array<ColorTarget, 4> targets;
  Rgba blend_constant{};
};

struct FinishedPixel {
  uint32_t x = 0;
  uint32_t y = 0;
  float depth = 0.0f;  // In the center.
  std::array<float, 2> depth_slopes{};
  bool is_front = true;
  uint32_t host_samples = 1;  // Covered, of four. A guest without multisampling has the first.
  std::array<std::optional<Rgba>, 4> colors;
  std::optional<float> shader_depth;
};

// Returns whether any sample has passed all tests.
bool OutputPixel(const PixelOutputState& state, const FinishedPixel& pixel,
                 std::span<uint32_t> edram);

// The parts of it.
uint32_t GetSampleAddress(const PixelOutputState& state, uint32_t base_tile, uint32_t x, uint32_t y,
                          uint32_t sample, uint32_t words_per_sample, bool is_depth);
// Samples that pass the alpha test and the mask made from alpha.
uint32_t GetAlphaCoverage(const PixelOutputState& state, const FinishedPixel& pixel);
uint64_t PackColor(ColorRenderTargetFormat format, const Rgba& color);
Rgba UnpackColor(ColorRenderTargetFormat format, uint64_t packed);

}  // namespace orvane::graphics
