// The objects of GDI+ that several files work with.
#pragma once

#include <gdiplus.h>
#include <pango/pangocairo.h>

#include <utility>
#include <vector>

#include "user/painting.h"

namespace Gdiplus {

using Pattern = compat::Holder<cairo_pattern_t, cairo_pattern_destroy>;

struct GpImage {
  compat::CairoSurface surface;
};

struct GpBrush {
  Pattern pattern;
};

struct GpGraphics {
  struct Settings {
    PointF origin{};
    bool is_smooth = false;
    cairo_filter_t filter = CAIRO_FILTER_BILINEAR;
  };

  compat::CairoSurface surface;
  Settings settings;
  std::vector<std::pair<GraphicsState, Settings>> saved;
  GraphicsState last_state = 0;
  compat::Holder<PangoContext, g_object_unref> text_context;  // from the first text on
};

// Cairo for one call, by the graphics' settings. An error sticks to it, and so ends with the call.
class Painter {
 public:
  explicit Painter(const GpGraphics& graphics);

  operator cairo_t*() const { return cairo_.get(); }
  GpStatus status() const {
    return cairo_status(*this) == CAIRO_STATUS_SUCCESS ? Ok : GenericError;
  }

 private:
  compat::Holder<cairo_t, cairo_destroy> cairo_;
};

template <typename Object>
GpStatus Create(Object** result, Object object) {
  if (!result) return InvalidParameter;
  *result = new Object(std::move(object));
  return Ok;
}

template <typename Object>
GpStatus Delete(Object* object) {
  if (!object) return InvalidParameter;
  delete object;
  return Ok;
}

}  // namespace Gdiplus
