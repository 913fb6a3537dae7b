/*
 * Emits shader code that unpacks two constant words and turns sample positions into word indices
 * in the EDRAM buffer. The scale is extracted before the tile size, which Scaled derives from it.
 * Callers shift the origin by samples_log2, add an offset and pass the sum to Locate.
 */
#include "resolve_surface_code.h"

#include <orvane/graphics/registers/edram_geometry.h>
#include <orvane/graphics/util/resolve_info.h>

namespace orvane::graphics::d3d12 {

using draw_util::kResolveAlignment;

ResolveSurfaceCode::ResolveSurfaceCode(dxbc::ConstantBuffer& constants, bool is_scaled)
    : is_scaled_(is_scaled),
      edram_(constants.Add<uint32_t>("br_resolve_edram_info")),
      coordinates_(constants.Add<uint32_t>("br_resolve_coordinate_info")),
      scale_(is_scaled ? ExtractBits(coordinates_, UInt(16, 19), 3) : UInt(1, 1)),
      tile_size_(Scaled(UInt(kEdramTileWidth, kEdramTileHeight))) {}

UInt ResolveSurfaceCode::samples_log2() const {
  // Values 0, 1 and 2 give (0, 0), (0, 1) and (1, 1), so two samples lie one above the other.
  const UInt msaa = ExtractBits(edram_, 10, 2);
  return Min(msaa >> UInt(1, 0), 1);
}

UInt ResolveSurfaceCode::origin() const {
  return Scaled(ExtractBits(coordinates_, UInt(0, 4), UInt(4, 1)) * kResolveAlignment);
}

UInt ResolveSurfaceCode::width() const {
  const UInt guest_width = ExtractBits(coordinates_, 5, 11) * kResolveAlignment;
  return is_scaled_ ? guest_width * scale_.x() : guest_width;
}

UInt ResolveSurfaceCode::Locate(const UInt& column, const UInt& row, bool may_be_depth) const {
  const auto [tile, within] = Divide(Join(column, row), tile_size_);
  const UInt pitch_and_base = ExtractBits(edram_, UInt(0, 13), UInt(10, 11));
  // The mask wraps tiles past the end to the start, which needs a power of two as the count.
  const UInt tile_index =
      Mad(tile.y(), pitch_and_base.x(), tile.x() + pitch_and_base.y()) & (kEdramTileCount - 1);
  const UInt word = Mad(Mad(tile_index, tile_size_.y(), within.y()), tile_size_.x(), within.x());
  if (!may_be_depth) return word;

  // Depth has the halves of each row exchanged.
  const UInt half = ExtractBits(edram_, 12, 1) * tile_size_.x() >> 1;
  // For color the half is 0, so the second choice leaves the word unchanged.
  return Select(within.x() < half, word + half, word - half);
}

}  // namespace orvane::graphics::d3d12
