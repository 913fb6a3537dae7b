// Everything before the rasteriser: vertex and geometry shaders, and the primitives they make. Each
// thread has one; it works on a part of a draw at a time.
#pragma once

#include <vector>

#include "arena.h"
#include "d3d12/shader/engine/executor.h"
#include "patch_stage.h"
#include "primitive.h"
#include "primitive_setup.h"
#include "primitive_source.h"

namespace compat::d3d12 {

class GeometryStage {
 public:
  // Primitives `first` to `first + count - 1` of an instance. What it returns lives until Clear.
  PrimitiveChunk Run(const DrawCall& draw, const PrimitiveSource& source, uint32_t instance,
                     uint32_t first, uint32_t count);
  void Clear() { arena_.Clear(); }

 private:
  // Finds vertices that several primitives share.
  class VertexSet {
   public:
    void Clear();
    // The number of the vertex with that index in `indices`.
    uint32_t Add(uint32_t index, std::vector<uint32_t>& indices);

   private:
    static constexpr uint32_t kSlotCount = 4096;

    struct Slot {
      uint32_t round = 0;
      uint32_t index;
      uint32_t number;
    };

    std::vector<Slot> slots_ = std::vector<Slot>(kSlotCount);
    uint32_t round_ = 0;
  };

  void CollectVertices(const PrimitiveSource& source, uint32_t first, uint32_t count);
  void ShadeVertices(const DrawCall& draw, uint32_t instance, const RecordLayout& layout);
  void FetchElements(const DrawCall& draw, const uint32_t* indices, int count, uint32_t instance);
  void AssemblePrimitives(uint32_t corner_count, uint32_t stride, PrimitiveSetup& setup);
  void RunGeometryShader(const DrawCall& draw, uint32_t corner_count, PrimitiveSetup& setup);
  void AssembleStrip(dxbc::PrimitiveTopology topology, std::span<const ScreenVertex> vertices,
                     PrimitiveSetup& setup);
  PrimitiveChunk SortIntoTiles();

  Arena arena_;
  shader::Executor vertex_executor_;
  shader::Executor geometry_executor_;
  ShaderResources vertex_resources_;
  ShaderResources geometry_resources_;
  PatchStage patch_stage_;

  // Of the part at hand.
  VertexSet vertex_set_;
  std::vector<uint32_t> indices_;
  VertexList vertices_;
  std::vector<ScreenVertex> screen_vertices_;
  std::vector<Primitive> primitives_;
  std::vector<uint64_t> touched_tiles_;
};

}  // namespace compat::d3d12
