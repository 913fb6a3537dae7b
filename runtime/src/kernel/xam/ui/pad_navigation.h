// Lets every pad move about in the dialog that shows, and press its buttons. It asks XInput, since
// the game's own drivers are silent then, and takes none of the keystrokes that wait for the game.
// For the UI thread, once a frame.
#pragma once

struct ImGuiIO;

namespace orvane::kernel::xam {

// Without `heeds_presses`, only releases count: the presses are from before the dialog.
void TakePadNavigation(ImGuiIO& io, bool heeds_presses);
// Other windows have no use for it.
void StopNavigation(ImGuiIO& io);

}  // namespace orvane::kernel::xam
