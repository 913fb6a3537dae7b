// One tick of the launcher: the player's presses move through pages and rows, and time moves
// everything else. For the UI thread.
#pragma once

#include <cstdint>

#include "launcher/launcher_window.h"

namespace veyra {

// Reads the controller, and does both of the following. The time is the steady clock's.
void TickLauncher(LauncherWindow& launcher, int64_t now_ns);

// Buttons that have just gone down. They are lost during a transition and the flash.
void Navigate(LauncherWindow& launcher, uint16_t presses);
void AdvanceLauncher(LauncherWindow& launcher, float seconds);

void ShowImportReport(LauncherWindow& launcher, const ImportReport& report);

}  // namespace veyra
