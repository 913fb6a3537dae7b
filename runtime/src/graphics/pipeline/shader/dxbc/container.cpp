#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics {

std::vector<uint8_t> DxbcShaderTranslator::CompleteTranslation() {
  return {};
}

void DxbcShaderTranslator::PostTranslation() {}

}  // namespace orvane::graphics
