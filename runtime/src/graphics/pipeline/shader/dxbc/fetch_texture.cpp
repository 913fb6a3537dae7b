#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

void DxbcShaderTranslator::ProcessTextureFetchInstruction(const TextureFetchRecord&) {
  EmitUntranslated("texture fetches");
}

}  // namespace orvane::graphics
