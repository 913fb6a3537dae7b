/*
 * Emits shader code that turns gamma between 0 and 1 into linear light and back. Both directions
 * pick a segment by nested comparisons, then apply its scale and offset, counting gamma in steps
 * of 1/255 and light in steps of 1/1023.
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
  const Scalar scale = temp1, offset = temp2;
  assembler.OpGe(offset, source, Src::L(96.0f / 255));
  assembler.OpIf(When::kNonZero, offset);
  assembler.OpGe(offset, source, Src::L(192.0f / 255));
  // The scale comes first, because the offset register still holds the comparison result that the
  // next line needs.
  assembler.OpMovC(scale, offset, Src::L(1.0f / 128), Src::L(1.0f / 256));
  assembler.OpMovC(offset, offset, Src::L(-1024.0f), Src::L(-256.0f));
  assembler.OpElse();
  assembler.OpGe(offset, source, Src::L(64.0f / 255));
  assembler.OpMovC(scale, offset, Src::L(1.0f / 512), Src::L(1.0f / 1024));
  assembler.OpMovC(offset, offset, Src::L(-64.0f), Src::L(0.0f));
  assembler.OpEndIf();

  // The comparisons could read the raw source: above 1 it takes the top segment, below 0 the
  // bottom one.
  if (!source_pre_saturated) assembler.OpMov(target, source, Saturate::kYes);
  assembler.OpMul(target, source_pre_saturated ? source : target, Src::L(255.0f * 1024));
  assembler.OpMad(target, target, scale, offset);
  // The upper segments end a little above where the next one starts.
  assembler.OpMul(scale, target, scale);
  // Full gamma gives 255 * 8 - 1024 = 1016; 1016 / 128 cut to 7 raises it to 1023, which becomes
  // 1.
  assembler.OpRoundZ(scale, scale);
  assembler.OpAdd(target, target, scale);
  assembler.OpMul(target, target, Src::L(1.0f / 1023));
}

// The source is not clamped here, so it must already lie between 0 and 1. It may be the target,
// but neither temporary.
void DxbcShaderTranslator::LinearToPWLGamma(dxbc::Assembler& assembler, Scalar target,
                                            Scalar source, Scalar temp1, Scalar temp2) {
  const Scalar scale = temp1, offset = temp2;
  assembler.OpGe(offset, source, Src::L(128.0f / 1023));
  assembler.OpIf(When::kNonZero, offset);
  assembler.OpGe(offset, source, Src::L(512.0f / 1023));
  assembler.OpMovC(scale, offset, Src::L(1023.0f / 8), Src::L(1023.0f / 4));
  assembler.OpMovC(offset, offset, Src::L(128.0f / 255), Src::L(64.0f / 255));
  assembler.OpElse();
  assembler.OpGe(offset, source, Src::L(64.0f / 1023));
  assembler.OpMovC(scale, offset, Src::L(1023.0f / 2), Src::L(1023.0f));
  assembler.OpMovC(offset, offset, Src::L(32.0f / 255), Src::L(0.0f));
  assembler.OpEndIf();

  assembler.OpMul(target, source, scale);
  // Light of 257/1023 gives 257 / 4, cut to 64; the offset of 64 makes it 128/255.
  assembler.OpRoundZ(target, target);
  assembler.OpMad(target, target, Src::L(1.0f / 255), offset);
}

}  // namespace orvane::graphics
