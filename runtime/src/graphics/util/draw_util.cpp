/*
 * Works out from the registers what a draw really does, so that state without effect can be left
 * out: whether it rasterizes, which depth, color, polygon offset and scissor settings apply,
 * whether its pixel shader must run and which memory its shaders export to. The functions keep no
 * state of their own, and only AddMemExportRanges changes an argument. Where the EDRAM mode is
 * looked at, it overrules everything else. The need for a pixel shader builds on the normalized
 * color mask, so both agree on which targets are written.
 */
#include <orvane/core/log.h>
#include <orvane/graphics/pipeline/shader/shader.h>
#include <orvane/graphics/registers/edram_geometry.h>
#include <orvane/graphics/util/draw_util.h>

#include <algorithm>
#include <optional>

namespace orvane::graphics::draw_util {

namespace {

using xenos::CompareFunction;
using xenos::EdramMode;

EdramMode GetEdramMode(const RegisterFile& registers) {
  return registers.Get<reg::ModeControl>().edram_mode;
}

bool IsDrawingMode(EdramMode mode) {
  return mode == EdramMode::kColorDepth || mode == EdramMode::kDepthOnly;
}

// The float constant that tells a shader where to export to. Its marks make the words floats that
// survive the shader's arithmetic.
struct MemExportStream {
  // With 0x96 in its top nine bits, the last word is the float 2^23 plus the count: 0x4B000010 is
  // 8388608 + 16.
  static constexpr uint32_t kAddressMark = 0b01, kFormatMark = 0x4B0, kCountMark = 0x96;

  bool is_valid() const {
    return address_mark == kAddressMark && format_mark == kFormatMark && count_mark == kCountMark &&
           element_count != 0;
  }

  // The fields must fill exactly four 32-bit words, or the bit_cast from the constant's registers
  // won't compile.
  uint32_t address_dwords : 30;
  uint32_t address_mark : 2;
  uint32_t index;
  uint32_t unused_2_0 : 8;
  xenos::TextureFormat format : 6;
  uint32_t unused_2_14 : 6;
  uint32_t format_mark : 12;
  uint32_t element_count : 23;
  uint32_t count_mark : 9;
};

std::optional<MemExportRange> GetExportRange(const RegisterFile& registers, uint32_t constant) {
  const uint32_t x = reg::SHADER_CONSTANT_000_X + 4 * constant;
  const auto stream = std::bit_cast<MemExportStream>(
      std::array{registers[x], registers[x + 1], registers[x + 2], registers[x + 3]});
  if (!stream.is_valid()) return std::nullopt;

  const xenos::FormatInfo& format = xenos::GetFormatInfo(stream.format);
  // A format that can't be exported drops the whole range, while the formats below only cause a
  // warning and are still returned.
  if (format.type != xenos::FormatType::kResolvable) {
    log::Error(log::gpu_category(), "Unsupported memexport format {}", format.name);
    return std::nullopt;
  }
  using enum xenos::TextureFormat;
  if (stream.format == k_8_A || stream.format == k_8_B || stream.format == k_8_8_8_8_A) {
    log::Warn(log::gpu_category(),
              "Memexport done to an unresearched format {}, report the game to Brindle developers!",
              format.name);
  }
  // The size is in bytes although the address is in dwords: 16 elements of 32 bits make 64.
  return MemExportRange{stream.address_dwords, stream.element_count * (format.bits_per_pixel / 8)};
}

}  // namespace

// Points and lines have no faces, so culling both faces rules out polygons only.
bool IsRasterizationPotentiallyDone(const RegisterFile& registers, bool is_polygonal) {
  const auto mode = registers.Get<reg::RasterizerMode>();
  return IsDrawingMode(GetEdramMode(registers)) &&
         registers.Get<reg::ProgramControl>().vertex_export_mode !=
             xenos::VertexExportMode::kMultipass &&
         registers.Get<reg::SurfaceInfo>().pitch != 0 &&
         !(is_polygonal && mode.cull_front && mode.cull_back);
}

uint32_t GetNormalizedDepthControl(const RegisterFile& registers) {
  if (!IsDrawingMode(GetEdramMode(registers))) return 0;
  auto control = registers.Get<reg::DepthControl>();
  // Such a test passes everywhere and changes nothing. Only its enable bit is cleared, so 0x773
  // becomes 0x771 and the stencil bits stay as they are.
  if (!control.depth_write && control.depth_function == CompareFunction::kAlways) {
    control.depth_enable = false;
  }
  return reg::ToWord(control);
}

uint32_t GetNormalizedColorMask(const RegisterFile& registers, uint32_t color_targets_written) {
  if (GetEdramMode(registers) != EdramMode::kColorDepth) return 0;
  const uint32_t masks = registers[reg::RB_COLOR_MASK];
  uint32_t normalized = 0;
  for (uint32_t i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    if (!(color_targets_written >> i & 1)) continue;
    const auto color = registers.Get<reg::ColorInfo>(reg::ColorInfo::kIndices[i]);
    const uint32_t present = (1u << GetComponentCount(color.format)) - 1;
    const uint32_t written = masks >> (4 * i) & present;
    // Components that the format lacks are set as well, so a target that is written in full has
    // 0b1111 whatever its format. With two components, 0b0011 becomes 0b1111 and 0b0001 becomes
    // 0b1101. A target of which nothing is written stays 0.
    if (written) normalized |= (written | (0b1111 & ~present)) << (4 * i);
  }
  return normalized;
}

PolygonOffset GetPreferredFacePolygonOffset(const RegisterFile& registers, bool is_polygonal) {
  const auto mode = registers.Get<reg::RasterizerMode>();
  PolygonOffset offset;
  // What isn't a polygon has its own enable bit but shares the front face's values, and culling
  // doesn't matter to it.
  if (is_polygonal ? mode.polygon_offset_front && !mode.cull_front : mode.polygon_offset_para) {
    offset = {registers.Get<float>(reg::PA_SU_POLY_OFFSET_FRONT_SCALE),
              registers.Get<float>(reg::PA_SU_POLY_OFFSET_FRONT_OFFSET)};
  }
  // One offset has to serve both faces. The front comes first, and the back is used if the front
  // is culled, not enabled or has an offset of zero.
  if (is_polygonal && offset == PolygonOffset() && mode.polygon_offset_back && !mode.cull_back) {
    offset = {registers.Get<float>(reg::PA_SU_POLY_OFFSET_BACK_SCALE),
              registers.Get<float>(reg::PA_SU_POLY_OFFSET_BACK_OFFSET)};
  }
  return offset;
}

bool DoesCoverageDependOnAlpha(reg::ColorControl control) {
  return control.alpha_to_mask_enable ||
         (control.alpha_test_enable && control.alpha_function != CompareFunction::kAlways);
}

bool IsPixelShaderNeededWithRasterization(const Shader& pixel_shader, const RegisterFile& registers,
                                          bool is_memexport_supported) {
  if (GetEdramMode(registers) != EdramMode::kColorDepth) return false;
  const ShaderUsage& usage = pixel_shader.usage();
  // Even without a color write, the shader can decide which samples survive or have effects
  // elsewhere. The alpha that matters is that of target 0, hence the test of the lowest bit.
  return usage.kills_pixels || usage.writes_depth ||
         (is_memexport_supported && usage.export_data_written) ||
         ((usage.color_targets_written & 1) &&
          DoesCoverageDependOnAlpha(registers.Get<reg::ColorControl>())) ||
         GetNormalizedColorMask(registers, usage.color_targets_written) != 0;
}

Scissor GetScissor(const RegisterFile& registers, bool clamp_to_surface_pitch) {
  const auto window_min = registers.Get<reg::WindowScissorTopLeft>();
  const auto window_max = registers.Get<reg::WindowScissorBottomRight>();
  const auto screen_min = registers.Get<reg::ScreenScissorTopLeft>();
  const auto screen_max = registers.Get<reg::ScreenScissorBottomRight>();
  const auto offset =
      window_min.window_offset_disable ? reg::WindowOffset{} : registers.Get<reg::WindowOffset>();

  int32_t left = std::max<int32_t>(window_min.x + offset.x, screen_min.x);
  int32_t top = std::max<int32_t>(window_min.y + offset.y, screen_min.y);
  int32_t right = std::min<int32_t>(window_max.x + offset.x, screen_max.x);
  const int32_t bottom = std::min<int32_t>(window_max.y + offset.y, screen_max.y);
  if (clamp_to_surface_pitch) {
    const int32_t pitch = registers.Get<reg::SurfaceInfo>().pitch;
    // The left side is limited too, so a scissor that starts beyond the pitch is empty at the
    // pitch: 1500 with a pitch of 1280 gives x = 1280 and width 0.
    left = std::min(left, pitch);
    right = std::min(right, pitch);
  }
  // Must come before the sizes are taken. From -10 to 1980 the width is 1980, not 1990.
  left = std::max(left, 0);
  top = std::max(top, 0);
  return {static_cast<uint32_t>(left), static_cast<uint32_t>(top),
          static_cast<uint32_t>(std::max(right - left, 0)),
          static_cast<uint32_t>(std::max(bottom - top, 0))};
}

void AddMemExportRanges(const RegisterFile& registers, const Shader& shader,
                        std::vector<MemExportRange>& ranges) {
  if (!shader.usage().export_data_written) return;
  // The shader's constant numbers are relative to a base that differs between pixel and vertex
  // shaders.
  const uint32_t base =
      registers.Get<reg::ConstantRange>(shader.is_pixel() ? reg::SQ_PS_CONST : reg::SQ_VS_CONST)
          .base;
  for (const uint32_t index : shader.usage().memexport_stream_constants) {
    const std::optional<MemExportRange> range = GetExportRange(registers, base + index);
    if (!range) continue;
    // Ranges are appended, so one vector can collect those of several shaders. Only equal start
    // addresses are merged, keeping the larger size; ranges that overlap otherwise stay separate.
    const auto same =
        std::ranges::find(ranges, range->base_address_dwords, &MemExportRange::base_address_dwords);
    if (same == ranges.end()) {
      ranges.push_back(*range);
    } else {
      same->size_bytes = std::max(same->size_bytes, range->size_bytes);
    }
  }
}

}  // namespace orvane::graphics::draw_util
