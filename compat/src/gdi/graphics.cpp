// Where GDI+ draws, and with which settings.
#include <algorithm>

#include "contexts.h"
#include "objects.h"

namespace Gdiplus {

// Each drawing call builds its own Cairo context from the settings saved in the graphics, so
// nothing set on it outlives the call.
Painter::Painter(const GpGraphics& graphics) : cairo_(cairo_create(graphics.surface.get())) {
  const GpGraphics::Settings& settings = graphics.settings;
  // The origin is applied before a caller adds points, because Cairo transforms points when they
  // are added.
  cairo_translate(*this, settings.origin.X, settings.origin.Y);
  cairo_set_antialias(*this, settings.is_smooth ? CAIRO_ANTIALIAS_DEFAULT : CAIRO_ANTIALIAS_NONE);
}

// Cairo and Pango need no start.
Status GdiplusStartup(ULONG_PTR* token, const GdiplusStartupInput* input, void*) {
  if (!token || !input) return InvalidParameter;
  // Input is read only after the null check, and the token is written only once the version has
  // passed.
  if (input->GdiplusVersion != 1) return UnsupportedGdiplusVersion;
  *token = 1;
  return Ok;
}

void GdiplusShutdown(ULONG_PTR) {}

namespace DllExports {

// A context without a surface is refused. Otherwise the surface moves into the new graphics, whose
// other settings start at their defaults: origin 0, no smoothing, bilinear filter.
GpStatus GdipCreateFromHDC(HDC context, GpGraphics** graphics) {
  compat::CairoSurface surface = compat::SurfaceOf(context);
  return surface ? Create(graphics, {std::move(surface)}) : InvalidParameter;
}

GpStatus GdipGetImageGraphicsContext(GpImage* image, GpGraphics** graphics) {
  if (!image) return InvalidParameter;
  // The extra reference lets graphics and image share the same pixels and be deleted in either
  // order.
  return Create(graphics, {compat::CairoSurface(cairo_surface_reference(image->surface.get()))});
}

GpStatus GdipDeleteGraphics(GpGraphics* graphics) {
  return Delete(graphics);
}

GpStatus GdipSetSmoothingMode(GpGraphics* graphics, SmoothingMode mode) {
  if (!graphics) return InvalidParameter;
  graphics->settings.is_smooth = mode == SmoothingModeAntiAlias;
  return Ok;
}

GpStatus GdipSetInterpolationMode(GpGraphics* graphics, InterpolationMode mode) {
  constexpr std::pair<InterpolationMode, cairo_filter_t> kFilters[] = {
      {InterpolationModeBilinear, CAIRO_FILTER_BILINEAR},
      {InterpolationModeNearestNeighbor, CAIRO_FILTER_NEAREST},
      {InterpolationModeHighQualityBilinear, CAIRO_FILTER_GOOD},
      {InterpolationModeHighQualityBicubic, CAIRO_FILTER_BEST}};
  const auto found = std::ranges::find(kFilters, mode, [](const auto& row) { return row.first; });
  // A mode outside the table fails and leaves the earlier filter in place.
  if (!graphics || found == std::end(kFilters)) return InvalidParameter;
  graphics->settings.filter = found->second;
  return Ok;
}

GpStatus GdipSetCompositingQuality(GpGraphics* graphics, CompositingQuality) {
  return graphics ? Ok : InvalidParameter;
}

GpStatus GdipSetTextRenderingHint(GpGraphics* graphics, TextRenderingHint) {
  return graphics ? Ok : InvalidParameter;
}

// The order can be ignored because the world transform is only ever a translation, and
// translations add up the same either way: (10, 0) and then (5, 2) give the origin (15, 2).
GpStatus GdipTranslateWorldTransform(GpGraphics* graphics, REAL x, REAL y, MatrixOrder) {
  if (!graphics) return InvalidParameter;
  graphics->settings.origin.X += x;
  graphics->settings.origin.Y += y;
  return Ok;
}

// Numbers start at 1 and only grow, so a number is not reused within a graphics while the counter
// lasts, even after a restore.
GpStatus GdipSaveGraphics(GpGraphics* graphics, GraphicsState* state) {
  if (!graphics || !state) return InvalidParameter;
  *state = ++graphics->last_state;
  graphics->saved.emplace_back(*state, graphics->settings);
  return Ok;
}

GpStatus GdipRestoreGraphics(GpGraphics* graphics, GraphicsState state) {
  if (!graphics) return InvalidParameter;
  auto& saved = graphics->saved;
  const auto found = std::ranges::find(saved, state, [](const auto& entry) { return entry.first; });
  // The settings must be copied before the erase below destroys the entry. Restoring 2 out of 1, 2
  // and 3 brings back the settings of 2, drops 2 and 3, and keeps 1. An unknown number changes
  // nothing, as the erased range is then empty, and still returns Ok.
  if (found != saved.end()) graphics->settings = found->second;
  saved.erase(found, saved.end());
  return Ok;
}

}  // namespace DllExports
}  // namespace Gdiplus
