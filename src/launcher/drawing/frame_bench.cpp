// A frame of the settings page, against the same drawing in plain Cairo and Pango.
#include <benchmark/benchmark.h>
#include <minwindef.h>  // before GLib, which defines TRUE only where nobody has
#include <orvane/platform/string.h>
#include <pango/pangocairo.h>
#include <winuser.h>

#include <numbers>

#include "launcher/drawing/background.h"
#include "launcher/drawing/frame.h"
#include "launcher/pages.h"
#include "launcher/testing/test_launcher.h"

namespace veyra {
namespace {

// Times PaintLauncher itself, called straight from the loop, so no message loop or tick takes
// part. The window is never shown but must exist, as PaintLauncher copies its picture to
// launcher.hwnd. The background is composed before the loop and so stays out of the measured time.
void LauncherFrame(benchmark::State& state) {
  TestLauncher test;
  const WNDCLASSEXW description{
      .cbSize = sizeof description, .lpfnWndProc = &DefWindowProcW, .lpszClassName = u"Bench"};
  RegisterClassExW(&description);
  test.launcher.hwnd = CreateWindowExW(0, u"Bench", u"", WS_POPUP, 0, 0, kLauncherWidth,
                                       kLauncherHeight, nullptr, nullptr, nullptr, nullptr);
  test.launcher.page = LauncherPage::Settings;
  const Bitmap background = ComposeBackground(LoadSplash());
  for (auto _ : state) PaintLauncher(test.launcher, background);
  DestroyWindow(test.launcher.hwnd);
}
BENCHMARK(LauncherFrame)->Unit(benchmark::kMillisecond);

// Keeps its surfaces, its context and its layout from frame to frame.
void PlainCairoFrame(benchmark::State& state) {
  cairo_surface_t* const background = cairo_image_surface_create(CAIRO_FORMAT_RGB24, 1280, 720);
  cairo_surface_t* const target = cairo_image_surface_create(CAIRO_FORMAT_RGB24, 1280, 720);
  cairo_surface_mark_dirty(background);  // or Cairo would know that it is blank
  cairo_t* const cairo = cairo_create(target);
  PangoLayout* const layout = pango_cairo_create_layout(cairo);
  PangoFontDescription* const font = pango_font_description_from_string("Open Sans Bold");
  // Sets one line of text through the shared layout. The absolute size is in device units times
  // PANGO_SCALE, so 38 means 38 pixels whatever the resolution. The UTF-8 temporary lives until
  // the call ends, and Pango keeps its own copy.
  const auto text = [&](std::u16string_view words, double x, double y, int size) {
    pango_font_description_set_absolute_size(font, size * PANGO_SCALE);
    pango_layout_set_font_description(layout, font);
    pango_layout_set_text(layout, orvane::string::ToUtf8(words).c_str(), -1);
    cairo_move_to(cairo, x, y);
    pango_cairo_show_layout(cairo, layout);
    // Showing a layout leaves the current point behind. Without a new path, the next frame's first
    // cairo_arc would be joined to the last text by a line.
    cairo_new_path(cairo);
  };
  const auto plate = [&](double x, double y, double width, double height) {
    cairo_rectangle(cairo, x + 0.5, y + 0.5, width, height);
    // Preserving the path lets the stroke below use the same rectangle; a plain fill would clear
    // it.
    cairo_fill_preserve(cairo);
    cairo_stroke(cairo);
  };
  const LauncherParticles particles = CreateParticles(1);

  for (auto _ : state) {
    cairo_set_source_surface(cairo, background, 0, 0);
    cairo_paint(cairo);
    // This source stays set for the discs, the plates and the text, until the next frame makes the
    // background the source again.
    cairo_set_source_rgba(cairo, 0.2, 0.4, 0.6, 0.8);
    for (const LauncherParticle& particle : particles) {
      for (const double radius : {particle.size * 1.6, particle.size * 0.5}) {
        cairo_arc(cairo, particle.x, particle.y, radius, 0, 2 * std::numbers::pi);
        cairo_fill(cairo);
      }
    }
    text(u"SETTINGS", 700, 66, 38);
    // Rows are 62 apart, a plate of 52 and a gap of 10, as in the launcher's own lists.
    for (double top = 126; const PageRow& row : RowsOf(LauncherPage::Settings)) {
      plate(600, top, 620, 52);
      text(row.label, 625, top + 9, 24);
      text(row.ValueText({}), 1000, top + 20, 12);
      top += 62;
    }
    plate(0, 674, 1280, 46);
    text(u"A  SELECT / CHANGE", 42, 688, 14);
    text(u"B  BACK", 300, 688, 14);
    text(u"LEFT / RIGHT  CHANGE VALUE", 520, 688, 14);
  }
  pango_font_description_free(font);
  g_object_unref(layout);
  cairo_destroy(cairo);
  // The context held its own reference to the target, so destroying the context does not release
  // the one taken at creation.
  cairo_surface_destroy(target);
  cairo_surface_destroy(background);
}
BENCHMARK(PlainCairoFrame)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace veyra
