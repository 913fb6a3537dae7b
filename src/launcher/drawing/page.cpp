// A page of the launcher: its title, its rows, the status line and the footer.
#include <cmath>

#include "launcher/drawing/frame.h"
#include "launcher/pages.h"

namespace veyra {
namespace {

constexpr Font kHeadingFont{18};
constexpr Font kTitleFont{38};
constexpr Font kLabelFont{24};
constexpr Font kValueFont{12};
constexpr Font kStatusFont{15};
constexpr Font kFooterFont{14};

constexpr uint32_t kTitleRgb = 0xFFB937;

// The first row of a list.
constexpr Box kMainRow{748, 180, 455, 62};
constexpr Box kListRow{600, 126, 620, 52};
// Makes the pitch 62 + 10 = 72 on Main and 52 + 10 = 62 on the other lists. The tests rely on both
// figures.
constexpr float kRowGap = 10;

// Only borrows its texts. It is built within the call to DrawRow and must not be kept beyond it.
struct LauncherRow {
  std::u16string_view label;
  std::u16string_view value;
};

// The selected row breathes about its middle.
Box Swell(const Box& slot, float clock) {
  // The sine is brought into 0 to 1, so the scale runs from 1.006 to 1.010 and the row is never
  // smaller than its slot. A width of 455 goes from 457.73 to 459.55, once in 2π / 3, or about
  // 2.09, of the clock.
  const float scale = 1.006f + 0.004f * (0.5f + 0.5f * std::sin(3 * clock));
  const float width = slot.Width * scale, height = slot.Height * scale;
  // Half of the growth goes to each side, which keeps the middle still.
  return {slot.X - (width - slot.Width) / 2, slot.Y - (height - slot.Height) / 2, width, height};
}

// Paints from back to front: plate, outline, accent bar, then the texts. Positions are taken from
// the box given, so a swollen row carries its bar, pointer and texts along.
void DrawRow(LauncherCanvas& canvas, const Box& box, const LauncherRow& row, bool is_selected) {
  const auto [x, y, width, height] = box;
  const Shape plate{Shape::kRectangle, box};
  canvas.Fill(plate, is_selected ? 0xEBCD490E : 0xD2080E18);
  canvas.Outline(plate, is_selected ? Pen{0xFFFFB726, 3} : Pen{0x9137698A, 1.2f});
  if (is_selected) {
    canvas.Fill({Shape::kRectangle, {x, y, 8, height}}, 0xFF1EB3FF);
    // The pointer stands outside the plate, from 20 to 5 left of it, and takes the middle 40% of
    // the height.
    const Point pointer[] = {
        {x - 20, y + 0.5f * height}, {x - 5, y + 0.3f * height}, {x - 5, y + 0.7f * height}};
    canvas.FillPolygon(pointer, 0xFFFFF1D2);
  }
  canvas.Text(row.label, {x + 25, y + 9}, kLabelFont, 0xFFF9F7F2);
  // The box starts at the row's middle and is aligned to its far end, so values of any length end
  // at 95% of the width; on Main that is 748 + 227.5 + 204.75 = 1180.25.
  canvas.Text(row.value, {x + width / 2, y + 20, 0.45f * width, 24}, kValueFont, 0xE173CDF5,
              Gdiplus::StringAlignmentFar);
}

void DrawOptionList(const LauncherWindow& launcher, LauncherCanvas& canvas, Box slot,
                    LauncherPage page) {
  for (int32_t index = 0; const PageRow& row : RowsOf(page)) {
    // SelectionOn is asked for this page, and not the launcher's bare selection, because during a
    // transition the page drawn may not be the one that selection belongs to.
    const bool is_selected = index++ == launcher.SelectionOn(page);
    DrawRow(canvas, is_selected ? Swell(slot, launcher.clock) : slot,
            {row.label, row.ValueText(launcher.settings)}, is_selected);
    // Moves on by the height of the plain slot, not of the swollen box, so the breathing row does
    // not push the rows below it.
    slot.Y += slot.Height + kRowGap;
  }
}

void DrawStatus(LauncherCanvas& canvas, std::u16string_view status) {
  canvas.Text(status, {610, 620}, kStatusFont, 0xE65CD2FF);
}

void DrawFooterHints(LauncherCanvas& canvas, std::u16string_view left, std::u16string_view middle,
                     std::u16string_view right) {
  constexpr float kTop = 674, kTextTop = 688;
  constexpr Color kInk = 0xF5EEF2F5;
  // The bar takes what is left below 674, and the line goes on afterwards so that it lies over the
  // bar's upper edge.
  canvas.Fill({Shape::kRectangle, {0, kTop, kLauncherWidth, kLauncherHeight - kTop}}, 0xE103070D);
  canvas.Line({0, kTop}, {kLauncherWidth, kTop}, {0xDC00AFFF, 2});
  canvas.Text(left, {42, kTextTop}, kFooterFont, kInk);
  canvas.Text(middle, {300, kTextTop}, kFooterFont, kInk);
  canvas.Text(right, {520, kTextTop}, kFooterFont, kInk);
}

}  // namespace

void DrawLauncherPage(const LauncherWindow& launcher, LauncherCanvas& canvas, LauncherPage page,
                      float x_offset, float alpha) {
  constexpr std::u16string_view kMoveHint = u"DPAD / LEFT STICK  MOVE";
  // Undoes the translation on return. Otherwise the toast, or whatever is drawn next, would be
  // shifted with the page.
  const LauncherCanvas::SavedState saved(canvas);
  // Everything below uses the coordinates of a page at rest, so the footer slides together with
  // the rows.
  canvas.Translate(x_offset);
  const std::u16string& status = launcher.status_text;
  const Color title_color = WithAlpha(alpha * 255, kTitleRgb);
  if (page == LauncherPage::Main) {
    canvas.Text(TitleOf(page), {752, 130}, kHeadingFont, 0xDCFFBE46);
    DrawOptionList(launcher, canvas, kMainRow, page);
    // The third status is compared by its beginning, because RunControllerLauncher appends a line
    // break and the problem to it. An equality test would miss it then.
    if (status == kNoGameStatus || status == kSettingsNotSavedStatus ||
        status.starts_with(kSettingsNotUsedStatus)) {
      DrawStatus(canvas, status);
    }
    DrawFooterHints(canvas, u"A  SELECT", u"B  EXIT", kMoveHint);
  } else if (page == LauncherPage::Friends) {
    canvas.Text(TitleOf(page), {532, 50}, kTitleFont, title_color);
    DrawFriends(launcher, canvas, alpha);
    DrawFooterHints(canvas, u"A  ACCEPT / INVITE", u"B  BACK", kMoveHint);
  } else {
    canvas.Text(TitleOf(page), {700, 66}, kTitleFont, title_color);
    DrawOptionList(launcher, canvas, kListRow, page);
    DrawStatus(canvas, status);
    DrawFooterHints(canvas, u"A  SELECT / CHANGE", u"B  BACK", u"LEFT / RIGHT  CHANGE VALUE");
  }
}

}  // namespace veyra
