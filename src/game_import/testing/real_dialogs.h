// A player who answers the real file dialogs, by keyboard. Make it before whatever opens them,
// while the test has one thread.
//
// No step waits for a time or is repeated, so a slow machine changes nothing. The path is pasted:
// typing it would open lists of completions, and change the keyboard's layout under the dialog for
// each letter that is not on it.
#pragma once

#include <filesystem>
#include <string_view>

#include "testing/stand_in_program.h"
#include "user/x11/testing/test_desktop.h"

namespace veyra {

class RealDialogs {
 public:
  explicit RealDialogs(const compat::TestDesktop& desktop) : desktop_(desktop) {
    desktop_.Run("xset r off");  // or a release that comes late would be more presses
  }

  void Choose(std::string_view title, const std::filesystem::path& path) const {
    desktop_.AwaitWindow(title);
    desktop_.Press("ctrl+l");
    desktop_.Paste(path.string());
    desktop_.Press("alt+o");
  }

 private:
  const compat::TestDesktop& desktop_;
  // The real one, away from the user's session. It starts in an empty folder: whenever it has read
  // one with files, it puts the first in the place of what has been entered. One that nobody
  // answers ends at last.
  const orvane::testing::StandInProgram yad_{"yad", R"sh(mkdir -p "$HERE/empty" && cd "$HERE/empty"
exec env -i DISPLAY="$DISPLAY" PATH="${PATH#*"$HERE":}" HOME="$HERE" LC_ALL=C.UTF-8 NO_AT_BRIDGE=1 \
  GSETTINGS_BACKEND=memory GIO_USE_VFS=local DBUS_SESSION_BUS_ADDRESS=disabled: timeout 180 yad "$@")sh"};
};

}  // namespace veyra
