// The pixels of an icon's image.
#include <cairo.h>

#include <algorithm>
#include <cstring>

#include "icon.h"
#include "painting.h"

namespace compat {
namespace {

constexpr uint32_t kLargestSide = 256;
constexpr uint32_t kOpaque = 0xFF000000;

// Cairo calls this repeatedly. The span behind source shrinks by what was read, so each call goes
// on where the last one stopped. A request beyond the end fails without moving it.
cairo_status_t ReadBytes(void* source, unsigned char* bytes, unsigned size) {
  auto& rest = *static_cast<std::span<const BYTE>*>(source);
  if (size > rest.size()) return CAIRO_STATUS_READ_ERROR;
  std::copy_n(rest.begin(), size, bytes);
  rest = rest.subspan(size);
  return CAIRO_STATUS_SUCCESS;
}

Image DecodePng(std::span<const BYTE> bytes) {
  const CairoSurface png(cairo_image_surface_create_from_png_stream(&ReadBytes, &bytes));
  const int width = cairo_image_surface_get_width(png.get());
  const int height = cairo_image_surface_get_height(png.get());
  Image image{static_cast<uint32_t>(width), static_cast<uint32_t>(height)};
  // Tested before the pixels are allocated, so a broken or huge PNG costs no buffer here.
  if (cairo_surface_status(png.get()) != CAIRO_STATUS_SUCCESS ||
      std::max(image.width, image.height) > kLargestSide) {
    return {};
  }
  // Painting brings every kind of PNG into one format.
  image.pixels.resize(size_t{image.width} * image.height);
  // Cairo draws straight into image.pixels, so the vector must not be resized while target is in
  // use.
  const CairoSurface target(cairo_image_surface_create_for_data(
      reinterpret_cast<BYTE*>(image.pixels.data()), CAIRO_FORMAT_ARGB32, width, height, width * 4));
  cairo_t* const painter = cairo_create(target.get());
  cairo_set_source_surface(painter, png.get(), 0, 0);
  cairo_paint(painter);
  cairo_destroy(painter);
  // Finishes pending drawing before the pixels are read directly.
  cairo_surface_flush(target.get());
  // Cairo's ARGB32 holds colours multiplied by alpha, but callers are promised plain ones.
  std::ranges::transform(image.pixels, image.pixels.begin(), &Unpremultiply);
  return image;
}

// Followed by a palette, the colours, and a mask of one bit per pixel; rows go upwards.
struct BitmapHeader {
  DWORD size;
  DWORD width;
  DWORD double_height;  // of colours and mask together
  WORD planes;
  WORD bits;
  DWORD compression;
  DWORD unused[3];
  DWORD palette_size;  // 0 for a full one
  DWORD important_colors;
};

// Rows are padded to whole 32-bit words: 2 pixels of one bit take (2 + 31) / 32 * 4 = 4 bytes, 33
// take 8.
size_t RowSize(uint32_t width, uint32_t bits) {
  return (size_t{width} * bits + 31) / 32 * 4;
}

uint32_t ValueAt(const BYTE* row, uint32_t x, uint32_t bits) {
  const uint32_t first_bit = x * bits;
  // The leftmost pixel sits in the highest bits. With 4 bits, x = 0 shifts by 4 and x = 1 by 0.
  if (bits < 8) return row[first_bit / 8] >> (8 - bits - first_bit % 8) & ((1u << bits) - 1);
  uint32_t value = 0;
  // Fills the low bytes on a little-endian machine, so 24 bits give 0x00RRGGBB.
  std::memcpy(&value, row + first_bit / 8, bits / 8);
  return value;
}

Image DecodeBitmap(const BitmapHeader& header, std::span<const BYTE> bytes) {
  const uint32_t width = header.width, height = header.double_height / 2, bits = header.bits;
  const bool has_palette = bits == 1 || bits == 4 || bits == 8;
  if (header.compression != 0 || !(has_palette || bits == 24 || bits == 32) ||
      std::max(width, height) > kLargestSide) {
    return {};
  }
  // Zero means 1 << bits entries for palette images, such as 16 for 4 bits. Other depths take the
  // number as it is, so that a palette they carry is skipped.
  const size_t palette_size =
      header.palette_size != 0 || !has_palette ? header.palette_size : 1u << bits;
  const size_t colors_at = palette_size * 4;
  const size_t mask_at = colors_at + RowSize(width, bits) * height;
  const bool has_alpha = bits == 32;
  // This one test covers the reads below. A 2 x 2 image of one bit needs 8 bytes of palette, 8 of
  // colours and 8 of mask.
  if (bytes.size() < mask_at + (has_alpha ? 0 : RowSize(width, 1) * height)) return {};

  Image image{width, height};
  // Counts down because the file's last row is the top one, while the result starts at the top.
  for (uint32_t row = height; row-- > 0;) {
    for (uint32_t x = 0; x < width; ++x) {
      uint32_t pixel = ValueAt(&bytes[colors_at + RowSize(width, bits) * row], x, bits);
      // An index beyond the palette gives black instead of a read outside it.
      if (has_palette) pixel = pixel < palette_size ? ValueAt(bytes.data(), pixel, 32) : 0;
      if (!has_alpha) {
        // A set mask bit means transparent. Colours without alpha of their own get a full one.
        pixel = ValueAt(&bytes[mask_at + RowSize(width, 1) * row], x, 1) ? 0 : pixel | kOpaque;
      }
      image.pixels.push_back(pixel);
    }
  }
  return image;
}

}  // namespace

Image DecodeIconImage(std::span<const BYTE> image) {
  BitmapHeader header;
  if (image.size() < sizeof header) return {};
  std::memcpy(&header, image.data(), sizeof header);
  // A bitmap starts with its header's size, 40, which a PNG's signature can never match.
  return header.size == sizeof header ? DecodeBitmap(header, image.subspan(sizeof header))
                                      : DecodePng(image);
}

}  // namespace compat
