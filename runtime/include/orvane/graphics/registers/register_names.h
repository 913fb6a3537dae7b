// The indices of the GPU's registers, under the names that the console has for them.
#pragma once

#include <cstdint>

namespace orvane::graphics::reg {

#define ORVANE_REGISTER(index, type, name) inline constexpr uint32_t name = index;
#include <orvane/graphics/registers/register_list.inc>
#undef ORVANE_REGISTER

// The banks of shader constants, by their first and last words.
inline constexpr uint32_t SHADER_CONSTANT_000_X = 0x4000;
inline constexpr uint32_t SHADER_CONSTANT_256_X = 0x4400;  // usually the pixel shader's first
inline constexpr uint32_t SHADER_CONSTANT_511_W = 0x47FF;
inline constexpr uint32_t SHADER_CONSTANT_FETCH_00_0 = 0x4800;
inline constexpr uint32_t SHADER_CONSTANT_FETCH_31_5 = 0x48BF;
inline constexpr uint32_t SHADER_CONSTANT_BOOL_000_031 = 0x4900;
inline constexpr uint32_t SHADER_CONSTANT_BOOL_224_255 = 0x4907;
inline constexpr uint32_t SHADER_CONSTANT_LOOP_00 = 0x4908;
inline constexpr uint32_t SHADER_CONSTANT_LOOP_31 = 0x4927;

}  // namespace orvane::graphics::reg
