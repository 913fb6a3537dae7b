/*
 * Draws small pictures and text through the flat GDI+ functions and checks single pixels or the
 * bounds of what was drawn. Sheet is a transparent bitmap with the tools to draw on it; InkOf puts
 * text on a fresh one and returns its bounds, and Decode reads a picture from bytes in memory.
 * Text is checked by bounds with some room, not by exact shapes.
 */
#include <compat/image.h>
#include <gdiplus.h>
#include <gtest/gtest.h>
#include <winbase.h>

#include <algorithm>
#include <string>

#include "testing/temp_folder.h"

namespace compat {
namespace {

using namespace Gdiplus;
using namespace Gdiplus::DllExports;

constexpr ARGB kRed = 0xFFFF0000, kBlue = 0xFF0000FF;

// Converts to its graphics, so it can be passed straight to the drawing functions. The path begins
// empty and collects figures until it is filled.
class Sheet {
 public:
  static constexpr int kWidth = 240, kHeight = 60;

  Sheet() {
    GdipCreateBitmapFromScan0(kWidth, kHeight, 0, PixelFormat32bppPARGB, nullptr, &bitmap_);
    GdipGetImageGraphicsContext(bitmap_, &graphics_);
    GdipSetSmoothingMode(graphics_, SmoothingModeAntiAlias);
    GdipCreateSolidFill(kRed, &brush);
    GdipCreatePath(FillModeAlternate, &path);
  }
  ~Sheet() {
    GdipDeletePath(path);
    GdipDeleteBrush(brush);
    GdipDeleteGraphics(graphics_);
    GdipDisposeImage(bitmap_);
  }

  operator GpGraphics*() const { return graphics_; }
  ARGB At(int x, int y) const {
    ARGB color = 0;
    EXPECT_EQ(GdipBitmapGetPixel(bitmap_, x, y, &color), Ok);
    return color;
  }
  // Around all that has been drawn.
  RECT Ink() const {
    // Starts inside out, so the first pixel sets all sides; an empty sheet gives a right and
    // bottom of 0. Both are exclusive: a lone pixel at (3, 5) gives 3, 5, 4, 6.
    RECT ink{kWidth, kHeight, 0, 0};
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        if (At(x, y) == 0) continue;
        ink = {std::min(ink.left, x), std::min(ink.top, y), std::max(ink.right, x + 1), y + 1};
      }
    }
    return ink;
  }

  GpBrush* brush;
  GpPath* path;

 private:
  GpBitmap* bitmap_;
  GpGraphics* graphics_;
};

// The default box has no size, which leaves the text unbounded: it neither wraps nor is clipped.
RECT InkOf(std::u16string_view text, RectF box = {}, StringAlignment side = StringAlignmentNear) {
  const Sheet sheet;
  GpFontFamily* family;
  GpFont* font;
  GpStringFormat* format;
  GdipCreateFontFamilyFromName(u"Segoe UI", nullptr, &family);
  GdipCreateFont(family, 12, FontStyleBold, UnitPixel, &font);
  GdipDeleteFontFamily(family);
  GdipCreateStringFormat(0, 0, &format);
  GdipSetStringFormatAlign(format, side);
  const auto length = static_cast<int>(text.size());
  EXPECT_EQ(GdipDrawString(sheet, text.data(), length, font, &box, format, sheet.brush), Ok);
  GdipDeleteStringFormat(format);
  GdipDeleteFont(font);
  return sheet.Ink();
}

GpStatus Decode(const std::string& bytes, GpBitmap** bitmap) {
  const HGLOBAL memory = GlobalAlloc(GMEM_MOVEABLE, bytes.size());
  std::ranges::copy(bytes, static_cast<char*>(GlobalLock(memory)));
  GlobalUnlock(memory);
  IStream* stream;
  // TRUE makes the stream own the memory, so releasing the stream frees it.
  EXPECT_EQ(CreateStreamOnHGlobal(memory, TRUE, &stream), S_OK);
  const GpStatus status = GdipCreateBitmapFromStream(stream, bitmap);
  stream->Release();
  return status;
}

TEST(GdiPlus, WholeCoordinatesAreTheMiddlesOfPixels) {
  // The rectangle runs from the middle of pixel 10 to the middle of pixel 30. Smoothing gives each
  // about half, 128 and 127; without it pixel 10 is filled and pixel 30 is not.
  for (const auto& [mode, edge_alpha] :
       {std::pair{SmoothingModeNone, 255}, {SmoothingModeAntiAlias, 128}}) {
    const Sheet sheet;
    GdipSetSmoothingMode(sheet, mode);
    GdipAddPathRectangle(sheet.path, 10, 10, 20, 20);
    // Lies within the rectangle, so the alternate fill mode leaves a hole, which the pixel at (20,
    // 20) shows.
    GdipAddPathEllipse(sheet.path, 15, 15, 10, 10);
    ASSERT_EQ(GdipFillPath(sheet, sheet.brush, sheet.path), Ok);
    EXPECT_EQ(sheet.At(9, 20), 0u);
    EXPECT_NEAR(sheet.At(10, 20) >> 24, edge_alpha, 1);
    EXPECT_EQ(sheet.At(11, 20), kRed);
    EXPECT_EQ(sheet.At(20, 20), 0u);
    EXPECT_NEAR(sheet.At(30, 20) >> 24, 255 - edge_alpha, 1);
  }
}

TEST(GdiPlus, ArcsTurnClockwiseByTrueAngles) {
  const Sheet sheet;
  // From the right end to where the diagonal through the middle (100, 20) meets the outline.
  GdipAddPathArc(sheet.path, 0, 0, 200, 40, 0, 45);
  GdipFillPath(sheet, sheet.brush, sheet.path);
  const RECT ink = sheet.Ink();
  // The diagonal meets the outline 19.6 to the right of and below the middle, at about (120, 40).
  // Were 45 degrees taken before the circle is stretched to 200 by 40, the arc would end near
  // (171, 34).
  EXPECT_NEAR(ink.left, 120, 2);
  EXPECT_NEAR(ink.top, 20, 1);
  EXPECT_NEAR(ink.bottom, 40, 1);
}

TEST(GdiPlus, RestoringForgetsLaterStates) {
  const Sheet sheet;
  GraphicsState outer, inner;
  GdipTranslateWorldTransform(sheet, 100, 0, MatrixOrderPrepend);
  GdipSaveGraphics(sheet, &outer);
  GdipTranslateWorldTransform(sheet, 50, 0, MatrixOrderPrepend);
  GdipSaveGraphics(sheet, &inner);
  GdipRestoreGraphics(sheet, outer);
  // The inner state went when the outer one was restored, so this changes nothing. If it still
  // counted, the triangle would begin at 150 and not at 100.
  GdipRestoreGraphics(sheet, inner);
  const PointF corners[] = {{0, 0}, {10, 0}, {0, 10}};
  GdipFillPolygon(sheet, sheet.brush, corners, 3, FillModeAlternate);
  EXPECT_EQ(sheet.Ink().left, 100);
}

TEST(GdiPlus, DrawsPartOfAPngAndRefusesHalfAFile) {
  const orvane::testing::TempFolder folder;
  ASSERT_TRUE(SaveImage({3, 1, {0xFF00FF00, kRed, kBlue}}, folder / "picture.png"));
  const std::string png = orvane::testing::ReadText(folder / "picture.png");
  GpBitmap* picture;
  // The first half still has the signature of a PNG, so decoding has to notice that the rest is
  // absent.
  EXPECT_EQ(Decode(png.substr(0, png.size() / 2), &picture), UnknownImageFormat);
  ASSERT_EQ(Decode(png, &picture), Ok);

  const Sheet sheet;
  GdipSetInterpolationMode(sheet, InterpolationModeNearestNeighbor);
  // Takes two pixels from x = 1 on, red and blue, and stretches them to 40 by 20: red fills
  // columns 10 to 29, blue 30 to 49. Nearest neighbour keeps the border between them sharp.
  GdipDrawImageRectRectI(sheet, picture, 10, 10, 40, 20, 1, 0, 2, 1, UnitPixel, nullptr, nullptr,
                         nullptr);
  GdipDisposeImage(picture);
  EXPECT_EQ(sheet.At(9, 10), 0u);
  EXPECT_EQ(sheet.At(10, 10), kRed);
  EXPECT_EQ(sheet.At(29, 29), kRed);
  EXPECT_EQ(sheet.At(30, 29), kBlue);
  EXPECT_EQ(sheet.At(49, 30), 0u);
}

TEST(GdiPlusText, OnlyABoxWrapsClipsAndAligns) {
  constexpr std::u16string_view kText = u"SEVERAL WORDS IN A ROW";
  const RECT free = InkOf(kText);
  // Wide and low: all the words are in one line.
  EXPECT_GT(free.right, 140);
  EXPECT_LT(free.bottom, 16);
  const RECT boxed = InkOf(kText, {0, 0, 80, 24});
  EXPECT_LE(boxed.right, 80);
  // The ink reaches the very edge, so the wrapped lines went on below and were cut off.
  EXPECT_EQ(boxed.bottom, 24);
  EXPECT_NEAR(InkOf(kText, {0, 0, 230, 24}, StringAlignmentFar).right, 228, 1);
}

TEST(GdiPlusText, TakesAnyTextAsItStands) {
  // The tags are drawn as letters; x alone would be far narrower than 40 at this size.
  EXPECT_GT(InkOf(u"<b>x</b>").right, 40);
  // The length counts the zero, and the text behind it has to appear as well.
  EXPECT_GT(InkOf({u"a\0bcdef", 7}).right, 30);
  EXPECT_GT(InkOf(u"a\nb").bottom, 24);
  const RECT lone = InkOf(u"\xD83D"), replacement = InkOf(u"\uFFFD");
  // An empty sheet would give 0 here, and two empty ones would pass the next comparison.
  EXPECT_GT(lone.right, 0);
  EXPECT_EQ(std::pair(lone.right, lone.bottom), std::pair(replacement.right, replacement.bottom));
  GpFontFamily* family;
  EXPECT_EQ(GdipCreateFontFamilyFromName(u"No Such Face", nullptr, &family), FontFamilyNotFound);
}

}  // namespace
}  // namespace compat
