// Everything after the rasteriser: tests, pixel shaders, and what they draw. Each thread has one
// and gives it one draw's part of a tile after the other.
#pragma once

#include <array>

#include "color_target.h"
#include "d3d12/shader/engine/executor.h"
#include "depth_stencil_target.h"
#include "pixel_functions.h"

namespace compat::d3d12 {

class PixelStage final : public QuadSink {
 public:
  // What follows belongs to this draw, until the next call of End.
  void Begin(const DrawCall& draw);
  void Draw(const Primitive& primitive, int tile_x, int tile_y);
  void End();

 private:
  void Add(std::span<const Quad> quads, std::span<const Block> blocks) override;
  void AddQuads(std::span<const Quad> quads, const Weights& weights);
  // Whether nothing can keep the samples of a block from their targets.
  bool MayShadeBlocksWhole() const;
  // Whether the shader does the same for all whole pixels of the primitive, as in the panels of a
  // menu.
  bool IsOfOneColor() const;
  // Calls the function with each target that is written, and the shader's color for it.
  template <typename Write>
  void WriteColors(Write write);
  void ShadeBlocksWhole(std::span<const Block> blocks, const Weights& weights);
  uint8_t& WaitingPixels(const Quad& quad);
  // Runs the shader for the quads that wait.
  void Shade();
  // `sample` is the one to run for, or kSamplesPerPixel for whole pixels.
  void RunShader(uint32_t sample);
  void SetInputs(const Quad* quads, uint32_t sample);
  // Leaves each quad the samples that get past the shader and the late tests.
  void Finish(std::span<Quad> quads, shader::LaneMask discarded);
  // For the query, if there is one.
  void Count(Coverage coverage);

  const DrawCall* draw_ = nullptr;
  const GraphicsPipeline* pipeline_ = nullptr;
  shader::Executor executor_;
  ShaderResources resources_;
  std::array<ColorTarget, D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT> targets_;
  DepthStencilTarget depth_stencil_;
  Coverage allowed_samples_ = 0;
  bool has_color_ = false;
  // What an earlier primitive does to a pixel has to be seen by the later one.
  bool keeps_order_ = false;
  bool shades_blocks_whole_ = false;
  uint64_t passed_samples_ = 0;

  // The primitive at hand.
  const Primitive* primitive_ = nullptr;
  int tile_x_ = 0;
  int tile_y_ = 0;

  // What waits for the shader.
  Quad quads_[kQuadCount]{};
  int quad_count_ = 0;
  QuadRun runs_[kQuadCount];
  DepthPlane planes_[kQuadCount];  // By run.
  int run_count_ = 0;
  // By quad of the tile, where the order is kept.
  uint8_t waiting_pixels_[kTileSize / 2][kTileSize / 2]{};
};

}  // namespace compat::d3d12
