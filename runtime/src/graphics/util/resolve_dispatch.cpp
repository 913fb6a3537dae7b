// From a resolve's description to the work that carries it out.
#include <orvane/core/log.h>
#include <orvane/graphics/registers/edram_geometry.h>
#include <orvane/graphics/util/resolve_info.h>
#include <orvane/graphics/util/texture_util.h>
#include <orvane/platform/bits.h>

#include <algorithm>

namespace orvane::graphics::draw_util {

namespace {

using xenos::TextureFormat;

// GetCopyShaderInfo indexes this table by CopyShaderIndex, so the rows must keep the order of that
// enumeration. kNone has no row.
constexpr CopyShaderInfo kCopyShaders[kCopyShaderCount] = {
    {"Resolve Copy Fast 32bpp 1x/2xMSAA", false, 4, 4, 6, 3},
    {"Resolve Copy Fast 32bpp 4xMSAA", false, 4, 4, 6, 3},
    {"Resolve Copy Fast 64bpp 1x/2xMSAA", false, 4, 4, 5, 3},
    {"Resolve Copy Fast 64bpp 4xMSAA", false, 3, 4, 5, 3},
    {"Resolve Copy Full 8bpp", true, 2, 3, 6, 3},
    {"Resolve Copy Full 16bpp", true, 2, 3, 5, 3},
    {"Resolve Copy Full 32bpp", true, 2, 4, 5, 3},
    {"Resolve Copy Full 64bpp", true, 2, 4, 5, 3},
    {"Resolve Copy Full 128bpp", true, 2, 4, 4, 3},
};

// Whether the same bits mean the same in both.
bool IsBitwiseEquivalent(ColorRenderTargetFormat source, TextureFormat dest) {
  using Source = ColorRenderTargetFormat;
  using enum TextureFormat;
  // Formats that are stored alike share a case. A source without a case is never equivalent, so
  // its copy goes through a Full shader.
  switch (GetStorageFormat(source)) {
    case Source::k_8_8_8_8:
    case Source::k_8_8_8_8_GAMMA:
      return dest == k_8_8_8_8 || dest == k_8_8_8_8_A || dest == k_8_8_8_8_AS_16_16_16_16;
    case Source::k_2_10_10_10:
      return dest == k_2_10_10_10 || dest == k_2_10_10_10_AS_16_16_16_16;
    case Source::k_16_16_FLOAT:
      return dest == k_16_16_FLOAT;
    case Source::k_16_16_16_16_FLOAT:
      return dest == k_16_16_16_16_FLOAT;
    case Source::k_32_FLOAT:
      return dest == k_32_FLOAT;
    case Source::k_32_32_FLOAT:
      return dest == k_32_32_FLOAT;
    default:
      return false;
  }
}

// The Fast shaders move bits unchanged, so color qualifies only with no exponent bias, a single
// sample and an equivalent destination. For example, k_8_8_8_8 to k_8_8_8_8 at 1x with k0 takes
// kFast32bpp1x2xMsaa, but with k01 it takes kFull32bpp. Depth always qualifies: GetResolveInfo has
// already cleared its bias and reduced it to one sample.
CopyShaderIndex ChooseCopyShader(const ResolveInfo& info) {
  using enum CopyShaderIndex;
  const ResolveEdramDesc source = info.copy_source();
  const reg::CopyDestInfo dest = info.copy_dest_info;
  if (source.is_depth ||
      (dest.exponent_bias == 0 &&
       info.copy_dest_coordinates.sample_select < xenos::CopySampleSelect::k01 &&
       IsBitwiseEquivalent(ColorRenderTargetFormat{source.format}, dest.format))) {
    const bool is_4x = source.msaa == xenos::MsaaSamples::k4X;
    if (source.is_64bpp) return is_4x ? kFast64bpp4xMsaa : kFast64bpp1x2xMsaa;
    return is_4x ? kFast32bpp4xMsaa : kFast32bpp1x2xMsaa;
  }
  // Full shaders are chosen by the size of a destination pixel, whereas the Fast ones go by the
  // source's size and sample count.
  switch (xenos::GetFormatInfo(dest.format).bits_per_pixel) {
    case 8:
      return kFull8bpp;
    case 16:
      return kFull16bpp;
    case 32:
      return kFull32bpp;
    case 64:
      return kFull64bpp;
    case 128:
      return kFull128bpp;
    default:
      return kNone;
  }
}

// Also the unit of pitch_div_32 and height_div_32, so it can't change on its own.
constexpr uint32_t kDestTileSize = 32;

// Of a pixel that is counted from copy_dest_base.
uint32_t GetDestAddress(const ResolveInfo& resolve, uint32_t x, uint32_t y, uint32_t size_log2) {
  const ResolveDestCoordinates size = resolve.copy_dest_coordinates;
  const uint32_t pitch = size.pitch_div_32 * kDestTileSize;
  const uint32_t height = size.height_div_32 * kDestTileSize;
  const auto column = static_cast<int32_t>(x), row = static_cast<int32_t>(y);
  // For a 3D destination copy_dest_base was computed for slice 0, so the slice has to be brought
  // in here.
  return resolve.copy_dest_base +
         (resolve.copy_dest_info.is_3d
              ? texture_util::GetTiledOffset3D(column, row, resolve.copy_dest_info.slice, pitch,
                                               height, size_log2)
              : texture_util::GetTiledOffset2D(column, row, pitch, size_log2));
}

}  // namespace

// The index must name a row of the table; GetCopyShader returns before this lookup when it has
// kNone.
const CopyShaderInfo& GetCopyShaderInfo(CopyShaderIndex index) {
  return kCopyShaders[static_cast<uint32_t>(index)];
}

// On failure the constants are filled in but the groups are not, so a caller has to look at the
// shader for kNone before dispatching.
CopyDispatch ResolveInfo::GetCopyShader() const {
  CopyDispatch dispatch;
  dispatch.shader = ChooseCopyShader(*this);
  dispatch.constants = {copy_source(), coordinates, copy_dest_info, copy_dest_coordinates,
                        copy_dest_base};
  if (dispatch.shader == CopyShaderIndex::kNone) {
    log::Error(log::gpu_category(),
               "No resolve copy compute shader for the provided configuration");
    return dispatch;
  }
  const CopyShaderInfo& shader = GetCopyShaderInfo(dispatch.shader);
  const uint32_t width =
      kResolveAlignment * coordinates.width_div_8 * coordinates.draw_resolution_scale_x;
  const uint32_t height = kResolveAlignment * height_div_8 * coordinates.draw_resolution_scale_y;
  // A group may reach past the right edge: 40 pixels with a group_width_log2 of 6 still need one
  // group. The height is a multiple of 8, so the shift loses nothing while groups are at most 8
  // rows tall.
  dispatch.groups = {DivideRoundingUp(width, 1u << shader.group_width_log2),
                     height >> shader.group_height_log2};
  return dispatch;
}

// A depth clear has to take its sample count from depth_edram, because color_edram is not
// described when depth is also the copy's source.
GroupCount ResolveInfo::GetClearShaderGroupCount() const {
  // A group is 8 by 8 threads, and each clears 8 samples of a row.
  const xenos::MsaaSamples msaa = IsClearingDepth() ? depth_edram.msaa : color_edram.msaa;
  // Since a thread covers 8 samples of a row, eighths of the width count threads directly. At
  // scale 1 with one sample column, 80 pixels are 10 threads, hence 2 groups.
  const uint32_t threads = uint32_t{coordinates.width_div_8} * coordinates.draw_resolution_scale_x
                           << GetSampleColumnsLog2(msaa);
  return {DivideRoundingUp(threads, 8u),
          height_div_8 * coordinates.draw_resolution_scale_y << GetSampleRowsLog2(msaa)};
}

// Walks the destination tile by tile in guest pixels, without the draw resolution scale, and
// reports ranges that are contiguous in memory. They need not come in ascending order of address.
void ResolveInfo::ForEachWrittenPiece(
    const std::function<void(uint32_t address, uint32_t length)>& visit) const {
  const uint32_t size_log2 = pixel_size_log2();
  const auto visit_pixels = [&](uint32_t x, uint32_t y, uint32_t count) {
    visit(GetDestAddress(*this, x, y, size_log2), count << size_log2);
  };
  // Memory keeps 16 bytes of a row together, and the tiles of larger pixels.
  const uint32_t element_pixels = std::min(16u >> size_log2, kResolveAlignment);
  const bool has_whole_tiles = !copy_dest_info.is_3d && size_log2 >= 2;

  const uint32_t left = copy_dest_coordinates.x_offset_div_8 * kResolveAlignment;
  const uint32_t top = copy_dest_coordinates.y_offset_div_8 * kResolveAlignment;
  const uint32_t right = left + coordinates.width_div_8 * kResolveAlignment;
  const uint32_t bottom = top + height_div_8 * kResolveAlignment;
  for (uint32_t y = top, end_y; y < bottom; y = end_y) {
    // The + 1 moves a row that is already on a tile boundary to the next one: 8 goes to 32, and 32
    // to 64. Without it the loop would stand still at 32.
    end_y = std::min(AlignUp(y + 1, kDestTileSize), bottom);
    for (uint32_t x = left, end_x; x < right; x = end_x) {
      end_x = std::min(AlignUp(x + 1, kDestTileSize), right);
      // A span of 32 can only start on a tile boundary, so the lengths alone prove that the whole
      // tile is covered.
      if (has_whole_tiles && end_x - x == kDestTileSize && end_y - y == kDestTileSize) {
        visit_pixels(x, y, kDestTileSize * kDestTileSize);
        continue;
      }
      for (uint32_t row = y; row < end_y; ++row) {
        for (uint32_t column = x; column < end_x; column += element_pixels) {
          visit_pixels(column, row, element_pixels);
        }
      }
    }
  }
}

// Finds the tiles that the region touches, even partly. If tiles are 80 pixels wide, an offset of
// 72 and a width of 16 reach from tile 0 to the rounded-up 88 / 80 = 2, so a row has 2 tiles.
TileArea ComputeResolveTileSpan(ResolveEdramDesc edram, ResolveCoordinates coordinates,
                                uint32_t height_div_8) {
  const uint32_t tile_width = GetTileWidth(edram.msaa, edram.is_64bpp);
  const uint32_t tile_height = GetTileHeight(edram.msaa);
  const uint32_t x = kResolveAlignment * coordinates.x_offset_div_8;
  const uint32_t y = kResolveAlignment * coordinates.y_offset_div_8;
  // For 64bpp this can be nonzero, because DescribeSources leaves an offset within a 32bpp tile,
  // and a 64bpp tile is narrower.
  const uint32_t left = x / tile_width, top = y / tile_height;
  const uint32_t right =
      DivideRoundingUp(x + kResolveAlignment * coordinates.width_div_8, tile_width);
  const uint32_t bottom = DivideRoundingUp(y + kResolveAlignment * height_div_8, tile_height);
  return {.base_tile = edram.base_tile + edram.pitch_tiles * top + left,
          .row_length = right - left,
          .rows = bottom - top,
          .pitch_tiles = edram.pitch_tiles};
}

}  // namespace orvane::graphics::draw_util
