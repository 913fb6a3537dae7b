/*
 * Translates a blend description into a form that can be computed without looking at it again.
 * Each factor becomes the index of a term and a flag for 1 less that term, so the kernel merely
 * fills an array of terms and picks from it. The constructor does this once for each component,
 * and is_by_component then reads the finished equations.
 */
#include "blending.h"

#include <algorithm>

namespace compat::d3d12 {
namespace {

constexpr int kAlpha = 3;

// Alpha has its own factors, in which colours stand for their alphas.
Blending::Factor FactorOf(D3D12_BLEND blend, int component) {
  using enum Blending::Term;
  const auto plain = [](int term) { return Blending::Factor{static_cast<uint8_t>(term), false}; };
  const auto inverse = [](int term) { return Blending::Factor{static_cast<uint8_t>(term), true}; };
  switch (blend) {
    case D3D12_BLEND_ZERO:
      return plain(kZero);
    case D3D12_BLEND_ONE:
      // One is 1 less zero, so it needs no term of its own.
      return inverse(kZero);
    case D3D12_BLEND_SRC_COLOR:
      return plain(kSource + component);
    case D3D12_BLEND_INV_SRC_COLOR:
      return inverse(kSource + component);
    case D3D12_BLEND_SRC_ALPHA:
      return plain(kSource + kAlpha);
    case D3D12_BLEND_INV_SRC_ALPHA:
      return inverse(kSource + kAlpha);
    case D3D12_BLEND_DEST_ALPHA:
      return plain(kOld + kAlpha);
    case D3D12_BLEND_INV_DEST_ALPHA:
      // For any component this is term 4 + 3 = 7, inverted, whereas the colour factors move with
      // the component.
      return inverse(kOld + kAlpha);
    case D3D12_BLEND_DEST_COLOR:
      return plain(kOld + component);
    case D3D12_BLEND_INV_DEST_COLOR:
      return inverse(kOld + component);
    case D3D12_BLEND_BLEND_FACTOR:
      return plain(kConstant + component);
    case D3D12_BLEND_INV_BLEND_FACTOR:
      return inverse(kConstant + component);
    case D3D12_BLEND_ALPHA_FACTOR:
      return plain(kConstant + kAlpha);
    case D3D12_BLEND_INV_ALPHA_FACTOR:
      return inverse(kConstant + kAlpha);
    case D3D12_BLEND_SRC_ALPHA_SAT:
      // For alpha this factor is defined as 1; colours take the term that the kernel computes from
      // both alphas.
      return component == kAlpha ? inverse(kZero) : plain(kSaturatedAlpha);
  }
  // Values without a case count as zero.
  return plain(kZero);
}

}  // namespace

Blending::Blending(const D3D12_RENDER_TARGET_BLEND_DESC& description,
                   const std::array<float, 4>& factor, Numbers numbers)
    : is_limited(numbers == Numbers::kUnorm || numbers == Numbers::kSnorm),
      lowest(numbers == Numbers::kSnorm ? -1.0f : 0.0f) {
  for (size_t i = 0; i < factor.size(); ++i) {
    // In this order, NaN becomes the lowest number.
    constant[i] = is_limited ? std::min(std::max(lowest, factor[i]), 1.0f) : factor[i];
  }
  for (int i = 0; i < kAlpha; ++i) {
    equations[i] = {FactorOf(description.SrcBlend, i), FactorOf(description.DestBlend, i),
                    description.BlendOp};
  }
  equations[kAlpha] = {FactorOf(description.SrcBlendAlpha, kAlpha),
                       FactorOf(description.DestBlendAlpha, kAlpha), description.BlendOpAlpha};
}

bool Blending::is_by_component() const {
  for (int i = 0; i < 4; ++i) {
    for (const Factor& factor : {equations[i].source, equations[i].old}) {
      // Red multiplied by the target's alpha has term 7 where only 4 is allowed, so the answer is
      // no; for alpha itself 7 is right. Source and constant terms never matter. Factors count
      // even for MIN and MAX, which ignore them, so a no can be overcautious.
      const bool is_of_target = factor.term >= kOld && factor.term < kOld + 4;
      if (factor.term == kSaturatedAlpha || (is_of_target && factor.term != kOld + i)) return false;
    }
  }
  return true;
}

}  // namespace compat::d3d12
