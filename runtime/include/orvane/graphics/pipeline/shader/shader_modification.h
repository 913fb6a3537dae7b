// Which host variant of a shader is meant: 64 bits that the pipeline cache chooses for each draw.
#pragma once

#include <bit>
#include <cstdint>

namespace orvane::graphics {

// Domain shaders receive the vertices of a patch by index, or the patch as a whole.
enum class HostVertexShaderType : uint32_t {
  kVertex = 0,
  kLineDomainCPIndexed = 1,
  kLineDomainPatchIndexed = 2,
  kTriangleDomainCPIndexed = 3,
  kTriangleDomainPatchIndexed = 4,
  kQuadDomainCPIndexed = 5,
  kQuadDomainPatchIndexed = 6,
  // Each primitive becomes a strip of four vertices, where the host cannot draw it as it is.
  kPointListAsTriangleStrip = 9,
  kRectangleListAsTriangleStrip = 10,
};

constexpr bool IsDomainShader(HostVertexShaderType type) {
  return type >= HostVertexShaderType::kLineDomainCPIndexed &&
         type <= HostVertexShaderType::kQuadDomainPatchIndexed;
}

enum class DepthStencilMode : uint32_t {
  kDefault = 0,
  kEarlyHint = 1,  // The test may run first when the shader allows it.
  // The shader converts depth to the guest's 24-bit floats.
  kFloat24Truncating = 2,
  kFloat24Rounding = 3,
};

constexpr bool IsFloat24(DepthStencilMode mode) {
  return mode == DepthStencilMode::kFloat24Truncating || mode == DepthStencilMode::kFloat24Rounding;
}

// Interpolators in the mask lie in registers one after the other.
constexpr uint32_t GetInterpolatorRegister(uint32_t interpolator_mask, uint32_t interpolator) {
  return static_cast<uint32_t>(std::popcount(interpolator_mask & ((1u << interpolator) - 1)));
}

struct VertexShaderModification {
  static VertexShaderModification FromBits(uint64_t bits) {
    return std::bit_cast<VertexShaderModification>(bits);
  }
  uint64_t bits() const { return std::bit_cast<uint64_t>(*this); }
  uint32_t interpolator_count() const {
    return static_cast<uint32_t>(std::popcount(uint64_t{interpolator_mask}));
  }

  HostVertexShaderType host_type() const {
    return static_cast<HostVertexShaderType>(host_vertex_shader_type);
  }
  uint32_t clip_distance_count() const { return user_clip_plane_cull ? 0 : user_clip_plane_count; }
  uint32_t cull_distance_count() const {
    return (user_clip_plane_cull ? user_clip_plane_count : 0) + output_vertex_kill_as_cull;
  }

  uint64_t interpolator_mask : 16;          // Written and passed on.
  uint64_t user_clip_plane_count : 3;       // 0 to 6.
  uint64_t user_clip_plane_cull : 1;        // They cull whole primitives.
  uint64_t output_vertex_kill_as_cull : 1;  // One more cull distance.
  uint64_t output_point_size : 1;
  uint64_t register_count : 8;
  uint64_t for_geometry_shader : 2;  // Not the translator's.
  uint64_t host_vertex_shader_type : 4;
  uint64_t unused : 28;
};

struct PixelShaderModification {
  static PixelShaderModification FromBits(uint64_t bits) {
    return std::bit_cast<PixelShaderModification>(bits);
  }
  uint64_t bits() const { return std::bit_cast<uint64_t>(*this); }
  uint32_t interpolator_count() const {
    return static_cast<uint32_t>(std::popcount(uint64_t{interpolator_mask}));
  }

  DepthStencilMode depth_mode() const { return static_cast<DepthStencilMode>(depth_stencil_mode); }

  uint64_t interpolator_mask : 16;  // Read.
  uint64_t centroid_interpolator_mask : 16;
  uint64_t param_gen_enable : 1;
  uint64_t param_gen_interpolator : 4;
  uint64_t param_gen_point : 1;  // That register receives point coordinates.
  uint64_t register_count : 8;
  uint64_t depth_stencil_mode : 2;
  uint64_t unused : 16;
};

// Clip and cull distances lie four to a register, the clip distances first.
struct DistanceMasks {
  uint32_t clip = 0;
  uint32_t cull = 0;
};

constexpr DistanceMasks GetDistanceMasks(uint32_t clip_count, uint32_t cull_count,
                                         uint32_t register_index) {
  const auto low_bits = [first = register_index * 4](uint32_t end) {
    return end <= first ? 0u : end - first >= 4 ? 0b1111u : (1u << (end - first)) - 1;
  };
  const uint32_t clip = low_bits(clip_count);
  return {clip, low_bits(clip_count + cull_count) & ~clip};
}

static_assert(sizeof(VertexShaderModification) == 8 && sizeof(PixelShaderModification) == 8);

}  // namespace orvane::graphics
