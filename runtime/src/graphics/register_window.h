// The GPU's registers in guest memory. What they answer is in register_window.cpp.
#pragma once

#include <orvane/graphics/graphics_system.h>
#include <orvane/system/register_window.h>

namespace orvane::graphics {

using RegisterWindow = system::RegisterWindow<GraphicsSystem, GraphicsSystem::kRegisterWindow>;

}  // namespace orvane::graphics
