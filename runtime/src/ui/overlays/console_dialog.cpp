/*
 * Draws the console along the bottom of the screen: filters, the log, and a command line. Each
 * frame first refreshes the Console, then lets the widgets write straight into its filter fields,
 * so the lines drawn below them already obey a change. A command that sets a variable raises
 * wants_bottom_, which DrawLines spends in the next frame, when the answer is among the lines.
 */
#include <orvane/ui/imgui_names.h>
#include <orvane/ui/overlays/console_dialog.h>

#include <iterator>
#include <utility>

#include "ui/overlays/console.h"

namespace orvane::ui {
namespace {

constexpr float kShareOfHeight = 0.45f;

// In the order of LogLevel.
constexpr const char* kLevelNames[] = {"trace", "debug", "info", "warn", "error", "critical"};
constexpr ImVec4 kLevelColors[] = {{0.5f, 0.5f, 0.5f, 1}, {0.4f, 0.9f, 0.9f, 1}, {1, 1, 1, 1},
                                   {1, 1, 0, 1},          {1, 0.4f, 0.4f, 1},    {1, 0, 0, 1}};

ImVec4 ColorOf(LogLevel level) {
  const auto index = static_cast<size_t>(level);
  // A level beyond the table, say 6, is drawn like info; the recursion ends there, as info has
  // index 2.
  return index < std::size(kLevelColors) ? kLevelColors[index] : ColorOf(LogLevel::kInfo);
}

int BrowseHistory(ImGuiInputTextCallbackData* input) {
  auto& history = *static_cast<CommandHistory*>(input->UserData);
  // An empty text is still a text, so stepping past the newest command clears the line, while
  // nullopt leaves it untouched.
  if (const auto text = input->EventKey == ImGuiKey_UpArrow ? history.Older() : history.Newer()) {
    input->DeleteChars(0, input->BufTextLen);
    input->InsertChars(0, text->c_str());
  }
  return 0;
}

}  // namespace

ConsoleDialog::ConsoleDialog(ImGuiDrawer* drawer, std::shared_ptr<LogCaptureSink> sink)
    : ImGuiDialog(drawer), console_(std::make_unique<Console>(std::move(sink))) {}

// Deleting the Console through its unique_ptr needs the complete type, which this file includes.
ConsoleDialog::~ConsoleDialog() = default;

void ConsoleDialog::OnDraw(ImGuiIO& io) {
  console_->Refresh();
  const float height = kShareOfHeight * io.DisplaySize.y;
  ImGui::SetNextWindowPos({0, io.DisplaySize.y - height});
  ImGui::SetNextWindowSize({io.DisplaySize.x, height});
  ImGui::SetNextWindowBgAlpha(0.8f);
  if (ImGui::Begin("Console##orvane", nullptr,
                   ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize |
                       ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoCollapse)) {
    DrawFilters();
    DrawLines();
    ImGui::Separator();
    DrawCommandLine();
  }
  ImGui::End();
}

void ConsoleDialog::DrawFilters() {
  ImGui::AlignTextToFramePadding();
  ImGui::TextUnformatted("Level:");
  ImGui::SameLine();
  ImGui::SetNextItemWidth(80);
  // The chosen index becomes minimum_level, which IsShown compares with the number of a line's
  // level; hence the names must keep that order.
  ImGui::Combo("##lvl", &console_->minimum_level, kLevelNames, std::size(kLevelNames));
  ImGui::SameLine();
  ImGui::TextUnformatted("Categories:");
  for (auto& [name, is_shown] : console_->shown_categories) {
    ImGui::SameLine();
    ImGui::Checkbox(name.c_str(), &is_shown);
  }
}

void ConsoleDialog::DrawLines() {
  constexpr float kSeparatorHeight = 4;
  constexpr float kNearTheBottom = 2;
  // A negative height leaves that much room below the child, here for the separator and the
  // command line.
  if (ImGui::BeginChild("##log", {0, -(ImGui::GetFrameHeightWithSpacing() + kSeparatorHeight)},
                        ImGuiChildFlags_None, ImGuiWindowFlags_HorizontalScrollbar)) {
    // Taken before the lines are drawn, while the maximum still comes from the previous frame: a
    // view that was at the bottom counts as following, however many lines have been added since.
    const bool is_following = ImGui::GetScrollY() >= ImGui::GetScrollMaxY() - kNearTheBottom;
    for (const Console::Line& line : console_->lines()) {
      if (!console_->IsShown(line)) continue;
      ImGui::PushStyleColor(ImGuiCol_Text, ColorOf(line.level));
      ImGui::TextUnformatted(line.text.data(), line.text.data() + line.text.size());
      ImGui::PopStyleColor();
    }
    // The exchange stands first so that the wish is spent even when the view follows anyway.
    if (std::exchange(wants_bottom_, false) || is_following) ImGui::SetScrollHereY(1);
  }
  ImGui::EndChild();
}

void ConsoleDialog::DrawCommandLine() {
  ImGui::SetNextItemWidth(-1);
  if (std::exchange(wants_focus_, false)) ImGui::SetKeyboardFocusHere();
  if (!ImGui::InputText("##cmd", command_.data(), command_.size(),
                        ImGuiInputTextFlags_EnterReturnsTrue | ImGuiInputTextFlags_CallbackHistory,
                        BrowseHistory, &console_->history)) {
    return;
  }
  if (console_->ExecuteCommand(command_.data())) wants_bottom_ = true;
  // Cleared only after the call, which works on a view of this buffer.
  command_ = {};
  ImGui::SetKeyboardFocusHere(-1);  // Enter has taken it away
}

}  // namespace orvane::ui
