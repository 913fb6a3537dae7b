#include "depth_stencil_target.h"

#include <algorithm>
#include <cstring>

#include "d3d12/resources/resource.h"

namespace compat::d3d12 {
namespace {

template <typename T>
bool Compare(D3D12_COMPARISON_FUNC function, T value, T old) {
  switch (function) {
    case D3D12_COMPARISON_FUNC_NEVER:
      return false;
    case D3D12_COMPARISON_FUNC_LESS:
      return value < old;
    case D3D12_COMPARISON_FUNC_EQUAL:
      return value == old;
    case D3D12_COMPARISON_FUNC_LESS_EQUAL:
      return value <= old;
    case D3D12_COMPARISON_FUNC_GREATER:
      return value > old;
    case D3D12_COMPARISON_FUNC_NOT_EQUAL:
      return value != old;
    case D3D12_COMPARISON_FUNC_GREATER_EQUAL:
      return value >= old;
    case D3D12_COMPARISON_FUNC_ALWAYS:
      return true;
  }
  return true;
}

uint8_t Apply(D3D12_STENCIL_OP operation, uint8_t old, uint8_t reference) {
  switch (operation) {
    case D3D12_STENCIL_OP_KEEP:
      return old;
    case D3D12_STENCIL_OP_ZERO:
      return 0;
    case D3D12_STENCIL_OP_REPLACE:
      return reference;
    case D3D12_STENCIL_OP_INCR_SAT:
      return old == 255 ? old : static_cast<uint8_t>(old + 1);
    case D3D12_STENCIL_OP_DECR_SAT:
      return old == 0 ? old : static_cast<uint8_t>(old - 1);
    case D3D12_STENCIL_OP_INVERT:
      return static_cast<uint8_t>(~old);
    case D3D12_STENCIL_OP_INCR:
      return static_cast<uint8_t>(old + 1);
    case D3D12_STENCIL_OP_DECR:
      return static_cast<uint8_t>(old - 1);
  }
  return old;
}

}  // namespace

DepthStencilTarget::DepthStencilTarget(const TargetView& view,
                                       const D3D12_DEPTH_STENCIL_DESC& state,
                                       const D3D12_VIEWPORT& viewport)
    : min_depth_(std::min(viewport.MinDepth, viewport.MaxDepth)),
      max_depth_(std::max(viewport.MinDepth, viewport.MaxDepth)),
      state_(state) {
  if (!view.texture || !(state.DepthEnable || state.StencilEnable)) return;
  memory_ = view.texture->LevelData(view.level, 0);
  texel_size_ = view.format->block_size;
  row_size_ = view.texture->layout().level(view.level).row_size;
  sample_count_ = view.texture->sample_count();
  has_float_depth_ = view.format->numbers == Numbers::kFloat;
  has_stencil_ = view.format->format != DXGI_FORMAT_D32_FLOAT;
}

bool DepthStencilTarget::Test(int x, int y, uint32_t sample, float depth, uint8_t reference,
                              bool is_front) const {
  constexpr uint32_t kDepthMask = 0xFFFFFF;
  uint8_t* texel = memory_ + size_t{row_size_} * static_cast<uint32_t>(y) +
                   (size_t{static_cast<uint32_t>(x)} * sample_count_ + sample) * texel_size_;
  // Depth stands in the first word, as do the 24 bits of the packed form below the stencil.
  uint32_t old_word;
  std::memcpy(&old_word, texel, sizeof old_word);
  uint8_t* stencil = texel + (has_float_depth_ ? 4 : 3);

  bool passes_stencil = true;
  const bool tests_stencil = state_.StencilEnable && has_stencil_;
  const D3D12_DEPTH_STENCILOP_DESC& face = is_front ? state_.FrontFace : state_.BackFace;
  if (tests_stencil) {
    const uint8_t mask = state_.StencilReadMask;
    passes_stencil = Compare<int>(face.StencilFunc, reference & mask, *stencil & mask);
  }
  bool passes_depth = true;
  uint32_t new_word = old_word;
  if (state_.DepthEnable) {
    const float limited = std::clamp(depth == depth ? depth : 0.0f, min_depth_, max_depth_);
    if (has_float_depth_) {
      float old_depth;
      std::memcpy(&old_depth, &old_word, sizeof old_depth);
      passes_depth = Compare(state_.DepthFunc, limited, old_depth);
      std::memcpy(&new_word, &limited, sizeof new_word);
    } else {
      const double unit = std::clamp(static_cast<double>(limited), 0.0, 1.0);
      const auto value = static_cast<uint32_t>(unit * kDepthMask + 0.5);
      passes_depth = Compare(state_.DepthFunc, value, old_word & kDepthMask);
      new_word = (old_word & ~kDepthMask) | value;
    }
  }
  const bool passes = passes_stencil && passes_depth;
  if (passes && state_.DepthEnable && state_.DepthWriteMask == D3D12_DEPTH_WRITE_MASK_ALL) {
    std::memcpy(texel, &new_word, sizeof new_word);
  }
  if (tests_stencil) {
    const D3D12_STENCIL_OP operation = !passes_stencil ? face.StencilFailOp
                                       : !passes_depth ? face.StencilDepthFailOp
                                                       : face.StencilPassOp;
    const uint8_t mask = state_.StencilWriteMask;
    const uint8_t value = Apply(operation, *stencil, reference);
    *stencil = static_cast<uint8_t>((*stencil & ~mask) | (value & mask));
  }
  return passes;
}

}  // namespace compat::d3d12
