// Lets every pad move about in the dialog that shows, and press its buttons, however short the
// press is. It listens beside the game's own drivers, and takes none of the keystrokes that wait
// for the game. The dialog owns it; for the UI thread.
#pragma once

#include <compat/gamepad.h>

#include <cstdint>
#include <map>
#include <set>

struct ImGuiIO;

namespace orvane::kernel::xam {

class PadNavigation {
 public:
  // What the pads hold by now was pressed for something else.
  explicit PadNavigation(ImGuiIO& io);
  ~PadNavigation();
  PadNavigation(const PadNavigation&) = delete;
  PadNavigation& operator=(const PadNavigation&) = delete;

  // Once a frame. Without `heeds_presses` ImGui hears only releases.
  void Update(bool heeds_presses);
  // Whether any pad still holds a button that answers or cancels, and that it has pressed since.
  bool IsAnswerHeld() const;

 private:
  struct Pad {
    compat::KeystrokeSource keystrokes;
    XINPUT_GAMEPAD state = {};
    std::set<WORD> held_keys;  // that went down here
  };

  void Hear(Pad& pad, bool heeds_presses);

  ImGuiIO& io_;
  compat::PadHistory history_;
  std::map<uint32_t, Pad> pads_;
};

}  // namespace orvane::kernel::xam
