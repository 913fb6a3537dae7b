/*
 * Passes the depth and stencil test to EmitUntranslated and does nothing else.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

void DxbcShaderTranslator::EmitPsiDepthStencilTest() {
  EmitUntranslated("the depth and stencil test");
}

}  // namespace orvane::graphics
