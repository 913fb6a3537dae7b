// A player who answers the real file dialogs, by keyboard.
#pragma once

#include <filesystem>
#include <string>

#include "user/x11/testing/test_desktop.h"

namespace veyra {

// The path must be without apostrophes.
inline void ChooseInDialog(const compat::TestDesktop& desktop, std::string_view title,
                           const std::filesystem::path& path) {
  desktop.AwaitWindow(title);
  desktop.Press("ctrl+l ctrl+a");
  desktop.Run("LC_ALL=C.UTF-8 xdotool type '" + path.string() + "'");
  desktop.Press("Return alt+o");
}

}  // namespace veyra
