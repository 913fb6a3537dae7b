/*
 * Passes the embedded framebuffer step to EmitUntranslated and does nothing else.
 */
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

void DxbcShaderTranslator::EmitPsiEdramAddressAndCoverage() {
  EmitUntranslated("the embedded framebuffer");
}

}  // namespace orvane::graphics
