// What a message box looks like: a sign, the text and one button.
#pragma once

#include <compat/image.h>
#include <winuser.h>

#include <string>

namespace compat {

struct MessageBoxPicture {
  Image image;
  RECT button;
};

// `icon` is one of MB_ICON..., or 0.
MessageBoxPicture DrawMessageBox(const std::string& text, UINT icon, UINT dpi, bool is_pressed);

}  // namespace compat
