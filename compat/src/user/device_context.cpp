// The screen's device context and the stock objects. Nothing draws with them; their handles are the
// addresses of these marks.
#include <errhandlingapi.h>
#include <winerror.h>
#include <wingdi.h>
#include <winuser.h>

namespace {

char screen_mark;
char black_brush_mark;

HDC Screen() {
  return reinterpret_cast<HDC>(&screen_mark);
}

}  // namespace

HDC GetDC(HWND window) {
  if (!window) return Screen();
  SetLastError(ERROR_NOT_SUPPORTED);
  return nullptr;
}

int ReleaseDC(HWND window, HDC context) {
  return !window && context == Screen();
}

int GetDeviceCaps(HDC context, int index) {
  const bool asks_for_dpi = context == Screen() && (index == LOGPIXELSX || index == LOGPIXELSY);
  return asks_for_dpi ? static_cast<int>(GetDpiForSystem()) : 0;
}

HGDIOBJ GetStockObject(int object) {
  return object == BLACK_BRUSH ? &black_brush_mark : nullptr;
}
