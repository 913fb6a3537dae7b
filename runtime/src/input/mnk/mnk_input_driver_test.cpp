/*
 * Tests the keyboard and mouse driver in two ways. The fixture sends window messages to a recorded
 * window and polls under a clock set by hand, which makes bindings, stick values, capture and
 * pulses exact. The desktop tests move a real pointer instead, to check that parking it is not
 * mistaken for motion, however late its reports arrive.
 */
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/input/mnk/mnk_input_driver.h>

#include <cstring>
#include <thread>

#include "ui/win32/testing/desktop_window_test.h"

namespace orvane::input::mnk {
namespace {

using Visibility = ui::Window::CursorVisibility;

// Shared by the tests; the fixture resets it, while the desktop tests advance it by 10 at each
// reading.
uint64_t now;

class MnkDriverTest : public ::testing::Test {
 protected:
  // The order matters: the mode must be on for the driver to take input, and the clock must read
  // 1000 before Setup, which counts pulses from then. The closing poll captures and parks the
  // cursor, so that later moves have a known start.
  MnkDriverTest() {
    cvars::mnk_mode() = true;
    now = 1000;
    driver_.Setup();
    driver_.SetActiveCallback([this] { return is_active_; });
    window_->Open();
    driver_.OnWindowAvailable(window_.operator->());
    Poll();
  }
  ~MnkDriverTest() override { cvar::ResetAllFlags(); }

  void Send(UINT message, WPARAM key = 0) { SendMessageW(window_.hwnd(), message, key, 0); }
  // From where the cursor is parked.
  void MoveBy(int x, int y) {
    // The message carries y in the high half and x in the low half. The parking place is 320, 240,
    // half of the window's logical size.
    SendMessageW(window_.hwnd(), WM_MOUSEMOVE, 0, (240 + y) << 16 | (320 + x));
  }
  X_INPUT_GAMEPAD Poll() {
    EXPECT_EQ(driver_.GetState(0, &state_), 0u);
    return state_.gamepad;
  }
  bool IsCursorHeld() const {
    // Capture and a hidden cursor must go together, so each query checks that they agree.
    EXPECT_EQ(window_->IsMouseCaptureRequested(),
              window_->GetCursorVisibility() == Visibility::kHidden);
    return window_->IsMouseCaptureRequested();
  }

  ui::testing::RecordedWindow window_;
  // Declared after the window and therefore destroyed before it, while the window it listens to
  // still exists.
  MnkInputDriver driver_{[] { return now; }};
  bool is_active_ = true;
  X_INPUT_STATE state_;
};

TEST_F(MnkDriverTest, KeysPressWhatTheyAreBoundTo) {
  // In the first row A 0x1000, B 0x2000, Start 0x0010 and Back 0x0020 add up to 0x3030. Left and
  // right together cancel out. Key 0x120 must be dropped, not cut to its low byte 0x20, which is
  // the space bar. In the last row R is bound to both X and Y, giving 0xC000.
  const struct {
    int line;
    std::vector<WPARAM> keys;
    X_INPUT_GAMEPAD expected;
    const char* variable = "keybind_a";
    const char* value = "Space";
  } kCases[] = {
      {__LINE__, {VK_SPACE, VK_ESCAPE, VK_TAB, VK_SHIFT}, {0x3030}},
      {__LINE__, {'Q', 'F', 'C', 'E', VK_UP, VK_RIGHT}, {0x8349}},
      {__LINE__, {'A', 'W'}, {0, 0, 0, -32767, 32767}},
      {__LINE__, {'A', 'D', 'S'}, {0, 0, 0, 0, -32767}},
      {__LINE__, {0x120}, {}},
      {__LINE__, {VK_SPACE}, {}, "keybind_a", "space"},
      {__LINE__, {'G'}, {0x0400}, "keybind_guide", "G"},
      {__LINE__, {'R'}, {0xC000}, "keybind_y", "R"},
  };
  for (const auto& c : kCases) {
    cvar::SetFlagByName(c.variable, c.value);
    for (const WPARAM key : c.keys) Send(WM_KEYDOWN, key);
    const X_INPUT_GAMEPAD pad = Poll();
    EXPECT_EQ(std::memcmp(&pad, &c.expected, sizeof pad), 0) << "line " << c.line;
    for (const WPARAM key : c.keys) Send(WM_KEYUP, key);
  }
  // The right button is pressed and released, so the left trigger ends at 0, while the left button
  // holds the right trigger at 255 and the middle one gives 0x80. That 0x80 stays in the sums
  // below, since the middle button is not released.
  for (const UINT message : {WM_LBUTTONDOWN, WM_MBUTTONDOWN, WM_RBUTTONDOWN, WM_RBUTTONUP})
    Send(message);
  const X_INPUT_GAMEPAD pad = Poll();
  EXPECT_EQ(std::tuple(pad.buttons, pad.left_trigger, pad.right_trigger), std::tuple(0x80, 0, 255));

  cvar::SetFlagByName("keybind_x", "Mouse4");
  cvar::SetFlagByName("keybind_y", "Mouse5");
  Send(WM_XBUTTONDOWN, XBUTTON1 << 16);
  EXPECT_EQ(Poll().buttons, 0x4080);
  Send(WM_XBUTTONUP, XBUTTON1 << 16);
  Send(WM_XBUTTONDOWN, XBUTTON2 << 16);
  EXPECT_EQ(Poll().buttons, 0x8080);
}

TEST_F(MnkDriverTest, TheMouseMovesTheRightStickForOnePoll) {
  // The second row gives 20 * 10 * 200 = 40000, which is cut to 32767; moving up, a negative y,
  // tilts the stick up. In the last row 1 * 0.013 * 200 = 2.6 loses its fraction and becomes 2.
  const struct {
    int line;
    const char* sensitivity;
    int x, y, stick_x, stick_y;
  } kCases[] = {{__LINE__, "1", 10, 0, 2000, 0},
                {__LINE__, "10", 20, -20, 32767, 32767},
                {__LINE__, "10", -20, 20, -32768, -32768},
                {__LINE__, "0.013", -1, -1, -2, 2}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    cvar::SetFlagByName("mnk_sensitivity", c.sensitivity);
    MoveBy(c.x, c.y);
    const X_INPUT_GAMEPAD pad = Poll();
    EXPECT_EQ(std::pair(int{pad.thumb_rx}, int{pad.thumb_ry}), std::pair(c.stick_x, c.stick_y));
    MoveBy(0, 0);  // the parking's own report
    EXPECT_EQ(Poll().thumb_rx, 0);
  }
}

TEST_F(MnkDriverTest, LetsGoOfPadAndCursorWhenTheGameHasNoInput) {
  Send(WM_KEYDOWN, VK_SPACE);
  ASSERT_TRUE(IsCursorHeld());
  const uint32_t packet_number = state_.packet_number;
  is_active_ = false;
  EXPECT_EQ(Poll().buttons, 0);
  EXPECT_EQ(state_.packet_number, packet_number);
  EXPECT_FALSE(IsCursorHeld());
  is_active_ = true;
  // The space bar was not released in between, so it counts again without a new press.
  EXPECT_EQ(Poll().buttons, 0x1000);

  driver_.ReleaseCursor();  // the game may not poll for a while
  EXPECT_FALSE(IsCursorHeld());
  Poll();
  EXPECT_TRUE(IsCursorHeld());

  Send(WM_KILLFOCUS);
  EXPECT_FALSE(IsCursorHeld());
  // A press without focus must leave no trace, which the poll after the focus returns confirms.
  Send(WM_KEYDOWN, VK_SPACE);
  Poll();
  EXPECT_FALSE(IsCursorHeld());
  Send(WM_SETFOCUS);
  EXPECT_EQ(Poll().buttons, 0);
  EXPECT_TRUE(IsCursorHeld());

  Send(WM_KEYDOWN, VK_SPACE);
  // Switching the mode off makes the next poll forget the held space bar. No release is sent, yet
  // A must be up when the mode comes back.
  cvars::mnk_mode() = false;
  EXPECT_EQ(driver_.GetState(0, &state_), 1167u);
  EXPECT_FALSE(IsCursorHeld());
  cvars::mnk_mode() = true;
  EXPECT_EQ(Poll().buttons, 0);
  window_->SendCloseRequest();
  EXPECT_FALSE(IsCursorHeld());
}

TEST_F(MnkDriverTest, ConfirmsByItselfEveryTwoSeconds) {
  cvars::mnk_headless_auto_confirm() = true;
  Send(WM_KILLFOCUS);
  // Covers both ends of the first pulse: 2249 is its last millisecond and 2250 is past it. The
  // poll at 2250 also lets the driver see the pulse end, without which 4100 would look like the
  // same pulse and give no new keystrokes.
  for (const auto& [elapsed, buttons, keystroke_count] : {std::tuple(100, 0, 0),
                                                          {2000, 0x1010, 4},
                                                          {2249, 0x1010, 0},
                                                          {2250, 0, 0},
                                                          {4100, 0x1010, 4}}) {
    now = 1000 + elapsed;
    EXPECT_EQ(Poll().buttons, buttons) << elapsed;
    std::vector<int> keystrokes;
    for (X_INPUT_KEYSTROKE next; driver_.GetKeystroke(0, 0, &next) == 0;) {
      // Packs the key and its flags into one number: key 0x5800 with flag 1, a press, gives
      // 0x58001, and flag 2, its release, gives 0x58002.
      keystrokes.push_back(next.virtual_key << 4 | next.flags);
    }
    std::vector<int> expected = {0x58001, 0x58002, 0x58141, 0x58142};
    expected.resize(keystroke_count);
    EXPECT_EQ(keystrokes, expected) << elapsed;
  }
}

using MnkOnADesktop = ui::testing::DesktopWindowTest;

TEST_F(MnkOnADesktop, ParksTheRealPointerWithoutMovingTheStick) {
  cvars::mnk_mode() = true;
  Open();
  desktop_.Run("echo 'Xft.dpi: 144' | xrdb -nocpp -merge");
  ASSERT_TRUE(Hears("size 960x720"));
  MnkInputDriver driver([] { return now += 10; });  // no poll comes too soon to be heard
  driver.OnWindowAvailable(window_.operator->());
  const auto poll = [&] {
    X_INPUT_STATE state;
    // The poll runs on a thread of its own, so the capture has to work when asked for from outside
    // the window's thread.
    std::jthread([&] { driver.GetState(0, &state); }).join();
    return int{state.gamepad.thumb_rx};
  };
  // The first round moves nothing and must read 0 although the capture moves the pointer. After
  // that, 10 pixels give 2000 and -3 give -600.
  for (const int distance : {0, 10, -3}) {
    if (distance) desktop_.MovePointer(id_, {320 + distance, 240});
    TakeAll();
    EXPECT_EQ(poll(), 200 * distance);
    ASSERT_TRUE(Hears("move 320,240"));
  }
  EXPECT_EQ(poll(), 0);
  EXPECT_TRUE(compat::Await([&] { return !desktop_.IsCursorVisible(); }));
}

TEST_F(MnkOnADesktop, CountsEveryMoveOnceHoweverLateTheWindowHearsOfIt) {
  cvars::mnk_mode() = true;
  Open();
  MnkInputDriver driver([] { return now += 10; });
  driver.OnWindowAvailable(window_.operator->());
  const auto poll = [&] {
    X_INPUT_STATE state;
    driver.GetState(0, &state);
    return int{state.gamepad.thumb_rx};
  };
  poll();
  ASSERT_TRUE(Hears("move 320,240"));
  for (const int distance : {7, -5, 12}) {
    desktop_.MovePointer(id_, {320 + distance, 240});
    // Polls before TakeAll, so the driver has to find the 7 pixels by asking where the cursor is.
    // The second poll must be 0, or the late report would count them again.
    EXPECT_EQ(poll(), 200 * distance);
    TakeAll();
    EXPECT_EQ(poll(), 0);
  }
}

TEST_F(MnkOnADesktop, AStillMouseMovesNothingWhereverTheWindowIs) {
  cvars::mnk_mode() = true;
  Open();
  // Puts the window's center about 80 pixels left of the screen, so the pointer is parked at the
  // edge instead. If the driver still measured from the center, a mouse at rest would tilt the
  // stick by about 16000 at each poll.
  SetWindowPos(static_cast<HWND>(window_->GetNativeWindowHandle()), nullptr, -400, 10, 0, 0,
               SWP_NOSIZE | SWP_NOZORDER);
  MnkInputDriver driver([] { return now += 10; });
  driver.OnWindowAvailable(window_.operator->());
  const auto poll = [&] {
    X_INPUT_STATE state;
    driver.GetState(0, &state);
    TakeAll();
    return int{state.gamepad.thumb_rx};
  };
  poll();
  poll();
  for (int i = 0; i < 5; ++i) EXPECT_EQ(poll(), 0);
}

}  // namespace
}  // namespace orvane::input::mnk
