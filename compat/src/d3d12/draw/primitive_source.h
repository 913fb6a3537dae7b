// The primitives of a draw: which vertices each one has.
#pragma once

#include <vector>

#include "draw_call.h"

namespace compat::d3d12 {

class PrimitiveSource {
 public:
  static constexpr uint32_t kMostVertices = 4;
  // Takes the place of an index past the end of the index buffer.
  static constexpr uint32_t kNoIndex = 0;

  // Strips with cuts are searched for them here.
  explicit PrimitiveSource(const DrawCall& draw);

  uint32_t vertices_per_primitive() const { return vertices_per_primitive_; }
  // Of one instance.
  uint32_t primitive_count() const { return primitive_count_; }

  // Writes the positions of the primitive's vertices in the draw, the provoking one first.
  void Find(uint32_t primitive, uint32_t* positions) const;

  // The index at that position, or the position itself.
  uint32_t IndexAt(uint32_t position) const {
    if (!indices_) return position;
    if (position >= index_count_) return kNoIndex;
    return index_size_ == 2 ? reinterpret_cast<const uint16_t*>(indices_)[position]
                            : reinterpret_cast<const uint32_t*>(indices_)[position];
  }

 private:
  void FindPieces(uint32_t vertex_count, uint32_t cut);

  uint32_t vertices_per_primitive_ = 0;
  uint32_t primitive_count_ = 0;
  bool is_strip_ = false;
  const uint8_t* indices_ = nullptr;
  uint32_t index_count_ = 0;  // From the first one of the draw.
  uint32_t index_size_ = 0;
  // Of strips with cuts: the first position of each primitive times two, plus 1 where the winding
  // is reversed.
  std::vector<uint32_t> pieces_;
};

}  // namespace compat::d3d12
