// Lets every pad move about in the dialog that shows, and press its buttons, however short the
// press is. It listens beside the game's own drivers, and takes none of the keystrokes that wait
// for the game. The dialog owns it; for the UI thread.
#pragma once

#include <compat/gamepad.h>
#include <orvane/ui/window_listener.h>

#include <cstdint>
#include <map>
#include <set>

struct ImGuiIO;

namespace orvane::ui {
class Window;
}

namespace orvane::kernel::xam {

class PadNavigation final : private ui::WindowListener {
 public:
  // What the pads hold by now was pressed for something else.
  PadNavigation(ImGuiIO& io, ui::Window& window);
  ~PadNavigation() override;
  PadNavigation(const PadNavigation&) = delete;
  PadNavigation& operator=(const PadNavigation&) = delete;

  // Once a frame. Without `heeds_presses` ImGui hears only releases, as in the first frame of a
  // window that was minimised: whoever pressed them saw something else.
  void Update(bool heeds_presses);
  // Whether any pad still holds a button that answers or cancels, and that it has pressed since.
  bool IsAnswerHeld() const;

 private:
  struct Pad {
    compat::KeystrokeSource keystrokes;
    XINPUT_GAMEPAD state = {};
    std::set<WORD> held_keys;  // that went down here
  };

  void OnResize(ui::UISetupEvent& event) override;
  void Hear(Pad& pad, bool heeds_presses);

  ImGuiIO& io_;
  ui::Window& window_;
  bool was_minimized_ = false;  // since the last frame
  compat::PadHistory history_;
  std::map<uint32_t, Pad> pads_;
};

}  // namespace orvane::kernel::xam
