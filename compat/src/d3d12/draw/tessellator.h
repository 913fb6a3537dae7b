// Divides the domains of patches into triangles.
#pragma once

#include <dxbc.h>

#include <array>
#include <cstdint>
#include <vector>

namespace compat::d3d12 {

// Where a vertex lies in the domain. Quads have no w; in triangles the three add up to 1.
struct DomainPoint {
  bool operator==(const DomainPoint&) const = default;

  float u = 0.0f;
  float v = 0.0f;
  float w = 0.0f;
};

// In the order in which hull shaders number them: the edges where u, v, w are 0, or of quads where
// u and v are 0, then where they are 1.
struct TessellationFactors {
  std::array<float, 4> edges{};
  std::array<float, 2> inside{};
};

class Tessellator {
 public:
  using Triangle = std::array<uint32_t, 3>;  // Numbers of points.

  // Partitions an edge, or the way from one edge to the opposite one. It only depends on the factor
  // and is the same from either end, so patches that share an edge have the same points there.
  class Division {
   public:
    Division() = default;
    Division(dxbc::TessPartitioning partitioning, float factor);

    uint32_t segment_count() const { return segment_count_; }
    // A multiple of 2^-16, so that 1 minus it is exact as well.
    float At(uint32_t point) const;

   private:
    float factor_ = 1.0f;
    uint32_t segment_count_ = 1;
  };

  static constexpr float kLargestFactor = 64.0f;

  // Integer and fractional-even partitioning only.
  Tessellator(dxbc::TessDomain domain, dxbc::TessPartitioning partitioning)
      : is_triangle_(domain == dxbc::TessDomain::kTriangle), partitioning_(partitioning) {}

  // False for patches that are not there: those with an edge factor that is not above 0.
  bool Divide(const TessellationFactors& factors);

  const std::vector<DomainPoint>& points() const { return points_; }
  // Clockwise in a domain where u, v and w, or (0, 0), (1, 0) and (1, 1), follow each other so.
  const std::vector<Triangle>& triangles() const { return triangles_; }

 private:
  // Rings of points lie within each other; this is one side of one, with both corners.
  using Side = std::vector<uint32_t>;
  using Ring = std::array<Side, 4>;

  uint32_t side_count() const { return is_triangle_ ? 3 : 4; }
  // How often the sides of a ring are divided.
  uint32_t SegmentsOf(uint32_t ring, uint32_t side) const;
  DomainPoint PointOf(uint32_t ring, uint32_t side, uint32_t point) const;
  void AddRing(uint32_t ring);
  // Fills what lies between two rows of points, the first one outside.
  void Fill(const Side& outer, const Side& inner);

  const bool is_triangle_;
  const dxbc::TessPartitioning partitioning_;
  std::array<Division, 4> edges_;  // By side.
  std::array<Division, 2> inside_;
  Ring outer_;
  Ring inner_;
  std::vector<DomainPoint> points_;
  std::vector<Triangle> triangles_;
};

}  // namespace compat::d3d12
