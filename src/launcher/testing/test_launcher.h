// A launcher without a window, in a folder of its own.
#pragma once

#include <xinput.h>

#include <initializer_list>

#include "launcher/navigation.h"
#include "testing/temp_folder.h"

namespace veyra {

// Short names for the masks that Press takes, so that a test reads as a row of buttons.
inline constexpr uint16_t kUp = XINPUT_GAMEPAD_DPAD_UP, kDown = XINPUT_GAMEPAD_DPAD_DOWN;
inline constexpr uint16_t kLeft = XINPUT_GAMEPAD_DPAD_LEFT, kRight = XINPUT_GAMEPAD_DPAD_RIGHT;
inline constexpr uint16_t kA = XINPUT_GAMEPAD_A, kB = XINPUT_GAMEPAD_B;
inline constexpr uint16_t kLB = XINPUT_GAMEPAD_LEFT_SHOULDER, kRB = XINPUT_GAMEPAD_RIGHT_SHOULDER;

// Drives a real LauncherWindow by buttons and steps its time by hand.
struct TestLauncher {
  // Each when what the one before has begun is over.
  void Press(std::initializer_list<uint16_t> buttons) {
    for (const uint16_t button : buttons) {
      // A button that starts neither a transition nor a launch costs no steps.
      Navigate(launcher, button);
      while (launcher.transition_active || launcher.launching) AdvanceLauncher(launcher, 0.033f);
    }
  }
  void Choose(LauncherPage page, int32_t row) {
    // Goes to the row directly, without a transition, so row must be one that the page has.
    launcher.page = page;
    launcher.selection = row;
    Press({kA});
  }
  void MakeFile(std::string_view name) const {
    std::filesystem::create_directories((folder / name).parent_path());
    orvane::testing::WriteText(folder / name, "x");
  }
  bool Has(std::string_view name) const { return std::filesystem::exists(folder / name); }

  // Declared before the launcher, which takes its paths from it, and so removed after it.
  const orvane::testing::TempFolder folder;
  LauncherWindow launcher{folder.path(),
                          {.game_data_root = folder / "named", .cache_root = folder / "root"}};
};

}  // namespace veyra
