// Geometry shaders for the three kinds of primitive that only the guest has. Point sprites are
// drawn as points, rectangles as triangles and quads as lines with adjacency, and each becomes a
// strip of four vertices here. Stateless; equal keys give equal bytes.
#pragma once

#include <orvane/graphics/d3d12/pipeline/pipeline_description.h>

#include <bit>
#include <cstdint>
#include <vector>

namespace orvane::graphics::d3d12 {

// What the vertex shader writes, and what is to be made of it.
struct GeometryShaderKey {
  uint32_t bits() const { return std::bit_cast<uint32_t>(*this); }

  GeometryShaderType type : 2;  // never kNone
  uint32_t interpolator_count : 5;
  uint32_t user_clip_plane_count : 3;
  bool user_clip_plane_cull : 1;
  bool has_vertex_kill_distance : 1;
  bool has_point_size : 1;
  bool has_point_coordinates : 1;  // the pixel shader reads them
  // With the next, and planes that cull: a sprite goes when all its corners are behind a plane.
  bool point_corner_cull : 1;
  // The planes are asked about the corners of a sprite, not its centre.
  bool point_corner_clip : 1;
  uint32_t unused : 16;
};

GeometryShaderKey MakeGeometryShaderKey(GeometryShaderType type, VertexShaderModification vertex,
                                        PixelShaderModification pixel);

// Replaces the words by the container.
void GenerateGeometryShader(GeometryShaderKey key, std::vector<uint32_t>& words);

}  // namespace orvane::graphics::d3d12
