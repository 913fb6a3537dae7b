// What a display tells about its user. Any thread may call these. Messages go to the window that
// has the focus or lies under the pointer, in the order of the calls.
#pragma once

#include <winuser.h>

#include <string>
#include <string_view>
#include <vector>

namespace compat {

struct KeyReport {
  BYTE key;  // VK_...
  BYTE scan_code = 0;
  bool is_down = true;
  std::u16string_view characters;  // what the press writes, by the keyboard's layout
};
void ReportKey(const KeyReport& report);

void ReportPointer(POINT position);
// A button's message; the number of an X button.
void ReportButton(UINT message, int x_button = 0);
void ReportWheel(int distance);  // 120 per notch, away from the user
// Files let go over the window, if it takes any.
void ReportDrop(HWND window, std::vector<std::u16string> files);

// The desktop, not the program, moved, resized or activated a window, or was asked to close it.
void ReportBounds(HWND window, const RECT& bounds);
void ReportFocus(HWND window);
void ReportCloseRequest(HWND window);

}  // namespace compat
