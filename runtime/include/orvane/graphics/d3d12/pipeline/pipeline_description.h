// Everything that tells one pipeline from another, in 64 bytes that are compared and hashed as they
// lie. They are also what the storage keeps and people share, so every bit has its place for good,
// and none says anything about the host.
#pragma once

#include <orvane/graphics/pipeline/shader/shader_modification.h>
#include <orvane/graphics/registers/xenos.h>

#include <array>
#include <cstdint>
#include <cstring>

namespace orvane::graphics::d3d12 {

// Packs the shader identities and the rasterizer, depth, stencil and blend state of a pipeline
// into fixed bit-fields, with enums whose values count from zero so that each fits its field.
// Equality looks at raw bytes, so a description has to start out zeroed, unused bits included, or
// two that mean the same would differ. The small predicates work facts out from the stored fields,
// which leaves no second copy to disagree.
enum class StripCutIndex : uint32_t { kNone, kFFFF, kFFFFFFFF };
enum class PrimitiveTopologyClass : uint32_t { kPoint, kLine, kTriangle };
enum class GeometryShaderType : uint32_t { kNone, kPointList, kRectangleList, kQuadList };
enum class CullMode : uint32_t { kNone, kFront, kBack, kDisableRasterization };

// The values run from 0 to 14, so the 4-bit fields below hold each of them; a new one belongs at
// the end, since inserting it earlier would renumber the rest in stored descriptions.
enum class HostBlendFactor : uint32_t {
  kZero,
  kOne,
  kSrcColor,
  kInvSrcColor,
  kSrcAlpha,
  kInvSrcAlpha,
  kDestColor,
  kInvDestColor,
  kDestAlpha,
  kInvDestAlpha,
  kBlendFactor,
  kInvBlendFactor,
  kSrcAlphaSat,
  kAlphaFactor,
  kInvAlphaFactor,
};

struct PipelineRenderTarget {
  // Source times one plus destination times zero is the source itself, so only that setting counts
  // as unblended. A color_dest of kInvSrcAlpha is enough to make this true.
  bool is_blended() const {
    using enum HostBlendFactor;
    return color_source != kOne || color_dest != kZero || color_op != xenos::BlendOp::kAdd ||
           alpha_source != kOne || alpha_dest != kZero || alpha_op != xenos::BlendOp::kAdd;
  }

  bool is_used : 1;
  ColorRenderTargetFormat format : 4;
  HostBlendFactor color_source : 4;
  HostBlendFactor color_dest : 4;
  xenos::BlendOp color_op : 3;
  HostBlendFactor alpha_source : 4;
  HostBlendFactor alpha_dest : 4;
  xenos::BlendOp alpha_op : 3;
  uint32_t write_mask : 4;
  uint32_t unused : 1;
};

struct PipelineDescription {
  bool operator==(const PipelineDescription& other) const {
    // Bytes, not values: slope biases of 0.0 and -0.0 make two different descriptions.
    return std::memcmp(this, &other, sizeof other) == 0;
  }
  uint64_t hash() const;

  HostVertexShaderType host_vertex_type() const {
    return VertexShaderModification::FromBits(vertex_modification).host_type();
  }
  bool is_tessellated() const { return IsDomainShader(host_vertex_type()); }
  // A test that always passes and writes nothing has no effect. Stencil is not considered here.
  bool is_depth_enabled() const {
    return depth_function != xenos::CompareFunction::kAlways || depth_write;
  }

  uint64_t vertex_hash;
  uint64_t vertex_modification;
  uint64_t pixel_hash;  // 0 without a pixel shader
  uint64_t pixel_modification;
  int32_t depth_bias;
  float slope_scaled_depth_bias;

  StripCutIndex strip_cut_index : 2;
  // A PrimitiveTopologyClass; for a domain shader a TessellationMode.
  uint32_t topology_or_tessellation_mode : 2;
  GeometryShaderType geometry_shader : 2;
  bool is_wireframe : 1;
  CullMode cull_mode : 2;
  bool front_is_counter_clockwise : 1;
  bool depth_clip : 1;
  xenos::MsaaSamples msaa_samples : 2;
  DepthRenderTargetFormat depth_format : 1;
  xenos::CompareFunction depth_function : 3;
  bool depth_write : 1;
  bool stencil_enable : 1;
  uint32_t stencil_read_mask : 8;
  // Fills up the 32-bit word, so that stencil_write_mask begins the next.
  uint32_t unused : 5;

  uint32_t stencil_write_mask : 8;
  xenos::StencilOp front_stencil_fail : 3;
  xenos::StencilOp front_depth_fail : 3;
  xenos::StencilOp front_pass : 3;
  xenos::CompareFunction front_function : 3;
  xenos::StencilOp back_stencil_fail : 3;
  xenos::StencilOp back_depth_fail : 3;
  xenos::StencilOp back_pass : 3;
  xenos::CompareFunction back_function : 3;

  std::array<PipelineRenderTarget, xenos::kMaxColorRenderTargets> render_targets;
};
// 32 bytes of hashes and modifications, 8 of depth bias, 8 of bit-fields and 4 for each of four
// render targets: no room for padding, which memcmp would compare too.
static_assert(sizeof(PipelineDescription) == 64);

}  // namespace orvane::graphics::d3d12
