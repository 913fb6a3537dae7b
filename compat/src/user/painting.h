// What all who paint with Cairo and Pango need.
#pragma once

#include <cairo.h>

#include <cstdint>
#include <memory>

namespace compat {

// Holds what a C library has made: Holder<cairo_t, cairo_destroy>.
template <auto Release>
struct Releaser {
  void operator()(auto* object) const { Release(object); }
};
template <typename T, auto Release>
using Holder = std::unique_ptr<T, Releaser<Release>>;

using CairoSurface = Holder<cairo_surface_t, cairo_surface_destroy>;

// Cairo keeps colours multiplied by their alpha.
inline uint32_t Unpremultiply(uint32_t pixel) {
  const uint32_t alpha = pixel >> 24;
  uint32_t result = alpha << 24;
  for (int shift = 0; alpha != 0 && shift < 24; shift += 8) {
    result |= ((pixel >> shift & 0xFF) * 255 + alpha / 2) / alpha << shift;
  }
  return result;
}

}  // namespace compat
