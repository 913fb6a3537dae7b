// The fonts and texts of GDI+.
#include "kernel/text.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "kernel/files/host_path.h"
#include "objects.h"

namespace Gdiplus {

// Holds the name that Pango is asked for, which may be a substitute for the one that the program
// gave.
struct GpFontFamily {
  std::string name;
};

struct GpFont {
  compat::Holder<PangoFontDescription, pango_font_description_free> description;
  // Kept beside the description because GdipDrawString derives the margin from it.
  REAL size;
};

struct GpStringFormat {
  StringAlignment alignment = StringAlignmentNear;
};

namespace DllExports {
namespace {

using Layout = compat::Holder<PangoLayout, g_object_unref>;

// Families that come with Windows, and what is about as wide. Where that is not installed either,
// Pango takes the desktop's.
constexpr struct {
  std::u16string_view name;
  const char* substitute;
} kSubstitutes[] = {{u"Segoe UI", "Open Sans"}};

// The space left free at each side of a text, as a share of the font size: 2 for a size of 12.
constexpr double kMarginPerSize = 1.0 / 6;

// Widths are the font's own, whatever the desktop's settings: what fits here fits everywhere.
PangoContext* TextContextOf(GpGraphics& graphics) {
  // The context is made at the first text and then reused by this graphics, so its font options
  // are set just once.
  if (!graphics.text_context) {
    graphics.text_context.reset(pango_font_map_create_context(pango_cairo_font_map_get_default()));
    const compat::Holder<cairo_font_options_t, cairo_font_options_destroy> options(
        cairo_font_options_create());
    cairo_font_options_set_antialias(options.get(), CAIRO_ANTIALIAS_GRAY);
    cairo_font_options_set_hint_style(options.get(), CAIRO_HINT_STYLE_SLIGHT);
    // Hinted metrics would round each advance to whole pixels, and so would rounded glyph
    // positions below. Both are off so that line widths and breaks follow the font's real
    // measures.
    cairo_font_options_set_hint_metrics(options.get(), CAIRO_HINT_METRICS_OFF);
    pango_cairo_context_set_font_options(graphics.text_context.get(), options.get());
    pango_context_set_round_glyph_positions(graphics.text_context.get(), FALSE);
  }
  return graphics.text_context.get();
}

Layout LayOut(GpGraphics& graphics, std::u16string_view text, const GpFont& font) {
  Layout layout(pango_layout_new(TextContextOf(graphics)));
  pango_layout_set_font_description(layout.get(), font.description.get());
  pango_layout_set_auto_dir(layout.get(), FALSE);  // or some scripts would change sides
  std::string utf8 = compat::ToUtf8(text);
  std::erase(utf8, '\0');  // Pango would stop there
  // The length -1 makes Pango read up to the terminator, which is why zeros inside the text had to
  // go first.
  pango_layout_set_text(layout.get(), utf8.c_str(), -1);
  return layout;
}

}  // namespace

GpStatus GdipCreateFontFamilyFromName(LPCWSTR name, GpFontCollection*, GpFontFamily** family) {
  if (!name) return InvalidParameter;
  // Known names are replaced without asking whether the host has either font, so they always pass
  // the family check. Any other name must be in Pango's font map.
  for (const auto& known : kSubstitutes) {
    if (compat::CompareNames(known.name, name) == 0) return Create(family, {known.substitute});
  }
  const std::string host_name = compat::ToUtf8(name);
  if (!pango_font_map_get_family(pango_cairo_font_map_get_default(), host_name.c_str())) {
    return FontFamilyNotFound;
  }
  return Create(family, {host_name});
}

GpStatus GdipDeleteFontFamily(GpFontFamily* family) {
  return Delete(family);
}

GpStatus GdipCreateFont(const GpFontFamily* family, REAL size, int style, Unit, GpFont** font) {
  // Written as a negation so that a size that is not a number fails too.
  if (!family || !(size > 0)) return InvalidParameter;
  // Any style bit besides bold is refused rather than dropped.
  if (style & ~FontStyleBold) return NotImplemented;
  GpFont made{.size = size};
  made.description.reset(pango_font_description_new());
  pango_font_description_set_family(made.description.get(), family->name.c_str());
  // An absolute size is in the units of the drawing, not in points, and Pango counts in 1024ths of
  // them: 12 becomes 12288.
  pango_font_description_set_absolute_size(made.description.get(), size * PANGO_SCALE);
  pango_font_description_set_weight(
      made.description.get(), style == FontStyleBold ? PANGO_WEIGHT_BOLD : PANGO_WEIGHT_NORMAL);
  return Create(font, std::move(made));
}

GpStatus GdipDeleteFont(GpFont* font) {
  return Delete(font);
}

GpStatus GdipCreateStringFormat(int flags, WORD, GpStringFormat** format) {
  return flags == 0 ? Create(format, {}) : NotImplemented;
}

GpStatus GdipSetStringFormatAlign(GpStringFormat* format, StringAlignment alignment) {
  // GdipDrawString uses the alignment as an index into a table of three, so nothing above
  // StringAlignmentFar may be stored.
  if (!format || alignment > StringAlignmentFar) return InvalidParameter;
  format->alignment = alignment;
  return Ok;
}

GpStatus GdipDeleteStringFormat(GpStringFormat* format) {
  return Delete(format);
}

GpStatus GdipDrawString(GpGraphics* graphics, LPCWSTR text, int length, const GpFont* font,
                        const RectF* box, const GpStringFormat* format, const GpBrush* brush) {
  constexpr PangoAlignment kAlignments[] = {PANGO_ALIGN_LEFT, PANGO_ALIGN_CENTER,
                                            PANGO_ALIGN_RIGHT};
  // A length of -1 means that the text ends at its terminator; smaller ones are errors. The format
  // may be null and then leaves the text at the left.
  if (!graphics || !text || length < -1 || !font || !box || !brush) return InvalidParameter;
  const Layout layout = LayOut(
      *graphics, length < 0 ? text : std::u16string_view(text, static_cast<size_t>(length)), *font);
  const double margin = font->size * kMarginPerSize;
  const Painter painter(*graphics);
  // A box without width sets no limit: the text is neither wrapped nor aligned and just starts
  // after the margin.
  if (box->Width > 0) {
    // A box of 100 with a font size of 12 leaves 100 - 2 * 2 = 96 for the text. A box narrower
    // than its margins gives 0, because Pango takes a negative width as no limit at all.
    pango_layout_set_width(layout.get(),
                           pango_units_from_double(std::max(box->Width - 2 * margin, 0.0)));
    pango_layout_set_wrap(layout.get(), PANGO_WRAP_WORD_CHAR);
    if (format) pango_layout_set_alignment(layout.get(), kAlignments[format->alignment]);
  }
  // Only a box with both sides positive clips, so a height of 0 lets the text run on downwards.
  if (box->Width > 0 && box->Height > 0) {
    cairo_set_antialias(painter, CAIRO_ANTIALIAS_NONE);  // whole pixels need no mask
    cairo_rectangle(painter, box->X, box->Y, box->Width, box->Height);
    cairo_clip(painter);
  }
  // The first line sits on a row of pixels, which keeps small letters sharp.
  const double baseline = pango_units_to_double(pango_layout_get_baseline(layout.get()));
  // Pango draws from the layout's top, so the rounded baseline is turned back into a top. With the
  // box at 10 and a baseline of 11.3, 21.3 becomes 21 and the layout starts at 9.7.
  cairo_move_to(painter, box->X + margin, std::round(box->Y + baseline) - baseline);
  cairo_set_source(painter, brush->pattern.get());
  pango_cairo_show_layout(painter, layout.get());
  return painter.status();
}

}  // namespace DllExports
}  // namespace Gdiplus
