// Part of every test and benchmark: they, and the programs that they start, do not see the desktop
// of whoever runs them, where a message box would wait for an answer. TestDesktop gives them
// another. Their sound goes to no speaker.
#include <cstdlib>

namespace {

[[gnu::constructor(101)]] void RemoveDisplay() {
  unsetenv("DISPLAY");
  setenv("SDL_AUDIO_DRIVER", "dummy", true);
}

}  // namespace
