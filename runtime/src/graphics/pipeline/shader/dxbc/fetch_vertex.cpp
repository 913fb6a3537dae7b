#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

void DxbcShaderTranslator::ProcessVertexFetchInstruction(const VertexFetchRecord&) {
  EmitUntranslated("vertex fetches");
}

}  // namespace orvane::graphics
