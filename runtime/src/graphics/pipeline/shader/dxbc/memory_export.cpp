#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

using dxbc::Dest;
using dxbc::Src;
using dxbc::When;

void DxbcShaderTranslator::EmitMemoryExport(uint8_t export_data) {
  if (export_data) EmitUntranslated("memory export");
}

void DxbcShaderTranslator::KillPixel(When when, const Src& condition, uint8_t exported) {
  // Vertices have nothing to kill; the value of the operation is all that it leaves.
  if (!is_pixel_shader()) return;
  dxbc::Assembler& a = code_assembler_;
  a.OpIf(when, condition);
  // A discarded pixel writes nothing any more.
  EmitMemoryExport(exported);
  a.OpDiscard(When::kNonZero, Src::L(0xFFFFFFFF));
  // Its samples are covered no longer.
  if (edram_rov_used_) a.OpMov(Dest::R(system_temp_rov_params_, "x"), Src::L(0));
  a.OpEndIf();
}

}  // namespace orvane::graphics
