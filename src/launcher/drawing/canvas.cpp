/*
 * Wraps the flat GDI+ functions so that painters handle neither objects nor error codes. A drawing
 * call builds its temporary brush, pen or path through Make, draws, and passes the result to Note.
 * Nothing stops at a failure: the null object goes on to the next GDI+ function, which refuses it,
 * and status() tells of the last refusal.
 */
#include "launcher/drawing/canvas.h"

namespace veyra {

using namespace Gdiplus;
using namespace Gdiplus::DllExports;

Bitmap Bitmap::Create(int width, int height) {
  GpBitmap* bitmap = nullptr;
  GdipCreateBitmapFromScan0(width, height, 0, PixelFormat32bppPARGB, nullptr, &bitmap);
  return Bitmap(bitmap);
}

// An empty Bitmap gives an empty rectangle, since the refused calls leave both zeros in place.
RECT Bitmap::Bounds() const {
  UINT width = 0, height = 0;
  GdipGetImageWidth(get(), &width);
  GdipGetImageHeight(get(), &height);
  return {0, 0, static_cast<LONG>(width), static_cast<LONG>(height)};
}

// A later success does not clear an earlier failure.
void LauncherCanvas::Note(Status status) {
  if (status != Ok) status_ = status;
}

// Null on failure, which GDI+ refuses like any wrong argument.
template <typename Object, typename Create, typename... Arguments>
GdiObject<Object> LauncherCanvas::Make(GpStatus (*destroy)(Object*), Create create,
                                       Arguments... arguments) {
  Object* object = nullptr;
  // Works for any creating function of the flat API that returns its object through the last
  // parameter. On failure the pointer stays null, and unique_ptr does not call destroy for null.
  Note(create(arguments..., &object));
  return {object, destroy};
}

// Make calls Note while graphics_ is being initialised, so status_ must stay declared before
// graphics_. The other way round, its initialiser would run afterwards and overwrite a failure
// with Ok.
template <typename Create, typename Target>
LauncherCanvas::LauncherCanvas(Create create, Target target)
    : graphics_(Make(GdipDeleteGraphics, create, target)) {
  Note(GdipSetSmoothingMode(graphics_.get(), SmoothingModeAntiAlias));
}

LauncherCanvas::LauncherCanvas(HDC memory_context)
    : LauncherCanvas(GdipCreateFromHDC, memory_context) {}

LauncherCanvas::LauncherCanvas(const Bitmap& bitmap)
    : LauncherCanvas(GdipGetImageGraphicsContext, bitmap.get()) {}

GdiObject<GpBrush> LauncherCanvas::MakeBrush(Color color) {
  return Make(GdipDeleteBrush, GdipCreateSolidFill, color);
}

GdiObject<GpPen> LauncherCanvas::MakePen(const Pen& pen) {
  auto made = Make(GdipDeletePen, GdipCreatePen1, pen.color, pen.width, UnitWorld);
  Note(GdipSetPenLineCap197819(made.get(), pen.ends, pen.ends, DashCapFlat));
  return made;
}

GdiObject<GpPath> LauncherCanvas::MakePath(const Shape& shape) {
  auto path = Make(GdipDeletePath, GdipCreatePath, FillModeAlternate);
  const auto [x, y, width, height] = shape.box;
  switch (shape.kind) {
    case Shape::kRectangle:
      Note(GdipAddPathRectangle(path.get(), x, y, width, height));
      break;
    case Shape::kEllipse:
      Note(GdipAddPathEllipse(path.get(), x, y, width, height));
      break;
    case Shape::kRounded: {
      const float diameter = shape.corner_diameter;
      // The arcs run clockwise, and GDI+ joins the end of one to the start of the next with a
      // straight line; closing the figure adds the left side. In a box of 100 by 40 at 0, 0 with
      // diameter 10, right is 90 and bottom 30: the first arc ends at (5, 0), the second starts at
      // (95, 0). The diameter must not exceed either side, or right and bottom would fall before x
      // and y.
      const float right = x + width - diameter, bottom = y + height - diameter;
      const struct {
        float x, y, start_angle;
      } corners[] = {{x, y, 180}, {right, y, 270}, {right, bottom, 0}, {x, bottom, 90}};
      for (const auto& at : corners) {
        Note(GdipAddPathArc(path.get(), at.x, at.y, diameter, diameter, at.start_angle, 90));
      }
      Note(GdipClosePathFigure(path.get()));
    }
  }
  return path;
}

LauncherCanvas::SavedState::SavedState(LauncherCanvas& canvas) : canvas_(canvas) {
  canvas_.Note(GdipSaveGraphics(canvas_.graphics_.get(), &state_));
}

// Must run while the canvas still exists, so the state belongs in a scope inside the canvas's own.
LauncherCanvas::SavedState::~SavedState() {
  canvas_.Note(GdipRestoreGraphics(canvas_.graphics_.get(), state_));
}

// Adds to earlier moves: 10 and then 5 shift by 15, until a SavedState puts the origin back.
void LauncherCanvas::Translate(float x) {
  Note(GdipTranslateWorldTransform(graphics_.get(), x, 0, MatrixOrderPrepend));
}

void LauncherCanvas::Set(CompositingQuality quality) {
  Note(GdipSetCompositingQuality(graphics_.get(), quality));
}

void LauncherCanvas::Set(TextRenderingHint hint) {
  Note(GdipSetTextRenderingHint(graphics_.get(), hint));
}

// From outside, since a smoothed edge at 0 would cover half of the first pixels.
void LauncherCanvas::Cover(Color color) {
  // The shape moves with Translate like any other, so after a shift to the right a strip at the
  // left stays uncovered.
  constexpr float kBeyondAnyScreen = 32'768;
  Fill({Shape::kRectangle, {-1, -1, kBeyondAnyScreen, kBeyondAnyScreen}}, color);
}

void LauncherCanvas::Fill(const Shape& shape, Color color) {
  // The temporary brush and path live until the end of the full expression, and so outlast the
  // call that uses them.
  Note(GdipFillPath(graphics_.get(), MakeBrush(color).get(), MakePath(shape).get()));
}

void LauncherCanvas::Fill(const Shape& shape, const Gradient& gradient) {
  const Point top{shape.box.X, shape.box.Y}, bottom{top.X, top.Y + shape.box.Height};
  // Smoothed edges can sample just outside the box. Mirrored tiles continue with the near colour
  // there, where plain repetition would bring in a line of the opposite one.
  const auto brush = Make(GdipDeleteBrush, GdipCreateLineBrush, &top, &bottom, gradient.top,
                          gradient.bottom, WrapModeTileFlipXY);
  Note(GdipFillPath(graphics_.get(), brush.get(), MakePath(shape).get()));
}

void LauncherCanvas::FillPolygon(std::span<const Point> corners, Color color) {
  Note(GdipFillPolygon(graphics_.get(), MakeBrush(color).get(), corners.data(),
                       static_cast<int>(corners.size()), FillModeAlternate));
}

void LauncherCanvas::Outline(const Shape& shape, const Pen& pen) {
  Note(GdipDrawPath(graphics_.get(), MakePen(pen).get(), MakePath(shape).get()));
}

void LauncherCanvas::Line(Point from, Point to, const Pen& pen) {
  Note(GdipDrawLine(graphics_.get(), MakePen(pen).get(), from.X, from.Y, to.X, to.Y));
}

void LauncherCanvas::Curve(const std::array<Point, 4>& points, const Pen& pen) {
  const auto& [a, b, c, d] = points;
  Note(GdipDrawBezier(graphics_.get(), MakePen(pen).get(), a.X, a.Y, b.X, b.Y, c.X, c.Y, d.X, d.Y));
}

void LauncherCanvas::Image(const Bitmap& bitmap, const RECT& part, const RECT& area,
                           InterpolationMode mode) {
  // The mode stays set on the canvas afterwards, so it is set anew for each picture.
  Note(GdipSetInterpolationMode(graphics_.get(), mode));
  Note(GdipDrawImageRectRectI(graphics_.get(), bitmap.get(), area.left, area.top,
                              area.right - area.left, area.bottom - area.top, part.left, part.top,
                              part.right - part.left, part.bottom - part.top, UnitPixel, nullptr,
                              nullptr, nullptr));
}

void LauncherCanvas::Text(std::u16string_view text, const Box& box, const Font& font, Color color,
                          StringAlignment alignment) {
  // An empty view may hold a null pointer, which GDI+ would refuse and Note would record as a
  // failure.
  if (text.empty()) return;
  const auto family =
      Make(GdipDeleteFontFamily, GdipCreateFontFamilyFromName, u"Segoe UI", nullptr);
  // Without the family there is no face either, and the text is left out rather than drawn in
  // another font.
  const auto face =
      Make(GdipDeleteFont, GdipCreateFont, family.get(), font.size, font.style, UnitPixel);
  const auto format = Make(GdipDeleteStringFormat, GdipCreateStringFormat, 0, WORD{0});
  Note(GdipSetStringFormatAlign(format.get(), alignment));
  Note(GdipDrawString(graphics_.get(), text.data(), static_cast<int>(text.size()), face.get(), &box,
                      format.get(), MakeBrush(color).get()));
}

}  // namespace veyra
