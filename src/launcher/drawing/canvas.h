// GDI+ as the launcher's painters use it: each call makes the brushes, pens and fonts it needs and
// frees them. One that fails leaves its part undrawn. For one thread, while GDI+ is started.
#pragma once

#include <gdiplus.h>

#include <array>
#include <memory>
#include <span>
#include <string_view>

namespace veyra {

using Color = Gdiplus::ARGB;
using Point = Gdiplus::PointF;
using Box = Gdiplus::RectF;

// The alpha is cut off to a whole number.
constexpr Color WithAlpha(float alpha, uint32_t rgb) {
  return static_cast<Color>(static_cast<int>(alpha)) << 24 | rgb;
}

template <typename Object>
using GdiObject = std::unique_ptr<Object, Gdiplus::GpStatus (*)(Object*)>;

// A picture, or none.
struct Bitmap : GdiObject<Gdiplus::GpBitmap> {
  explicit Bitmap(Gdiplus::GpBitmap* bitmap = nullptr)
      : GdiObject<Gdiplus::GpBitmap>(bitmap, &Gdiplus::DllExports::GdipDisposeImage) {}
  static Bitmap Create(int width, int height);

  RECT Bounds() const;
};

struct Shape {
  enum Kind { kRectangle, kEllipse, kRounded };

  Kind kind;
  Box box;
  float corner_diameter = 0;  // of a rounded one
};

// From the top of a shape to its bottom.
struct Gradient {
  Color top;
  Color bottom;
};

struct Pen {
  Color color;
  float width;
  Gdiplus::LineCap ends = Gdiplus::LineCapFlat;
};

struct Font {
  float size;  // in pixels
  Gdiplus::FontStyle style = Gdiplus::FontStyleBold;
};

class LauncherCanvas {
 public:
  explicit LauncherCanvas(HDC memory_context);
  explicit LauncherCanvas(const Bitmap& bitmap);

  // Puts origin and modes back as they were, when it ends.
  class SavedState {
   public:
    explicit SavedState(LauncherCanvas& canvas);
    ~SavedState();
    SavedState(const SavedState&) = delete;

   private:
    LauncherCanvas& canvas_;
    Gdiplus::GraphicsState state_ = 0;
  };
  void Translate(float x);
  void Set(Gdiplus::CompositingQuality quality);
  void Set(Gdiplus::TextRenderingHint hint);

  void Cover(Color color);  // all of it
  void Fill(const Shape& shape, Color color);
  void Fill(const Shape& shape, const Gradient& gradient);
  void FillPolygon(std::span<const Point> corners, Color color);
  void Outline(const Shape& shape, const Pen& pen);
  void Line(Point from, Point to, const Pen& pen);
  void Curve(const std::array<Point, 4>& points, const Pen& pen);
  void Image(const Bitmap& bitmap, const RECT& part, const RECT& area,
             Gdiplus::InterpolationMode mode);
  // A box without a size neither wraps nor clips.
  void Text(std::u16string_view text, const Box& box, const Font& font, Color color,
            Gdiplus::StringAlignment alignment = Gdiplus::StringAlignmentNear);

  // Of the last call that failed.
  Gdiplus::Status status() const { return status_; }

 private:
  template <typename Create, typename Target>
  LauncherCanvas(Create create, Target target);

  void Note(Gdiplus::Status status);
  template <typename Object, typename Create, typename... Arguments>
  GdiObject<Object> Make(Gdiplus::GpStatus (*destroy)(Object*), Create create,
                         Arguments... arguments);
  GdiObject<Gdiplus::GpBrush> MakeBrush(Color color);
  GdiObject<Gdiplus::GpPen> MakePen(const Pen& pen);
  GdiObject<Gdiplus::GpPath> MakePath(const Shape& shape);

  Gdiplus::Status status_ = Gdiplus::Ok;
  GdiObject<Gdiplus::GpGraphics> graphics_;
};

}  // namespace veyra
