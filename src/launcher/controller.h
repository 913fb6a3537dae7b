// The one controller that drives the launcher: XInput's user 0 or, lacking that, a Sony pad by its
// raw reports. Times are nanoseconds of the steady clock. For the UI thread.
#pragma once

#include <winuser.h>

#include <cstdint>
#include <optional>
#include <span>

namespace veyra {

struct PadState {
  bool operator==(const PadState&) const = default;

  uint16_t buttons = 0;  // XINPUT_GAMEPAD_...
  // The left stick: -1, 0 or +1, which is right and up.
  int32_t stick_x = 0;
  int32_t stick_y = 0;
};

// Nothing for a report that is too short.
std::optional<PadState> DecodeSonyReport(uint16_t product, std::span<const uint8_t> report);

class Controller {
 public:
  // The window gets WM_INPUT from pads, also in the background.
  static void RequestRawInput(HWND window);
  void OnRawInput(HRAWINPUT input, int64_t now_ns);

  // The buttons that have gone down since the last call. A push of the stick counts as the D-pad's.
  uint16_t TakePresses(int64_t now_ns);

 private:
  PadState Read(int64_t now_ns) const;

  PadState previous_;
  std::optional<PadState> hid_state_;
  int64_t hid_report_ns_ = 0;
};

}  // namespace veyra
