// The brushes, pens and paths of GDI+, and drawing with them.
#include <cmath>
#include <functional>
#include <numbers>
#include <span>

#include "objects.h"

namespace Gdiplus {

struct GpPen {
  Pattern pattern;
  REAL width;
  // One cap serves both ends of a line, as Cairo knows no other way.
  cairo_line_cap_t cap = CAIRO_LINE_CAP_BUTT;
};

// A path is kept as a list of recorded Cairo calls, because it is built before there is a context
// to draw on. Each step holds copies of its own values, and the steps are replayed in order
// whenever the path is filled or drawn.
struct GpPath {
  FillMode mode;
  std::vector<std::function<void(cairo_t*)>> steps;
};

namespace DllExports {
namespace {

constexpr double kFullTurn = 2 * std::numbers::pi;

// Splits a color into the fractions from 0 to 1 that Cairo takes: 0x80FF0000 becomes red 1, green
// 0, blue 0 and alpha 128 / 255, about 0.5.
struct Channels {
  explicit Channels(ARGB color)
      : red((color >> 16 & 0xFF) / 255.0),
        green((color >> 8 & 0xFF) / 255.0),
        blue((color & 0xFF) / 255.0),
        alpha((color >> 24) / 255.0) {}

  double red, green, blue, alpha;
};

Pattern SolidPattern(ARGB color) {
  const auto [red, green, blue, alpha] = Channels(color);
  return Pattern(cairo_pattern_create_rgba(red, green, blue, alpha));
}

// Where a ray from an ellipse's middle meets it, as an angle of the circle that it was made from.
double AngleOnCircle(const RectF& box, double degrees) {
  const double angle = degrees / 360 * kFullTurn;
  // Stretching a circle to the box shifts its angles, and this undoes the shift. In a box of 200
  // by 100, a ray at 45 degrees meets the ellipse where the circle had atan2(2, 1), about 63.4
  // degrees.
  const double on_circle = std::atan2(box.Width * std::sin(angle), box.Height * std::cos(angle));
  // atan2 knows only one turn, so the result is moved to the turn nearest the given angle. For 405
  // degrees in the same box this gives 423.4 rather than 63.4, which keeps long sweeps at their
  // full length.
  return angle + std::remainder(on_circle - angle, kFullTurn);
}

// Draws a unit circle's arc under a matrix that maps the circle onto the box. Width and height
// must not be zero, or the matrix could not be inverted; the callers reject such boxes. The
// direction is chosen by the order of the angles, as cairo_arc would add whole turns to an end
// that is smaller than its start.
void TraceArc(cairo_t* cairo, const RectF& box, double from, double to) {
  cairo_matrix_t before;
  cairo_get_matrix(cairo, &before);
  cairo_translate(cairo, box.X + box.Width / 2, box.Y + box.Height / 2);
  cairo_scale(cairo, box.Width / 2, box.Height / 2);
  (to >= from ? cairo_arc : cairo_arc_negative)(cairo, 0, 0, 1, from, to);
  // The points are already transformed, so the matrix can go back. Left in place, it would distort
  // later steps and the line width of a stroke.
  cairo_set_matrix(cairo, &before);
}

void TracePath(cairo_t* cairo, const GpPath& path) {
  for (const auto& step : path.steps) step(cairo);
}

// Cairo's whole coordinates are the corners of pixels.
void MoveToPixelMiddles(cairo_t* cairo) {
  // A vertical line of width 1 at x 10 then covers 10 to 11, one full column, instead of half of
  // two columns.
  cairo_translate(cairo, 0.5, 0.5);
}

// The trace callback only adds the outline. It has to run after the translation, which affects
// just the points that are added later.
GpStatus Fill(GpGraphics* graphics, GpBrush* brush, FillMode mode, const auto& trace) {
  if (!graphics || !brush) return InvalidParameter;
  const Painter painter(*graphics);
  // Without smoothing, a pixel whose middle lies on the left or upper edge is inside.
  if (graphics->settings.is_smooth) MoveToPixelMiddles(painter);
  trace(painter);
  // Cairo ties the pattern to the matrix in force here, so a gradient shares the shape's
  // coordinates, world origin included.
  cairo_set_source(painter, brush->pattern.get());
  cairo_set_fill_rule(painter,
                      mode == FillModeWinding ? CAIRO_FILL_RULE_WINDING : CAIRO_FILL_RULE_EVEN_ODD);
  cairo_fill(painter);
  return painter.status();
}

// Unlike a fill, a stroke is shifted to the pixel middles with or without smoothing. The width is
// measured under the matrix at the time of the stroke, so a trace must leave the matrix as it
// found it.
GpStatus Stroke(GpGraphics* graphics, GpPen* pen, const auto& trace) {
  if (!graphics || !pen) return InvalidParameter;
  const Painter painter(*graphics);
  MoveToPixelMiddles(painter);
  trace(painter);
  cairo_set_source(painter, pen->pattern.get());
  cairo_set_line_width(painter, pen->width);
  cairo_set_line_cap(painter, pen->cap);
  cairo_stroke(painter);
  return painter.status();
}

}  // namespace

GpStatus GdipCreateSolidFill(ARGB color, GpSolidFill** brush) {
  return Create(brush, {SolidPattern(color)});
}

GpStatus GdipCreateLineBrush(const PointF* from, const PointF* to, ARGB from_color, ARGB to_color,
                             WrapMode wrap, GpLineGradient** brush) {
  if (!from || !to) return InvalidParameter;
  Pattern pattern(cairo_pattern_create_linear(from->X, from->Y, to->X, to->Y));
  // Places 0 and 1 are the two ends of the line between the points.
  for (const auto& [place, color] : {std::pair{0.0, from_color}, {1.0, to_color}}) {
    const auto [red, green, blue, alpha] = Channels(color);
    cairo_pattern_add_color_stop_rgba(pattern.get(), place, red, green, blue, alpha);
  }
  // Beyond its two points the gradient starts over for WrapModeTile and runs back and forth for
  // every other mode.
  cairo_pattern_set_extend(pattern.get(),
                           wrap == WrapModeTile ? CAIRO_EXTEND_REPEAT : CAIRO_EXTEND_REFLECT);
  return Create(brush, {std::move(pattern)});
}

GpStatus GdipDeleteBrush(GpBrush* brush) {
  return Delete(brush);
}

GpStatus GdipCreatePen1(ARGB color, REAL width, Unit, GpPen** pen) {
  return Create(pen, {SolidPattern(color), width});
}

GpStatus GdipSetPenLineCap197819(GpPen* pen, LineCap start, LineCap end, DashCap) {
  if (!pen) return InvalidParameter;
  // Cairo has a single cap setting for both ends, so a pen with two different ones cannot be
  // drawn. Of equal caps, any but the round one become butt.
  if (start != end) return NotImplemented;
  pen->cap = start == LineCapRound ? CAIRO_LINE_CAP_ROUND : CAIRO_LINE_CAP_BUTT;
  return Ok;
}

GpStatus GdipDeletePen(GpPen* pen) {
  return Delete(pen);
}

GpStatus GdipCreatePath(FillMode mode, GpPath** path) {
  return Create(path, {mode});
}

GpStatus GdipAddPathRectangle(GpPath* path, REAL x, REAL y, REAL width, REAL height) {
  if (!path) return InvalidParameter;
  // An empty rectangle adds no step, yet counts as success.
  if (width <= 0 || height <= 0) return Ok;
  path->steps.push_back([=](cairo_t* cairo) {
    cairo_rectangle(cairo, x, y, width, height);
    // A closed rectangle leaves the current point at its corner. Without a new figure, an arc that
    // follows would be joined to that corner by a line.
    cairo_new_sub_path(cairo);
  });
  return Ok;
}

GpStatus GdipAddPathEllipse(GpPath* path, REAL x, REAL y, REAL width, REAL height) {
  if (!path) return InvalidParameter;
  if (width <= 0 || height <= 0) return Ok;
  path->steps.push_back([=](cairo_t* cairo) {
    // Separates the ellipse from a figure that is still open, which would otherwise get a line to
    // the ellipse's start.
    cairo_new_sub_path(cairo);
    TraceArc(cairo, {x, y, width, height}, 0, kFullTurn);
  });
  return GdipClosePathFigure(path);
}

GpStatus GdipAddPathArc(GpPath* path, REAL x, REAL y, REAL width, REAL height, REAL start,
                        REAL sweep) {
  if (!path || width <= 0 || height <= 0) return InvalidParameter;
  const RectF box{x, y, width, height};
  // No new figure is begun here, so Cairo joins the arc to the end of the one before by a straight
  // line. Four quarter arcs and a close thus make a rounded rectangle. A negative sweep gives a
  // smaller end angle, and TraceArc then goes the other way round.
  path->steps.push_back([=](cairo_t* cairo) {
    TraceArc(cairo, box, AngleOnCircle(box, start), AngleOnCircle(box, start + sweep));
  });
  return Ok;
}

GpStatus GdipClosePathFigure(GpPath* path) {
  if (!path) return InvalidParameter;
  path->steps.push_back([](cairo_t* cairo) {
    cairo_close_path(cairo);
    // Forgets the point that closing leaves behind, so the next arc starts a figure of its own.
    cairo_new_sub_path(cairo);
  });
  return Ok;
}

GpStatus GdipDeletePath(GpPath* path) {
  return Delete(path);
}

GpStatus GdipFillPath(GpGraphics* graphics, GpBrush* brush, GpPath* path) {
  // The path is checked here because its mode is read before Fill runs; Fill checks the graphics
  // and the brush.
  if (!path) return InvalidParameter;
  return Fill(graphics, brush, path->mode, [&](cairo_t* cairo) { TracePath(cairo, *path); });
}

GpStatus GdipFillPolygon(GpGraphics* graphics, GpBrush* brush, const PointF* points, int count,
                         FillMode mode) {
  if (!points || count <= 0) return InvalidParameter;
  return Fill(graphics, brush, mode, [&](cairo_t* cairo) {
    for (const PointF& point : std::span(points, points + count)) {
      // With no current point yet, the first cairo_line_to acts as a move. The last edge needs no
      // call, since filling closes open figures by itself.
      cairo_line_to(cairo, point.X, point.Y);
    }
  });
}

GpStatus GdipDrawPath(GpGraphics* graphics, GpPen* pen, GpPath* path) {
  if (!path) return InvalidParameter;
  // Figures that were not closed stay open when stroked, unlike in a fill.
  return Stroke(graphics, pen, [&](cairo_t* cairo) { TracePath(cairo, *path); });
}

GpStatus GdipDrawLine(GpGraphics* graphics, GpPen* pen, REAL x1, REAL y1, REAL x2, REAL y2) {
  return Stroke(graphics, pen, [&](cairo_t* cairo) {
    cairo_move_to(cairo, x1, y1);
    cairo_line_to(cairo, x2, y2);
  });
}

GpStatus GdipDrawBezier(GpGraphics* graphics, GpPen* pen, REAL x1, REAL y1, REAL x2, REAL y2,
                        REAL x3, REAL y3, REAL x4, REAL y4) {
  return Stroke(graphics, pen, [&](cairo_t* cairo) {
    cairo_move_to(cairo, x1, y1);
    cairo_curve_to(cairo, x2, y2, x3, y3, x4, y4);
  });
}

}  // namespace DllExports
}  // namespace Gdiplus
