// The guest shaders of one draw.
#pragma once

#include <orvane/graphics/d3d12/shader/d3d12_shader.h>

namespace orvane::graphics::d3d12 {

struct DrawShaders {
  D3D12Shader* vertex;
  D3D12Shader* pixel;  // Null when the draw needs none.
};

inline bool ExportsMemory(const Shader* shader) {
  return shader && shader->usage().export_data_written != 0;
}

}  // namespace orvane::graphics::d3d12
