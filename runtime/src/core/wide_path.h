// Host paths for the interfaces that take wide text.
#pragma once

#include <minwindef.h>

#include <filesystem>
#include <string>

namespace orvane {

// Empty for a path that is not text, which then names no file.
inline std::basic_string<WCHAR> WidePath(const std::filesystem::path& path) {
  try {
    return path.string<WCHAR>();
  } catch (const std::filesystem::filesystem_error&) {
    return {};
  }
}

}  // namespace orvane
