// Place, size and state of a real window, as the X server has them.
#include <orvane/core/cvar.h>
#include "ui/win32/testing/desktop_window_test.h"
#include "user/rectangles.h"

namespace orvane::ui::testing {
namespace {

using compat::Await;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

// The state by which window managers mark a fullscreen window; HasState looks for it.
constexpr char kFullscreen[] = "_NET_WM_STATE_FULLSCREEN";

// Compares two views of one window: the server's, through desktop_, and the program's, through
// window_. Changes travel between them with a delay, so most checks wait instead of looking once.
class DesktopPlacement : public DesktopWindowTest {
 protected:
  using DesktopWindowTest::DesktopWindowTest;

  // For the server and for the program.
  ::testing::AssertionResult ComesTo(const RECT& expected) {
    RECT real, believed{};
    // Both rectangles are read afresh at each try and must match in the same try; the last pair
    // read goes into the failure text.
    if (Await([&] {
          real = desktop_.BoundsOf(id_);
          GetWindowRect(window_.hwnd(), &believed);
          return compat::AreEqual(real, expected) && compat::AreEqual(believed, expected);
        })) {
      return ::testing::AssertionSuccess();
    }
    return ::testing::AssertionFailure()
           << fmt::format("it is at {},{} to {},{} and believed at {},{} to {},{}", real.left,
                          real.top, real.right, real.bottom, believed.left, believed.top,
                          believed.right, believed.bottom);
  }

  // Sends the request through the window manager, as a user's action would go. With -i the window
  // is named by its id and not by its title.
  void Ask(const std::string& request) {
    desktop_.Run(fmt::format("wmctrl -i -r {} {}", id_, request));
  }

  // Splits the 1920 columns into 1120 and 800. The left part takes over the real output "screen"
  // and becomes the primary monitor; the right one has no output.
  void MakeTwoMonitors() {
    desktop_.Run(
        "xrandr --setmonitor left 1120/300x1080/300+0+0 screen && "
        "xrandr --setmonitor right 800/200x600/200+1120+0 none");
    ASSERT_TRUE(Await([] { return GetSystemMetrics(SM_CXSCREEN) == 1120; }));
    ASSERT_TRUE(Await([] {
      int count = 0;
      const auto add = [](HMONITOR, HDC, RECT*, LPARAM sum) {
        // Returns the new count, which is not zero, so the enumeration goes on.
        return ++*reinterpret_cast<int*>(sum);
      };
      EnumDisplayMonitors(nullptr, nullptr, add, reinterpret_cast<LPARAM>(&count));
      return count == 2;
    }));
  }

  // Repeats the switch because an error of a few pixels, such as a frame counted twice, would add
  // up or show at once in the exact comparison.
  void SwitchFullscreenAndBack(const RECT& windowed, int rounds) {
    for (int round = 0; round < rounds; ++round) {
      SCOPED_TRACE(round);
      window_.Take();
      window_->SetFullscreen(true);
      ASSERT_TRUE(ComesTo({0, 0, 1920, 1080}));
      window_->SetFullscreen(false);
      ASSERT_TRUE(ComesTo(windowed));
      // One size for each switch: a passing size in between would fail here.
      ASSERT_THAT(window_.Take("size"), ElementsAre("size 1920x1080", "size 640x480"));
    }
  }
};

// A window of 640x480 centred on 1920x1080: (1920 - 640) / 2 = 640 and (1080 - 480) / 2 = 300.
constexpr RECT kMiddle{640, 300, 1280, 780};

TEST_F(DesktopPlacement, FollowsTheUser) {
  window_->SetTitle("Grüße \u4E16\u754C");
  Open();
  EXPECT_THAT(desktop_.Run(fmt::format("xdotool getwindowname {}", id_)),
              HasSubstr("Grüße \u4E16\u754C"));
  EXPECT_TRUE(ComesTo(kMiddle));
  // Gravity 10 is X's static gravity: the position means the window itself and not its frame, so
  // 100,200 with 800x600 ends at 900,800.
  Ask("-e 10,100,200,800,600");
  EXPECT_TRUE(ComesTo({100, 200, 900, 800}));
  EXPECT_TRUE(Hears("size 800x600"));

  Ask("-b add,maximized_vert,maximized_horz");
  EXPECT_TRUE(Await([&] { return window_->GetActualPhysicalWidth() == 1920; }));
  // Maximising changes the actual size and leaves the desired one at the user's last 800.
  EXPECT_EQ(window_->GetDesiredLogicalWidth(), 800u);
  // Read from the server, because the room that the frame takes depends on the window manager.
  const RECT maximized = desktop_.BoundsOf(id_);
  window_->SetFullscreen(true);
  EXPECT_TRUE(ComesTo({0, 0, 1920, 1080}));
  window_->SetFullscreen(false);
  EXPECT_TRUE(ComesTo(maximized));
  Ask("-b remove,maximized_vert,maximized_horz");
  EXPECT_TRUE(ComesTo({100, 200, 900, 800}));

  window_.Take();
  desktop_.Run(fmt::format("xdotool windowminimize {}", id_));
  EXPECT_TRUE(Hears("size 0x0"));
  EXPECT_TRUE(Hears("no focus"));
  desktop_.Run(fmt::format("wmctrl -i -a {}", id_));
  EXPECT_TRUE(Hears("size 800x600"));

  desktop_.Close(id_);
  EXPECT_TRUE(Hears("closing"));
  // The old window must be gone before the next opening, which looks for a window by the same
  // title.
  EXPECT_TRUE(Await([&] { return !desktop_.FindWindow("Grüße"); }));
  Open();
  // The new window keeps the 800x600 that the user chose and is centred again: (1920 - 800) / 2 =
  // 560 and (1080 - 600) / 2 = 240.
  EXPECT_TRUE(ComesTo({560, 240, 1360, 840}));
}

TEST_F(DesktopPlacement, FullscreenAndBackWithoutDrift) {
  Open();
  SwitchFullscreenAndBack(kMiddle, 50);
  // Also faster than the window manager follows.
  for (int i = 0; i < 40; ++i) window_->SetFullscreen(i % 2 == 0);
  // Nothing is awaited here: each of the 40 switches must have reported its size before it
  // returned. The last one, i = 39, leaves fullscreen.
  EXPECT_EQ(window_.Take("size").size(), 40u);
  window_->SetFullscreen(true);
  EXPECT_TRUE(Await([&] { return desktop_.HasState(id_, kFullscreen); }));
  window_->SetFullscreen(false);
  // Moves the window while the way out of fullscreen may still be unanswered. The move must win
  // over the restored place, with the size still 640x480.
  SetWindowPos(window_.hwnd(), nullptr, 600, 300, 0, 0, SWP_NOSIZE);
  EXPECT_TRUE(ComesTo({600, 300, 1240, 780}));
  EXPECT_THAT(window_.Take("size"), ElementsAre("size 1920x1080", "size 640x480"));
  EXPECT_FALSE(desktop_.HasState(id_, kFullscreen));
}

// GNOME's shows a window magnified that has asked for its frame again.
TEST_F(DesktopPlacement, TheWindowManagerTakesTheFrameAwayInFullscreen) {
  Open();
  for (const bool is_fullscreen : {false, true, false}) {
    window_->SetFullscreen(is_fullscreen);
    ASSERT_TRUE(Await([&] { return desktop_.HasState(id_, kFullscreen) == is_fullscreen; }));
    // The first number says that the decorations field counts and the third asks for a frame. They
    // must stay the same in fullscreen, so that the frame is never asked for again.
    EXPECT_THAT(desktop_.Run(fmt::format("xprop -id {} _MOTIF_WM_HINTS", id_)),
                HasSubstr("0x2, 0x0, 0x1"));
  }
}

TEST_F(DesktopPlacement, FullscreenByTheWindowManagerIsNotTheWindowsOwnSize) {
  Open();
  Ask("-b add,fullscreen");
  ASSERT_TRUE(ComesTo({0, 0, 1920, 1080}));
  // A size imposed from outside must not become the size that the window wants.
  EXPECT_EQ(window_->GetDesiredLogicalWidth(), 640u);
  // The program joins a fullscreen that it did not begin, and its own way out must end it.
  window_->SetFullscreen(true);
  window_->SetFullscreen(false);
  EXPECT_TRUE(Await([&] { return !desktop_.HasState(id_, kFullscreen); }));
  Ask("-b remove,maximized_vert,maximized_horz");
  EXPECT_TRUE(ComesTo(kMiddle));
}

TEST_F(DesktopPlacement, OutlivesAWindowManagerThatOwesAnAnswer) {
  Open();
  // The paused manager receives the move but never answers it, and then it ends.
  desktop_.PauseWindowManager();
  SetWindowPos(window_.hwnd(), nullptr, 600, 300, 0, 0, SWP_NOSIZE);
  POINT pointer;
  GetCursorPos(&pointer);  // with its answer the server has passed the request on
  desktop_.EndWindowManager();
  // The server hands the window back to the root when the manager that framed it goes. Until then
  // its parent is the frame.
  ASSERT_TRUE(Await([&] {
    return desktop_.Run(fmt::format("xwininfo -tree -id {} | grep Parent", id_))
               .find("the root window") != std::string::npos;
  }));
  // Without a manager the server resizes the window directly, and the program must follow in spite
  // of the answer that never came.
  desktop_.Run(fmt::format("xdotool windowsize {} 800 600", id_));
  EXPECT_TRUE(Hears("size 800x600"));
}

TEST_F(DesktopPlacement, StartsFullscreenOnTheSecondMonitor) {
  MakeTwoMonitors();
  // Counts from 1, so "2" is the right monitor. The fixture's destructor resets the flag.
  ASSERT_TRUE(cvar::SetFlagByName("monitor", "2"));
  window_->SetFullscreen(true);
  Open();
  EXPECT_TRUE(desktop_.HasState(id_, kFullscreen));
  EXPECT_TRUE(ComesTo({1120, 0, 1920, 600}));
  window_->SetFullscreen(false);
  // Centred on the second monitor: 1120 + (800 - 640) / 2 = 1200 and (600 - 480) / 2 = 60.
  EXPECT_TRUE(ComesTo({1200, 60, 1840, 540}));
  // The record starts with the fullscreen size, so no windowed size was reported on the way in.
  EXPECT_THAT(window_.Take("size"), ElementsAre("size 800x600", "size 640x480"));
}

TEST_F(DesktopPlacement, FollowsTheDpi) {
  Open();
  desktop_.Run("echo 'Xft.dpi: 144' | xrdb -nocpp -merge");
  EXPECT_TRUE(Hears("dpi 144"));
  // 144 / 96 is 1.5, so 640x480 grows to 960x720 while the top left corner stays.
  EXPECT_TRUE(ComesTo({640, 300, 1600, 1020}));
  EXPECT_EQ(window_->GetActualLogicalWidth(), 640u);

  RecordedWindow large("Large", 1280, 720);
  large->Open();
  // A window opened at this DPI is scaled from the start: 1280x720 times 1.5, reported once.
  EXPECT_THAT(large.Take("size"), ElementsAre("size 1920x1080"));
}

TEST_F(DesktopPlacement, AWindowLargerThanTheScreenOpensMaximised) {
  // The last size would fit by itself, but 1070 rows and a title bar exceed 1080.
  for (const auto [width, height] : {SIZE{1920, 1080}, {3840, 2160}, {1200, 1070}}) {
    SCOPED_TRACE(width);
    RecordedWindow large("Large", static_cast<uint32_t>(width), static_cast<uint32_t>(height));
    large->Open();
    const auto id = desktop_.AwaitWindow("Large");
    const auto is_maximised = [&] {
      const RECT bounds = desktop_.BoundsOf(id);
      RECT believed{};
      GetWindowRect(large.hwnd(), &believed);
      // The rows above 10 leave room for the title bar; the exact place is the window manager's
      // choice.
      return bounds.left >= 0 && bounds.top > 10 && bounds.right <= 1920 && bounds.bottom <= 1080 &&
             desktop_.HasState(id, "_NET_WM_STATE_MAXIMIZED_VERT") &&
             compat::AreEqual(believed, bounds);
    };
    EXPECT_TRUE(Await(is_maximised));
    large->SetFullscreen(true);
    EXPECT_TRUE(Await([&] { return desktop_.HasState(id, kFullscreen); }));
    large->SetFullscreen(false);
    EXPECT_TRUE(Await([&] { return !desktop_.HasState(id, kFullscreen) && is_maximised(); }));
  }
}

TEST_F(DesktopPlacement, HiddenWindowIsNotMapped) {
  // Opening reads the variable, so it is set just for this call. The fixture's Open would wait for
  // a window that does not appear.
  setenv("PYRAL_RECOMP_DEBUG_HIDDEN", "1", true);
  window_->Open();
  unsetenv("PYRAL_RECOMP_DEBUG_HIDDEN");
  RecordedWindow later("Later");
  later->Open();
  // Once the later window is there, the absence of the first is no mere delay.
  desktop_.AwaitWindow("Later");
  EXPECT_FALSE(desktop_.FindWindow("Recorded"));
  EXPECT_THAT(window_.Take("focus"), IsEmpty());
}

TEST_F(DesktopPlacement, LostServerClosesTheWindow) {
  Open();
  desktop_.EndServer();
  EXPECT_TRUE(Hears("closing"));
  EXPECT_EQ(window_->phase(), Window::Phase::kClosed);
}

// The same helpers on a desktop where nobody answers requests, adds frames or handles keys for the
// window.
class BareDesktopPlacement : public DesktopPlacement {
 protected:
  BareDesktopPlacement() : DesktopPlacement({.has_window_manager = false}) {}
};

TEST_F(BareDesktopPlacement, NeedsNoWindowManager) {
  Open();
  SwitchFullscreenAndBack(kMiddle, 3);
  // With no manager to act on Alt+F4, the program itself has to close the window.
  desktop_.Press("alt+F4");
  EXPECT_TRUE(Hears("closing"));
}

// The window has had no windowed place yet, so the first way out must work one out.
TEST_F(BareDesktopPlacement, LeavesTheFullscreenThatItStartedInAgainAndAgain) {
  window_->SetFullscreen(true);
  Open();
  window_->SetFullscreen(false);
  ASSERT_TRUE(ComesTo(kMiddle));
  TakeAll();  // with what the server reports of the window's new place
  SwitchFullscreenAndBack(kMiddle, 3);
}

}  // namespace
}  // namespace orvane::ui::testing
