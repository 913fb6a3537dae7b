// A player who answers the real file dialogs, by keyboard. Make it before whatever opens them,
// while the test has one thread.
//
// The dialog is confirmed once, when it is known to have the path, however slow the machine is. The
// path is pasted: typing it would open lists of completions, and change the keyboard's layout under
// the dialog for each letter that is not on it.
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
    // A dialog that has just come up may drop its own focus, and then hears only Tab. Ctrl+V
    // changes nothing until the text comes, which opens the field for a path and gives it the
    // focus.
    desktop_.Paste(path.string(), "ctrl+v Tab");
    desktop_.Press("alt+o");
  }

 private:
  const compat::TestDesktop& desktop_;
  // The real one, away from the user's session. It starts in an empty folder: whenever it has read
  // one with files, it puts the first in the place of what has been entered. One that nobody
  // answers ends at last.
  const orvane::testing::StandInProgram yad_{"yad", R"sh(mkdir -p "$HERE/empty" && cd "$HERE/empty"
exec env -i DISPLAY="$DISPLAY" PATH="${PATH#*"$HERE":}" HOME="$HERE" LC_ALL=C.UTF-8 NO_AT_BRIDGE=1 \
  GDK_GL=disable GSETTINGS_BACKEND=memory GIO_USE_VFS=local DBUS_SESSION_BUS_ADDRESS=disabled: \
  timeout 300 yad "$@")sh"};
};

}  // namespace veyra
