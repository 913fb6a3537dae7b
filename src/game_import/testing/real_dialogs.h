// A player who answers the real file dialogs, by keyboard.
#pragma once

#include <chrono>
#include <filesystem>
#include <string>
#include <thread>

#include "user/x11/testing/test_desktop.h"

namespace veyra {

// The path must be without apostrophes.
inline void ChooseInDialog(const compat::TestDesktop& desktop, std::string_view title,
                           const std::filesystem::path& path) {
  using namespace std::chrono_literals;
  const auto closes_soon = [&] {
    const auto deadline = std::chrono::steady_clock::now() + 1s;
    while (desktop.FindWindow(title) && std::chrono::steady_clock::now() < deadline) {
      std::this_thread::sleep_for(20ms);
    }
    return !desktop.FindWindow(title);
  };
  // The dialog overlooks keys while it is reading a folder.
  const auto dialog = desktop.AwaitWindow(title);
  for (int attempt = 0; attempt < 10 && !closes_soon(); ++attempt) {
    desktop.Press("ctrl+l ctrl+a");
    desktop.Run("LC_ALL=C.UTF-8 xdotool type '" + path.string() + "' && sleep 0.5");
    desktop.Press("Return");
    if (closes_soon()) return;
    desktop.Press("alt+o");
  }
  if (!closes_soon()) desktop.Close(dialog);
}

}  // namespace veyra
