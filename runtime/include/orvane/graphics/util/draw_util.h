// What the guest's registers mean for a draw, reduced to what can have an effect. Stateless: the
// functions read the register file, their arguments and `half_pixel_offset`, on any thread.
#pragma once

#include <orvane/core/cvar_declare.h>
#include <orvane/graphics/registers/register_file.h>

#include <array>
#include <cstdint>
#include <vector>

ORVANE_CVAR_DECLARE(bool, half_pixel_offset);

namespace orvane::graphics {
class Shader;
}

namespace orvane::graphics::draw_util {

// Whether the primitives have a front and a back. Rectangles have not.
inline bool IsPrimitivePolygonal(const RegisterFile& registers) {
  using enum xenos::PrimitiveType;
  const xenos::PrimitiveType type = registers.Get<reg::DrawInitiator>().primitive_type;
  if (type == kTrianglePatch || type == kQuadPatch) {
    return registers.Get<reg::OutputPathControl>().path == xenos::OutputPath::kTessellation;
  }
  return (type >= kTriangleList && type <= kTriangleWithFlags) ||
         (type >= kQuadList && type <= kPolygon);
}

// Whether the draw can produce pixels at all.
bool IsRasterizationPotentiallyDone(const RegisterFile& registers, bool is_polygonal);

// RB_DEPTHCONTROL without a depth test that always passes and writes nothing; 0 in the EDRAM modes
// that do not draw.
uint32_t GetNormalizedDepthControl(const RegisterFile& registers);

// Four bits for each color target: 0 when nothing of it is written. Otherwise the components that
// its format lacks count as written, so that the host can write whole pixels.
uint32_t GetNormalizedColorMask(const RegisterFile& registers, uint32_t color_targets_written);

struct PolygonOffset {
  bool operator==(const PolygonOffset&) const = default;

  float scale = 0.0f;
  float offset = 0.0f;
};

// The host has one offset for both faces: the front's, unless that is unused or zero.
PolygonOffset GetPreferredFacePolygonOffset(const RegisterFile& registers, bool is_polygonal);

bool DoesCoverageDependOnAlpha(reg::ColorControl control);

// Whether anything would be missed without the pixel shader, which has been analysed.
bool IsPixelShaderNeededWithRasterization(const Shader& pixel_shader, const RegisterFile& registers,
                                          bool is_memexport_supported = true);

// What GetHostViewportInfo needs besides the registers.
struct HostViewportOptions {
  bool operator==(const HostViewportOptions&) const = default;

  uint32_t draw_resolution_scale_x = 1;
  uint32_t draw_resolution_scale_y = 1;
  bool flip_y = false;
  uint32_t max_width = 0;  // In host pixels.
  uint32_t max_height = 0;
  bool reverse_depth_allowed = false;
  uint32_t normalized_depth_control = 0;
  // These two only concern draws that test against kD24FS8.
  bool round_depth_to_float24 = false;
  bool halve_depth_range = false;
  bool shader_writes_depth = false;
};

// A position p of the guest's clip space is at p * ndc_scale + ndc_offset in this viewport.
struct HostViewport {
  uint32_t x = 0;  // In host pixels.
  uint32_t y = 0;
  uint32_t width = 0;
  uint32_t height = 0;
  float z_min = 0.0f;
  float z_max = 0.0f;
  std::array<float, 3> ndc_scale{};
  std::array<float, 3> ndc_offset{};
};

HostViewport GetHostViewportInfo(const RegisterFile& registers, const HostViewportOptions& options);

// In guest pixels.
struct Scissor {
  bool operator==(const Scissor&) const = default;

  uint32_t x = 0;
  uint32_t y = 0;
  uint32_t width = 0;
  uint32_t height = 0;
};

// What the window scissor and the screen scissor have in common.
Scissor GetScissor(const RegisterFile& registers, bool clamp_to_surface_pitch = true);

struct MemExportRange {
  bool operator==(const MemExportRange&) const = default;

  uint32_t base_address_dwords = 0;
  uint32_t size_bytes = 0;
};

// Adds what the analysed shader may write by memory export. Ranges with one base become one.
void AddMemExportRanges(const RegisterFile& registers, const Shader& shader,
                        std::vector<MemExportRange>& ranges);

}  // namespace orvane::graphics::draw_util
