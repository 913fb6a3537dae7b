// Paints the launcher's splash picture: rings around a low sun, over waves. The right side stays
// calm, for the pages lie there.
//
//   splash_painter FILE.png
#include <cairo.h>

#include <cmath>
#include <cstdint>
#include <cstdio>
#include <initializer_list>
#include <numbers>

namespace {

constexpr int kWidth = 1920, kHeight = 1080;
constexpr double kFullTurn = 2 * std::numbers::pi;
constexpr double kSunX = 470, kSunY = 500, kSunRadius = 190;

struct Stop {
  double place;
  uint32_t rgb;
  double alpha = 1;
};

// Takes the gradient over.
void Use(cairo_t* painter, cairo_pattern_t* gradient, std::initializer_list<Stop> stops) {
  for (const Stop& stop : stops) {
    // Shifts before it masks: for 0xFF9A3C, a shift of 8 gives 0x9A, so green is 154 / 255, about
    // 0.6.
    const auto channel = [&](int shift) { return (stop.rgb >> shift & 0xFF) / 255.0; };
    cairo_pattern_add_color_stop_rgba(gradient, stop.place, channel(16), channel(8), channel(0),
                                      stop.alpha);
  }
  cairo_set_source(painter, gradient);
  // The painter holds its own reference to its source, so this drops only the caller's.
  cairo_pattern_destroy(gradient);
}

// Has no color stops yet; Use adds them and releases it. Place 0 is the sun's center, place 1 lies
// `radius` pixels away.
cairo_pattern_t* AroundSun(double radius) {
  return cairo_pattern_create_radial(kSunX, kSunY, 0, kSunX, kSunY, radius);
}

void PaintSky(cairo_t* painter) {
  Use(painter, cairo_pattern_create_linear(0, 0, 0, kHeight),
      {{0, 0x081232}, {0.45, 0x1B2F6B}, {0.8, 0x5A3A78}});
  cairo_paint(painter);
  // Ends at alpha 0, so the glow fades into the sky without an edge.
  Use(painter, AroundSun(1000), {{0.1, 0xFF9A3C, 0.9}, {0.4, 0xE0566A, 0.35}, {1, 0x5A3A78, 0}});
  cairo_paint(painter);
  Use(painter, cairo_pattern_create_linear(0, kSunY - kSunRadius, 0, kSunY + kSunRadius),
      {{0, 0xFFF6D2}, {1, 0xFFA63A}});
  cairo_arc(painter, kSunX, kSunY, kSunRadius, 0, kFullTurn);
  cairo_fill(painter);
}

// Each is open at another side, by the golden angle.
void PaintRings(cairo_t* painter) {
  Use(painter, AroundSun(1300), {{0.15, 0xFFE2A8, 0.85}, {0.4, 0x7FD8FF, 0.4}, {1, 0x2AAAFF, 0}});
  cairo_set_line_cap(painter, CAIRO_LINE_CAP_ROUND);
  for (int ring = 0; ring < 11; ++ring) {
    // Leaves 0.3 of a turn open.
    const double start = 2.4 * ring + 2.9;
    cairo_set_line_width(painter, ring % 3 == 1 ? 9 : 2.5);
    // Radii grow from 228, just outside the sun's 190, to about 1193 for ring 10, still within the
    // gradient's 1300.
    cairo_arc(painter, kSunX, kSunY, 228 * std::pow(1.18, ring), start, start + 0.7 * kFullTurn);
    // Also empties the path; otherwise a line would join this ring to the next arc.
    cairo_stroke(painter);
  }
}

void PaintWaves(cairo_t* painter) {
  constexpr uint32_t kColors[] = {0x8A4468, 0x4F3470, 0x26306A, 0x14214C, 0x0A132E};
  cairo_set_line_width(painter, 2.5);
  // From back to front: each wave is 72 pixels lower and covers the foot of the one before.
  for (int wave = 0; const uint32_t color : kColors) {
    const double level = 690 + 72 * wave;
    // The outline starts and ends 20 pixels outside the picture, so the stroke shows along the
    // crest but not at the sides.
    cairo_move_to(painter, -20, kHeight + 20);
    for (int x = -20; x <= kWidth + 20; x += 4) {
      cairo_line_to(painter, x,
                    level + 44 * std::sin(x / (250.0 + 35 * wave) + 1.9 * wave + 2.2) +
                        12 * std::sin(x / 113.0 + 4.1 * wave));
    }
    cairo_line_to(painter, kWidth + 20, kHeight + 20);
    Use(painter, AroundSun(1500), {{0.1, color}, {1, 0x0A1430}});
    // Keeps the path, for the stroke below draws the crest along the same points.
    cairo_fill_preserve(painter);
    Use(painter, AroundSun(1400),
        {{0.15, 0xFFC070, 0.9}, {0.5, 0x4FB8F0, 0.4}, {1, 0x2AAAFF, 0.1}});
    cairo_stroke(painter);
    ++wave;
  }
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 2) {
    std::fputs("usage: splash_painter FILE.png\n", stderr);
    return 2;
  }
  // On failure cairo returns a surface in an error state, not null. Drawing on it does nothing,
  // and the write below reports the error.
  cairo_surface_t* const picture = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, kWidth, kHeight);
  cairo_t* const painter = cairo_create(picture);
  PaintSky(painter);
  PaintRings(painter);
  PaintWaves(painter);
  cairo_destroy(painter);
  const cairo_status_t status = cairo_surface_write_to_png(picture, arguments[1]);
  cairo_surface_destroy(picture);
  if (status == CAIRO_STATUS_SUCCESS) return 0;
  std::fprintf(stderr, "%s: %s\n", arguments[1], cairo_status_to_string(status));
  return 1;
}
