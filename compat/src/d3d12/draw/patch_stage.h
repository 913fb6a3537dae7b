// Hull shader, tessellator and domain shader: triangles from patches.
#pragma once

#include <vector>

#include "arena.h"
#include "d3d12/shader/engine/executor.h"
#include "draw_call.h"
#include "tessellator.h"

namespace compat::d3d12 {

// Vertices, and the corners of primitives as numbers among them.
struct VertexList {
  const float* records = nullptr;
  size_t count = 0;
  std::vector<uint32_t> corners;
};

class PatchStage {
 public:
  // Replaces control points, whose patches are numbered from `first`, by the triangles' vertices as
  // `layout` has them.
  void Run(const DrawCall& draw, uint32_t first, const RecordLayout& layout, Arena& arena,
           VertexList& vertices);

 private:
  struct NewVertex {
    uint32_t patch;
    DomainPoint location;
  };

  void RunPhase(const DrawCall& draw, const Tessellation::Phase& phase, uint32_t first,
                const VertexList& vertices);
  void Divide(const Tessellation& tessellation, std::vector<uint32_t>& corners);
  // The control points that the domain shader sees.
  const float* PointOf(const Tessellation& tessellation, const VertexList& vertices, uint32_t patch,
                       uint32_t point) const;

  shader::Executor executor_;
  ShaderResources resources_;

  // Of the patches at hand.
  uint32_t patch_count_ = 0;
  float* constants_ = nullptr;
  float* points_ = nullptr;
  std::vector<NewVertex> new_vertices_;
};

}  // namespace compat::d3d12
