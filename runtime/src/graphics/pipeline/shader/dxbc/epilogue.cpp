#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

void DxbcShaderTranslator::CompleteShaderCode() {
  EmitUntranslated("the shader's end");
}

}  // namespace orvane::graphics
