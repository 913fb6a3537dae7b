/*
 * Turns the guest's registers and a three-corner rectangle in its memory into a ResolveInfo, which
 * says what a resolve copies or clears, from which EDRAM tiles and to which addresses.
 * GetResolveInfo drives it: the corners become a pixel region, the region is cut to what the
 * surface can hold, and then each Describe function fills its part of one shared ResolveInfo.
 * Their order matters, since the destination's memory depends on its format, and the final
 * exponent bias on both that format and the color source. A bad command, vertex buffer, sample
 * count or empty region ends the work with nullopt, while a bad destination only marks the
 * description.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/graphics/registers/edram_geometry.h>
#include <orvane/graphics/trace_writer.h>
#include <orvane/graphics/util/draw_util.h>
#include <orvane/graphics/util/resolve_info.h>
#include <orvane/graphics/util/texture_util.h>
#include <orvane/platform/bits.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <cstring>

// Takes effect only when the draw resolution is scaled, half_pixel_offset is on and the guest
// doesn't use pixel centers; see DescribeSources.
ORVANE_CVAR(bool, resolve_resolution_scale_fill_half_pixel_offset, true, "GPU",
            "Fill half pixel offset during resolution scale resolve");

namespace orvane::graphics::draw_util {

namespace {

using xenos::CopySampleSelect;
using xenos::MsaaSamples;
using xenos::TextureFormat;

// The most that 11 bits of eighths can count.
constexpr uint32_t kMaxResolveHeight = 2047 * kResolveAlignment;
// Of tiled textures, in pixels.
constexpr uint32_t kTextureTileSize = 32;

// The pixels of one axis from `first` up to `end`.
struct Interval {
  // Unsigned, so `end` must not be less than `first`.
  uint32_t length() const { return end - first; }

  uint32_t first;
  uint32_t end;
};

// From GetCoveredRegion on, the bounds are multiples of kResolveAlignment, and FitRegionToSurface
// cuts only at such multiples. That keeps the later divisions into eighths exact.
struct Region {
  Interval x;
  Interval y;
};

// Three corners, x before y.
using Vertices = std::array<float, 6>;

// Accepts only a buffer of exactly six floats, which must lie within physical memory once its
// address has been wrapped. Anything else is logged and refused.
std::optional<Vertices> ReadVertices(const RegisterFile& registers, const memory::Memory& memory,
                                     TraceWriter& trace_writer) {
  const xenos::VertexFetchConstant fetch = registers.GetVertexFetch(0);
  const uint32_t address = fetch.address_bytes() % memory::Memory::kPhysicalSize;
  if (fetch.type != xenos::FetchConstantType::kVertex || fetch.size_bytes() != sizeof(Vertices) ||
      address + sizeof(Vertices) > memory::Memory::kPhysicalSize) {
    log::Error(log::gpu_category(), "Unsupported resolve vertex buffer format");
    return std::nullopt;
  }
  // Recorded in the trace because the corners come from guest memory and not from registers.
  trace_writer.WriteMemoryRead(address, sizeof(Vertices));
  // The corners stay integers until their bytes are in host order, since a float with swapped
  // bytes could be a NaN whose bits don't survive a copy.
  std::array<uint32_t, 6> words;
  std::memcpy(words.data(), memory.physical_membase() + address, sizeof words);
  for (uint32_t& word : words) word = xenos::SwapWord(word, fetch.endian());
  return std::bit_cast<Vertices>(words);
}

// The pixels that the rectangle covers within the scissor, widened to the alignment.
Region GetCoveredRegion(const RegisterFile& registers, const Vertices& vertices) {
  // Goes by the register alone: unlike the viewport, the region doesn't depend on the
  // half_pixel_offset setting.
  const float shift = registers.Get<reg::VertexControl>().pixel_center ? 0.0f : 0.5f;
  const auto window = registers.Get<reg::RasterizerMode>().vertex_window_offset
                          ? registers.Get<reg::WindowOffset>()
                          : reg::WindowOffset{};
  // Handles one axis. Both edges are rounded to pixels, moved by the window offset and clamped to
  // the scissor, and only then widened to the alignment, so the result may reach a few pixels
  // outside the scissor.
  const auto cover = [&](size_t axis, int32_t offset, uint32_t lowest, uint32_t length) {
    const auto fixed = [&](size_t corner) {
      return FloatToFixed15_8(vertices[2 * corner + axis] + shift);
    };
    // An edge through a pixel's center has that pixel to its right, or below it.
    const auto to_pixel = [&](int32_t edge) {
      // Edges have 8 fractional bits. 10.5 is 2688, and (2688 + 127) >> 8 is 10, so pixel 10 is
      // included; one step more, 2689, gives 11. The shift rounds down for negative edges too.
      return static_cast<uint32_t>(std::clamp(((edge + 127) >> 8) + offset,
                                              static_cast<int32_t>(lowest),
                                              static_cast<int32_t>(lowest + length)));
    };
    // The corners may come in any order. Three corners of an upright rectangle already hold the
    // lowest and highest value of each axis, so the fourth isn't needed.
    const auto [first, end] = std::minmax({fixed(0), fixed(1), fixed(2)});
    // Rounds outward: pixels 10 to 100 become 8 to 104.
    return Interval{to_pixel(first) & ~(kResolveAlignment - 1),
                    AlignUp(to_pixel(end), kResolveAlignment)};
  };
  const Scissor scissor = GetScissor(registers, false);
  return {cover(0, window.x, scissor.x, scissor.width),
          cover(1, window.y, scissor.y, scissor.height)};
}

// False when nothing is left.
bool FitRegionToSurface(reg::SurfaceInfo surface, Region& region) {
  if (surface.msaa_samples > MsaaSamples::k4X) {
    log::Error(log::gpu_category(),
               "{}x MSAA requested by the guest in a resolve, Xenos only supports up to 4x",
               GetSampleCount(surface.msaa_samples));
    return false;
  }
  // Rounded down, so that a region cut at the pitch stays aligned.
  const uint32_t pitch = surface.pitch & ~(kResolveAlignment - 1);
  if (region.x.end > pitch) {
    log::Error(log::gpu_category(), "Resolve region {} <= x < {} is outside the surface pitch {}",
               region.x.first, region.x.end, pitch);
    // With a pitch of 1280, 1240 to 1288 is cut to 1240 to 1280. A region that starts past the
    // pitch becomes 1280 to 1280, which the check for emptiness below catches.
    region.x = {std::min(region.x.first, pitch), pitch};
  }
  if (region.y.length() > kMaxResolveHeight) {
    log::Error(log::gpu_category(), "Resolve region {} <= y < {} is taller than {}", region.y.first,
               region.y.end, kMaxResolveHeight);
    // The rows beyond the limit are dropped, and the resolve goes on with the first 16376.
    region.y.end = region.y.first + kMaxResolveHeight;
  }
  if (!region.x.length() || !region.y.length()) {
    log::Error(log::gpu_category(), "Resolve region is empty");
    return false;
  }
  return true;
}

// The corrected choice is stored only in copy_dest_coordinates, which the shaders' constants and
// ChooseCopyShader use. copy_control keeps what the guest asked for.
void DescribeSampleSelect(MsaaSamples msaa, ResolveInfo& info) {
  const CopySampleSelect asked = info.copy_control.sample_select;
  const CopySampleSelect select = NormalizeCopySampleSelect(asked, msaa, info.IsCopyingDepth());
  if (select != asked) {
    log::Warn(log::gpu_category(),
              "Incorrect resolve sample selected for {}-sample {}: {}, treating like {}",
              GetSampleCount(msaa), info.IsCopyingDepth() ? "depth" : "color",
              static_cast<uint32_t>(asked), static_cast<uint32_t>(select));
  }
  info.copy_dest_coordinates.sample_select = select;
}

void DescribeDestFormat(const RegisterFile& registers, ResolveInfo& info) {
  // A reference into info, so the changes below take effect there and not on a copy.
  reg::CopyDestInfo& dest = info.copy_dest_info = registers.Get<reg::CopyDestInfo>();
  using enum TextureFormat;
  // The depth buffer decides the format, whatever the register says. The bias and the swap apply
  // to color, so they are reset here, before anything reads them.
  if (info.IsCopyingDepth()) {
    const bool is_float =
        registers.Get<reg::DepthInfo>().format == DepthRenderTargetFormat::kD24FS8;
    dest.format = is_float ? k_24_8_FLOAT : k_24_8;
    dest.exponent_bias = 0;
    dest.swap_red_blue = false;
  } else if (dest.format == k_8_A || dest.format == k_8_B || dest.format == k_8_8_8_8_A) {
    // Only a warning: the format stays as it is, and IsBitwiseEquivalent accepts k_8_8_8_8_A just
    // like k_8_8_8_8.
    log::Warn(log::gpu_category(),
              "Resolving to format {}, which is untested - treating like {}. Report the game to "
              "Brindle developers!",
              xenos::GetFormatInfo(dest.format).name,
              xenos::GetFormatInfo(dest.format == k_8_8_8_8_A ? k_8_8_8_8 : k_8).name);
  }
}

// Roughly where the region's last row of tiles begins, in a texture of that size in pixels.
uint64_t EstimateLastRowOffset(reg::CopyDestInfo dest, const Region& region, uint32_t pitch,
                               uint32_t height, uint32_t size_log2) {
  constexpr uint32_t kTileDepth = 4;
  // The region must not be empty, or the - 1 could wrap. With y.end at 100 this is 99 / 32 * 32 =
  // 96; at a pitch of 1280 and 4 bytes a pixel the result is 96 * 1280 * 4 = 491520. 64 bits keep
  // the product from overflowing.
  uint64_t rows = (region.y.end - 1) / kTextureTileSize * kTextureTileSize;
  if (dest.is_3d) rows = (dest.slice / kTileDepth * height + rows) * kTileDepth;
  return rows * pitch << size_log2;
}

// Needs the final destination format, so DescribeDestFormat must have run. It moves the base close
// to the region, leaves a small offset within it for the shaders, and works out the range of
// memory that may change.
void DescribeDestMemory(const RegisterFile& registers, const Region& region, ResolveInfo& info) {
  const reg::CopyDestInfo dest = info.copy_dest_info;
  const auto size = registers.Get<reg::CopyDestPitch>();
  const uint32_t pitch = AlignUp<uint32_t>(size.pitch, kTextureTileSize);
  const uint32_t height = AlignUp<uint32_t>(size.height, kTextureTileSize);
  ResolveDestCoordinates& coordinates = info.copy_dest_coordinates;
  coordinates.pitch_div_32 = pitch / kTextureTileSize;
  coordinates.height_div_32 = height / kTextureTileSize;

  uint32_t base = registers[reg::RB_COPY_DEST_BASE];
  const xenos::FormatInfo& format = xenos::GetFormatInfo(dest.format);
  if (!info.IsCopyingDepth() && format.type != xenos::FormatType::kResolvable) {
    log::Error(log::gpu_category(), "Tried to resolve to format {}, which is not a ColorFormat",
               format.name);
    // The resolve isn't given up here: the sources and clear values are still described. The
    // extent's length and the offsets are not set.
    info.copy_dest_base = info.copy_dest_extent_start = base;
    return;
  }

  // The number of trailing zeros is the logarithm, because pixel sizes are powers of two: 32 bits
  // are 4 bytes, which gives 2.
  const uint32_t size_log2 = tzcnt(format.bits_per_pixel / 8);
  // Addresses have 32 bits. One that is far past the memory must not wrap around into it, so it
  // becomes a place just past it, which is refused like any other there.
  if (base + EstimateLastRowOffset(dest, region, pitch, height, size_log2) > INT32_MAX) {
    info.copy_dest_base = info.copy_dest_extent_start = memory::Memory::kPhysicalSize;
    // One pixel long, so that the range isn't empty and lies wholly outside the memory.
    info.copy_dest_extent_length = 1u << size_log2;
    return;
  }
  // The shaders store whole elements, and the extent must say where.
  base &= size_log2 < 2 ? ~7u : ~15u;
  // Of the pixel at these multiples above and to the left of the region's corner.
  const auto address = [&](uint32_t x_unit, uint32_t y_unit, int32_t slice) {
    const auto x = static_cast<int32_t>(region.x.first / x_unit * x_unit);
    const auto y = static_cast<int32_t>(region.y.first / y_unit * y_unit);
    return base + (dest.is_3d
                       ? texture_util::GetTiledOffset3D(x, y, slice, pitch, height, size_log2)
                       : texture_util::GetTiledOffset2D(x, y, pitch, size_log2));
  };
  // The tiling of small pixels repeats itself only after several tiles.
  const uint32_t x_period = 128 >> std::min(size_log2 + dest.is_3d, 2u);
  const uint32_t y_period = dest.is_3d ? kTextureTileSize : 128 >> std::min(size_log2, 2u);
  // For 1-byte 2D pixels, a region that starts at x = 200 has its base at x = 128 and 72 pixels
  // left over, stored as 9.
  coordinates.x_offset_div_8 = region.x.first % x_period / kResolveAlignment;
  coordinates.y_offset_div_8 = region.y.first % y_period / kResolveAlignment;
  // Slice 0, because GetDestAddress adds the slice itself; including it here would count it twice.
  info.copy_dest_base = address(x_period, y_period, 0);

  // A destination has room for whole tiles.
  const uint32_t right = AlignUp(region.x.end, kTextureTileSize);
  const uint32_t bottom = AlignUp(region.y.end, kTextureTileSize);
  const uint32_t end =
      dest.is_3d ? texture_util::GetTiledAddressUpperBound3D(right, bottom, dest.slice + 1u, pitch,
                                                             height, size_log2)
                 : texture_util::GetTiledAddressUpperBound2D(right, bottom, pitch, size_log2);
  info.copy_dest_extent_start = address(kTextureTileSize, kTextureTileSize, dest.slice & 3);
  // `end` is counted from the aligned base, but the extent starts at the region's own tile, so the
  // length is the difference of the two addresses.
  info.copy_dest_extent_length = base + end - info.copy_dest_extent_start;
}

void DescribeSources(const RegisterFile& registers, const Region& region,
                     const ResolveOptions& options, ResolveInfo& info) {
  const auto surface = registers.Get<reg::SurfaceInfo>();
  const MsaaSamples msaa = surface.msaa_samples;
  const uint32_t pitch_tiles = GetPitchTiles(surface.pitch, msaa);
  const uint32_t tile_width = GetTileWidth(msaa), tile_height = GetTileHeight(msaa);
  // Counted in 32bpp tiles, row by row. `describe` doubles it for 64bpp, where the same pixels
  // take twice as many tiles.
  const uint32_t tile_offset =
      region.y.first / tile_height * pitch_tiles + region.x.first / tile_width;
  info.coordinates.x_offset_div_8 = region.x.first % tile_width / kResolveAlignment;
  info.coordinates.y_offset_div_8 = region.y.first % tile_height / kResolveAlignment;

  const bool duplicate = options.draw_resolution_scale_x * options.draw_resolution_scale_y > 1 &&
                         cvars::resolve_resolution_scale_fill_half_pixel_offset() &&
                         cvars::half_pixel_offset() &&
                         !registers.Get<reg::VertexControl>().pixel_center;
  // Depth and color share the region, pitch and sample count, and differ only in base, format and
  // pixel size.
  const auto describe = [&](uint32_t base, auto format, bool is_depth, bool is_64bpp) {
    ResolveEdramDesc edram{};
    edram.pitch_tiles = pitch_tiles << is_64bpp;
    edram.msaa = msaa;
    edram.is_depth = is_depth;
    // Surfaces wrap around at the end of EDRAM. With 2048 tiles, base 2040 and offset 10 at 64bpp
    // give 2060, which is tile 12.
    edram.base_tile = (base + (tile_offset << is_64bpp)) % kEdramTileCount;
    edram.format = static_cast<uint32_t>(format);
    edram.is_64bpp = is_64bpp;
    edram.duplicate_second_pixel = duplicate;
    return edram;
  };
  // Depth is described when it is copied or cleared, and color whenever depth isn't the copy's
  // source. A color copy that also clears depth therefore fills in both.
  if (info.IsCopyingDepth() || info.IsClearingDepth()) {
    const auto depth = registers.Get<reg::DepthInfo>();
    info.depth_surface_base = depth.base;
    info.depth_edram = describe(depth.base, depth.format, true, false);
  }
  if (!info.IsCopyingDepth()) {
    const auto color =
        registers.Get<reg::ColorInfo>(reg::ColorInfo::kIndices[info.copy_control.source]);
    info.color_surface_base = color.base;
    info.color_edram = describe(color.base, color.format, false, Is64bpp(color.format));
  }
}

// Truncated targets were drawn without the division by 32 that the copy shaders undo.
void CompensateTruncation(const ResolveOptions& options, ResolveInfo& info) {
  // Lowering the exponent bias by 5 divides by 32. A bias of 2 becomes -3, and -30 stops at -32.
  constexpr int32_t kRangeLog2 = 5, kLowestBias = -32;
  const ColorRenderTargetFormat format{info.color_edram.format};
  if ((format == ColorRenderTargetFormat::k_16_16 && options.rg16_truncated) ||
      (format == ColorRenderTargetFormat::k_16_16_16_16 && options.rgba16_truncated)) {
    info.copy_dest_info.exponent_bias =
        std::max(info.copy_dest_info.exponent_bias - kRangeLog2, kLowestBias);
  }
}

}  // namespace

// The returned description may still have a destination that can't be written, so a caller has to
// check the extent before copying.
std::optional<ResolveInfo> GetResolveInfo(const RegisterFile& registers,
                                          const memory::Memory& memory, TraceWriter& trace_writer,
                                          const ResolveOptions& options) {
  ResolveInfo info;
  // Read first, because the steps below take the source and the sample selection from it.
  info.copy_control = registers.Get<reg::CopyControl>();
  if (info.copy_control.command > xenos::CopyCommand::kConvert) {
    log::Error(log::gpu_category(),
               "Unsupported resolve copy command {}. Report the game to Brindle developers",
               static_cast<uint32_t>(info.copy_control.command));
    return std::nullopt;
  }
  const std::optional<Vertices> vertices = ReadVertices(registers, memory, trace_writer);
  if (!vertices) return std::nullopt;
  Region region = GetCoveredRegion(registers, *vertices);
  const auto surface = registers.Get<reg::SurfaceInfo>();
  // Must precede the descriptions: they count on a sample count of at most 4x and a region that
  // isn't empty.
  if (!FitRegionToSurface(surface, region)) return std::nullopt;

  info.coordinates.width_div_8 = region.x.length() / kResolveAlignment;
  info.coordinates.draw_resolution_scale_x = options.draw_resolution_scale_x;
  info.coordinates.draw_resolution_scale_y = options.draw_resolution_scale_y;
  info.height_div_8 = region.y.length() / kResolveAlignment;
  DescribeSampleSelect(surface.msaa_samples, info);
  DescribeDestFormat(registers, info);
  DescribeDestMemory(registers, region, info);
  DescribeSources(registers, region, options, info);
  // Must be last of these steps, since it changes the bias from DescribeDestFormat according to
  // the color format from DescribeSources.
  CompensateTruncation(options, info);
  info.depth_clear = registers[reg::RB_DEPTH_CLEAR];
  info.color_clear = registers[reg::RB_COLOR_CLEAR];
  info.color_clear_lo = registers[reg::RB_COLOR_CLEAR_LO];

  const uint32_t source_format = info.copy_source().format;
  log::Trace(log::gpu_category(),
             "Resolve: {},{} <= x,y < {},{}, {} -> {} at 0x{:08X} (potentially modified memory "
             "range 0x{:08X} to 0x{:08X})",
             region.x.first, region.y.first, region.x.end, region.y.end,
             info.IsCopyingDepth() ? xenos::GetDepthRenderTargetFormatName(source_format)
                                   : xenos::GetColorRenderTargetFormatName(source_format),
             xenos::GetFormatInfo(info.copy_dest_info.format).name,
             registers[reg::RB_COPY_DEST_BASE], info.copy_dest_extent_start,
             info.copy_dest_extent_start + info.copy_dest_extent_length);
  return info;
}

// Maps any selection to one that the surface really has. Depth values are not blended, so for
// depth the result is always a single sample.
CopySampleSelect NormalizeCopySampleSelect(CopySampleSelect select, MsaaSamples msaa,
                                           bool is_depth) {
  using enum CopySampleSelect;
  if (msaa == MsaaSamples::k1X) return k0;
  if (msaa == MsaaSamples::k2X) {
    // At 2x only samples 0 and 1 exist. Any blend becomes k01 for color and k0 for depth; of the
    // single samples, k2 turns into k0 and k3 into k1.
    if (select >= k01) return is_depth ? k0 : k01;
    return select == k0 || select == k2 ? k0 : k1;
  }
  // Depth takes the first sample of the blend: k23 gives k2, while k01 and k0123 give k0.
  if (is_depth && select >= k01) return select == k23 ? k2 : k0;
  // Values past the last defined selection are treated as k0123.
  return std::min(select, k0123);
}

}  // namespace orvane::graphics::draw_util
