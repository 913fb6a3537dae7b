/*
 * Lays out and paints a message box into a buffer of 32-bit pixels with Pango and Cairo. The text
 * is measured first, because the rectangles of the footer and the button and the size of the image
 * follow from it. All of that is reckoned in logical pixels; one scale, taken from the DPI, turns
 * it into physical ones when painting. The button's rectangle goes back to the caller in the
 * physical pixels of the image.
 */
#include "message_box_picture.h"

#include <pango/pangocairo.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "display.h"
#include "painting.h"

namespace compat {
namespace {

// In logical pixels.
constexpr int kMargin = 24;
constexpr int kSignSize = 36;
constexpr int kSignGap = 16;
constexpr int kWidestText = 480;
constexpr int kTallestText = 480;
constexpr int kNarrowestBox = 300;
constexpr int kFooterHeight = 56;
constexpr int kButtonWidth = 92;
constexpr int kButtonHeight = 30;

constexpr uint32_t kPaper = 0xFFFFFF;
constexpr uint32_t kInk = 0x1F2328;
constexpr uint32_t kFooter = 0xF0F1F3;
constexpr uint32_t kAccent = 0x1F6FD0;
constexpr uint32_t kPressedAccent = 0x154C8F;

struct Sign {
  UINT icon;
  uint32_t color;
  const char* symbol;
};
// An icon that is not listed, such as 0, gets no sign, and the text then moves to the left margin.
constexpr Sign kSigns[] = {{MB_ICONERROR, 0xD1342F, "\u2715"},
                           {MB_ICONWARNING, 0xD98A00, "!"},
                           {MB_ICONINFORMATION, kAccent, "i"}};

// A piece of text that is laid out and measured once, in the constructor, so that its size can
// shape the box before anything is painted.
class Text {
 public:
  Text(PangoContext* context, const std::string& text, const char* font_name)
      : layout_(pango_layout_new(context)) {
    PangoFontDescription* const font = pango_font_description_from_string(font_name);
    pango_layout_set_font_description(layout_.get(), font);
    pango_font_description_free(font);
    pango_layout_set_width(layout_.get(), kWidestText * PANGO_SCALE);
    // A height limit takes effect only together with the ellipsizing set below; longer text ends
    // in an ellipsis.
    pango_layout_set_height(layout_.get(), kTallestText * PANGO_SCALE);
    pango_layout_set_wrap(layout_.get(), PANGO_WRAP_WORD_CHAR);  // paths have no spaces
    pango_layout_set_ellipsize(layout_.get(), PANGO_ELLIPSIZE_END);
    PangoAttrList* const attributes = pango_attr_list_new();
    // Without this a path broken in mid-word would show a hyphen that is not part of it. The list
    // takes over the attribute.
    pango_attr_list_insert(attributes, pango_attr_insert_hyphens_new(FALSE));
    pango_layout_set_attributes(layout_.get(), attributes);
    pango_attr_list_unref(attributes);
    pango_layout_set_text(layout_.get(), text.c_str(), -1);
    pango_layout_get_pixel_size(layout_.get(), &size_.cx, &size_.cy);
  }

  SIZE size() const { return size_; }
  void DrawCentered(cairo_t* painter, const RECT& area) const {
    // Halving whole numbers keeps the origin on a whole logical pixel: text 21 wide in the 92 wide
    // button starts 35 from its left.
    cairo_move_to(painter, area.left + (WidthOf(area) - size_.cx) / 2,
                  area.top + (HeightOf(area) - size_.cy) / 2);
    pango_cairo_show_layout(painter, layout_.get());
  }

 private:
  Holder<PangoLayout, g_object_unref> layout_;
  SIZE size_{};
};

// Takes 0xRRGGBB with the top byte zero, since red is not masked: 0x1F6FD0 gives 31, 111 and 208,
// each divided by 255.
void SetColor(cairo_t* painter, uint32_t color) {
  cairo_set_source_rgb(painter, (color >> 16) / 255.0, (color >> 8 & 0xFF) / 255.0,
                       (color & 0xFF) / 255.0);
}

// Cairo joins the four corner arcs with straight lines. A radius of 0 leaves a plain rectangle,
// and half the side of a square makes a disc.
void Fill(cairo_t* painter, const RECT& area, uint32_t color, double corner_radius = 0) {
  constexpr double kQuarter = std::numbers::pi / 2;
  const double r = corner_radius;
  // Text drawn before leaves a current point, which the first arc would otherwise be joined to.
  cairo_new_path(painter);
  cairo_arc(painter, area.right - r, area.bottom - r, r, 0, kQuarter);
  cairo_arc(painter, area.left + r, area.bottom - r, r, kQuarter, 2 * kQuarter);
  cairo_arc(painter, area.left + r, area.top + r, r, 2 * kQuarter, 3 * kQuarter);
  cairo_arc(painter, area.right - r, area.top + r, r, 3 * kQuarter, 4 * kQuarter);
  SetColor(painter, color);
  cairo_fill(painter);
}

}  // namespace

MessageBoxPicture DrawMessageBox(const std::string& text, UINT icon, UINT dpi, bool is_pressed) {
  const Holder<PangoContext, g_object_unref> context(
      pango_font_map_create_context(pango_cairo_font_map_get_default()));
  // The layout is in logical pixels and is scaled afterwards, so rounded positions would show as
  // uneven gaps between letters.
  pango_context_set_round_glyph_positions(context.get(), FALSE);
  const Text message(context.get(), text, "Sans 14px");
  const Sign* const sign = std::ranges::find(kSigns, icon, &Sign::icon);
  const bool has_sign = sign != std::end(kSigns);

  // Text starts at 24 + 36 + 16 = 76 beside a sign, else at 24. The area is at least as tall as
  // the sign, which centres a single line on it.
  const RECT text_area = RectAt({kMargin + (has_sign ? kSignSize + kSignGap : 0), kMargin},
                                {message.size().cx, std::max(message.size().cy, kSignSize)});
  // With a sign, text 100 wide would need 76 + 100 + 24 = 200, so the box gets the least width,
  // 300.
  const RECT footer = RectAt({0, text_area.bottom + kMargin},
                             {std::max(text_area.right + kMargin, kNarrowestBox), kFooterHeight});
  const RECT button = RectAt(
      {footer.right - kMargin - kButtonWidth, footer.top + (kFooterHeight - kButtonHeight) / 2},
      {kButtonWidth, kButtonHeight});

  const double scale = static_cast<double>(dpi) / Display::kDefaultDpi;
  // Rounds down: at a scale of 1.25 a coordinate of 13 becomes 16.
  const auto physical = [&](LONG length) { return static_cast<LONG>(std::floor(length * scale)); };
  const int width = physical(footer.right), height = physical(footer.bottom);
  Image image{static_cast<uint32_t>(width), static_cast<uint32_t>(height)};
  image.pixels.resize(size_t{image.width} * image.height, kPaper);
  // The surface paints straight into the image's pixels, so these must not be resized while it
  // exists. RGB24 ignores the top byte of each pixel.
  cairo_surface_t* const surface = cairo_image_surface_create_for_data(
      reinterpret_cast<BYTE*>(image.pixels.data()), CAIRO_FORMAT_RGB24, width, height, width * 4);
  cairo_t* const painter = cairo_create(surface);
  cairo_scale(painter, scale, scale);

  SetColor(painter, kInk);
  message.DrawCentered(painter, text_area);
  Fill(painter, footer, kFooter);
  Fill(painter, button, is_pressed ? kPressedAccent : kAccent, /*corner_radius=*/4);
  SetColor(painter, kPaper);
  Text(context.get(), "OK", "Sans 14px").DrawCentered(painter, button);
  if (has_sign) {
    const RECT disc = RectAt({kMargin, kMargin}, {kSignSize, kSignSize});
    Fill(painter, disc, sign->color, kSignSize / 2.0);
    SetColor(painter, kPaper);
    Text(context.get(), sign->symbol, "Sans Bold 22px").DrawCentered(painter, disc);
  }
  // Both go before the image is moved out, as the surface points into its pixels.
  cairo_destroy(painter);
  cairo_surface_destroy(surface);
  return {std::move(image),
          {physical(button.left), physical(button.top), physical(button.right),
           physical(button.bottom)}};
}

}  // namespace compat

#ifdef __SANITIZE_ADDRESS__
// Fontconfig keeps offsets in place of pointers, so what it holds looks lost.
extern "C" [[gnu::weak]] const char* __lsan_default_suppressions() {
  // LeakSanitizer asks this hook for its suppressions. Being weak, it gives way to another
  // definition in the program.
  return "leak:libfontconfig\n";
}
#endif
