// Everything after the rasteriser: tests, pixel shaders, and what they draw. Each thread has one
// and gives it one draw's part of a tile after the other.
#pragma once

#include <array>

#include "color_target.h"
#include "d3d12/shader/engine/executor.h"
#include "depth_stencil_target.h"
#include "interpolation.h"

namespace compat::d3d12 {

class PixelStage final : public QuadSink {
 public:
  PixelStage();

  // What follows belongs to this draw, until the next call of End.
  void Begin(const DrawCall& draw);
  void Draw(const Primitive& primitive, int tile_x, int tile_y);
  void End();

 private:
  void AddQuad(int x, int y, Coverage coverage) override;
  // Runs the shader for the quads that wait.
  void Shade();
  void RunShader(uint32_t first_sample, uint32_t end_sample);
  // `sample` is the one to run for, or kSamplesPerPixel for whole pixels.
  void SetInputs(uint32_t sample);
  // Returns the samples of these that the shader and the tests leave.
  Coverage Finish(const PixelQuad& quad, int first_lane, Coverage coverage);
  // For the query, if there is one.
  void Count(Coverage coverage);
  // Tests the samples and returns those that pass.
  Coverage Test(const PixelQuad& quad, Coverage coverage, int first_lane);

  const Interpolation interpolate_;
  const DrawCall* draw_ = nullptr;
  const GraphicsPipeline* pipeline_ = nullptr;
  shader::Executor executor_;
  ShaderResources resources_;
  std::array<ColorTarget, D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT> targets_;
  DepthStencilTarget depth_stencil_;
  bool has_color_ = false;
  uint64_t passed_samples_ = 0;

  PixelQuad quads_[kQuadCount];
  int quad_count_ = 0;
  // Of the primitive at hand.
  const Primitive* primitive_ = nullptr;
  size_t current_weights_ = 0;
  // Of that primitive and those of the quads that wait.
  Weights weights_[kQuadCount + 1]{};
};

}  // namespace compat::d3d12
