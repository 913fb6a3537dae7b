// A plain statement of which samples a triangle covers.
#pragma once

#include <cstdint>
#include <random>
#include <utility>

namespace orvane::graphics::d3d12 {

// In 1/256 of a pixel, as the device has positions.
struct Point {
  int64_t x;
  int64_t y;
};

inline Point CenterOf(int64_t x, int64_t y) {
  return {x * 256 + 128, y * 256 + 128};
}

// Inside, or on a top or left edge.
inline bool Covers(const Point* corners, const Point& sample) {
  const auto side = [&](const Point& a, const Point& b, const Point& c) {
    return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
  };
  const int64_t area = side(corners[0], corners[1], corners[2]);
  if (area == 0) return false;
  for (int i = 0; i < 3; ++i) {
    Point a = corners[i];
    Point b = corners[(i + 1) % 3];
    if (area < 0) std::swap(a, b);
    const int64_t distance = side(a, b, sample);
    const bool is_top = a.y == b.y && b.x > a.x;
    const bool is_left = b.y < a.y;
    if (distance < 0 || (distance == 0 && !is_top && !is_left)) return false;
  }
  return true;
}

// From 0 up to the limit.
inline int64_t Random(std::mt19937& random, int64_t limit) {
  return static_cast<int64_t>(random() % static_cast<uint64_t>(limit));
}

}  // namespace orvane::graphics::d3d12
