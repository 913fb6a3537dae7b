#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

void DxbcShaderTranslator::ProcessAluInstruction(const AluRecord&, uint8_t) {
  EmitUntranslated("arithmetic");
}

}  // namespace orvane::graphics
