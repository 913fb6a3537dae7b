// Pictures that people look at: of windows, of textures, of what a game has drawn.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace compat {

struct Image {
  uint32_t width = 0;
  uint32_t height = 0;
  std::vector<uint32_t> pixels;  // 0xAARRGGBB, the upper left one first.
};

// As a PNG file, without the alpha channel. False when it cannot be written.
bool SaveImage(const Image& image, const std::string& path);

}  // namespace compat
