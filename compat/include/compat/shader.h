// Compiled shaders as text.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace compat {

// The code, or a line that says why there is none.
std::string DisassembleShader(std::span<const uint8_t> container);

}  // namespace compat
