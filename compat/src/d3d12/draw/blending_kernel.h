// See blending.h and pixel_functions.h.
#pragma once

#include "blending.h"
#include "d3d12/shader/vector/vector.h"

namespace compat::d3d12 {
// The name differs with the instruction set, so builds of these inline functions for several sets
// do not collide in one program.
inline namespace COMPAT_INSTRUCTION_SET {

using namespace shader;  // NOLINT: vectors

// Computes one component of the result. All the terms must have been filled in, since a factor may
// pick any of them.
inline Floats Combine(const Blending::Equation& equation, const Floats* terms, int component) {
  const Floats source = terms[Blending::kSource + component];
  const Floats old = terms[Blending::kOld + component];
  const auto factor = [&](Blending::Factor which) {
    return which.is_inverse ? 1.0f - terms[which.term] : terms[which.term];
  };
  const Floats source_share = source * factor(equation.source);
  const Floats old_share = old * factor(equation.old);
  switch (equation.operation) {
    case D3D12_BLEND_OP_ADD:
      return source_share + old_share;
    case D3D12_BLEND_OP_SUBTRACT:
      return source_share - old_share;
    case D3D12_BLEND_OP_REV_SUBTRACT:
      return old_share - source_share;
    case D3D12_BLEND_OP_MIN:
      // MIN and MAX compare the plain colours; the factors have no effect.
      return RawMin(old, source);
    case D3D12_BLEND_OP_MAX:
      return RawMax(old, source);
  }
  // An unknown operation acts as if there were no blending.
  return source;
}

// `colors` holds the target's old colours on entry and the result on return.
inline void Blend(const Blending& blending, const Lanes* source, LaneMask lanes, Lanes* colors) {
  Floats terms[Blending::kTermCount];
  // Constants and zero are the same for all parts, so they are set once, outside the loop.
  for (int i = 0; i < 4; ++i) terms[Blending::kConstant + i] = Broadcast(blending.constant[i]);
  terms[Blending::kZero] = Floats{};
  ForEachPart(lanes, [&](int part) {
    for (int i = 0; i < 4; ++i) {
      const Floats value = Load<Floats>(source[i], part);
      // NaN becomes the lowest number.
      const Floats limited = RawMin(RawMax(value, Broadcast(blending.lowest)), Broadcast(1.0f));
      terms[Blending::kSource + i] = blending.is_limited ? limited : value;
      terms[Blending::kOld + i] = Load<Floats>(colors[i], part);
    }
    // Needs both alphas, hence after the loop, and uses the source alpha as already limited.
    terms[Blending::kSaturatedAlpha] =
        RawMin(1.0f - terms[Blending::kOld + 3], terms[Blending::kSource + 3]);
    // The stores overwrite the old colours one component at a time, but the terms hold copies, so
    // later components still see the old values.
    for (int i = 0; i < 4; ++i) Store(colors[i], part, Combine(blending.equations[i], terms, i));
  });
}

}  // namespace COMPAT_INSTRUCTION_SET
}  // namespace compat::d3d12
