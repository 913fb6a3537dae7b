#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

void DxbcShaderTranslator::StartTranslation() {
  EmitUntranslated("the shader's start");
}

}  // namespace orvane::graphics
