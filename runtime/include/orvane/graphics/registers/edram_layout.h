// How surfaces lie in the console's embedded framebuffer, counted in words of 32 bits: as rows of
// tiles, each of 16 rows of 80 words. A resolution scale stretches the tiles, not their number.
#pragma once

#include <cstdint>

namespace orvane::graphics {

struct EdramLayout {
  constexpr uint32_t tile_width() const { return 80 * scale_x; }
  constexpr uint32_t tile_height() const { return 16 * scale_y; }
  constexpr uint32_t tile_size() const { return tile_width() * tile_height(); }
  constexpr uint32_t size() const { return kTileCount * tile_size(); }

  // The guest's samples of a pixel are two words below each other, then the two to their right. How
  // far it is from each to the next one, and from the last to the first.
  constexpr int32_t SampleStep(uint32_t sample, uint32_t words_per_sample = 1) const {
    const auto down = static_cast<int32_t>(tile_width());
    const auto right = static_cast<int32_t>(words_per_sample);
    return sample == 1 ? right - down : sample == 3 ? -right - down : down;
  }

  static constexpr uint32_t kTileCount = 2048;

  uint32_t scale_x = 1;
  uint32_t scale_y = 1;
};

}  // namespace orvane::graphics
