// The pictures of GDI+.
#include "objects.h"

namespace Gdiplus::DllExports {
namespace {

// Cairo asks for an exact number of bytes, whereas a stream may succeed with fewer at its end. The
// count is therefore compared too, and a short read makes decoding fail.
cairo_status_t ReadFromStream(void* stream, unsigned char* bytes, unsigned size) {
  ULONG count = 0;
  const bool has_read = SUCCEEDED(static_cast<IStream*>(stream)->Read(bytes, size, &count));
  return has_read && count == size ? CAIRO_STATUS_SUCCESS : CAIRO_STATUS_READ_ERROR;
}

GpStatus CreateBitmap(cairo_surface_t* made, GpStatus failure, GpBitmap** bitmap) {
  // Ownership is taken before the status is checked, since Cairo returns a surface object even on
  // failure and that one must be released too.
  compat::CairoSurface surface(made);
  if (cairo_surface_status(made) != CAIRO_STATUS_SUCCESS) return failure;
  return Create(bitmap, {std::move(surface)});
}

}  // namespace

GpStatus GdipCreateBitmapFromStream(IStream* stream, GpBitmap** bitmap) {
  if (!stream) return InvalidParameter;
  return CreateBitmap(cairo_image_surface_create_from_png_stream(&ReadFromStream, stream),
                      UnknownImageFormat, bitmap);
}

GpStatus GdipCreateBitmapFromScan0(int width, int height, int, PixelFormat format, BYTE* pixels,
                                   GpBitmap** bitmap) {
  if (width <= 0 || height <= 0) return InvalidParameter;
  // Only new, empty bitmaps are made, so the stride has nothing to describe and is ignored.
  // Cairo's ARGB32 holds premultiplied colors, which is what PARGB means.
  if (pixels || format != PixelFormat32bppPARGB) return NotImplemented;
  return CreateBitmap(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height), OutOfMemory,
                      bitmap);
}

GpStatus GdipDisposeImage(GpImage* image) {
  return Delete(image);
}

GpStatus GdipGetImageWidth(GpImage* image, UINT* width) {
  if (!image || !width) return InvalidParameter;
  *width = static_cast<UINT>(cairo_image_surface_get_width(image->surface.get()));
  return Ok;
}

GpStatus GdipGetImageHeight(GpImage* image, UINT* height) {
  if (!image || !height) return InvalidParameter;
  *height = static_cast<UINT>(cairo_image_surface_get_height(image->surface.get()));
  return Ok;
}

GpStatus GdipBitmapGetPixel(GpBitmap* bitmap, int x, int y, ARGB* color) {
  if (!bitmap || !color) return InvalidParameter;
  cairo_surface_t* const surface = bitmap->surface.get();
  const int width = cairo_image_surface_get_width(surface);
  if (x < 0 || x >= width || y < 0 || y >= cairo_image_surface_get_height(surface)) {
    return InvalidParameter;
  }
  const cairo_format_t format = cairo_image_surface_get_format(surface);
  if (format != CAIRO_FORMAT_ARGB32 && format != CAIRO_FORMAT_RGB24) return NotImplemented;
  // Cairo may still hold back drawing, so it has to finish before the pixels are read directly.
  cairo_surface_flush(surface);
  // Both accepted formats use four bytes for a pixel, so rows that Cairo allocates have no padding
  // and the width serves as the stride: at width 10, pixel (3, 2) is element 23. RGB24 leaves its
  // top byte undefined, hence the forced opaque alpha below.
  const ARGB pixel = reinterpret_cast<ARGB*>(cairo_image_surface_get_data(surface))[y * width + x];
  *color = format == CAIRO_FORMAT_RGB24 ? pixel | 0xFF000000 : compat::Unpremultiply(pixel);
  return Ok;
}

GpStatus GdipDrawImageRectRectI(GpGraphics* graphics, GpImage* image, int x, int y, int width,
                                int height, int source_x, int source_y, int source_width,
                                int source_height, Unit, const GpImageAttributes* attributes, void*,
                                void*) {
  if (!graphics || !image) return InvalidParameter;
  if (attributes) return NotImplemented;
  // Nothing would be drawn, and going on would divide by zero or give Cairo a matrix that it
  // cannot invert.
  if (width == 0 || height == 0 || source_width == 0 || source_height == 0) return Ok;
  const Painter painter(*graphics);
  // The rectangle is added before the translation and scaling, so it stays in target coordinates
  // while only the picture is stretched.
  cairo_rectangle(painter, x, y, width, height);
  cairo_translate(painter, x, y);
  // The factor 1.0 forces a floating division; 5 / 10 in whole numbers would be 0.
  cairo_scale(painter, 1.0 * width / source_width, 1.0 * height / source_height);
  // This puts the source corner on the target corner. With x 10, width 100, source_x 20 and
  // source_width 50, the scale is 2, and source column 30 lands at 10 + (30 - 20) * 2 = 30.
  cairo_set_source_surface(painter, image->surface.get(), -source_x, -source_y);
  // Filter and extend belong to the pattern that the line above has just made, so they must follow
  // it and do not stick to the image.
  cairo_pattern_set_filter(cairo_get_source(painter), graphics->settings.filter);
  cairo_pattern_set_extend(cairo_get_source(painter), CAIRO_EXTEND_PAD);  // or its edges would fade
  cairo_fill(painter);
  return painter.status();
}

}  // namespace Gdiplus::DllExports
