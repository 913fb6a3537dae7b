// Blends colours into a render target.
#pragma once

#include <d3d12.h>

#include <array>
#include <cstdint>

#include "../descriptors.h"
#include "../formats.h"
#include "draw_call.h"

namespace compat::d3d12 {

class ColorTarget {
 public:
  ColorTarget() = default;
  ColorTarget(const TargetView& view, const D3D12_RENDER_TARGET_BLEND_DESC& blend,
              const std::array<float, 4>& blend_factor);

  bool is_written() const { return memory_ != nullptr; }

  // A sample of a pixel within the target.
  void Write(int x, int y, uint32_t sample, const Components color) const;

 private:
  void Blend(const float* source, const float* old, float* result) const;

  uint8_t* memory_ = nullptr;  // Null when nothing is to be written.
  const Format* format_ = nullptr;
  uint32_t row_size_ = 0;
  uint32_t sample_count_ = 1;
  D3D12_RENDER_TARGET_BLEND_DESC blend_{};
  std::array<float, 4> blend_factor_{};
  bool writes_all_ = true;
  std::array<uint32_t, 4> write_mask_{};  // Bits of the texel.
};

}  // namespace compat::d3d12
