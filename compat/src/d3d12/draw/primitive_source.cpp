/*
 * Numbers a draw's primitives from 0 and finds the run of consecutive positions that each one
 * covers. The constructor settles the counts and the index range; for strips with cuts it also
 * lists the primitives between them, reading through IndexAt, so the index fields must be set
 * first. Find then only computes or looks up positions, which IndexAt turns into indices.
 */
#include "primitive_source.h"

namespace compat::d3d12 {
namespace {

struct Topology {
  uint32_t vertices_per_primitive;
  bool is_strip;
};

Topology Describe(D3D12_PRIMITIVE_TOPOLOGY topology) {
  switch (topology) {
    case D3D_PRIMITIVE_TOPOLOGY_POINTLIST:
      return {1, false};
    case D3D_PRIMITIVE_TOPOLOGY_LINELIST:
      return {2, false};
    case D3D_PRIMITIVE_TOPOLOGY_LINESTRIP:
      return {2, true};
    case D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST:
      return {3, false};
    case D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP:
      return {3, true};
    case D3D_PRIMITIVE_TOPOLOGY_LINELIST_ADJ:
      return {4, false};
    default:
      return {0, false};
  }
}

// For a topology below the patch lists the subtraction wraps to a huge number, which fails the
// checks. Zero points make the draw empty.
Topology DescribePatches(D3D12_PRIMITIVE_TOPOLOGY topology, const Tessellation& tessellation) {
  const uint32_t points = topology - D3D_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST + 1;
  const bool is_known = points == tessellation.input_points && points >= 1 &&
                        points <= PrimitiveSource::kMostVertices;
  return {is_known ? points : 0, false};
}

}  // namespace

PrimitiveSource::PrimitiveSource(const DrawCall& draw) {
  const std::optional<Tessellation>& tessellation = draw.pipeline->tessellation;
  const Topology topology =
      tessellation ? DescribePatches(draw.topology, *tessellation) : Describe(draw.topology);
  vertices_per_primitive_ = topology.vertices_per_primitive;
  is_strip_ = topology.is_strip;
  // Also keeps zero out of the division below.
  if (vertices_per_primitive_ == 0 || draw.vertex_count < vertices_per_primitive_) return;
  // Five vertices make three triangles as a strip but one as a list, where the rest is ignored.
  primitive_count_ = is_strip_ ? draw.vertex_count - vertices_per_primitive_ + 1
                               : draw.vertex_count / vertices_per_primitive_;
  if (!draw.is_indexed) return;
  const std::span<const uint8_t> buffer = draw.input->indices;
  index_size_ = draw.input->index_size;
  const size_t available = buffer.size() / index_size_;
  // A start past the end leaves no indices, and IndexAt then gives kNoIndex.
  const size_t skipped = std::min<size_t>(draw.first_vertex, available);
  static constexpr uint8_t kNoIndices = 0;
  indices_ = buffer.empty() ? &kNoIndices : buffer.data() + skipped * index_size_;
  index_count_ = static_cast<uint32_t>(available - skipped);
  if (!is_strip_ || draw.pipeline->strip_cut == D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_DISABLED) return;
  FindPieces(draw.vertex_count,
             draw.pipeline->strip_cut == D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFF ? 0xFFFFu : ~0u);
}

// For 0 1 2 3 cut 4 5 6 as triangles, the entries are 0, 3 and 10: first positions 0, 1 and 5, the
// second reversed. Winding starts afresh after each cut.
void PrimitiveSource::FindPieces(uint32_t vertex_count, uint32_t cut) {
  uint32_t start = 0;
  for (uint32_t i = 0; i < vertex_count; ++i) {
    if (IndexAt(i) == cut) {
      start = i + 1;
    } else if (i + 1 >= start + vertices_per_primitive_) {
      const uint32_t first = i + 1 - vertices_per_primitive_;
      pieces_.push_back(first * 2 + (first - start) % 2);
    }
  }
  primitive_count_ = static_cast<uint32_t>(pieces_.size());
}

// `primitive` must be below primitive_count().
void PrimitiveSource::Find(uint32_t primitive, uint32_t* positions) const {
  uint32_t first = primitive * (is_strip_ ? 1 : vertices_per_primitive_);
  bool is_reversed = is_strip_ && primitive % 2;
  if (!pieces_.empty()) {
    first = pieces_[primitive] / 2;
    is_reversed = pieces_[primitive] % 2;
  }
  for (uint32_t i = 0; i < vertices_per_primitive_; ++i) positions[i] = first + i;
  // Triangle 1 of a strip becomes 1 3 2: the winding matches its neighbours and the provoking
  // vertex stays first.
  if (is_reversed && vertices_per_primitive_ == 3) std::swap(positions[1], positions[2]);
}

}  // namespace compat::d3d12
