// A run of tiles that begins and ends anywhere is up to three rectangles: the rest of its first
// row, whole rows, and the start of its last row. Transfers draw them, dumps dispatch them.
#pragma once

#include <orvane/graphics/pipeline/render_target/render_target_key.h>

#include <array>
#include <cstddef>
#include <cstdint>

namespace orvane::graphics {

// In the guest's pixels of a render target, or in tiles where it says so.
struct TransferRectangle {
  bool operator==(const TransferRectangle&) const = default;
  uint32_t right() const { return x + width; }
  uint32_t bottom() const { return y + height; }

  uint32_t x = 0;
  uint32_t y = 0;
  uint32_t width = 0;
  uint32_t height = 0;
};

// Room for three rectangles, each cut into four.
class RectangleList {
 public:
  // Empty ones are left out.
  void Add(const TransferRectangle& rectangle) {
    if (rectangle.width && rectangle.height) rectangles_[size_++] = rectangle;
  }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  const TransferRectangle* begin() const { return rectangles_.data(); }
  const TransferRectangle* end() const { return begin() + size_; }

 private:
  std::array<TransferRectangle, 12> rectangles_;
  size_t size_ = 0;
};

// Rows of `row_length` tiles, of which the first begins late and the last ends early.
struct TileRows {
  bool operator==(const TileRows&) const = default;

  uint32_t row_first = 0;
  uint32_t rows = 0;
  uint32_t row_first_start = 0;
  uint32_t row_last_end = 0;
};

// The tiles from `start` up to `end` of rows that are `pitch` apart, without those beyond the row's
// length. No rows when nothing remains.
TileRows GetTileRows(uint32_t start, uint32_t end, uint32_t pitch, uint32_t row_length);
// In tiles.
RectangleList SplitTileRows(const TileRows& rows, uint32_t row_length);

// Adds what lies above, left of, right of and below the cutout, which may be empty.
void CutRectangleAroundCutout(const TransferRectangle& rectangle, const TransferRectangle& cutout,
                              RectangleList& parts);

// The pixels of a render target that lie in these tiles of the EDRAM, without the cutout.
RectangleList GetTransferRectangles(uint32_t start_tile, uint32_t end_tile, RenderTargetKey target,
                                    const TransferRectangle& cutout = {});

}  // namespace orvane::graphics
