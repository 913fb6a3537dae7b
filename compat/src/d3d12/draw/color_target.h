// Blends colours into a render target.
#pragma once

#include <d3d12.h>

#include <array>
#include <cstdint>
#include <span>

#include "d3d12/resources/descriptors.h"
#include "d3d12/resources/formats.h"
#include "d3d12/shader/resources.h"
#include "draw_call.h"
#include "rasterizer.h"

namespace compat::d3d12 {

class ColorTarget {
 public:
  ColorTarget() = default;
  ColorTarget(const TargetView& view, const D3D12_RENDER_TARGET_BLEND_DESC& blend,
              const std::array<float, 4>& blend_factor);

  bool is_written() const { return memory_ != nullptr; }

  // Two by two pixels within the target, whose samples get the colours of four lanes.
  struct Quad {
    int x;
    int y;
    Coverage coverage;
  };
  // The lanes belong to the quads in their order; `color` has the lanes of each component.
  void Write(std::span<const Quad> quads, const shader::Lanes* color) const;

 private:
  uint8_t* TexelAt(const Quad& quad, int bit) const;
  void Blend(const float* source, const float* old, float* result) const;
  void BlendTexel(const Components color, uint8_t* texel) const;
  void WriteMasked(const uint32_t* words, uint8_t* texel) const;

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
