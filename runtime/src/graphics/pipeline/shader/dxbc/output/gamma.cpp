/*
 * Emits both directions of a piecewise linear gamma curve as shader code. Each picks a segment
 * with nested comparisons, applies its scale and offset, and cuts off fractions so that the result
 * falls on a whole step of 1023 or 255.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

using dxbc::Saturate;
using dxbc::Src;
using dxbc::When;

// The curve has four straight segments, between 8 bits of gamma and 10 bits of light. Two
// comparisons choose scale and offset of the one that the value lies in.

void DxbcShaderTranslator::PWLGammaToLinear(dxbc::Assembler& assembler, Scalar target,
                                            Scalar source, bool source_pre_saturated, Scalar temp1,
                                            Scalar temp2) {
  dxbc::Assembler& a = assembler;
  const Scalar scale = temp1, offset = temp2;
  a.OpGe(offset, source, Src::L(96.0f / 255));
  a.OpIf(When::kNonZero, offset);
  a.OpGe(offset, source, Src::L(192.0f / 255));
  a.OpMovC(scale, offset, Src::L(1.0f / 128), Src::L(1.0f / 256));
  // `offset` holds the outcome of the comparison until here, so the scale has to be chosen first.
  a.OpMovC(offset, offset, Src::L(-1024.0f), Src::L(-256.0f));
  a.OpElse();
  a.OpGe(offset, source, Src::L(64.0f / 255));
  a.OpMovC(scale, offset, Src::L(1.0f / 512), Src::L(1.0f / 1024));
  a.OpMovC(offset, offset, Src::L(-64.0f), Src::L(0.0f));
  a.OpEndIf();

  if (!source_pre_saturated) a.OpMov(target, source, Saturate::kYes);
  // The source is not read after this, so it may share the register of the target.
  a.OpMul(target, source_pre_saturated ? source : target, Src::L(255.0f * 1024));
  a.OpMad(target, target, scale, offset);
  // The upper segments end a little above where the next one starts.
  a.OpMul(scale, target, scale);
  // Gamma 255 comes to 1016 in the top segment, and 1016 / 128, cut to 7, lifts it to 1023.
  a.OpRoundZ(scale, scale);
  a.OpAdd(target, target, scale);
  a.OpMul(target, target, Src::L(1.0f / 1023));
}

// The source must already lie between 0 and 1. `temp1` may be the target, as the scale is last
// read when the target is first written, but `temp2` is needed after that.
void DxbcShaderTranslator::LinearToPWLGamma(dxbc::Assembler& assembler, Scalar target,
                                            Scalar source, Scalar temp1, Scalar temp2) {
  dxbc::Assembler& a = assembler;
  const Scalar scale = temp1, offset = temp2;
  a.OpGe(offset, source, Src::L(128.0f / 1023));
  a.OpIf(When::kNonZero, offset);
  a.OpGe(offset, source, Src::L(512.0f / 1023));
  a.OpMovC(scale, offset, Src::L(1023.0f / 8), Src::L(1023.0f / 4));
  a.OpMovC(offset, offset, Src::L(128.0f / 255), Src::L(64.0f / 255));
  a.OpElse();
  a.OpGe(offset, source, Src::L(64.0f / 1023));
  a.OpMovC(scale, offset, Src::L(1023.0f / 2), Src::L(1023.0f));
  a.OpMovC(offset, offset, Src::L(32.0f / 255), Src::L(0.0f));
  a.OpEndIf();

  a.OpMul(target, source, scale);
  a.OpRoundZ(target, target);
  a.OpMad(target, target, Src::L(1.0f / 255), offset);
}

}  // namespace orvane::graphics
