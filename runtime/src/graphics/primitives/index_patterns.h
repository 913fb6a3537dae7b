// The order in which the host wants the vertices of primitives that it lacks. The built-in buffer
// holds these patterns as they are; a conversion looks each vertex up in the guest's indices.
#pragma once

#include <orvane/graphics/registers/xenos.h>

#include <cstdint>

namespace orvane::graphics {

enum class IndexPattern {
  kFanAsTriangles,
  kQuadsAsTriangles,
  kLoopAsStrip,
  kLoopAsLines,
};

// For a fan, a list of quads or a loop.
constexpr IndexPattern PatternOf(xenos::PrimitiveType type) {
  if (type == xenos::PrimitiveType::kTriangleFan) return IndexPattern::kFanAsTriangles;
  return type == xenos::PrimitiveType::kQuadList ? IndexPattern::kQuadsAsTriangles
                                                 : IndexPattern::kLoopAsStrip;
}

constexpr uint32_t GetHostIndexCount(IndexPattern pattern, uint32_t vertex_count) {
  switch (pattern) {
    case IndexPattern::kFanAsTriangles:
      return vertex_count < 3 ? 0 : 3 * (vertex_count - 2);
    case IndexPattern::kQuadsAsTriangles:
      return vertex_count / 4 * 6;
    case IndexPattern::kLoopAsStrip:
      return vertex_count < 2 ? 0 : vertex_count + 1;
    case IndexPattern::kLoopAsLines:
      return vertex_count < 2 ? 0 : 2 * vertex_count;
  }
  return 0;
}

// Returns the end of what it wrote.
template <typename Index, typename IndexOf>
Index* WritePattern(Index* output, IndexPattern pattern, uint32_t vertex_count, IndexOf index_of) {
  const auto write = [&](auto... vertices) {
    ((*output++ = static_cast<Index>(index_of(vertices))), ...);
  };
  if (GetHostIndexCount(pattern, vertex_count) == 0) return output;
  switch (pattern) {
    case IndexPattern::kFanAsTriangles:
      for (uint32_t i = 2; i < vertex_count; ++i) write(i - 1, i, 0u);
      break;
    case IndexPattern::kQuadsAsTriangles:
      for (uint32_t i = 0; i + 4 <= vertex_count; i += 4) write(i, i + 1, i + 2, i, i + 2, i + 3);
      break;
    case IndexPattern::kLoopAsStrip:
      for (uint32_t i = 0; i < vertex_count; ++i) write(i);
      write(0u);
      break;
    case IndexPattern::kLoopAsLines:
      for (uint32_t i = 1; i < vertex_count; ++i) write(i - 1, i);
      write(vertex_count - 1, 0u);
      break;
  }
  return output;
}

// Points and rectangles as strips of four vertices, with a restart between each two.
constexpr uint32_t GetExpansionIndexCount(uint32_t primitive_count) {
  return primitive_count ? 5 * primitive_count - 1 : 0;
}

inline void WriteExpansion(uint32_t* output, uint32_t primitive_count) {
  for (uint32_t vertex = 0; vertex < 4 * primitive_count; ++vertex) {
    if (vertex != 0 && vertex % 4 == 0) *output++ = UINT32_MAX;
    *output++ = vertex;
  }
}

}  // namespace orvane::graphics
