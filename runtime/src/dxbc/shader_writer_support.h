// What the parts of the shader writer have in common.
#pragma once

#include <orvane/core/log.h>
#include <orvane/dxbc/shader_writer.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>

namespace orvane::graphics::dxbc {

// A shader that is written wrongly is an error of ours, found the first time that it is built.
inline void Require(bool holds, const char* what) {
  if (holds) return;
  log::Critical(log::gpu_category(), "ShaderWriter: {}", what);
  std::abort();
}

// The components from the given one up, repeated where there are no more.
inline Swizzle ComponentsFrom(uint32_t first, uint32_t size) {
  uint32_t swizzle = 0;
  for (uint32_t i = 0; i < 4; ++i) swizzle |= (first + std::min(i, size - 1)) << (2 * i);
  return swizzle;
}

}  // namespace orvane::graphics::dxbc
