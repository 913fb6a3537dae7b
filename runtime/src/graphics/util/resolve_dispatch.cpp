// From a resolve's description to the work that carries it out.
#include <orvane/core/log.h>
#include <orvane/graphics/registers/edram_geometry.h>
#include <orvane/graphics/util/resolve_info.h>
#include <orvane/platform/bits.h>

namespace orvane::graphics::draw_util {

namespace {

using xenos::TextureFormat;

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

}  // namespace

const CopyShaderInfo& GetCopyShaderInfo(CopyShaderIndex index) {
  return kCopyShaders[static_cast<uint32_t>(index)];
}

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
  dispatch.groups = {DivideRoundingUp(width, 1u << shader.group_width_log2),
                     height >> shader.group_height_log2};
  return dispatch;
}

GroupCount ResolveInfo::GetClearShaderGroupCount() const {
  // A group is 8 by 8 threads, and each clears 8 samples of a row.
  const xenos::MsaaSamples msaa = IsClearingDepth() ? depth_edram.msaa : color_edram.msaa;
  const uint32_t threads = uint32_t{coordinates.width_div_8} * coordinates.draw_resolution_scale_x
                           << GetSampleColumnsLog2(msaa);
  return {DivideRoundingUp(threads, 8u),
          height_div_8 * coordinates.draw_resolution_scale_y << GetSampleRowsLog2(msaa)};
}

TileArea ComputeResolveTileSpan(ResolveEdramDesc edram, ResolveCoordinates coordinates,
                                uint32_t height_div_8) {
  const uint32_t tile_width = GetTileWidth(edram.msaa, edram.is_64bpp);
  const uint32_t tile_height = GetTileHeight(edram.msaa);
  const uint32_t x = kResolveAlignment * coordinates.x_offset_div_8;
  const uint32_t y = kResolveAlignment * coordinates.y_offset_div_8;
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
