// Arithmetic on the rectangles of windows and monitors.
#pragma once

#include <windef.h>

#include <algorithm>
#include <optional>

namespace compat {

constexpr LONG WidthOf(const RECT& rect) {
  return rect.right - rect.left;
}
constexpr LONG HeightOf(const RECT& rect) {
  return rect.bottom - rect.top;
}
constexpr RECT RectAt(POINT corner, SIZE size) {
  return {corner.x, corner.y, corner.x + size.cx, corner.y + size.cy};
}
constexpr bool AreEqual(const RECT& a, const RECT& b) {
  return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}
// The right and bottom edges lie outside: {0, 0, 10, 10} contains 9, 9 but not 10, 10. So a point
// on the border between two neighbours belongs to one of them only.
constexpr bool Contains(const RECT& rect, POINT point) {
  return point.x >= rect.left && point.x < rect.right && point.y >= rect.top &&
         point.y < rect.bottom;
}
// Rectangles that merely touch share nothing: {0, 0, 10, 10} and {10, 0, 20, 10} give a width of
// 0. For those further apart it is negative.
constexpr std::optional<RECT> Intersection(const RECT& a, const RECT& b) {
  const RECT shared{std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                    std::min(a.bottom, b.bottom)};
  return WidthOf(shared) > 0 && HeightOf(shared) > 0 ? std::optional(shared) : std::nullopt;
}

}  // namespace compat
