// The guest's viewport may have any size and lie anywhere. The host's is whole pixels within its
// limits, and the vertex shader makes up for the difference.
#include <orvane/core/cvar.h>
#include <orvane/graphics/registers/edram_geometry.h>
#include <orvane/graphics/util/draw_util.h>

#include <algorithm>
#include <cmath>
#include <utility>

// This setting is read here for the viewport and again in resolve_info.cpp, where it helps decide
// whether a scaled resolve fills in the half pixel.
ORVANE_CVAR(bool, half_pixel_offset, true, "GPU", "Enable half pixel offset");

namespace orvane::graphics::draw_util {

namespace {

// From clip space to the screen.
struct GuestAxis {
  // A coordinate c lands at c * scale + offset, so for x and y the scale is half the viewport's
  // size, negative when the axis is mirrored, and the offset is its center.
  float scale;
  float offset;
};

// In guest pixels.
struct HostAxis {
  uint32_t start;
  uint32_t length;
  // The vertex shader's part: host NDC is guest NDC * ndc_scale + ndc_offset. Both are relative to
  // the length, so draw resolution scaling leaves them alone.
  float ndc_scale;
  float ndc_offset;
};

// NaN becomes 0.
float ClampFromZero(float value, float limit) {
  // Comparing NaN with 0 is false, which picks 0. MapClipped relies on this, because casting NaN
  // or a negative float to unsigned is undefined.
  return value > 0.0f ? std::min(value, limit) : 0.0f;
}

std::array<GuestAxis, 3> GetGuestViewport(const RegisterFile& registers) {
  const auto control = registers.Get<reg::ViewportControl>();
  const auto axis = [&](uint32_t scale_register, bool has_scale, bool has_offset) {
    // A disabled scale or offset becomes 1 or 0, which passes the coordinate through. The offset
    // register directly follows its scale register.
    return GuestAxis{has_scale ? registers.Get<float>(scale_register) : 1.0f,
                     has_offset ? registers.Get<float>(scale_register + 1) : 0.0f};
  };
  return {axis(reg::PA_CL_VPORT_XSCALE, control.x_scale_enable, control.x_offset_enable),
          axis(reg::PA_CL_VPORT_YSCALE, control.y_scale_enable, control.y_offset_enable),
          axis(reg::PA_CL_VPORT_ZSCALE, control.z_scale_enable, control.z_offset_enable)};
}

std::array<float, 2> GetExtraOffset(const RegisterFile& registers) {
  const auto window = registers.Get<reg::RasterizerMode>().vertex_window_offset
                          ? registers.Get<reg::WindowOffset>()
                          : reg::WindowOffset{};
  const float half =
      cvars::half_pixel_offset() && !registers.Get<reg::VertexControl>().pixel_center ? 0.5f : 0.0f;
  return {static_cast<float>(window.x) + half, static_cast<float>(window.y) + half};
}

// The host always clips, so it gets a viewport that holds any surface.
HostAxis MapUnclipped(GuestAxis guest, float extra_offset, uint32_t limit) {
  const uint32_t length = std::min(limit, kMaxSurfaceSize);
  const auto extent = static_cast<float>(length);
  // With a length of 4096, scale 1, offset 0 and an extra offset of 0.5, position 0 maps to NDC
  // -4095/4096, which is pixel 0.5 again.
  return {0, length, guest.scale * 2.0f / extent,
          (guest.offset - extent * 0.5f + extra_offset) * 2.0f / extent};
}

// Cuts the guest's box to whole pixels within the limit and puts what was lost into the NDC pair.
// For scale 100 and center 100.5 the edges 0.5 and 200.5 become 0 and 200, ndc_scale is 1 and
// ndc_offset is 0.5 * 2 / 200 = 0.005.
HostAxis MapClipped(GuestAxis guest, float extra_offset, uint32_t limit) {
  const float center = guest.offset + extra_offset;
  const auto to_pixel = [&](float edge) {
    return static_cast<uint32_t>(ClampFromZero(edge, static_cast<float>(limit)));
  };
  const uint32_t start = to_pixel(center - std::abs(guest.scale));
  const uint32_t end = to_pixel(center + std::abs(guest.scale));
  // Nothing is visible, and the division by the extent below would be by zero.
  if (end <= start) return {start, 0, 1.0f, 0.0f};
  const auto extent = static_cast<float>(end - start);
  return {start, end - start, guest.scale * 2.0f / extent,
          (center - (0.5f * extent + static_cast<float>(start))) * 2.0f / extent};
}

// Without clipping, the shader applies the guest's scale and offset itself and the range stays 0
// to 1. Otherwise the shader only brings clip space to 0 to 1, and the viewport's range does the
// rest.
void MapDepth(GuestAxis guest, reg::ClipControl clip, const HostViewportOptions& options,
              HostViewport& viewport) {
  float& ndc_scale = viewport.ndc_scale[2];
  float& ndc_offset = viewport.ndc_offset[2];
  viewport.z_min = 0.0f;
  viewport.z_max = 1.0f;
  if (clip.clip_disable) {
    ndc_scale = guest.scale;
    ndc_offset = guest.offset;
    return;
  }

  // The other clip space begins at -1.
  const bool starts_at_zero = clip.direct3d_clip_space;
  ndc_scale = starts_at_zero ? 1.0f : 0.5f;
  ndc_offset = starts_at_zero ? 0.0f : 0.5f;
  // The host would clamp what the shader writes to the range.
  if (options.shader_writes_depth) return;

  // Depth at the near plane, where clip z is 0 or -1. The far plane is one or two scales further
  // on.
  const float near_depth = starts_at_zero ? guest.offset : guest.offset - guest.scale;
  viewport.z_min = ClampFromZero(near_depth, 1.0f);
  viewport.z_max = ClampFromZero(near_depth + guest.scale * (starts_at_zero ? 1.0f : 2.0f), 1.0f);
  if (!options.reverse_depth_allowed && viewport.z_min > viewport.z_max) {
    // Swapping the ends alone would turn depth around, so NDC z becomes 1 - z as well. In a range
    // of 0.8 to 0.2, z = 0 means 0.8; afterwards z = 1 in 0.2 to 0.8 still does.
    std::swap(viewport.z_min, viewport.z_max);
    ndc_scale = -ndc_scale;
    ndc_offset = 1.0f - ndc_offset;
  }
}

float ToHostFloat24Depth(float depth, const HostViewportOptions& options) {
  if (options.round_depth_to_float24) {
    depth = xenos::Float20e4To32(xenos::Float32To20e4(depth, true));
  }
  return options.halve_depth_range ? depth * 0.5f : depth;
}

}  // namespace

HostViewport GetHostViewportInfo(const RegisterFile& registers,
                                 const HostViewportOptions& options) {
  const auto clip = registers.Get<reg::ClipControl>();
  const std::array<GuestAxis, 3> guest = GetGuestViewport(registers);
  const std::array<float, 2> extra = GetExtraOffset(registers);
  const uint32_t scale_x = options.draw_resolution_scale_x;
  const uint32_t scale_y = options.draw_resolution_scale_y;

  const auto map = clip.clip_disable ? MapUnclipped : MapClipped;
  // The limit is divided first so that the scaled result still fits: 16384 at scale 3 gives 5461
  // guest pixels, or 16383 host pixels. The scales must not be zero.
  const HostAxis x = map(guest[0], extra[0], options.max_width / scale_x);
  const HostAxis y = map(guest[1], extra[1], options.max_height / scale_y);
  const float y_sign = options.flip_y ? -1.0f : 1.0f;
  HostViewport viewport = {.x = x.start * scale_x,
                           .y = y.start * scale_y,
                           .width = x.length * scale_x,
                           .height = y.length * scale_y,
                           .ndc_scale = {x.ndc_scale, y.ndc_scale * y_sign},
                           .ndc_offset = {x.ndc_offset, y.ndc_offset * y_sign}};

  // Must come before the float24 conversion, which works on the z_min and z_max set here.
  MapDepth(guest[2], clip, options, viewport);
  if (reg::FromWord<reg::DepthControl>(options.normalized_depth_control).depth_enable &&
      registers.Get<reg::DepthInfo>().format == DepthRenderTargetFormat::kD24FS8) {
    viewport.z_min = ToHostFloat24Depth(viewport.z_min, options);
    viewport.z_max = ToHostFloat24Depth(viewport.z_max, options);
  }
  return viewport;
}

}  // namespace orvane::graphics::draw_util
