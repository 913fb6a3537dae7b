// Blends colours into a render target.
#pragma once

#include <d3d12.h>

#include <array>
#include <cstdint>
#include <span>

#include "blending.h"
#include "d3d12/texture/texels.h"
#include "target_memory.h"

namespace compat::d3d12 {

class ColorTarget {
 public:
  ColorTarget() = default;
  ColorTarget(const TargetView& view, const D3D12_RENDER_TARGET_BLEND_DESC& blend,
              const std::array<float, 4>& blend_factor);

  bool is_written() const { return static_cast<bool>(memory_); }
  const TargetMemory& memory() const { return memory_; }
  bool is_blended() const { return is_blended_; }

  // The lanes belong to the quads in their order; `color` has the lanes of each component. Where
  // colours are blended, no two quads may cover the same sample.
  void Write(std::span<const Quad> quads, const shader::Lanes* color) const;
  // A faster way for the usual targets.
  bool takes_blocks() const { return memory_.has_word_pixels() && write_mask_[0] == ~0u; }
  void Write(const Block& block, const shader::Lanes* color) const;
  // The same for one color, which all lanes have.
  void WriteOneColor(std::span<const Block> blocks, const shader::Lanes* color) const;

 private:
  // `texels` comes in with the old texels and leaves with the blended ones.
  void Blend(const shader::Lanes* color, shader::LaneMask lanes, PackedTexels& texels) const;
  void BlendByTable(std::span<const Block> blocks, const shader::Lanes* color) const;
  void ReadSample(std::span<const Quad> quads, uint32_t sample, PackedTexels& texels) const;
  void WriteSample(std::span<const Quad> quads, uint32_t sample, const PackedTexels& texels) const;

  TargetMemory memory_;  // Empty when nothing is to be written.
  DXGI_FORMAT format_ = DXGI_FORMAT_UNKNOWN;
  bool is_blended_ = false;
  bool may_use_table_ = false;  // Components are bytes, and have nothing to do with each other.
  Blending blending_;
  std::array<uint32_t, 4> write_mask_{};  // Bits of the texel.
};

}  // namespace compat::d3d12
