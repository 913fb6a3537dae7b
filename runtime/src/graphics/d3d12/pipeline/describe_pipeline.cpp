/*
 * Boils a draw down to a PipelineDescription that starts as zeros and gets only what the draw can
 * make use of, so draws that differ in other registers share their bytes and their hash.
 * DescribePipeline goes from the vertices to the faces, the depth bias and the targets. It stops
 * early when nothing is rasterized, and leaves out bias and targets when the host uses interlock.
 * CouldComeFromDraw goes the other way and checks a finished description against what these steps
 * can give.
 */
#include <orvane/core/cvar.h>
#include <orvane/graphics/util/draw_util.h>
#include <xxhash.h>

#include <algorithm>
#include <cmath>

#include "describe_draw.h"

// Counts for tessellated draws only. It ends up in is_wireframe, so it changes the description and
// its hash.
ORVANE_CVAR(bool, d3d12_tessellation_wireframe, false, "GPU/D3D12",
            "Render tessellation as wireframe");

namespace orvane::graphics::d3d12 {
namespace {

using xenos::PrimitiveType;

// The table has 32 entries for the guest's five bits. The 17 listed have a meaning, and the rest
// are value-initialized, which makes them zero.
HostBlendFactor ToColorFactor(xenos::BlendFactor factor) {
  using enum HostBlendFactor;
  // By the guest's number; those without a meaning are zero.
  constexpr HostBlendFactor kFactors[32] = {
      kZero,           kOne,          kZero,        kZero,           kSrcColor,
      kInvSrcColor,    kSrcAlpha,     kInvSrcAlpha, kDestColor,      kInvDestColor,
      kDestAlpha,      kInvDestAlpha, kBlendFactor, kInvBlendFactor, kAlphaFactor,
      kInvAlphaFactor, kSrcAlphaSat,
  };
  return kFactors[static_cast<uint32_t>(factor)];
}

// The host has no colours among the factors of alpha.
HostBlendFactor ToAlphaFactor(xenos::BlendFactor guest_factor) {
  using enum HostBlendFactor;
  switch (const HostBlendFactor factor = ToColorFactor(guest_factor)) {
    case kSrcColor:
      return kSrcAlpha;
    case kInvSrcColor:
      return kInvSrcAlpha;
    case kDestColor:
      return kDestAlpha;
    case kInvDestColor:
      return kInvDestAlpha;
    default:
      return factor;
  }
}

// Rectangles count as triangles and quads as lines, and GeometryShaderOf gives the geometry shader
// that goes with them.
PrimitiveTopologyClass TopologyClassOf(PrimitiveType host_primitive) {
  switch (host_primitive) {
    case PrimitiveType::kPointList:
      return PrimitiveTopologyClass::kPoint;
    case PrimitiveType::kLineList:
    case PrimitiveType::kLineStrip:
    case PrimitiveType::k2DLineStrip:
    case PrimitiveType::kQuadList:  // as lines with adjacency
      return PrimitiveTopologyClass::kLine;
    default:
      return PrimitiveTopologyClass::kTriangle;
  }
}

GeometryShaderType GeometryShaderOf(PrimitiveType host_primitive) {
  switch (host_primitive) {
    case PrimitiveType::kPointList:
      return GeometryShaderType::kPointList;
    case PrimitiveType::kRectangleList:
      return GeometryShaderType::kRectangleList;
    case PrimitiveType::kQuadList:
      return GeometryShaderType::kQuadList;
    default:
      return GeometryShaderType::kNone;
  }
}

void DescribeVertices(const PipelineRequest& request, PipelineDescription& description) {
  description.vertex_hash = request.vertex->shader().ucode_hash();
  description.vertex_modification = request.vertex->modification();
  if (request.primitive_restart) {
    description.strip_cut_index = request.index_format == xenos::IndexFormat::kInt16
                                      ? StripCutIndex::kFFFF
                                      : StripCutIndex::kFFFFFFFF;
  }
  // This can go only by what is already filled in, so the vertex shader's fields come first.
  if (description.is_tessellated()) {
    // The field holds a tessellation mode here and a topology class below, so it means nothing
    // without is_tessellated(). The geometry shader stays kNone here, as CouldComeFromDraw
    // demands.
    description.topology_or_tessellation_mode = static_cast<uint32_t>(request.tessellation_mode);
  } else {
    description.topology_or_tessellation_mode =
        static_cast<uint32_t>(TopologyClassOf(request.host_primitive));
    description.geometry_shader = GeometryShaderOf(request.host_primitive);
  }
}

void DescribeFaces(reg::RasterizerMode mode, PipelineDescription& description) {
  description.front_is_counter_clockwise = !mode.front_is_clockwise;
  // With both faces culled this would say front, but DescribePipeline returns before it comes here
  // when nothing can be rasterized.
  description.cull_mode = mode.cull_front  ? CullMode::kFront
                          : mode.cull_back ? CullMode::kBack
                                           : CullMode::kNone;
  // The host has one fill mode for both faces, and none for points.
  description.is_wireframe =
      mode.polygon_mode == xenos::PolygonMode::kDual &&
      ((!mode.cull_front && mode.front_type != xenos::PolygonType::kTriangles) ||
       (!mode.cull_back && mode.back_type != xenos::PolygonType::kTriangles));
}

// In the host's smallest steps, away from zero so that no offset gets lost.
int32_t ToDepthBias(float offset, DepthRenderTargetFormat format) {
  const bool is_float = format == DepthRenderTargetFormat::kD24FS8;
  // A step of the guest's floats is eight of the host's, which have three more bits.
  const double host_steps_per_step = is_float ? 8 : 1;
  // An offset of -1e-7 in the integer format is 1.68 steps, so 2, and is returned as -2. In the
  // float format 1e-6 is 2.1 steps, so 3, which are 24 of the host's.
  const float steps = std::ceil(std::abs(offset) * (is_float ? 2097152.0f : 16777215.0f));
  if (std::isnan(steps)) return 0;
  // Limited as a double first, since casting a number beyond int32_t is undefined. NaN would get
  // through the limit, so it is caught above.
  const auto bias = static_cast<int32_t>(std::min<double>(steps * host_steps_per_step, INT32_MAX));
  return offset < 0 ? -bias : bias;
}

void DescribeDepthBias(const RegisterFile& registers, bool is_polygonal,
                       PipelineDescription& description) {
  // The guest's slope is per sixteenth of a pixel.
  constexpr float kSubpixelSize = 1.0f / 16;
  const draw_util::PolygonOffset offset =
      draw_util::GetPreferredFacePolygonOffset(registers, is_polygonal);
  description.depth_bias = ToDepthBias(offset.offset, registers.Get<reg::DepthInfo>().format);
  description.slope_scaled_depth_bias = offset.scale * kSubpixelSize;
}

void DescribeStencil(const RegisterFile& registers, reg::DepthControl control, bool is_polygonal,
                     PipelineDescription& description) {
  // Lines and points have no back, so the settings for it are ignored even if enabled.
  const bool has_back = control.back_face_enable && is_polygonal;
  // The host has one pair of masks: the front's, unless only the back is drawn.
  const bool takes_back_masks = has_back && registers.Get<reg::RasterizerMode>().cull_front;
  const auto masks = registers.Get<reg::StencilRefMask>(takes_back_masks ? reg::RB_STENCILREFMASK_BF
                                                                         : reg::RB_STENCILREFMASK);
  description.stencil_enable = true;
  description.stencil_read_mask = masks.read_mask;
  description.stencil_write_mask = masks.write_mask;
  description.front_stencil_fail = control.stencil_fail;
  description.front_depth_fail = control.stencil_depth_fail;
  description.front_pass = control.stencil_pass;
  description.front_function = control.stencil_function;
  // Without a back of its own the draw repeats the front, so leftovers in the back's bits don't
  // tell two equal draws apart.
  description.back_stencil_fail = has_back ? control.back_stencil_fail : control.stencil_fail;
  description.back_depth_fail =
      has_back ? control.back_stencil_depth_fail : control.stencil_depth_fail;
  description.back_pass = has_back ? control.back_stencil_pass : control.stencil_pass;
  description.back_function = has_back ? control.back_stencil_function : control.stencil_function;
}

PipelineRenderTarget DescribeColorTarget(const RegisterFile& registers,
                                         const PipelineRequest& request, uint32_t index) {
  PipelineRenderTarget target{};
  target.is_used = true;
  // Index 0 of bound_formats is the depth target, hence the 1.
  target.format = ColorRenderTargetFormat{request.bound_formats[1 + index]};
  // A target has four bits of the mask, and the field keeps the lowest four: for target 1, 0x0F5F
  // shifts to 0xF5 and is stored as 5.
  target.write_mask = request.color_mask >> (4 * index);
  if (!target.write_mask) {
    // Nothing is written, so the blend register is not read, and such targets look alike whatever
    // it holds.
    target.color_source = target.alpha_source = HostBlendFactor::kOne;
    return target;
  }
  const auto blend = registers.Get<reg::BlendControl>(reg::BlendControl::kIndices[index]);
  target.color_source = ToColorFactor(blend.color_source);
  target.color_dest = ToColorFactor(blend.color_dest);
  target.color_op = blend.color_op;
  target.alpha_source = ToAlphaFactor(blend.alpha_source);
  target.alpha_dest = ToAlphaFactor(blend.alpha_dest);
  target.alpha_op = blend.alpha_op;
  return target;
}

void DescribeHostTargets(const RegisterFile& registers, const PipelineRequest& request,
                         bool is_polygonal, PipelineDescription& description) {
  const reg::DepthControl control = request.depth_control;
  // Stands when depth is unbound or not tested. The zero that the field starts with is another
  // function.
  description.depth_function = xenos::CompareFunction::kAlways;
  if (request.bound_targets & 1) {
    if (control.depth_enable) {
      description.depth_function = control.depth_function;
      description.depth_write = control.depth_write;
    }
    if (control.stencil_enable) DescribeStencil(registers, control, is_polygonal, description);
  }
  // A bound depth target counts only if the depth or stencil state uses it. Otherwise its format
  // stays zero, and so do the samples unless a colour target is bound.
  bool has_target = description.is_depth_enabled() || description.stencil_enable;
  if (has_target) description.depth_format = DepthRenderTargetFormat{request.bound_formats[0]};
  for (uint32_t i = 0; i < xenos::kMaxColorRenderTargets; ++i) {
    if (!(request.bound_targets >> (1 + i) & 1)) continue;
    description.render_targets[i] = DescribeColorTarget(registers, request, i);
    has_target = true;
  }
  if (has_target) description.msaa_samples = registers.Get<reg::SurfaceInfo>().msaa_samples;
}

}  // namespace

uint64_t PipelineDescription::hash() const {
  // Takes in the raw bytes, unused ones included, so a description has to start from zeros for
  // equal draws to get equal hashes.
  return XXH3_64bits(this, sizeof *this);
}

std::optional<PipelineDescription> DescribePipeline(const RegisterFile& registers,
                                                    const PipelineHost& host,
                                                    const PipelineRequest& request) {
  PipelineDescription description{};
  DescribeVertices(request, description);
  const bool is_polygonal = draw_util::IsPrimitivePolygonal(registers);
  if (!draw_util::IsRasterizationPotentiallyDone(registers, is_polygonal)) {
    // Without a pixel shader the draw keeps a pipeline for its vertices alone, and the fields for
    // clipping, depth and targets stay zero.
    if (request.pixel) return std::nullopt;
    description.cull_mode = CullMode::kDisableRasterization;
    return description;
  }

  if (request.pixel) {
    description.pixel_hash = request.pixel->shader().ucode_hash();
    description.pixel_modification = request.pixel->modification();
  }
  if (is_polygonal) DescribeFaces(registers.Get<reg::RasterizerMode>(), description);
  // Has to follow DescribeFaces, which assigns is_wireframe and would undo this.
  if (description.is_tessellated() && cvars::d3d12_tessellation_wireframe()) {
    description.is_wireframe = true;
  }
  description.depth_clip = !registers.Get<reg::ClipControl>().clip_disable;
  // Depth bias, depth, stencil, blending and formats stay zero with interlock, so a change in
  // their registers does not change these fields.
  if (host.uses_interlock) {
    // The pixel shader does the rest.
    description.msaa_samples = registers.Get<reg::SurfaceInfo>().msaa_samples;
  } else {
    DescribeDepthBias(registers, is_polygonal, description);
    DescribeHostTargets(registers, request, is_polygonal, description);
  }
  return description;
}

bool CouldComeFromDraw(const PipelineDescription& description) {
  const auto vertex = VertexShaderModification::FromBits(description.vertex_modification);
  const auto has_known_factors = [](const PipelineRenderTarget& target) {
    return std::max<HostBlendFactor>({target.color_source, target.color_dest, target.alpha_source,
                                      target.alpha_dest}) <= HostBlendFactor::kInvAlphaFactor;
  };
  // The plane count, host type and blend factors are held to their upper bounds. Tessellation and
  // a geometry shader exclude each other because DescribeVertices sets the latter only for draws
  // without tessellation.
  return vertex.user_clip_plane_count <= xenos::kUserClipPlaneCount &&
         vertex.host_type() <= HostVertexShaderType::kQuadDomainPatchIndexed &&
         (!description.is_tessellated() ||
          description.geometry_shader == GeometryShaderType::kNone) &&
         std::ranges::all_of(description.render_targets, has_known_factors);
}

}  // namespace orvane::graphics::d3d12
