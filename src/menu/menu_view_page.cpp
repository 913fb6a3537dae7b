// The page of the current tab: its rows on the left, and cards about the selected one on the right.
#include <fmt/format.h>
#include <orvane/core/cvar.h>

#include <algorithm>
#include <cmath>
#include <string>

#include "menu/menu_style.h"
#include "menu/menu_view.h"

namespace veyra {
namespace {

// Left and right of a card. DrawCard indents by it, and DrawDetailsPanel takes it twice from the
// width, so both must use the same value.
constexpr float kCardMargin = 18;
constexpr float kCardPadding = 16;

// With room to spare, unless the panel is too low for all cards.
struct CardHeight {
  float roomy, tight;
};
constexpr CardHeight kOptionCard = {136, 98}, kValueCard = {104, 80}, kModeCard = {90, 60};
constexpr float kGraphCardHeight = 122;
constexpr float kFirstCardTop = 14;

// Of the current window: from 0, when the cards have to be tight, to 1.
float SpareHeight(bool has_graph) {
  // What the three upper cards may share, after the margins, the gaps between four cards and the
  // graph, if shown.
  const float room = ImGui::GetWindowHeight() - kFirstCardTop - kCardMargin -
                     3 * ImGui::GetStyle().ItemSpacing.y - (has_graph ? kGraphCardHeight : 0);
  const float roomy = kOptionCard.roomy + kValueCard.roomy + kModeCard.roomy;
  const float tight = kOptionCard.tight + kValueCard.tight + kModeCard.tight;
  // The cards need 330 pixels roomy and 238 tight. A panel 472 high with a graph and gaps of 10
  // leaves 288, so the result is 50 / 92, about 0.54. The clamp covers panels outside that range.
  return std::clamp((room - tight) / (roomy - tight), 0.0f, 1.0f);
}

// Its text wraps at its padding.
template <typename DrawContent>
void DrawCard(const char* id, ImVec2 size, const char* heading, DrawContent draw_content) {
  // The cursor returns to the panel's left edge after each card, so the indent is set anew. The
  // height is left alone, which stacks the cards.
  ImGui::SetCursorPosX(kCardMargin);
  ImGui::BeginChild(id, size, ImGuiChildFlags_Borders,
                    kNoInput | ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoScrollWithMouse);
  ImGui::SetCursorPos({kCardPadding, 12});
  ImGui::TextDisabled("%s", heading);
  // Counted from the card's left edge, so the right side keeps the same padding as the left. It
  // belongs to this child and must be popped before EndChild.
  ImGui::PushTextWrapPos(size.x - kCardPadding);
  draw_content();
  ImGui::PopTextWrapPos();
  ImGui::EndChild();
}

// Modes other than kAction and kRestart get the green.
ImVec4 ColorOf(ApplyMode mode) {
  return mode == ApplyMode::kAction    ? ImVec4(1, 0.43f, 0.10f, 1)
         : mode == ApplyMode::kRestart ? ImVec4(1, 0.56f, 0.22f, 1)
                                       : ImVec4(0.38f, 0.91f, 0.66f, 1);
}

int PixelWorkload() {
  const int scale = orvane::cvar::GetFlagInt32("draw_resolution_scale_x");
  // Squared because the horizontal scale is taken to hold for both axes: 3 gives 9 times the
  // pixels. A value outside 1 to 4 counts as native.
  return scale >= 1 && scale <= 4 ? scale * scale : 1;
}

}  // namespace

void MenuView::DrawOptionsPanel() const {
  // Takes out the gap of 16 that DrawMenuWindow leaves between the panels, then 60% of the rest.
  // Of 1164 pixels this panel gets 688, and the details panel fills the remaining 460.
  const float width = std::floor((ImGui::GetContentRegionAvail().x - 16) * 0.6f);
  // A scrollbar that is always there keeps the rows equally wide whether or not the list
  // overflows.
  ImGui::BeginChild("##OptionsPanel", {width, 0}, ImGuiChildFlags_None,
                    kNoInput | ImGuiWindowFlags_AlwaysVerticalScrollbar);
  const ImVec2 corner = ImGui::GetWindowPos(), size = ImGui::GetWindowSize();
  // Painted before the rows so that it lies under them, and at the window's position, so it
  // doesn't scroll away with them.
  ImGui::GetWindowDrawList()->AddRectFilled(corner, Offset(corner, size.x, size.y),
                                            IM_COL32(45, 42, 39, 246), 9);
  TextAt({20, 16}, {0.82f, 0.81f, 0.79f, 1}, "AVAILABLE SETTINGS");
  ImGui::SetCursorPosY(48);
  for (size_t row = 0; row < state_.options().size(); ++row) DrawOptionRow(row);
  ImGui::EndChild();
}

void MenuView::DrawOptionRow(size_t row) const {
  const MenuOption& option = state_.options()[row];
  const bool is_selected = row == state_.selected_row();
  ImGui::PushStyleColor(ImGuiCol_Header, GetBoolFlag("veyra_menu_high_contrast")
                                             ? ImVec4(0.38f, 0.32f, 0.27f, 1)
                                             : ImVec4(0.31f, 0.27f, 0.235f, 0.99f));
  // Draws only the highlight and reserves the row. The index in the ID keeps rows apart even if
  // their labels are equal.
  ImGui::Selectable(fmt::format("##option_{}", row).c_str(), is_selected,
                    ImGuiSelectableFlags_SpanAllColumns, {0, 62});
  ImGui::PopStyleColor();

  const ImVec2 min = ImGui::GetItemRectMin(), max = ImGui::GetItemRectMax();
  ImDrawList& list = *ImGui::GetWindowDrawList();
  if (is_selected) {
    list.AddRectFilled(Offset(min, 0, 8), {min.x + 4, max.y - 8}, IM_COL32(255, 119, 33, 255), 2);
    // Navigation input is off, so Dear ImGui won't follow the selection by itself. Repeating this
    // each frame keeps the selected row in the middle as far as the list can scroll.
    ImGui::SetScrollHereY(0.5f);
  }
  if (row + 1 < state_.options().size()) {
    list.AddLine({min.x + 18, max.y}, Offset(max, -18, 0),
                 IM_COL32(104, 98, 92, is_selected ? 82 : 42));
  }
  list.AddText(Offset(min, 22, 21),
               is_selected ? IM_COL32(255, 255, 252, 255) : IM_COL32(226, 224, 219, 255),
               option.label);
  const std::string value = state_.editor().GetOptionValueText(option);
  // Subtracting the text's width lines up the values 24 pixels from the right edge.
  list.AddText({max.x - ImGui::CalcTextSize(value.c_str()).x - 24, min.y + 21},
               is_selected ? IM_COL32(255, 177, 96, 255) : IM_COL32(240, 235, 228, 255),
               value.c_str());
}

void MenuView::DrawDetailsPanel() const {
  const MenuOption& option = state_.selected_option();
  ImGui::BeginChild("##DetailsPanel", {0, 0}, ImGuiChildFlags_Borders, kNoInput);
  const float width = std::max(ImGui::GetContentRegionAvail().x - 2 * kCardMargin, 120.0f);
  const bool has_graph = GetBoolFlag("veyra_menu_show_graph");
  const float spare = SpareHeight(has_graph);
  const auto size_of = [&](const CardHeight& height) {
    // Rounding down keeps the three cards within the room SpareHeight measured. At a share of 0.54
    // they are 118, 93 and 76 high, 287 of 288 pixels.
    return ImVec2(width, std::floor(std::lerp(height.tight, height.roomy, spare)));
  };
  ImGui::SetCursorPosY(kFirstCardTop);
  DrawCard("##SelectedOptionCard", size_of(kOptionCard), "SELECTED OPTION", [&] {
    TextAt({kCardPadding, 39}, {1, 0.47f, 0.11f, 1}, option.label);
    ImGui::SetCursorPos({kCardPadding, 66});
    if (GetBoolFlag("veyra_menu_tooltips")) {
      ImGui::TextWrapped("%s", option.description);
    } else {
      ImGui::TextDisabled("Descriptions disabled in Interface settings.");
    }
  });
  DrawCard("##CurrentValueCard", size_of(kValueCard), "CURRENT VALUE", [&] {
    TextAt({kCardPadding, 40}, {0.42f, 0.82f, 1, 1},
           state_.editor().GetOptionValueText(option).c_str());
    // Leaves only the lambda; DrawCard still pops the wrap position and ends the child.
    if (option.cvar != "resolution_scale") return;
    // The text above sent the cursor back to the card's edge, which has no padding of its own.
    ImGui::SetCursorPosX(kCardPadding);
    ImGui::TextDisabled("Approximate pixel workload: %dx native", PixelWorkload());
  });
  DrawCard("##ApplyModeCard", size_of(kModeCard), "APPLY MODE", [&] {
    TextAt({kCardPadding, 40}, ColorOf(option.apply_mode), NameOf(option.apply_mode));
  });
  if (has_graph) DrawPerformanceCard(width);
  ImGui::EndChild();
}

void MenuView::DrawPerformanceCard(float width) const {
  // A fixed scale keeps the curve's height comparable from frame to frame. Faster rates stay at
  // the top edge.
  constexpr float kHighestRate = 75;
  // At the bottom, unless the other cards reach further.
  ImGui::SetCursorPosY(
      std::max(ImGui::GetWindowHeight() - kGraphCardHeight - kCardMargin, ImGui::GetCursorPosY()));
  DrawCard("##GuestPerformanceCard", {width, kGraphCardHeight}, "LIVE GUEST PERFORMANCE", [&] {
    ImGui::SetCursorPos({12, 38});
    // The offset is the slot to be written next, hence the oldest sample, so time runs from left
    // to right. Until 120 frames have been drawn, the unused slots show as 0 on the left.
    ImGui::PlotLines("##GuestFps", fps_history_.data(), kFpsHistoryLength,
                     static_cast<int>(fps_sample_count_ % kFpsHistoryLength), nullptr, 0,
                     kHighestRate, {std::max(ImGui::GetWindowWidth() - 24, 80.0f), 66});
  });
}

}  // namespace veyra
