// The system constants in generated shaders: their only resource. Stateless.
#pragma once

#include <orvane/dxbc/shader_interface.h>
#include <orvane/graphics/pipeline/shader/system_constants.h>

#include <initializer_list>
#include <string_view>

namespace orvane::graphics::d3d12 {

inline constexpr std::string_view kSystemCbufferName = "br_system_cbuffer";

// Names these constants, in the order of the buffer. The last one ends it.
void AddSystemConstants(dxbc::ShaderInterface& interface,
                        std::initializer_list<SystemConstant> constants);
// Its components from x up.
dxbc::Src ReadSystemConstant(SystemConstant constant, uint32_t element = 0);

}  // namespace orvane::graphics::d3d12
