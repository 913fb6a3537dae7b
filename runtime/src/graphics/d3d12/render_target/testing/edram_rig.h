// For tests: the whole backend, with direct ways into the embedded framebuffer and into what
// resolves have written on the GPU.
#pragma once

#include <orvane/graphics/d3d12/render_target/d3d12_render_target_cache.h>

#include <random>

#include "edram_model.h"
#include "graphics/d3d12/commands/testing/test_backend.h"

namespace orvane::graphics::d3d12 {

class EdramRig : public TestBackend {
 public:
  // Nothing is read back or presented.
  explicit EdramRig(BackendOptions options);

  D3D12RenderTargetCache& cache();
  const EdramLayout& layout() { return cache().edram_layout(); }
  // On the GPU's thread, in an open submission.
  void Record(const std::function<void()>& function);

  // A stream that draws in pixels with DrawBox.
  cmd::Stream NewDrawing();
  // As a draw to that many rows from the top would, but without one.
  bool Claim(const ModelTarget& target, DepthRenderTargetFormat depth_format, int32_t rows);
  // The cache's part of a draw with the present registers. On the GPU's thread.
  bool Update(uint32_t depth_control, uint32_t color_mask);

  void RestoreSnapshot(const std::vector<uint32_t>& words);
  // Through a trace. Empty when there is none.
  std::vector<uint32_t> DownloadSnapshot();
  ResolvedMemory DownloadResolved(uint32_t address, uint32_t length);
};

// Writes the first two constants to the first two color targets.
cmd::Words ConstantsPixelShader();
// Two triangles, which new drawings do with that shader. The depth is that of the upper left
// corner, and grows by `slope` with every pixel right or down.
cmd::Stream& DrawBox(cmd::Stream& stream, const cmd::Rectangle& area, float depth = 0,
                     float slope = 0);
// Sets the surface, and the target as that of depth or as the first of color.
cmd::Stream& SetTarget(cmd::Stream& stream, const ModelTarget& target,
                       DepthRenderTargetFormat depth_format = DepthRenderTargetFormat::kD24S8);
// A resolve to this only clears.
inline const cmd::Texture kNowhere = {.format = xenos::TextureFormat::k_DXT1};

// The index of the first difference, for messages; the size when there is none.
template <typename T>
size_t FindDifference(const std::vector<T>& a, const std::vector<T>& b) {
  return static_cast<size_t>(std::ranges::mismatch(a, b).in1 - a.begin());
}

class Dice {
 public:
  explicit Dice(uint32_t seed) : random_(seed) {}

  uint32_t Word() { return static_cast<uint32_t>(random_()); }
  std::vector<uint32_t> Words(size_t count);
  uint32_t Below(size_t limit) { return static_cast<uint32_t>(random_() % limit); }
  template <typename Range>
  auto OneOf(const Range& range) {
    return std::data(range)[Below(std::size(range))];
  }
  // Not empty, with corners at multiples of the unit.
  cmd::Rectangle Area(uint32_t width, uint32_t height, uint32_t unit);
  // One that the surface has.
  xenos::CopySampleSelect Samples(xenos::MsaaSamples msaa, bool may_average);

 private:
  std::mt19937 random_;
};

}  // namespace orvane::graphics::d3d12
