/*
 * Checks the tessellator by properties of its output instead of stored triangles. The first test
 * runs a table of patches and adds up areas and sides to show that there are no gaps or overlaps;
 * the others count triangles and points, compare the points on edges between different patches,
 * and try factors that leave a patch out.
 */
#include "tessellator.h"

#include <gtest/gtest.h>

#include <cmath>
#include <set>

namespace compat::d3d12 {
namespace {

using dxbc::TessDomain;
using dxbc::TessPartitioning;

struct Patch {
  // Tells in a failure message which row of the table it was.
  int line;
  TessDomain domain;
  TessPartitioning partitioning;
  TessellationFactors factors;
};

constexpr float kHuge = INFINITY;

// Chosen for the different ways the rings can end and factors can be adjusted. Inside factors of 2
// and 9 end in a line, as 2 - 2 is 0; 7 and 64 end in a row of 58 squares, 1 wide, after three
// rings. An inside factor of 1 beside a divided edge is raised to 2, and -1 counts as 1 first.
const Patch kPatches[] = {
    {__LINE__, TessDomain::kTriangle, TessPartitioning::kInteger, {{1, 1, 1}, {1}}},
    {__LINE__, TessDomain::kTriangle, TessPartitioning::kInteger, {{2, 1, 1}, {1}}},
    {__LINE__, TessDomain::kTriangle, TessPartitioning::kInteger, {{5, 1, 2.5f}, {7}}},
    {__LINE__, TessDomain::kTriangle, TessPartitioning::kInteger, {{1, 9, 1}, {4}}},
    {__LINE__, TessDomain::kTriangle, TessPartitioning::kInteger, {{kHuge, 64, 3}, {64}}},
    {__LINE__, TessDomain::kTriangle, TessPartitioning::kFractionalEven, {{1, 1, 1}, {1}}},
    {__LINE__, TessDomain::kTriangle, TessPartitioning::kFractionalEven, {{2.5f, 8, 63}, {5.1f}}},
    {__LINE__, TessDomain::kQuad, TessPartitioning::kInteger, {{1, 1, 1, 1}, {1, 1}}},
    {__LINE__, TessDomain::kQuad, TessPartitioning::kInteger, {{1, 1, 1, 1}, {1, 3}}},
    {__LINE__, TessDomain::kQuad, TessPartitioning::kInteger, {{3, 1, 4, 8}, {5, 3}}},
    {__LINE__, TessDomain::kQuad, TessPartitioning::kInteger, {{3, 1, 4, 8}, {2, 9}}},
    {__LINE__, TessDomain::kQuad, TessPartitioning::kInteger, {{2, 2, 2, 2}, {7, 64}}},
    {__LINE__, TessDomain::kQuad, TessPartitioning::kFractionalEven, {{1, 6.5f, 3, 2}, {1, 9.9f}}},
    {__LINE__, TessDomain::kQuad, TessPartitioning::kFractionalEven, {{64, 2, 2, 2}, {3, -1}}},
};

// Twice the area, positive when clockwise on a screen where u goes right and v down; the corners of
// triangles lie at (0, 0), (1, 0) and (0, 1) in the order u, v, w.
double Area(TessDomain domain, const DomainPoint& a, const DomainPoint& b, const DomainPoint& c) {
  const auto x = [&](const DomainPoint& point) {
    return static_cast<double>(domain == TessDomain::kQuad ? point.u : point.v);
  };
  const auto y = [&](const DomainPoint& point) {
    return static_cast<double>(domain == TessDomain::kQuad ? point.v : point.w);
  };
  return (x(b) - x(a)) * (y(c) - y(a)) - (y(b) - y(a)) * (x(c) - x(a));
}

// No triangle lies on its back and all together have the domain's area, so they cover it once.
// Every side inside belongs to two triangles; those on the edge lie between neighbouring points
// there.
TEST(Tessellator, CoversTheDomainOnce) {
  for (const Patch& patch : kPatches) {
    SCOPED_TRACE(patch.line);
    Tessellator tessellator(patch.domain, patch.partitioning);
    ASSERT_TRUE(tessellator.Divide(patch.factors));
    const auto& points = tessellator.points();
    double area = 0;
    std::multiset<std::pair<uint32_t, uint32_t>> sides;
    for (const auto& [a, b, c] : tessellator.triangles()) {
      const double part = Area(patch.domain, points[a], points[b], points[c]);
      // Weights are rounded to float, so a triangle without area may come out just below 0.
      EXPECT_GE(part, -1e-9);
      area += part;
      for (const auto& side : {std::pair(a, b), std::pair(b, c), std::pair(c, a)}) {
        sides.insert(side);
      }
    }
    EXPECT_NEAR(patch.domain == TessDomain::kQuad ? 2 : 1, area, 1e-6);

    const int side_count = patch.domain == TessDomain::kQuad ? 4 : 3;
    size_t expected = 0;
    for (int i = 0; i < side_count; ++i) {
      // One open side is due for each segment of an edge: factors 5, 1 and 2.5 make 5 + 1 + 3 = 9.
      expected += Tessellator::Division(patch.partitioning, patch.factors.edges[i]).segment_count();
    }
    size_t open = 0;
    // Sides keep the direction in which their triangle runs. Two neighbours run along their common
    // side in opposite directions, so one without its reverse lies on the edge, and one that comes
    // twice means an overlap or a flipped triangle.
    for (const auto& [a, b] : sides) {
      EXPECT_EQ(1u, sides.count({a, b}));
      open += !sides.contains({b, a});
    }
    EXPECT_EQ(expected, open);
  }
}

// With the same factor everywhere.
TEST(Tessellator, MakesAsManyTrianglesAsTheFactorSays) {
  for (const uint32_t factor : {1u, 2u, 3u, 4u, 15u, 16u, 64u}) {
    const auto value = static_cast<float>(factor);
    const TessellationFactors factors = {{value, value, value, value}, {value, value}};
    Tessellator triangle(TessDomain::kTriangle, TessPartitioning::kInteger);
    ASSERT_TRUE(triangle.Divide(factors));
    // Each pair of rings gives as many triangles as both have segments. For 3 that is 9 + 3, and 1
    // more for the triangle left in the middle: (27 - 1) / 2 = 13. Even factors end in a point,
    // which adds none.
    EXPECT_EQ((3 * factor * factor - factor % 2) / 2, triangle.triangles().size()) << factor;
    Tessellator quad(TessDomain::kQuad, TessPartitioning::kInteger);
    ASSERT_TRUE(quad.Divide(factors));
    EXPECT_EQ(2 * factor * factor, quad.triangles().size()) << factor;
    EXPECT_EQ((factor + 1) * (factor + 1), quad.points().size()) << factor;
  }
}

// The points on an edge come from its own factor, and each has its opposite.
TEST(Tessellator, EdgesFitTheirNeighbours) {
  const auto points_where = [](TessDomain domain, const TessellationFactors& factors,
                               float DomainPoint::*zero, float DomainPoint::*along) {
    Tessellator tessellator(domain, TessPartitioning::kFractionalEven);
    EXPECT_TRUE(tessellator.Divide(factors));
    std::set<float> places;
    for (const DomainPoint& point : tessellator.points()) {
      // An exact comparison works because the outermost ring lies at a distance of exactly 0. The
      // set drops repeated places.
      if (point.*zero == 0) places.insert(point.*along);
    }
    return places;
  };
  constexpr auto kU = &DomainPoint::u;
  constexpr auto kV = &DomainPoint::v;
  constexpr auto kW = &DomainPoint::w;
  const float factor = 5.3f;
  const std::set<float> places =
      points_where(TessDomain::kTriangle, {{factor, 3, 64}, {7}}, kU, kV);
  // 5.3 is divided into 2 * ceil(2.65) = 6 segments, so there are 7 points with both corners.
  EXPECT_EQ(7u, places.size());
  for (const float place : places) EXPECT_TRUE(places.contains(1 - place)) << place;
  // The other factors change, but the places must not. Here w is 1 - v along the same edge, so
  // this also looks at it from its other end.
  EXPECT_EQ(places, points_where(TessDomain::kTriangle, {{factor, 9, 2}, {2}}, kU, kW));
  EXPECT_EQ(places, points_where(TessDomain::kTriangle, {{2, factor, 8}, {31}}, kV, kW));
  EXPECT_EQ(places, points_where(TessDomain::kTriangle, {{2, 4, factor}, {3}}, kW, kU));
  EXPECT_EQ(places, points_where(TessDomain::kQuad, {{factor, 4, 6, 8}, {3, 9}}, kU, kV));
  EXPECT_EQ(places, points_where(TessDomain::kQuad, {{4, factor, 6, 8}, {3, 9}}, kV, kU));
}

TEST(Tessellator, LeavesPatchesOut) {
  Tessellator triangle(TessDomain::kTriangle, TessPartitioning::kInteger);
  // Zero, negative and not a number, each on a different edge: a single one is enough.
  EXPECT_FALSE(triangle.Divide({{1, 0, 1}, {1}}));
  EXPECT_FALSE(triangle.Divide({{1, 1, -3}, {1}}));
  EXPECT_FALSE(triangle.Divide({{NAN, 1, 1}, {1}}));
  // The fourth edge is not there, and the inside does not matter.
  EXPECT_TRUE(triangle.Divide({{1, 1, 1, 0}, {0}}));
}

}  // namespace
}  // namespace compat::d3d12
