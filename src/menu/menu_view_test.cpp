// The texts that the drawing puts out, as Dear ImGui logs them.
#include "menu/menu_view.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <imgui.h>

#include <string>

namespace veyra {
namespace {

using orvane::graphics::GuestFrameStats;
using testing::HasSubstr;

class MenuViewTest : public testing::Test {
 protected:
  MenuViewTest() {
    ImGui::CreateContext();
    ImGuiIO& io = ImGui::GetIO();
    io.IniFilename = nullptr;
    io.DisplaySize = {1280, 720};
    io.Fonts->Build();
  }
  ~MenuViewTest() override { ImGui::DestroyContext(); }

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
  for (const auto& [stats, shown] :
       {std::pair<GuestFrameStats, std::string>{{.fps = 59.6, .swap_count = 1}, "60"},
        {{.fps = 59.6}, "--"}}) {
    EXPECT_THAT(TextOf([&] { DrawFpsOverlay(stats); }), HasSubstr("FPS " + shown));
    EXPECT_THAT(TextOf([&] { view.DrawMenuWindow(ImGui::GetIO(), stats); }),
                HasSubstr("GUEST " + shown + " FPS"));
  }
}

}  // namespace
}  // namespace veyra
