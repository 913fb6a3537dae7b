// Tests samples against a depth and stencil buffer, and updates it.
#pragma once

#include <d3d12.h>

#include <cstdint>

#include "target_memory.h"

namespace compat::d3d12 {

// The depth of a primitive over a tile.
struct DepthPlane {
  // At a sample of each pixel of the quad, of that many.
  shader::Floats At(const Quad& quad, uint32_t sample, uint32_t sample_count) const;

  int origin_x = 0;
  int origin_y = 0;
  float origin = 0.0f;
  float x_slope = 0.0f;
  float y_slope = 0.0f;
  bool is_front = true;
};

// What a pixel shader has to say about the four pixels of a quad; null where it says nothing.
struct DepthStencilOutputs {
  const shader::Floats* depths = nullptr;
  const Words* references = nullptr;
};

class DepthStencilTarget {
 public:
  DepthStencilTarget() = default;
  DepthStencilTarget(const GraphicsPipeline& pipeline, const OutputState& output);

  // Without it every sample passes.
  bool is_tested() const { return static_cast<bool>(memory_); }

  const TargetMemory& memory() const { return memory_; }

  DepthPlane FindPlane(const Primitive& primitive, const Weights& weights) const;

  // Returns the samples of the quad that pass both tests.
  Coverage Test(const Quad& quad, const DepthPlane& plane,
                const DepthStencilOutputs& outputs = {}) const;

 private:
  // `word` is the first of the texels. Gives the pixels that pass, and the word if all did.
  Words TestDepth(shader::Floats depths, Words& word) const;
  // Takes the pixels that fail out of `passed`, which has those that pass the depth test. Returns
  // the new values.
  Words TestStencil(Words old, Words references, bool is_front, Words& passed) const;

  TargetMemory memory_;
  const GraphicsPipeline* pipeline_ = nullptr;
  bool has_float_depth_ = false;
  bool tests_stencil_ = false;
  bool writes_depth_ = false;
  uint8_t reference_ = 0;
  float min_depth_ = 0.0f;
  float max_depth_ = 1.0f;
};

}  // namespace compat::d3d12
