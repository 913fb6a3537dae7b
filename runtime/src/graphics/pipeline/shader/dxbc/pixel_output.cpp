#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

void DxbcShaderTranslator::EmitPixelShaderOutputs() {
  // The host writes depth itself.
  if (is_depth_only_pixel_shader_ && !edram_rov_used_) return;
  EmitUntranslated("the outputs of pixel shaders");
}

}  // namespace orvane::graphics
