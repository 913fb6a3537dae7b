/*
 * Turns button presses and elapsed time into changes of the LauncherWindow. TickLauncher takes the
 * presses, lets Navigate apply them if the window may heed them, and then lets AdvanceLauncher
 * move the animations, a page transition, the flash before the game and the import's report.
 * Navigate only starts a transition, and AdvanceTransition changes the page once its time is over.
 * While a transition or the flash runs, Navigate drops its presses, so neither can be interrupted
 * by a button.
 */
#include "launcher/navigation.h"

#include <orvane/platform/string.h>
#include <winuser.h>
#include <xinput.h>

#include <algorithm>
#include <utility>

#include "launcher/actions.h"
#include "launcher/pages.h"

namespace veyra {
namespace {

void MoveSelection(LauncherWindow& launcher, int32_t direction) {
  const size_t listed = launcher.page == LauncherPage::Friends ? launcher.friends.size()
                                                               : RowsOf(launcher.page).size();
  // At least one row, as an empty friends list would make the modulo divide by zero. Adding `rows`
  // keeps the sum from going negative: Up from row 0 of six gives (0 + 6 - 1) % 6 = 5.
  const int32_t rows = std::max(static_cast<int32_t>(listed), 1);
  launcher.selection = (launcher.selection + rows + direction) % rows;
}

void StepValue(LauncherWindow& launcher, int32_t direction) {
  // The mods page has switches too, but left and right leave them alone.
  if (launcher.page != LauncherPage::Settings) return;
  RowsOf(launcher.page)[launcher.selection].Step(launcher.settings, direction);
}

void AdvanceTransition(LauncherWindow& launcher, float seconds) {
  launcher.transition_elapsed += seconds;
  if (launcher.transition_elapsed < kTransitionSeconds) return;
  launcher.page = launcher.target_page;
  launcher.transition_active = false;
  launcher.transition_elapsed = 0;
  // The old row may not exist on the new page, and rows are indexed without a check.
  launcher.selection = 0;
}

void AdvanceLaunch(LauncherWindow& launcher, float seconds) {
  launcher.launch_elapsed += seconds;
  if (launcher.launch_elapsed < kLaunchSeconds) return;
  // Cleared before the checks, because after a failure the launcher stays open and Navigate has to
  // accept presses again.
  launcher.launching = false;
  launcher.launch_elapsed = 0;
  if (!StartGameFromLauncher(launcher)) return;
  if (!CollectLauncherSettings(launcher.program_folder, launcher.settings)) {
    launcher.ReportFailure(kSettingsNotSavedStatus);
    return;
  }
  launcher.continue_to_game = launcher.is_done = true;
}

}  // namespace

void TickLauncher(LauncherWindow& launcher, int64_t now_ns) {
  constexpr float kLongestStep = 0.033f;  // after a stall, animations go on where they were
  // The first tick counts from zero and may seem very long; the clamp below cuts it to one longest
  // step.
  const auto passed_ns = static_cast<float>(now_ns - std::exchange(launcher.last_tick_ns, now_ns));
  // Taken even without the focus, so that presses meant for another window are dropped here. They
  // still end the calm.
  const uint16_t presses = launcher.controller.TakePresses(now_ns);
  // Pads are heard in the background too, where they play something else.
  if (GetFocus() == launcher.hwnd || !IsWindowVisible(launcher.hwnd)) Navigate(launcher, presses);
  AdvanceLauncher(launcher, std::clamp(passed_ns / 1e9f, 0.f, kLongestStep));
  const bool is_calm = presses == 0 && !launcher.transition_active && !launcher.launching &&
                       !launcher.toasts.current();
  launcher.calm_ticks = is_calm ? launcher.calm_ticks + 1 : 0;
}

void Navigate(LauncherWindow& launcher, uint16_t presses) {
  if (launcher.launching || launcher.transition_active) return;
  if (presses & XINPUT_GAMEPAD_DPAD_UP) MoveSelection(launcher, -1);
  if (presses & XINPUT_GAMEPAD_DPAD_DOWN) MoveSelection(launcher, +1);
  if (presses & XINPUT_GAMEPAD_DPAD_LEFT) StepValue(launcher, -1);
  if (presses & XINPUT_GAMEPAD_DPAD_RIGHT) StepValue(launcher, +1);
  if (presses & XINPUT_GAMEPAD_A) HandleLauncherAction(launcher);
  if (launcher.page != LauncherPage::Main) {
    if (presses & (XINPUT_GAMEPAD_B | XINPUT_GAMEPAD_LEFT_SHOULDER)) ReturnToMain(launcher);
  } else if (presses & XINPUT_GAMEPAD_B) {
    Quit(launcher);
  } else if (presses & XINPUT_GAMEPAD_RIGHT_SHOULDER) {
    launcher.StartTransition(LauncherPage::Settings, +1);
  }
}

void AdvanceLauncher(LauncherWindow& launcher, float seconds) {
  launcher.clock += seconds;
  MoveParticles(launcher.particles, launcher.clock, seconds);
  launcher.toasts.Advance(seconds);
  if (launcher.transition_active) AdvanceTransition(launcher, seconds);
  if (launcher.launching) AdvanceLaunch(launcher, seconds);
  // Comes last, so a new toast loses none of its time to this step, and a report's status line
  // replaces one that the launch has just set.
  ShowImportReport(launcher, launcher.game_import.TakeReport());
}

void ShowImportReport(LauncherWindow& launcher, const ImportReport& report) {
  // Any other report clears this, kIdle included.
  launcher.is_importing = report.kind == ImportReport::Kind::kRunning;
  switch (report.kind) {
    case ImportReport::Kind::kIdle:
      break;
    case ImportReport::Kind::kRunning: {
      // The cast cuts off: 0.475 shows as 47.
      const std::string percent = std::to_string(static_cast<int>(report.progress * 100));
      launcher.status_text = u"IMPORT " + orvane::string::ToUtf16(percent) + u"% - " + report.stage;
      break;
    }
    case ImportReport::Kind::kCompleted:
      launcher.status_text = u"GAME IMPORT AND EXTRACTION COMPLETE";
      ShowLauncherToast(launcher, u"GAME READY", u"The extracted installation is now selected");
      break;
    case ImportReport::Kind::kFailed:
      launcher.ReportFailure(report.stage);
      break;
  }
}

}  // namespace veyra
