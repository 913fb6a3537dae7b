// What the application has to do for the system's dialogs.
#pragma once

namespace orvane::kernel::xam {

// Closes those that are open, unanswered, which frees whoever waits for them. On the UI thread,
// once it takes no more calls and before the ImGui drawer goes.
void CloseSystemDialogs();

}  // namespace orvane::kernel::xam
