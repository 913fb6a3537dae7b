#include "color_target.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "d3d12/resources/resource.h"
#include "d3d12/texture/texels.h"

namespace compat::d3d12 {
namespace {

// What one component of a colour is multiplied by. Alpha has its own factors, in which colours
// stand for their alphas.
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
      write_mask_[first_bit / 32] |= static_cast<uint32_t>((uint64_t{1} << bits) - 1)
                                     << first_bit % 32;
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
    result[i] =
        Combine(blend_.BlendOp, limited[i], Factor(blend_.SrcBlend, i, limited, old, blend_factor_),
                old[i], Factor(blend_.DestBlend, i, limited, old, blend_factor_));
  }
  result[3] = Combine(blend_.BlendOpAlpha, limited[3],
                      Factor(blend_.SrcBlendAlpha, 3, limited, old, blend_factor_), old[3],
                      Factor(blend_.DestBlendAlpha, 3, limited, old, blend_factor_));
}

uint8_t* ColorTarget::TexelAt(const Quad& quad, int bit) const {
  const int pixel = bit / 4;
  const auto x = static_cast<uint32_t>(quad.x + (pixel & 1));
  const auto y = static_cast<uint32_t>(quad.y + (pixel >> 1));
  const auto sample = static_cast<uint32_t>(bit % 4);
  return memory_ + size_t{row_size_} * y +
         (size_t{x} * sample_count_ + sample) * format_->block_size;
}

void ColorTarget::Write(std::span<const Quad> quads, const shader::Lanes* color) const {
  const size_t size = format_->block_size;
  PackedTexels packed;
  if (!blend_.BlendEnable) {
    const float* const components[] = {color[0].floats(), color[1].floats(), color[2].floats(),
                                       color[3].floats()};
    BestTexels().pack(format_->format, components, packed);
  }
  // Mostly quads are whole and pixels have one word: then two of them can be written at once.
  constexpr Coverage kWholeQuad = 0x1111;
  constexpr size_t kPairSize = 2 * sizeof(uint32_t);
  const bool has_pairs =
      !blend_.BlendEnable && writes_all_ && size == sizeof(uint32_t) && sample_count_ == 1;
  for (size_t i = 0; i < quads.size(); ++i) {
    if (has_pairs && quads[i].coverage == kWholeQuad) {
      const uint32_t* const pixels = &packed.words[0][4 * i];
      std::memcpy(TexelAt(quads[i], 0), pixels, kPairSize);
      std::memcpy(TexelAt(quads[i], 8), pixels + 2, kPairSize);
      continue;
    }
    for (Coverage left = quads[i].coverage; left; left &= left - 1) {
      const int bit = std::countr_zero(left);
      const int lane = static_cast<int>(4 * i) + bit / 4;
      uint8_t* const texel = TexelAt(quads[i], bit);
      if (blend_.BlendEnable) {
        const Components source = {color[0].words[lane], color[1].words[lane], color[2].words[lane],
                                   color[3].words[lane]};
        BlendTexel(source, texel);
      } else if (writes_all_) {
        StoreTexel(packed, lane, size, texel);
      } else {
        const uint32_t words[4] = {packed.words[0][lane], packed.words[1][lane],
                                   packed.words[2][lane], packed.words[3][lane]};
        WriteMasked(words, texel);
      }
    }
  }
}

void ColorTarget::BlendTexel(const Components color, uint8_t* texel) const {
  Components old;
  Components blended;
  format_->decode(texel, old);
  Blend(reinterpret_cast<const float*>(color), reinterpret_cast<const float*>(old),
        reinterpret_cast<float*>(blended));
  uint32_t words[4]{};
  format_->encode(blended, reinterpret_cast<uint8_t*>(words));
  WriteMasked(words, texel);
}

void ColorTarget::WriteMasked(const uint32_t* words, uint8_t* texel) const {
  const uint32_t size = format_->block_size;
  uint32_t mixed[4]{};
  std::memcpy(mixed, texel, size);
  for (int i = 0; i < 4; ++i) {
    mixed[i] = (words[i] & write_mask_[i]) | (mixed[i] & ~write_mask_[i]);
  }
  std::memcpy(texel, mixed, size);
}

}  // namespace compat::d3d12
