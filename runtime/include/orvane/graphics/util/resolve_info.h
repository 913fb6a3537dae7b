// A resolve copies a rectangle of the embedded framebuffer into a tiled texture in guest memory,
// clears that rectangle, or both. GetResolveInfo decodes the guest's request into a record that
// needs no registers any more. The records of one word go to the shaders as they are.
#pragma once

#include <orvane/graphics/registers/register_file.h>
#include <orvane/platform/bits.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <optional>

namespace orvane::memory {
class Memory;
}
namespace orvane::graphics {
class TraceWriter;
}

namespace orvane::graphics::draw_util {

// Rectangles of resolves have corners at multiples of this many pixels.
inline constexpr uint32_t kResolveAlignment = 8;

// One surface, from the tile at which the rectangle begins.
struct ResolveEdramDesc {
  uint32_t pitch_tiles : 10;  // Twice as many at 64 bits.
  xenos::MsaaSamples msaa : 2;
  bool is_depth : 1;
  uint32_t base_tile : 11;
  uint32_t format : 4;  // Of color or of depth.
  bool is_64bpp : 1;
  // A scaled picture that was drawn half a pixel off lacks its first rows and columns.
  bool duplicate_second_pixel : 1;
  uint32_t unused_30 : 2;
};

struct ResolveCoordinates {
  uint32_t x_offset_div_8 : 4;  // From the corner of the first tile.
  uint32_t y_offset_div_8 : 1;
  uint32_t width_div_8 : 11;
  uint32_t draw_resolution_scale_x : 3;
  uint32_t draw_resolution_scale_y : 3;
  uint32_t unused_22 : 10;
};

struct ResolveDestCoordinates {
  uint32_t pitch_div_32 : 10;
  uint32_t height_div_32 : 10;
  uint32_t x_offset_div_8 : 4;  // From the pixel at copy_dest_base.
  uint32_t y_offset_div_8 : 4;
  xenos::CopySampleSelect sample_select : 3;
  uint32_t unused_31 : 1;
};

// The fast ones move bits, the full ones convert colors.
enum class CopyShaderIndex : uint32_t {
  kFast32bpp1x2xMsaa,
  kFast32bpp4xMsaa,
  kFast64bpp1x2xMsaa,
  kFast64bpp4xMsaa,
  kFull8bpp,
  kFull16bpp,
  kFull32bpp,
  kFull64bpp,
  kFull128bpp,
  kNone,
};
inline constexpr uint32_t kCopyShaderCount = static_cast<uint32_t>(CopyShaderIndex::kNone);

struct CopyShaderInfo {
  const char* name;
  bool is_source_raw;
  uint32_t source_element_size_log2;  // In bytes.
  uint32_t dest_element_size_log2;
  uint32_t group_width_log2;  // In pixels.
  uint32_t group_height_log2;
};
// Of any but kNone.
const CopyShaderInfo& GetCopyShaderInfo(CopyShaderIndex index);

struct CopyShaderConstants {
  ResolveEdramDesc edram;
  ResolveCoordinates coordinates;
  reg::CopyDestInfo dest_info;
  ResolveDestCoordinates dest_coordinates;
  uint32_t dest_base;  // Not for scaled shaders, whose view begins there.
};
static_assert(sizeof(CopyShaderConstants) == 5 * sizeof(uint32_t));

struct GroupCount {
  bool operator==(const GroupCount&) const = default;

  uint32_t x = 0;
  uint32_t y = 0;
};

struct CopyDispatch {
  CopyShaderIndex shader = CopyShaderIndex::kNone;
  CopyShaderConstants constants{};
  GroupCount groups;
};

// Rows of tiles. The last ones may lie past the end of the EDRAM, and so at its start.
struct TileArea {
  bool operator==(const TileArea&) const = default;
  // From its first tile to its last, with those between the rows. It has rows.
  uint32_t length() const { return pitch_tiles * (rows - 1) + std::min(row_length, pitch_tiles); }

  uint32_t base_tile = 0;
  uint32_t row_length = 0;
  uint32_t rows = 0;
  uint32_t pitch_tiles = 0;
};

struct ResolveInfo {
  bool IsCopyingDepth() const { return copy_control.source >= xenos::kMaxColorRenderTargets; }
  bool IsClearingDepth() const { return copy_control.depth_clear; }
  bool IsClearingColor() const { return copy_control.color_clear && !IsCopyingDepth(); }
  ResolveEdramDesc copy_source() const { return IsCopyingDepth() ? depth_edram : color_edram; }

  // In guest memory, in bytes.
  uint32_t pixel_size_log2() const {
    return tzcnt(xenos::GetFormatInfo(copy_dest_info.format).bits_per_pixel / 8);
  }

  // Logs an error when the shader is kNone.
  CopyDispatch GetCopyShader() const;
  GroupCount GetClearShaderGroupCount() const;
  // Calls the function with each piece of guest memory that the rectangle covers, and nothing of
  // what lies in between. Tiles that it covers whole are whole pieces where memory keeps them so.
  void ForEachWrittenPiece(
      const std::function<void(uint32_t address, uint32_t length)>& visit) const;

  reg::CopyControl copy_control{};
  ResolveEdramDesc depth_edram{};  // Each is 0 when its surface has no part in the resolve.
  ResolveEdramDesc color_edram{};
  uint32_t depth_surface_base = 0;  // The surfaces' own first tiles.
  uint32_t color_surface_base = 0;
  ResolveCoordinates coordinates{};
  uint32_t height_div_8 = 0;

  reg::CopyDestInfo copy_dest_info{};
  ResolveDestCoordinates copy_dest_coordinates{};
  // Where the tiling starts over, above and to the left of the rectangle.
  uint32_t copy_dest_base = 0;
  // What the copy may write. Empty when there is no copy.
  uint32_t copy_dest_extent_start = 0;
  uint32_t copy_dest_extent_length = 0;

  uint32_t depth_clear = 0;
  uint32_t color_clear = 0;  // The first word of a sample.
  uint32_t color_clear_lo = 0;
};

struct ResolveOptions {
  uint32_t draw_resolution_scale_x = 1;
  uint32_t draw_resolution_scale_y = 1;
  // The host's k_16_16 or k_16_16_16_16 targets hold -1 to 1 where the guest's hold -32 to 32.
  bool rg16_truncated = false;
  bool rgba16_truncated = false;
};

// Nothing, after a line in the log, when the resolve must be skipped.
std::optional<ResolveInfo> GetResolveInfo(const RegisterFile& registers,
                                          const memory::Memory& memory, TraceWriter& trace_writer,
                                          const ResolveOptions& options);

// The tiles that a resolve reads.
TileArea ComputeResolveTileSpan(ResolveEdramDesc edram, ResolveCoordinates coordinates,
                                uint32_t height_div_8);

// The nearest choice among the samples that there are. Depth is never averaged.
xenos::CopySampleSelect NormalizeCopySampleSelect(xenos::CopySampleSelect select,
                                                  xenos::MsaaSamples msaa, bool is_depth);

}  // namespace orvane::graphics::draw_util
