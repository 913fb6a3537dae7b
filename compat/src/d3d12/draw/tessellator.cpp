#include "tessellator.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <span>

namespace compat::d3d12 {

Tessellator::Division::Division(dxbc::TessPartitioning partitioning, float factor) {
  if (partitioning == dxbc::TessPartitioning::kInteger) {
    factor_ = std::ceil(std::clamp(factor, 1.0f, kLargestFactor));
    segment_count_ = static_cast<uint32_t>(factor_);
  } else {
    // New points part from the one in the middle as the factor grows.
    factor_ = std::clamp(factor, 2.0f, kLargestFactor);
    segment_count_ = 2 * static_cast<uint32_t>(std::ceil(factor_ / 2));
  }
}

float Tessellator::Division::At(uint32_t point) const {
  constexpr float kUnit = 1 << 16;
  if (point * 2 > segment_count_) return 1.0f - At(segment_count_ - point);
  const float place = std::min(static_cast<float>(point) / factor_, 0.5f);
  return std::round(place * kUnit) / kUnit;
}

bool Tessellator::Divide(const TessellationFactors& factors) {
  points_.clear();
  triangles_.clear();
  const auto edge_factors = std::span(factors.edges).first(side_count());
  // Not a number is not above 0 either.
  if (!std::ranges::all_of(edge_factors, [](float factor) { return factor > 0; })) return false;

  // Sides follow each other clockwise, the first from u to v, or from (0, 0) to (1, 0).
  static constexpr std::array<uint32_t, 4> kTriangleEdges = {2, 0, 1};
  static constexpr std::array<uint32_t, 4> kQuadEdges = {1, 2, 3, 0};
  bool is_whole = true;
  for (uint32_t i = 0; i < side_count(); ++i) {
    edges_[i] = {partitioning_, factors.edges[(is_triangle_ ? kTriangleEdges : kQuadEdges)[i]]};
    is_whole &= edges_[i].segment_count() == 1;
  }
  for (uint32_t i = 0; i < 2; ++i) {
    const float factor = factors.inside[is_triangle_ ? 0 : i];
    inside_[i] = {partitioning_, factor > 0 ? factor : 1.0f};
    is_whole &= inside_[i].segment_count() == 1;
  }
  // Edges with points of their own need at least one to connect them to.
  for (Division& division : inside_) {
    if (!is_whole && division.segment_count() == 1) division = {partitioning_, 2.0f};
  }

  const uint32_t last_ring = std::min(inside_[0].segment_count(), inside_[1].segment_count()) / 2;
  AddRing(0);
  for (uint32_t ring = 1; ring <= last_ring; ++ring) {
    std::swap(outer_, inner_);
    AddRing(ring);
    for (uint32_t i = 0; i < side_count(); ++i) Fill(outer_[i], inner_[i]);
  }
  // The last ring is a point, a line, a triangle or a row of squares.
  const uint32_t width = SegmentsOf(last_ring, 0);
  const uint32_t height = SegmentsOf(last_ring, 1);
  if (width == 0 || height == 0) return true;
  if (is_triangle_) {
    triangles_.push_back({inner_[0][0], inner_[1][0], inner_[2][0]});
    return true;
  }
  const uint32_t side = height == 1 ? 0 : 1;
  std::ranges::reverse(inner_[side + 2]);
  Fill(inner_[side], inner_[side + 2]);
  return true;
}

uint32_t Tessellator::SegmentsOf(uint32_t ring, uint32_t side) const {
  if (ring == 0) return edges_[side].segment_count();
  return inside_[side % 2].segment_count() - 2 * ring;
}

DomainPoint Tessellator::PointOf(uint32_t ring, uint32_t side, uint32_t point) const {
  const Division& division = ring == 0 ? edges_[side] : inside_[side % 2];
  if (is_triangle_) {
    // The corners of the rings lie on the lines from the patch's corners to its middle, and their
    // sides as far from its edges as the division says of the way through the middle.
    const double start = division.At(ring);
    const double distance = start * 2 / 3;
    const double length = 1 - 2 * start;
    const double place = length > 0 ? (division.At(ring + point) - start) / length : 0;
    std::array<float, 3> weights;
    weights[side] = static_cast<float>(distance + (1 - 3 * distance) * (1 - place));
    weights[(side + 1) % 3] = static_cast<float>(distance + (1 - 3 * distance) * place);
    weights[(side + 2) % 3] = static_cast<float>(distance);
    return {weights[0], weights[1], weights[2]};
  }
  const bool is_backwards = side >= 2;
  const float along =
      division.At(is_backwards ? division.segment_count() - ring - point : ring + point);
  const Division& other = inside_[1 - side % 2];
  const float across = other.At(side == 1 || side == 2 ? other.segment_count() - ring : ring);
  return side % 2 ? DomainPoint{across, along, 0} : DomainPoint{along, across, 0};
}

void Tessellator::AddRing(uint32_t ring) {
  const size_t first = points_.size();
  // A ring without area meets its points again on the way back.
  const bool is_flat = SegmentsOf(ring, 0) == 0 || SegmentsOf(ring, 1) == 0;
  for (uint32_t side = 0; side < side_count(); ++side) {
    inner_[side].clear();
    for (uint32_t i = 0; i < std::max(SegmentsOf(ring, side), 1u); ++i) {
      const DomainPoint point = PointOf(ring, side, i);
      const auto start = is_flat ? points_.begin() + static_cast<ptrdiff_t>(first) : points_.end();
      const auto found = std::find(start, points_.end(), point);
      inner_[side].push_back(static_cast<uint32_t>(found - points_.begin()));
      if (found == points_.end()) points_.push_back(point);
    }
  }
  for (uint32_t side = 0; side < side_count(); ++side) {
    if (SegmentsOf(ring, side)) inner_[side].push_back(inner_[(side + 1) % side_count()][0]);
  }
}

void Tessellator::Fill(const Side& outer, const Side& inner) {
  const size_t outer_count = outer.size() - 1;
  const size_t inner_count = inner.size() - 1;
  size_t i = 0;
  size_t j = 0;
  while (i < outer_count || j < inner_count) {
    // Goes on with the row whose next segment has its middle closer.
    if ((2 * i + 1) * inner_count <= (2 * j + 1) * outer_count && i < outer_count) {
      triangles_.push_back({outer[i], outer[i + 1], inner[j]});
      ++i;
    } else {
      triangles_.push_back({outer[i], inner[j + 1], inner[j]});
      ++j;
    }
  }
}

}  // namespace compat::d3d12
