// How a step of the backend gives up with an error line: `if (!made) return Fail("...");`.
#pragma once

#include <orvane/core/log.h>

namespace orvane::graphics::d3d12 {

inline bool Fail(const char* message,
                 const std::source_location& where = std::source_location::current()) {
  log::Write(log::gpu_category(), LogLevel::kError, where, "{}", fmt::make_format_args(message));
  return false;
}

}  // namespace orvane::graphics::d3d12
