// How a colour is combined with that of its target, worked out for each component.
#pragma once

#include <d3d12.h>

#include <array>
#include <cstdint>

#include "d3d12/resources/format_list.h"

namespace compat::d3d12 {

struct Blending {
  // What factors are made of. The first three have four components each.
  enum Term : uint8_t {
    kSource = 0,
    kOld = 4,
    kConstant = 8,
    kZero = 12,
    kSaturatedAlpha,
    kTermCount
  };

  struct Factor {
    uint8_t term = kZero;
    bool is_inverse = false;  // 1 less the term.
  };

  struct Equation {
    Factor source;
    Factor old;
    D3D12_BLEND_OP operation = D3D12_BLEND_OP_ADD;
  };

  Blending() = default;
  Blending(const D3D12_RENDER_TARGET_BLEND_DESC& description, const std::array<float, 4>& factor,
           Numbers numbers);

  // Whether a component of the result follows from the source and the same component of the target.
  bool is_by_component() const;

  Equation equations[4];
  float constant[4]{};
  // Targets of normalised numbers never see more than they can hold: from `lowest` to 1.
  bool is_limited = false;
  float lowest = 0.0f;
};

}  // namespace compat::d3d12
