// What a display reports about its user. Any thread may call these, and none of them waits for a
// window's thread: that hears of everything when it takes its messages, in the order of the calls.
#pragma once

#include <winuser.h>

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace compat {

// For the window that has the focus.
struct KeyReport {
  BYTE key;  // VK_..., or 0 for one that only writes
  BYTE scan_code = 0;
  bool is_down = true;
  bool was_down = false;           // before the keyboard came to us, and only repeats
  std::u16string_view characters;  // what the press writes, by the keyboard's layout
};
void ReportKey(const KeyReport& report);
// The keyboard has gone elsewhere, if only for a moment, and with it the releases of held keys.
void ReportKeysReleased();
void ReportFocus(HWND window);  // null for windows that are not ours

struct MouseReport {
  HWND window;
  POINT position;  // in the window
  POINT screen_position;
  UINT message;
  int detail = 0;  // the number of an X button, or the wheel's distance
};
void ReportMouse(const MouseReport& report);

// The same, for the window that has the capture or lies under the pointer. Displays know the
// window, so only tests call these.
void ReportPointer(POINT position);
void ReportButton(UINT message, int x_button = 0);
void ReportWheel(int distance);  // WHEEL_DELTA per notch, away from the user

// Reports of one size from a human interface device, for the window that has asked for its usage.
// No display calls this: SDL serves those devices.
void ReportRawInput(const RID_DEVICE_INFO_HID& device, std::span<const BYTE> reports,
                    DWORD report_size);

// Files let go over the window, if it takes any.
void ReportDrop(HWND window, std::vector<std::u16string> files);

// Where a window really is. Not told back to the display.
struct PlacementReport {
  RECT bounds;
  DWORD state = 0;  // WS_MINIMIZE, WS_MAXIMIZE or neither
  // Of the last Appearance that the desktop has seen. A later one makes this report void.
  uint64_t placement_number = 0;
};
void ReportPlacement(HWND window, const PlacementReport& report);
// For tests: as of the program's last request.
void ReportBounds(HWND window, const RECT& bounds);
void ReportCloseRequest(HWND window);

// Display::Monitors has the news already.
void ReportMonitorChange();
void ReportDpiChange(UINT old_dpi, UINT dpi);

}  // namespace compat
