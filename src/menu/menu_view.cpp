// The menu's window and what lies around its page: header, tabs, status band and value list.
#include "menu/menu_view.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "menu/menu_style.h"

namespace veyra {
namespace {

using orvane::graphics::GuestFrameStats;

constexpr float kMargin = 18;
constexpr float kHeaderHeight = 54;
constexpr float kStatusHeight = 50;
// Compared with the window's width less both margins, so the window itself must be 1576 wide. At a
// 94% share that takes a display of about 1677 pixels; 1920 gets one row, 1280 gets two.
constexpr float kWidthForOneRowOfTabs = 1540;
constexpr ImVec4 kHintColor = {0.76f, 0.75f, 0.73f, 1};

// A share of the display, but no less than the least, as far as that fits.
float WindowExtent(float display, float share, float least) {
  // The outer min wins over the least size, so 28 pixels of the display stay free. A height of 720
  // gives max(633.6, 650) = 650, while 640 gives 612, below the least.
  return std::min(display - 28, std::max(display * share, least));
}

// The Selectable supplies only the highlight and the rectangle. The bar and the text are painted
// over it by hand, from that rectangle.
void DrawDropdownValue(size_t position, std::string_view value, bool is_selected, float height) {
  if (is_selected) {
    ImGui::PushStyleColor(ImGuiCol_Header, {0.21f, 0.18f, 0.15f, 1});
    ImGui::PushStyleColor(ImGuiCol_Text, {1, 0.56f, 0.18f, 1});
  }
  // The part after ## isn't shown but makes the ID, and the position in it keeps two equal values
  // apart.
  ImGui::Selectable(fmt::format("##dropdown_value_{}", position).c_str(), is_selected,
                    ImGuiSelectableFlags_SpanAllColumns, {0, height});
  // These return the rectangle of the last item, so no other item may come between them and the
  // Selectable.
  const ImVec2 min = ImGui::GetItemRectMin(), max = ImGui::GetItemRectMax();
  ImDrawList& list = *ImGui::GetWindowDrawList();
  if (is_selected)
    list.AddRectFilled(Offset(min, 0, 7), {min.x + 4, max.y - 7}, IM_COL32(255, 110, 24, 255), 2);
  // The text starts 15 pixels down in a row of 48 and moves up as rows get lower. GetColorU32
  // reads the color pushed above, so the pop has to wait until after this call.
  list.AddText(Offset(min, 18, (height - 18) / 2), ImGui::GetColorU32(ImGuiCol_Text),
               ToDisplayText(value).c_str());
  if (is_selected) ImGui::PopStyleColor(2);
}

}  // namespace

void DrawFpsOverlay(const GuestFrameStats& stats) {
  ImGui::SetNextWindowPos({14, 14}, ImGuiCond_Always);
  ImGui::SetNextWindowBgAlpha(0.72f);
  // Begin reads rounding and padding, so both must be pushed before it.
  ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, 10);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {12, 8});
  ImGui::Begin(
      "##VeyraFps", nullptr,
      kBareWindow | ImGuiWindowFlags_AlwaysAutoResize | ImGuiWindowFlags_NoFocusOnAppearing);
  ImGui::TextColored({1, 0.42f, 0.10f, 1}, "FPS");
  ImGui::SameLine();
  // Without a counted swap there is no rate to show, hence the dashes instead of a number.
  stats.swap_count ? ImGui::Text("%.0f", stats.fps) : ImGui::Text("--");
  ImGui::End();
  ImGui::PopStyleVar(2);
}

// Runs once per drawn frame, before anything reads the fades.
void MenuView::Animate(float seconds) {
  // The exchange stores the current tab and returns the one drawn last. A change restarts only the
  // page's slide; the window's own fade goes on undisturbed.
  if (std::exchange(drawn_tab_, state_.tab()) != state_.tab()) tab_fade_ = 0;
  const bool animates = GetBoolFlag("veyra_menu_animations");
  const auto ease = [&](float& fade, float speed) {
    // Each frame covers a share of what is left, so the fade slows as it nears 1. At 60 frames a
    // second a speed of 7.5 gives 0.125, then about 0.234. The cap of 1 keeps a long frame from
    // overshooting.
    fade = animates ? fade + (1 - fade) * std::min(speed * seconds, 1.0f) : 1;
  };
  ease(open_fade_, 7.5f);
  ease(tab_fade_, 11);
  animation_clock_ += seconds;
}

void MenuView::DrawMenuWindow(const ImGuiIO& io, const GuestFrameStats& stats) {
  Animate(io.DeltaTime);
  // A ring buffer: the count only grows, and its remainder picks the slot to overwrite. After the
  // increment that remainder points at the oldest sample, which is where DrawPerformanceCard
  // starts its plot. Frames without swaps are stored as 0.
  fps_history_[fps_sample_count_++ % kFpsHistoryLength] =
      stats.swap_count ? static_cast<float>(stats.fps) : 0;
  const ImVec2 display = io.DisplaySize;
  if (GetBoolFlag("veyra_menu_dim_background")) {
    ImGui::GetForegroundDrawList()->AddRectFilled(
        {0, 0}, display, IM_COL32(20, 16, 12, static_cast<int>(open_fade_ * 58)));
  }

  const float motion = GetBoolFlag("veyra_menu_reduce_motion") ? 0 : 1;
  // The pivot of one half centers the window. It starts up to 28 pixels low and rises as the fade
  // nears 1.
  ImGui::SetNextWindowPos({display.x / 2, display.y / 2 + motion * (1 - open_fade_) * 28},
                          ImGuiCond_Always, {0.5f, 0.5f});
  ImGui::SetNextWindowSize(
      {WindowExtent(display.x, 0.94f, 1040), WindowExtent(display.y, 0.88f, 650)},
      ImGuiCond_Always);
  ImGui::SetNextWindowBgAlpha(open_fade_ * 0.995f);
  // The floor matters when frames are short: at 240 a second the first fade is only about 0.03.
  ImGui::PushStyleVar(ImGuiStyleVar_Alpha, std::max(open_fade_, 0.05f));
  // Stays pushed until the end of this method, so the children and cards have no padding either
  // and place their contents themselves. DrawDropdown pushes its own.
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {0, 0});
  ImGui::Begin("##VeyraLauncher", nullptr,
               kBareWindow | ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoFocusOnAppearing);
  // Acts on the current window, so it has to follow Begin.
  ImGui::SetWindowFontScale(GetBoolFlag("veyra_menu_large_text") ? 1.1f : 1);
  DrawHeader(stats);

  const float width = ImGui::GetWindowWidth() - 2 * kMargin;
  const bool is_one_row = GetBoolFlag("veyra_menu_compact_tabs") || width >= kWidthForOneRowOfTabs;
  // Two rows of 40 pixel tabs with the style's spacing of 10 between them need 90.
  const float navigation_height = is_one_row ? 44 : 92;
  ImGui::SetCursorPos({kMargin, 58});
  ImGui::BeginChild("##TopNavigation", {width, navigation_height}, ImGuiChildFlags_None, kNoInput);
  // Halving assumes an even number of tabs. An odd one would start a third row, for which the bar
  // has no height.
  DrawTabBar(is_one_row ? kMenuTabCount : kMenuTabCount / 2);
  ImGui::EndChild();

  // The page starts up to 18 pixels to the right and is narrower by the same amount, so its right
  // edge stands still.
  const float slide = motion * (1 - tab_fade_) * 18;
  ImGui::SetCursorPos({kMargin + slide, navigation_height + 68});
  // The top is at navigation_height + 68, so this height ends the page 66 above the window's
  // bottom, 16 clear of the status band.
  ImGui::BeginChild("##PageBody",
                    {width - slide, ImGui::GetWindowHeight() - navigation_height - 134},
                    ImGuiChildFlags_None, kNoInput);
  DrawOptionsPanel();
  ImGui::SameLine(0, 16);
  DrawDetailsPanel();
  ImGui::EndChild();

  DrawStatusBar();
  if (state_.dropdown_value()) DrawDropdown();
  ImGui::End();
  ImGui::PopStyleVar(2);
}

void MenuView::DrawHeader(const GuestFrameStats& stats) const {
  // The draw list takes screen coordinates, so its shapes start from this corner, while TextAt and
  // TextAtRight count from the window's own origin.
  const ImVec2 corner = ImGui::GetWindowPos();
  const float width = ImGui::GetWindowWidth();
  ImDrawList& list = *ImGui::GetWindowDrawList();
  // The same rounding as the style's WindowRounding, so the fill follows the window's upper
  // corners.
  list.AddRectFilled(corner, Offset(corner, width, kHeaderHeight), IM_COL32(47, 44, 41, 252), 10,
                     ImDrawFlags_RoundCornersTop);
  list.AddLine(Offset(corner, 22, kHeaderHeight - 1), Offset(corner, width - 22, kHeaderHeight - 1),
               IM_COL32(255, 106, 24, 115));
  TextAt({26, 10}, {0.98f, 0.98f, 0.97f, 1}, "VEYRA SETTINGS");
  TextAt({26, 31}, {0.96f, 0.45f, 0.13f, 1}, "ASHEN VANGUARD PYRAL VEYRA");
  TextAtRight(31, kHintColor, "START + BACK  CLOSE");
  if (stats.swap_count) {
    TextAtRight(10, {0.95f, 0.95f, 0.93f, 1}, fmt::format("GUEST {:.0f} FPS", stats.fps).c_str());
  } else {
    TextAtRight(10, kHintColor, "GUEST -- FPS");
  }
}

void MenuView::DrawTabBar(int tabs_per_row) const {
  constexpr float kGap = 4;
  // A row of n tabs has n - 1 gaps, so one gap is added before the division and taken off each
  // tab. With 1164 pixels and 4 tabs: 1168 / 4 - 4 = 288, and 4 * 288 + 3 * 4 = 1164.
  const float width =
      (ImGui::GetContentRegionAvail().x + kGap) / static_cast<float>(tabs_per_row) - kGap;
  for (size_t i = 0; i < kMenuTabCount; ++i) {
    const auto tab = static_cast<MenuTab>(i);
    const bool is_current = tab == state_.tab();
    // Starts a new row at each multiple of tabs_per_row by leaving out SameLine.
    if (i % tabs_per_row != 0) ImGui::SameLine(0, kGap);
    ImGui::PushStyleVar(ImGuiStyleVar_FrameRounding, 5);
    ImGui::PushStyleVar(ImGuiStyleVar_SelectableTextAlign, {0.5f, 0.5f});
    ImGui::PushStyleColor(ImGuiCol_Header,
                          is_current ? ImVec4(0.29f, 0.25f, 0.22f, 0.98f) : ImVec4());
    ImGui::PushStyleColor(ImGuiCol_HeaderHovered, {0.24f, 0.22f, 0.20f, 0.92f});
    ImGui::PushStyleColor(ImGuiCol_Text,
                          is_current ? ImVec4(1, 0.82f, 0.66f, 1) : ImVec4(0.84f, 0.83f, 0.81f, 1));
    ImGui::Selectable(fmt::format("{}##top_tab", NameOf(tab)).c_str(), is_current, 0, {width, 40});
    if (is_current) {
      const ImVec2 min = ImGui::GetItemRectMin(), max = ImGui::GetItemRectMax();
      // Swings between 0.64 and 1, about once every 2.1 seconds.
      const float pulse = 0.82f + 0.18f * std::sin(3 * animation_clock_);
      // The last row reaches a little below the bar.
      const float bottom = std::min(max.y, ImGui::GetWindowPos().y + ImGui::GetWindowHeight());
      ImGui::GetWindowDrawList()->AddRectFilled({min.x + 14, bottom - 3}, {max.x - 14, bottom},
                                                ImGui::GetColorU32({1, 0.45f, 0.12f, pulse}), 2);
    }
    ImGui::PopStyleColor(3);
    ImGui::PopStyleVar(2);
  }
}

void MenuView::DrawStatusBar() const {
  const ImVec2 size = ImGui::GetWindowSize();
  const ImVec2 corner = Offset(ImGui::GetWindowPos(), 0, size.y - kStatusHeight);
  ImDrawList& list = *ImGui::GetWindowDrawList();
  list.AddRectFilled(corner, Offset(corner, size.x, kStatusHeight), IM_COL32(48, 45, 42, 250), 14,
                     ImDrawFlags_RoundCornersBottom);
  list.AddLine(Offset(corner, 20, 0), Offset(corner, size.x - 20, 0), IM_COL32(110, 101, 94, 90));
  // Within the window, 18 pixels below the top of the band.
  const float y = size.y - 32;
  if (GetBoolFlag("veyra_menu_show_status_bar")) {
    const MenuStatus& status = state_.status();
    TextAt({24, y}, status.is_warning ? ImVec4(1, 0.67f, 0.35f, 1) : ImVec4(0.48f, 0.88f, 0.69f, 1),
           status.text);
  }
  TextAtRight(y, {0.78f, 0.77f, 0.75f, 1},
              state_.dropdown_value()
                  ? "DPAD SELECT   A APPLY   B CANCEL"
                  : "DPAD NAVIGATE   A OPEN / APPLY   B BACK   LB / RB SWITCH TAB");
}

void MenuView::DrawDropdown() const {
  const MenuOption& option = state_.selected_option();
  const ImVec2 corner = ImGui::GetWindowPos(), size = ImGui::GetWindowSize();
  ImGui::GetForegroundDrawList()->AddRectFilled(corner, Offset(corner, size.x, size.y),
                                                IM_COL32(10, 8, 6, 105), 16);

  // The rows of a long list are lower.
  constexpr float kAroundRows = 108, kRowHeight = 48;
  const auto count = static_cast<float>(option.values.size());
  const float gap = ImGui::GetStyle().ItemSpacing.y;
  // Each row takes its height plus a gap. In a window 650 high with a gap of 10, nine values still
  // get 48 pixels, but ten get 542 / 10 - 10 = 44.2, and the box then fills the window's height.
  const float row_height = std::min(kRowHeight, (size.y - kAroundRows) / count - gap);
  ImGui::SetNextWindowPos(Offset(corner, size.x / 2, size.y / 2), ImGuiCond_Always, {0.5f, 0.5f});
  ImGui::SetNextWindowSize(
      {std::min(size.x - 100, 560.0f), kAroundRows + count * (row_height + gap)}, ImGuiCond_Always);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, 12);
  ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, {18, 16});
  ImGui::PushStyleColor(ImGuiCol_WindowBg, {0.145f, 0.138f, 0.132f, 1});
  ImGui::PushStyleColor(ImGuiCol_Border, {1, 0.40f, 0.08f, 0.95f});
  ImGui::Begin("##SettingDropdown", nullptr, kBareWindow | ImGuiWindowFlags_NoMove);
  ImGui::TextDisabled("SELECT OPTION");
  ImGui::TextColored({1, 0.5f, 0.14f, 1}, "%s", option.label);
  ImGui::Separator();
  for (size_t i = 0; i < option.values.size(); ++i)
    DrawDropdownValue(i, option.values[i], i == state_.dropdown_value(), row_height);
  ImGui::Separator();
  ImGui::TextDisabled("DPAD  SELECT     A  APPLY     B  CANCEL");
  ImGui::End();
  // Both pops must match the pushes before Begin, or the dropdown's look would leak into the
  // windows drawn next.
  ImGui::PopStyleColor(2);
  ImGui::PopStyleVar(2);
}

}  // namespace veyra
