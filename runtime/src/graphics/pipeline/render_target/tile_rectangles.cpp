/*
 * Turns a range of EDRAM tiles into the pixel rectangles that it covers in a render target.
 * GetTransferRectangles makes the range relative to the target, has it divided into rows and then
 * into at most three tile rectangles, scales these to pixels and cuts the cutout from each. Parts
 * without width or height are passed to Add like the others.
 */
#include <orvane/graphics/pipeline/render_target/tile_rectangles.h>
#include <orvane/platform/bits.h>

#include <algorithm>

namespace orvane::graphics {

TileRows GetTileRows(uint32_t start, uint32_t end, uint32_t pitch, uint32_t row_length) {
  if (start >= end) return {};
  // Tiles from row_length up to the pitch belong to no row. With a pitch of 10 and a length of 8,
  // a start of 19 moves on to the beginning of row 2.
  const bool starts_in_gap = start % pitch >= row_length;
  const uint32_t first_row = start / pitch + starts_in_gap;
  const uint32_t end_row = DivideRoundingUp(end, pitch);
  // The whole range lies in one gap, such as 8 to 10 with the numbers above.
  if (first_row >= end_row) return {};
  // With the same pitch and length, 13 to 35 gives 3 rows from row 1, starting at tile 3 and
  // ending at 5.
  return {.row_first = first_row,
          .rows = end_row - first_row,
          .row_first_start = starts_in_gap ? 0 : start % pitch,
          .row_last_end = std::min(row_length, end - (end_row - 1) * pitch)};
}

RectangleList SplitTileRows(const TileRows& rows, uint32_t row_length) {
  RectangleList parts;
  const uint32_t start = rows.row_first_start;
  if (rows.rows <= 1) {
    parts.Add({start, rows.row_first, rows.row_last_end - start, rows.rows});
    return parts;
  }
  // Each is 1 for a partial row, serving both as that row's height and as what the middle loses.
  // At least two rows remain here, so the middle's height can't go below 0.
  const uint32_t starts_late = start != 0, ends_early = rows.row_last_end != row_length;
  parts.Add({start, rows.row_first, row_length - start, starts_late});
  parts.Add({0, rows.row_first + starts_late, row_length, rows.rows - starts_late - ends_early});
  parts.Add({0, rows.row_first + rows.rows - 1, rows.row_last_end, ends_early});
  return parts;
}

void CutRectangleAroundCutout(const TransferRectangle& rectangle, const TransferRectangle& cutout,
                              RectangleList& parts) {
  const uint32_t left = std::max(rectangle.x, cutout.x);
  const uint32_t top = std::max(rectangle.y, cutout.y);
  const uint32_t right = std::min(rectangle.right(), cutout.right());
  const uint32_t bottom = std::min(rectangle.bottom(), cutout.bottom());
  // Must come before the subtractions below, which are unsigned. An empty cutout ends here too.
  if (left >= right || top >= bottom) {
    parts.Add(rectangle);
    return;
  }
  // Above, left, right and below, without overlap. Cutting 40x8 at (20, 4) out of 80x16 at (0, 0)
  // leaves 80x4, 20x8, 20x8 and 80x4.
  parts.Add({rectangle.x, rectangle.y, rectangle.width, top - rectangle.y});
  parts.Add({rectangle.x, top, left - rectangle.x, bottom - top});
  parts.Add({right, top, rectangle.right() - right, bottom - top});
  parts.Add({rectangle.x, bottom, rectangle.width, rectangle.bottom() - bottom});
}

RectangleList GetTransferRectangles(uint32_t start_tile, uint32_t end_tile, RenderTargetKey target,
                                    const TransferRectangle& cutout) {
  // A start before the base wraps around to the end of the EDRAM. The unsigned difference allows
  // this only while the tile count is a power of two.
  const uint32_t start = (start_tile - target.base_tile) % kEdramTileCount;
  const uint32_t stride = target.stride_tiles();
  const TileRows rows = GetTileRows(start, start + (end_tile - start_tile), stride, stride);
  const uint32_t width = GetTileWidth(target.msaa, target.is_64bpp());
  const uint32_t height = GetTileHeight(target.msaa);
  RectangleList rectangles;
  for (const TransferRectangle& tiles : SplitTileRows(rows, stride)) {
    CutRectangleAroundCutout(
        {tiles.x * width, tiles.y * height, tiles.width * width, tiles.height * height}, cutout,
        rectangles);
  }
  return rectangles;
}

}  // namespace orvane::graphics
