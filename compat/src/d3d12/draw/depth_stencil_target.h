// Tests samples against a depth and stencil buffer, and updates it.
#pragma once

#include <d3d12.h>

#include <cstdint>

#include "d3d12/resources/descriptors.h"
#include "draw_call.h"

namespace compat::d3d12 {

class DepthStencilTarget {
 public:
  DepthStencilTarget() = default;
  DepthStencilTarget(const TargetView& view, const D3D12_DEPTH_STENCIL_DESC& state,
                     const D3D12_VIEWPORT& viewport);

  // Without it every sample passes.
  bool is_tested() const { return memory_ != nullptr; }
  bool has_float_depth() const { return has_float_depth_; }

  // Whether the sample passes both tests.
  bool Test(int x, int y, uint32_t sample, float depth, uint8_t reference, bool is_front) const;

 private:
  uint8_t* memory_ = nullptr;
  uint32_t texel_size_ = 0;
  uint32_t row_size_ = 0;
  uint32_t sample_count_ = 1;
  bool has_float_depth_ = false;
  bool has_stencil_ = false;
  float min_depth_ = 0.0f;
  float max_depth_ = 1.0f;
  D3D12_DEPTH_STENCIL_DESC state_{};
};

}  // namespace compat::d3d12
