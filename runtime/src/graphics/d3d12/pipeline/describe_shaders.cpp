/*
 * Derives the modification bits that choose a shader's translation from the guest registers, the
 * host's abilities and the shader's own usage. Both describe functions take a modification that
 * the caller has filled with defaults, overwrite some fields and return it, so what they leave
 * alone keeps the caller's value. No state is kept between calls, but the registers are read at
 * the time of the call, so they must already be those of the draw.
 */
#include <orvane/graphics/util/draw_util.h>

#include <algorithm>
#include <bit>

#include "describe_draw.h"

namespace orvane::graphics::d3d12 {
namespace {

constexpr uint32_t kInterpolatorCount = 16;

// Of ShaderUsage::point_outputs_written.
constexpr uint32_t kPointSizeOutput = 1 << 0;
constexpr uint32_t kVertexKillOutput = 1 << 2;

bool DrawsPoints(const RegisterFile& registers) {
  return registers.Get<reg::DrawInitiator>().primitive_type == xenos::PrimitiveType::kPointList;
}

// Bit i of the result asks for centroid sampling of interpolator i. In the default case a set
// pattern bit means centre, hence the inversion: pattern 0x0005 gives 0xFFFFFFFA, which the
// caller's interpolator mask 0x000F cuts down to 0x000A.
uint32_t FindCentroidInterpolators(const RegisterFile& registers) {
  if (registers.Get<reg::SurfaceInfo>().msaa_samples == xenos::MsaaSamples::k1X) return 0;
  switch (registers.Get<reg::ContextMisc>().sample_control) {
    case xenos::SampleControl::kCentroids:
      return ~0u;
    case xenos::SampleControl::kCenters:
      return 0;
    default:
      return ~uint32_t{registers.Get<reg::InterpolatorControl>().sampling_pattern};
  }
}

// The order of the tests is the order of precedence. Interlock overrides everything, and a float24
// conversion in the pixel shader comes before the early hint, even for a shader that has nothing
// else to say about the depth test.
DepthStencilMode ChooseDepthStencilMode(const RegisterFile& registers, const PipelineHost& host,
                                        const ShaderUsage& usage, reg::DepthControl depth_control) {
  if (host.uses_interlock) return DepthStencilMode::kDefault;
  if (host.targets.depth_float24_convert_in_pixel_shader && depth_control.depth_enable &&
      registers.Get<reg::DepthInfo>().format == DepthRenderTargetFormat::kD24FS8) {
    return host.targets.depth_float24_round ? DepthStencilMode::kFloat24Rounding
                                            : DepthStencilMode::kFloat24Truncating;
  }
  // Alpha can change coverage just through colour target 0: a shader that writes target 1 alone
  // (0b0010) skips the alpha question and may still get the early hint.
  const bool matters_to_test =
      usage.kills_pixels || usage.writes_depth || usage.export_data_written ||
      (usage.color_targets_written & 1 &&
       draw_util::DoesCoverageDependOnAlpha(registers.Get<reg::ColorControl>()));
  return matters_to_test ? DepthStencilMode::kDefault : DepthStencilMode::kEarlyHint;
}

}  // namespace

uint32_t CountAddressableRegisters(const RegisterFile& registers, const Shader& shader) {
  if (!shader.usage().register_dynamic_addressing) return 0;
  const auto program = registers.Get<reg::ProgramControl>();
  // The registers hold the count less one, so 63 means 64 registers. The static bound can raise
  // the result, as directly addressed registers must exist too.
  const uint32_t last =
      shader.is_vertex() ? program.vertex_registers_m1 : program.pixel_registers_m1;
  return std::max(last + 1, shader.usage().register_static_address_bound);
}

VertexShaderModification DescribeVertexShader(const RegisterFile& registers, const Shader& shader,
                                              VertexShaderModification modification,
                                              uint32_t interpolator_mask) {
  const auto clip = registers.Get<reg::ClipControl>();
  const uint32_t outputs = shader.usage().point_outputs_written;
  // Disabled clipping clears both the count and the cull flag below. Just the number of planes
  // goes into the modification: 0b000011 and 0b101000 both give 2 and so share a translation.
  const uint32_t planes = clip.clip_disable ? 0 : clip.user_planes;
  modification.interpolator_mask = interpolator_mask;
  modification.user_clip_plane_count = static_cast<uint32_t>(std::popcount(planes));
  modification.user_clip_plane_cull = planes && clip.user_planes_cull_only;
  modification.output_vertex_kill_as_cull = outputs & kVertexKillOutput && !clip.vertex_kill_or;
  modification.output_point_size = outputs & kPointSizeOutput && DrawsPoints(registers);
  modification.for_geometry_shader = clip.point_clip_mode;
  return modification;
}

PixelShaderModification DescribePixelShader(const RegisterFile& registers, const PipelineHost& host,
                                            const Shader& shader,
                                            PixelShaderModification modification,
                                            uint32_t interpolator_mask,
                                            uint32_t parameter_interpolator,
                                            reg::DepthControl depth_control) {
  // An index of 16 or more means that there are no parameters. It is stored as 0 below, so that
  // different such indices don't yield different modifications.
  const bool has_parameters = parameter_interpolator < kInterpolatorCount;
  modification.interpolator_mask = interpolator_mask;
  // Bits of unused interpolators are dropped, since they would split equal shaders into separate
  // translations.
  modification.centroid_interpolator_mask =
      interpolator_mask & FindCentroidInterpolators(registers);
  modification.param_gen_enable = has_parameters;
  modification.param_gen_interpolator = has_parameters ? parameter_interpolator : 0;
  modification.param_gen_point = has_parameters && DrawsPoints(registers);
  modification.depth_stencil_mode =
      static_cast<uint32_t>(ChooseDepthStencilMode(registers, host, shader.usage(), depth_control));
  return modification;
}

}  // namespace orvane::graphics::d3d12
