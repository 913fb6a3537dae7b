// What the menu draws: its texts, as Dear ImGui logs them, and its paints.
#include "menu/menu_view.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <imgui.h>
#include <imgui_internal.h>

#include <cstring>
#include <string>

#include "menu/menu_style.h"
#include "menu/native_game_menu.h"
#include "ui/imgui/imgui_look.h"
#include "ui/testing/dialog_test.h"

namespace veyra {
namespace {

using orvane::graphics::GuestFrameStats;
using testing::HasSubstr;

// Each test gets an ImGui context of its own, made by the constructor and destroyed with the
// fixture, so styles and windows of one test do not reach the next.
class MenuViewTest : public testing::Test {
 protected:
  MenuViewTest() {
    // No backend stands behind this context, so the display size and the font atlas that NewFrame
    // asserts on are set up by hand. Without an ini file no earlier run can move the windows.
    ImGui::CreateContext();
    ImGuiIO& io = ImGui::GetIO();
    io.IniFilename = nullptr;
    io.DisplaySize = {1280, 720};
    orvane::ui::AddStandardFonts(*io.Fonts);
    io.Fonts->Build();
    ApplyMenuStyle(ImGui::GetStyle());
  }
  ~MenuViewTest() override { ImGui::DestroyContext(); }

  // Nothing here ends the log by hand: ImGui ends it and fills the clipboard when a top-level
  // window closes, so draw should put its text in one such window.
  template <typename Draw>
  static std::string TextOf(Draw draw) {
    for (int frame = 0; frame < 2; ++frame) {  // the first only measures
      ImGui::NewFrame();
      ImGui::LogToClipboard();
      draw();
      ImGui::EndFrame();
    }
    return ImGui::GetClipboardText();
  }
};

TEST_F(MenuViewTest, ShowsTheGamesRateRoundedOnceThereIsAFrame) {
  MenuInput input({});
  const MenuState state(input, {.is_fullscreen = [] { return false; }});
  MenuView view(state);
  // Both cases have the same fps and differ only in swap_count, which decides: with 1 swap 59.6 is
  // shown as 60, with none as two dashes.
  for (const auto& [stats, shown] :
       {std::pair<GuestFrameStats, std::string>{{.fps = 59.6, .swap_count = 1}, "60"},
        {{.fps = 59.6}, "--"}}) {
    EXPECT_THAT(TextOf([&] { DrawFpsOverlay(stats); }), HasSubstr("FPS " + shown));
    EXPECT_THAT(TextOf([&] { view.DrawMenuWindow(ImGui::GetIO(), stats); }),
                HasSubstr("GUEST " + shown + " FPS"));
  }
}

TEST_F(MenuViewTest, TheTextOfOtherWindowsKeepsOffTheirEdges) {
  MenuInput input({});
  const MenuState state(input, {.is_fullscreen = [] { return false; }});
  MenuView view(state);
  // Only the style left behind after drawing is tested, so padding the view changes for itself has
  // to be put back.
  TextOf([&] { view.DrawMenuWindow(ImGui::GetIO(), {}); });
  EXPECT_GE(ImGui::GetStyle().WindowPadding.x, 4);
  EXPECT_GE(ImGui::GetStyle().WindowPadding.y, 4);
}

// Only the list of settings scrolls. Whatever else is longer than its window cannot be seen.
TEST_F(MenuViewTest, EveryRowFitsTheWindow) {
  MenuInput input({});
  MenuState state(input, {.is_fullscreen = [] { return false; }});
  MenuView view(state);
  for (const ImVec2 display : {ImVec2(1280, 720), ImVec2(1920, 1080)}) {
    ImGui::GetIO().DisplaySize = display;
    // The counters only say how often to step. The selection moves by commands, one per pass, and
    // goes on from where it stands when the display size changes.
    for (size_t tab = 0; tab < kMenuTabCount; ++tab, state.Process(MenuCommand::kNextTab)) {
      for (size_t row = 0; row < state.options().size(); ++row, state.Process(MenuCommand::kDown)) {
        // An open list is measured along with its page. The kind is kept so that the accept here
        // and the back below stay paired.
        const bool has_list = state.selected_option().kind == MenuOptionKind::kChoice;
        if (has_list) state.Process(MenuCommand::kAccept);
        TextOf([&] { view.DrawMenuWindow(ImGui::GetIO(), {}); });
        for (const ImGuiWindow* window : ImGui::GetCurrentContext()->Windows) {
          // NewFrame sets WasActive, so after the two frames of TextOf it marks the windows drawn
          // in the first of them. Windows of earlier rows stay in the context's list and are
          // passed over.
          if (!window->WasActive || std::strstr(window->Name, "OptionsPanel")) continue;
          EXPECT_EQ(window->ScrollMax.y, 0)
              << display.x << ": " << state.selected_option().label << " in " << window->Name;
          EXPECT_TRUE(!window->ParentWindow ||
                      window->ParentWindow->Rect().Contains(window->Rect()))
              << display.x << ": " << state.selected_option().label << " in " << window->Name;
        }
        if (has_list) state.Process(MenuCommand::kBack);
      }
    }
  }
}

using MenuDialogTest = orvane::testing::DialogTest;

TEST_F(MenuDialogTest, OpensAndClosesThoughTheGameStandsStill) {
  constexpr size_t kMany = 5;
  window_->SetPresenter(&presenter_);
  drawer_.SetPresenter(&presenter_);
  NativeGameMenu menu(&drawer_, nullptr, nullptr, nullptr, {}, {}, {}, {});
  EXPECT_LT(CountPaints(kMany), kMany);
  menu.Open();
  EXPECT_EQ(CountPaints(kMany), kMany);
  EXPECT_TRUE(WindowWith("##VeyraLauncher").Active);
  orvane::input::X_INPUT_STATE pad{};
  pad.gamepad.buttons = orvane::input::X_INPUT_GAMEPAD_B;
  // The press takes effect when OnDraw fetches the command, so some paints may still come before
  // the menu is gone; hence fewer than kMany are expected, not zero.
  menu.input()->FilterInputState(0, pad);
  EXPECT_LT(CountPaints(kMany), kMany);
  EXPECT_FALSE(WindowWith("##VeyraLauncher").Active);
}

}  // namespace
}  // namespace veyra
