#include "color_target.h"

#include <algorithm>
#include <cstring>

#include "../resource.h"

namespace compat::d3d12 {
namespace {

// What one component of a colour is multiplied by. Alpha has its own factors, in which colours stand
// for their alphas.
float Factor(D3D12_BLEND blend, int component, const float* source, const float* old,
             const std::array<float, 4>& constant) {
  switch (blend) {
    case D3D12_BLEND_ZERO:
      return 0.0f;
    case D3D12_BLEND_ONE:
      return 1.0f;
    case D3D12_BLEND_SRC_COLOR:
      return source[component];
    case D3D12_BLEND_INV_SRC_COLOR:
      return 1.0f - source[component];
    case D3D12_BLEND_SRC_ALPHA:
      return source[3];
    case D3D12_BLEND_INV_SRC_ALPHA:
      return 1.0f - source[3];
    case D3D12_BLEND_DEST_ALPHA:
      return old[3];
    case D3D12_BLEND_INV_DEST_ALPHA:
      return 1.0f - old[3];
    case D3D12_BLEND_DEST_COLOR:
      return old[component];
    case D3D12_BLEND_INV_DEST_COLOR:
      return 1.0f - old[component];
    case D3D12_BLEND_SRC_ALPHA_SAT:
      return component == 3 ? 1.0f : std::min(source[3], 1.0f - old[3]);
    case D3D12_BLEND_BLEND_FACTOR:
      return constant[component];
    case D3D12_BLEND_INV_BLEND_FACTOR:
      return 1.0f - constant[component];
  }
  return 0.0f;
}

float Combine(D3D12_BLEND_OP operation, float source, float source_factor, float old,
              float old_factor) {
  switch (operation) {
    case D3D12_BLEND_OP_ADD:
      return source * source_factor + old * old_factor;
    case D3D12_BLEND_OP_SUBTRACT:
      return source * source_factor - old * old_factor;
    case D3D12_BLEND_OP_REV_SUBTRACT:
      return old * old_factor - source * source_factor;
    case D3D12_BLEND_OP_MIN:
      return std::min(source, old);
    case D3D12_BLEND_OP_MAX:
      return std::max(source, old);
  }
  return source;
}

}  // namespace

ColorTarget::ColorTarget(const TargetView& view, const D3D12_RENDER_TARGET_BLEND_DESC& blend,
                         const std::array<float, 4>& blend_factor)
    : format_(view.format), blend_(blend), blend_factor_(blend_factor) {
  const uint8_t mask = blend.RenderTargetWriteMask;
  if (!view.texture || !(mask & D3D12_COLOR_WRITE_ENABLE_ALL)) return;
  for (int i = 0; i < 4; ++i) {
    const auto [first_bit, bits] = format_->layout.components[i];
    if (!bits) continue;
    if (mask >> i & 1) {
      write_mask_[first_bit / 32] |=
          static_cast<uint32_t>((uint64_t{1} << bits) - 1) << first_bit % 32;
    } else {
      writes_all_ = false;
    }
  }
  if (format_->is_integer()) blend_.BlendEnable = FALSE;
  memory_ = view.texture->LevelData(view.level, 0);
  row_size_ = view.texture->layout().level(view.level).row_size;
  sample_count_ = view.texture->sample_count();
}

void ColorTarget::Blend(const float* source, const float* old, float* result) const {
  // Targets of normalised numbers never see more than they can hold.
  float limited[4];
  for (int i = 0; i < 4; ++i) {
    limited[i] = format_->numbers == Numbers::kUnorm   ? std::clamp(source[i], 0.0f, 1.0f)
                 : format_->numbers == Numbers::kSnorm ? std::clamp(source[i], -1.0f, 1.0f)
                                                       : source[i];
  }
  for (int i = 0; i < 3; ++i) {
    result[i] = Combine(blend_.BlendOp, limited[i],
                        Factor(blend_.SrcBlend, i, limited, old, blend_factor_), old[i],
                        Factor(blend_.DestBlend, i, limited, old, blend_factor_));
  }
  result[3] = Combine(blend_.BlendOpAlpha, limited[3],
                      Factor(blend_.SrcBlendAlpha, 3, limited, old, blend_factor_), old[3],
                      Factor(blend_.DestBlendAlpha, 3, limited, old, blend_factor_));
}

void ColorTarget::Write(int x, int y, uint32_t sample, const Components color) const {
  const uint32_t size = format_->block_size;
  uint8_t* texel = memory_ + size_t{row_size_} * static_cast<uint32_t>(y) +
                   (size_t{static_cast<uint32_t>(x)} * sample_count_ + sample) * size;
  Components blended;
  if (blend_.BlendEnable) {
    Components old;
    format_->decode(texel, old);
    Blend(reinterpret_cast<const float*>(color), reinterpret_cast<const float*>(old),
          reinterpret_cast<float*>(blended));
    color = blended;
  }
  if (writes_all_) return format_->encode(color, texel);
  std::array<uint32_t, 4> words{};
  std::array<uint32_t, 4> old{};
  format_->encode(color, reinterpret_cast<uint8_t*>(words.data()));
  std::memcpy(old.data(), texel, size);
  for (int i = 0; i < 4; ++i) {
    words[i] = (words[i] & write_mask_[i]) | (old[i] & ~write_mask_[i]);
  }
  std::memcpy(texel, words.data(), size);
}

}  // namespace compat::d3d12
