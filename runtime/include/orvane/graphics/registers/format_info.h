// The console's texture formats, numbered 0 to 63 wherever textures, resolves and memory exports
// name one.
#pragma once

#include <cstdint>

namespace orvane::graphics::xenos {

enum class FormatType : uint32_t {
  kResolvable = 0,  // Resolves and memory exports can write it.
  kUncompressed = 1,
  kCompressed = 2,  // Blocks of several texels.
};

struct FormatInfo {
  // `format` is below 64.
  static const FormatInfo* Get(uint32_t format);

  uint32_t format;
  const char* name;
  FormatType type;
  uint32_t block_width;
  uint32_t block_height;
  uint32_t bits_per_pixel;
};

}  // namespace orvane::graphics::xenos
