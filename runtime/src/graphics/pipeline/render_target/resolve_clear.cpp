// With host render targets, a resolve clears a rectangle of the targets themselves.
#include <orvane/core/log.h>
#include <orvane/graphics/pipeline/render_target/render_target_cache.h>

#include <algorithm>

namespace orvane::graphics {

namespace {

using draw_util::kResolveAlignment;

// From the tile of the rectangle's first pixel to that of its last, counted from the base.
TileRange GetTouchedTiles(const TransferRectangle& rectangle, RenderTargetKey key) {
  // Counts in tiles of 32 bits a sample; limited doubles the result for 64 bits, where each such
  // tile is a pair.
  const auto tile_of = [&](uint32_t x, uint32_t y) {
    return y / GetTileHeight(key.msaa) * key.pitch_tiles + x / GetTileWidth(key.msaa);
  };
  const auto limited = [&](uint32_t tile) {
    // Capped at the size of the EDRAM, so a claim cannot run around onto its own start.
    return std::min(tile << key.is_64bpp(), kEdramTileCount);
  };
  const uint32_t start = limited(tile_of(rectangle.x, rectangle.y));
  // The end is one past the last tile. With 64 bits at 1X, a pitch of 2 and 160 by 32 pixels from
  // the origin, the last tile is 3, so the range is (3 + 1) * 2 = 8 tiles from 0.
  return {start, limited(tile_of(rectangle.right() - 1, rectangle.bottom() - 1) + 1) - start};
}

}  // namespace

// Turns the tile and offsets of a resolve into pixels of the render target, cut to its size. Gives
// nothing for a zero pitch, for a surface wider than guest or host allow, or for a start outside
// the target. Depth is described by its own fields and goes first when both are cleared.
std::optional<TransferRectangle> RenderTargetCache::GetResolveClearRectangle(
    const draw_util::ResolveInfo& resolve) const {
  const bool is_depth = resolve.IsClearingDepth();
  const draw_util::ResolveEdramDesc edram = is_depth ? resolve.depth_edram : resolve.color_edram;
  const xenos::MsaaSamples msaa = edram.msaa;
  const uint32_t pitch = edram.pitch_tiles >> edram.is_64bpp;
  if (!pitch) return std::nullopt;
  if (pitch > GetPitchTiles(kMaxSurfaceSize, msaa)) {
    log::Error(log::gpu_category(),
               "Surface pitch in 80-sample groups {} at {}x MSAA larger than the maximum texture "
               "width {} specified by the guest in a resolve",
               pitch, GetSampleCount(msaa), kMaxSurfaceSize);
    return std::nullopt;
  }
  const uint32_t width = pitch * GetTileWidth(msaa);
  if (width * edram_layout_.scale_x > GetMaxRenderTargetWidth()) {
    log::Error(log::gpu_category(),
               "Surface pitch aligned to EDRAM tiles and resolution-scaled {} larger than the "
               "maximum host render target width {} in a resolve",
               width * edram_layout_.scale_x, GetMaxRenderTargetWidth());
    return std::nullopt;
  }

  // The description's base may have wrapped to below the surface's.
  const uint32_t surface_base = is_depth ? resolve.depth_surface_base : resolve.color_surface_base;
  // The unsigned difference may go below zero, yet the remainder is right because 2048 is a power
  // of two. From surface base 2040 to tile 5 it is 13. With a pitch of 4 that is column 1 of row
  // 3, or x = 80 and y = 48 at 1X.
  const uint32_t tile = (edram.base_tile - surface_base) % kEdramTileCount >> edram.is_64bpp;
  const draw_util::ResolveCoordinates coordinates = resolve.coordinates;
  const uint32_t x =
      tile % pitch * GetTileWidth(msaa) + coordinates.x_offset_div_8 * kResolveAlignment;
  const uint32_t y =
      tile / pitch * GetTileHeight(msaa) + coordinates.y_offset_div_8 * kResolveAlignment;
  const uint32_t height = ComputeRenderTargetHeight(pitch, msaa);
  if (x >= width || y >= height) return std::nullopt;
  return TransferRectangle{x, y, std::min(width - x, coordinates.width_div_8 * kResolveAlignment),
                           std::min(height - y, resolve.height_div_8 * kResolveAlignment)};
}

// Claims the tiles a clear touches and returns the rectangle to clear. Both claims are reset
// first, so they hold nothing from an earlier call when it returns early. A claim whose target
// stays null has nothing to clear.
std::optional<TransferRectangle> RenderTargetCache::PrepareHostRenderTargetsResolveClear(
    const draw_util::ResolveInfo& resolve, Claim& depth, Claim& color) {
  depth.Reset();
  color.Reset();
  if (!resolve.IsClearingDepth() && !resolve.IsClearingColor()) return std::nullopt;
  const std::optional<TransferRectangle> rectangle = GetResolveClearRectangle(resolve);
  if (!rectangle) return std::nullopt;

  const draw_util::ResolveEdramDesc source = resolve.copy_source();
  // Depth and color share pitch and sample count and differ in base and format. The color format
  // goes through the same reduction as elsewhere in the cache, so that the key finds the existing
  // target.
  RenderTargetKey surface{};
  surface.pitch_tiles = source.pitch_tiles >> source.is_64bpp;
  surface.msaa = source.msaa;
  const RenderTargetKey depth_key =
      surface.At(resolve.depth_surface_base, true, resolve.depth_edram.format);
  const RenderTargetKey color_key =
      surface.At(resolve.color_surface_base, false,
                 GetColorResourceFormat(ColorRenderTargetFormat{resolve.color_edram.format}));
  TileRange depth_tiles, color_tiles;
  if (resolve.IsClearingDepth()) depth_tiles = GetTouchedTiles(*rectangle, depth_key);
  if (resolve.IsClearingColor()) color_tiles = GetTouchedTiles(*rectangle, color_key);
  if (depth_tiles.length && color_tiles.length) {
    // Each ends where the other begins.
    const uint32_t depth_start = depth_key.base_tile + depth_tiles.start;
    const uint32_t color_start = color_key.base_tile + color_tiles.start;
    // Distances are taken around the EDRAM: depth at 2040 and color at 4 leave depth (4 - 2040) %
    // 2048 = 12 tiles. With the same start both lengths become zero and neither is claimed.
    depth_tiles.length =
        std::min(depth_tiles.length, (color_start - depth_start) % kEdramTileCount);
    color_tiles.length =
        std::min(color_tiles.length, (depth_start - color_start) % kEdramTileCount);
  }

  const auto take = [&](RenderTargetKey key, TileRange tiles, Claim& claim) {
    if (tiles.length) claim.target = GetOrCreateRenderTarget(key);
    // Ownership moves only if the target exists; otherwise the tiles stay with their owners. The
    // rectangle is the cutout, since copying pixels that are cleared next would be wasted.
    if (claim.target) TakeEdramOwnership(key, tiles, &claim.transfers, *rectangle);
  };
  take(depth_key, depth_tiles, depth);
  take(color_key, color_tiles, color);
  return depth.target || color.target ? rectangle : std::nullopt;
}

}  // namespace orvane::graphics
