// The flat interface of GDI+: shapes, pictures and text on bitmaps and memory contexts. An object
// is for one thread at a time. A mode that is not named here is not offered.
//
// Whole coordinates are the middles of pixels: a line of width 1 along them is sharp.
#pragma once

#include "objidl.h"
#include "windef.h"

namespace Gdiplus {

using REAL = float;
using ARGB = DWORD;
using GraphicsState = UINT;
using PixelFormat = int;

enum Status {
  Ok = 0,
  GenericError = 1,
  InvalidParameter = 2,
  OutOfMemory = 3,
  NotImplemented = 6,
  UnknownImageFormat = 13,
  FontFamilyNotFound = 14,
  UnsupportedGdiplusVersion = 17,
};
using GpStatus = Status;

enum SmoothingMode { SmoothingModeNone = 3, SmoothingModeAntiAlias = 4 };
enum CompositingQuality { CompositingQualityHighSpeed = 1, CompositingQualityHighQuality = 2 };
enum InterpolationMode {
  InterpolationModeBilinear = 3,
  InterpolationModeNearestNeighbor = 5,
  InterpolationModeHighQualityBilinear = 6,
  InterpolationModeHighQualityBicubic = 7,
};
enum TextRenderingHint {
  TextRenderingHintSystemDefault = 0,
  TextRenderingHintClearTypeGridFit = 5
};
enum MatrixOrder { MatrixOrderPrepend = 0 };
enum FillMode { FillModeAlternate = 0, FillModeWinding = 1 };
enum WrapMode { WrapModeTile = 0, WrapModeTileFlipXY = 3 };
enum LineCap { LineCapFlat = 0, LineCapRound = 2 };
enum DashCap { DashCapFlat = 0 };
enum Unit { UnitWorld = 0, UnitPixel = 2 };  // the same, as nothing scales the world
enum FontStyle { FontStyleRegular = 0, FontStyleBold = 1 };
enum StringAlignment { StringAlignmentNear = 0, StringAlignmentCenter = 1, StringAlignmentFar = 2 };
inline constexpr PixelFormat PixelFormat32bppPARGB = 0xE200B;

struct PointF {
  REAL X;
  REAL Y;
};
struct RectF {
  REAL X;
  REAL Y;
  REAL Width;
  REAL Height;
};

struct GpGraphics;
struct GpImage;
struct GpBrush;
struct GpPen;
struct GpPath;
struct GpFontFamily;
struct GpFontCollection;
struct GpFont;
struct GpStringFormat;
struct GpImageAttributes;
using GpBitmap = GpImage;
using GpSolidFill = GpBrush;
using GpLineGradient = GpBrush;

struct GdiplusStartupInput {
  UINT GdiplusVersion = 1;
  void* DebugEventCallback = nullptr;
  BOOL SuppressBackgroundThread = FALSE;
  BOOL SuppressExternalCodecs = FALSE;
};
Status GdiplusStartup(ULONG_PTR* token, const GdiplusStartupInput* input, void* output);
void GdiplusShutdown(ULONG_PTR token);

namespace DllExports {

// Where and how to draw. A context must be a memory context with its bitmap selected.
GpStatus GdipCreateFromHDC(HDC context, GpGraphics** graphics);
GpStatus GdipGetImageGraphicsContext(GpImage* image, GpGraphics** graphics);
GpStatus GdipDeleteGraphics(GpGraphics* graphics);
GpStatus GdipSetSmoothingMode(GpGraphics* graphics, SmoothingMode mode);
GpStatus GdipSetInterpolationMode(GpGraphics* graphics, InterpolationMode mode);
// Both are wishes: colours are always blended as they are stored, and letters smoothed in grey.
GpStatus GdipSetCompositingQuality(GpGraphics* graphics, CompositingQuality quality);
GpStatus GdipSetTextRenderingHint(GpGraphics* graphics, TextRenderingHint hint);
GpStatus GdipTranslateWorldTransform(GpGraphics* graphics, REAL x, REAL y, MatrixOrder order);
GpStatus GdipSaveGraphics(GpGraphics* graphics, GraphicsState* state);
// Forgets that state and those saved after it. One that is forgotten changes nothing.
GpStatus GdipRestoreGraphics(GpGraphics* graphics, GraphicsState state);

// Pictures. A stream holds a PNG; a bitmap has its own pixels, transparent at first.
GpStatus GdipCreateBitmapFromStream(IStream* stream, GpBitmap** bitmap);
GpStatus GdipCreateBitmapFromScan0(int width, int height, int stride, PixelFormat format,
                                   BYTE* pixels, GpBitmap** bitmap);
GpStatus GdipDisposeImage(GpImage* image);
GpStatus GdipGetImageWidth(GpImage* image, UINT* width);
GpStatus GdipGetImageHeight(GpImage* image, UINT* height);
GpStatus GdipBitmapGetPixel(GpBitmap* bitmap, int x, int y, ARGB* color);
GpStatus GdipDrawImageRectRectI(GpGraphics* graphics, GpImage* image, int x, int y, int width,
                                int height, int source_x, int source_y, int source_width,
                                int source_height, Unit source_unit,
                                const GpImageAttributes* attributes, void* callback,
                                void* callback_data);

// Brushes and pens.
GpStatus GdipCreateSolidFill(ARGB color, GpSolidFill** brush);
GpStatus GdipCreateLineBrush(const PointF* from, const PointF* to, ARGB from_color, ARGB to_color,
                             WrapMode wrap, GpLineGradient** brush);
GpStatus GdipDeleteBrush(GpBrush* brush);
GpStatus GdipCreatePen1(ARGB color, REAL width, Unit unit, GpPen** pen);
// Both ends must be alike.
GpStatus GdipSetPenLineCap197819(GpPen* pen, LineCap start, LineCap end, DashCap dash);
GpStatus GdipDeletePen(GpPen* pen);

// Paths. Angles are degrees, clockwise from the right. An arc is joined to the open figure.
GpStatus GdipCreatePath(FillMode mode, GpPath** path);
GpStatus GdipAddPathRectangle(GpPath* path, REAL x, REAL y, REAL width, REAL height);
GpStatus GdipAddPathEllipse(GpPath* path, REAL x, REAL y, REAL width, REAL height);
GpStatus GdipAddPathArc(GpPath* path, REAL x, REAL y, REAL width, REAL height, REAL start,
                        REAL sweep);
GpStatus GdipClosePathFigure(GpPath* path);
GpStatus GdipDeletePath(GpPath* path);

// Shapes.
GpStatus GdipFillPath(GpGraphics* graphics, GpBrush* brush, GpPath* path);
GpStatus GdipFillPolygon(GpGraphics* graphics, GpBrush* brush, const PointF* points, int count,
                         FillMode mode);
GpStatus GdipDrawPath(GpGraphics* graphics, GpPen* pen, GpPath* path);
GpStatus GdipDrawLine(GpGraphics* graphics, GpPen* pen, REAL x1, REAL y1, REAL x2, REAL y2);
GpStatus GdipDrawBezier(GpGraphics* graphics, GpPen* pen, REAL x1, REAL y1, REAL x2, REAL y2,
                        REAL x3, REAL y3, REAL x4, REAL y4);

// Text, which is never markup. It keeps a sixth of the font's size from both sides of its box, and
// is wrapped and clipped to it, unless the box is empty. A length of -1 takes it up to its NUL.
GpStatus GdipCreateFontFamilyFromName(LPCWSTR name, GpFontCollection* collection,
                                      GpFontFamily** family);
GpStatus GdipDeleteFontFamily(GpFontFamily* family);
GpStatus GdipCreateFont(const GpFontFamily* family, REAL size, int style, Unit unit, GpFont** font);
GpStatus GdipDeleteFont(GpFont* font);
GpStatus GdipCreateStringFormat(int flags, WORD language, GpStringFormat** format);
GpStatus GdipSetStringFormatAlign(GpStringFormat* format, StringAlignment alignment);
GpStatus GdipDeleteStringFormat(GpStringFormat* format);
GpStatus GdipDrawString(GpGraphics* graphics, LPCWSTR text, int length, const GpFont* font,
                        const RectF* box, const GpStringFormat* format, const GpBrush* brush);

}  // namespace DllExports
}  // namespace Gdiplus
