// For tests: the primitives that the console assembles from vertices.
#pragma once

#include <orvane/graphics/registers/xenos.h>

#include <cstdint>
#include <utility>
#include <vector>

namespace orvane::graphics {

// Ends a strip, fan or loop. Vertices have 24 bits.
inline constexpr uint32_t kCut = 0xFFFFFFFF;

using Vertices = std::vector<uint32_t>;
using Primitives = std::vector<Vertices>;

// Quads come out as two triangles.
inline void AssembleRun(xenos::PrimitiveType type, const Vertices& v, Primitives& out) {
  using enum xenos::PrimitiveType;
  // A primitive is emitted at its last vertex, so an incomplete tail, such as the fifth vertex of
  // a quad list, yields nothing.
  for (size_t i = 0; i < v.size(); ++i) {
    const bool is_line = type == kLineStrip || type == kLineLoop || (type == kLineList && i % 2);
    const bool is_third = (type == kTriangleList || type == kRectangleList) && i % 3 == 2;
    if (type == kPointList) out.push_back({v[i]});
    if (is_line && i >= 1) out.push_back({v[i - 1], v[i]});
    // Closes the loop back to its start. Two vertices give a line there and one back, a single
    // vertex gives none.
    if (type == kLineLoop && i >= 1 && i + 1 == v.size()) out.push_back({v[i], v[0]});
    if (is_third || (type == kTriangleStrip && i >= 2)) out.push_back({v[i - 2], v[i - 1], v[i]});
    // The hub comes last: {1, 2, 3, 4} gives (2, 3, 1) and (3, 4, 1). Comparisons depend on this
    // order.
    if (type == kTriangleFan && i >= 2) out.push_back({v[i - 1], v[i], v[0]});
    if (type == kQuadList && i % 4 == 3) {
      out.push_back({v[i - 3], v[i - 2], v[i - 1]});
      out.push_back({v[i - 3], v[i - 1], v[i]});
    }
  }
}

inline Primitives Assemble(xenos::PrimitiveType type, const Vertices& vertices) {
  Primitives primitives;
  Vertices run;
  for (const uint32_t vertex : vertices) {
    if (vertex == kCut) {
      // The exchange empties the run for the vertices after the cut. Cuts in a row assemble empty
      // runs, which add nothing.
      AssembleRun(type, std::exchange(run, {}), primitives);
    } else {
      run.push_back(vertex);
    }
  }
  AssembleRun(type, run, primitives);
  return primitives;
}

}  // namespace orvane::graphics
