/*
 * Types keys and checks what XInputGetState makes of them on port 0. The fixture has a test
 * desktop with one focused window; keys come through the desktop's Press or, by way of Tap,
 * straight from ReportKey. Polling uses taps up, so the number and order of the Poll calls matter.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <libloaderapi.h>
#include <winuser.h>
#include <xinput.h>

#include <vector>

#include "testing/virtual_pad.h"
#include "user/input.h"
#include "user/x11/testing/test_desktop.h"

namespace compat {
namespace {

using ::testing::ElementsAre;

// Outside 0 to 0xFFFF, so no set of buttons can be mistaken for it.
constexpr int kNotConnected = -1;

HWND OpenWindow() {
  const WNDCLASSEXW description{
      .cbSize = sizeof description, .lpfnWndProc = &DefWindowProcW, .lpszClassName = u"Keys"};
  RegisterClassExW(&description);
  return CreateWindowExW(0, u"Keys", u"Keys", WS_POPUP | WS_VISIBLE, 0, 0, 200, 100, nullptr,
                         nullptr, nullptr, nullptr);
}

int Poll(DWORD port = 0, decltype(&XInputGetState) get_state = &XInputGetState) {
  XINPUT_STATE state;
  return get_state(port, &state) == ERROR_SUCCESS ? state.Gamepad.wButtons : kNotConnected;
}

std::vector<int> PollTimes(size_t count) {
  std::vector<int> buttons(count);
  for (int& polled : buttons) polled = Poll();
  return buttons;
}

void Tap(BYTE key) {
  ReportKey({.key = key});
  ReportKey({.key = key, .is_down = false});
}

class KeyboardPad : public ::testing::Test {
 protected:
  void SetUp() override {
    // Without the focus port 0 is not connected, so no test may poll before this.
    ASSERT_TRUE(Await([&] { return GetFocus() == window_; }));
  }
  ~KeyboardPad() override { DestroyWindow(window_); }

  // Declared before window_, which needs it; the destructor destroys the window while the desktop
  // still stands.
  TestDesktop desktop_;
  const HWND window_ = OpenWindow();
};

TEST_F(KeyboardPad, ReportsEachTapOnceAndInOrder) {
  const std::pair<const char*, int> kKeys[] = {
      {"Up", 0x1},        {"Down", 0x2},     {"Left", 0x4},      {"Right", 0x8},
      {"Return", 0x1000}, {"space", 0x1000}, {"Escape", 0x2000}, {"BackSpace", 0x2000},
      {"q", 0x100},       {"f", 0x200}};
  std::string all;
  for (const auto& [key, button] : kKeys) all += std::string(key) + ' ';
  desktop_.Press(all);
  for (const auto& [key, button] : kKeys) {
    int seen = 0;
    ASSERT_TRUE(Await([&] { return (seen = Poll()) != 0; })) << key;
    EXPECT_EQ(seen, button) << key;
    ASSERT_TRUE(Await([&] { return Poll() == 0; })) << key;
  }

  // X has no binding and leaves no trace, while the two taps of Down stay apart, with a poll of 0
  // between them.
  for (const BYTE key : {BYTE{VK_DOWN}, BYTE{'X'}, BYTE{VK_DOWN}}) Tap(key);
  EXPECT_THAT(PollTimes(5), ElementsAre(2, 0, 2, 0, 0));
  for (int repetition = 0; repetition < 3; ++repetition) ReportKey({.key = VK_UP});
  EXPECT_THAT(PollTimes(4), ElementsAre(1, 1, 1, 1));
}

TEST_F(KeyboardPad, YieldsToPadsOtherWindowsAndTheGame) {
  EXPECT_EQ(Poll(), 0);
  EXPECT_EQ(Poll(1), kNotConnected);
  const FARPROC of_module = GetProcAddress(LoadLibraryW(u"xinput1_4.dll"), "XInputGetState");
  EXPECT_EQ(
      Poll(0, reinterpret_cast<decltype(&XInputGetState)>(reinterpret_cast<void*>(of_module))),
      kNotConnected);
  {
    const orvane::testing::VirtualPad pad;
    // The pad hides this tap but must also use it up: once the pad has gone, the next poll gives
    // 0, not A.
    Tap(VK_RETURN);
    EXPECT_THAT(PollTimes(2), ElementsAre(0, 0));
  }
  EXPECT_EQ(Poll(), 0);

  Tap(VK_RETURN);
  ReportFocus(nullptr);
  EXPECT_EQ(Poll(), kNotConnected);
  ReportFocus(window_);
  EXPECT_EQ(Poll(), 0);
}

TEST(KeyboardPadWithoutDisplay, IsNotConnected) {
  const HWND window = OpenWindow();
  // The window has the focus here, yet without a desktop the keyboard does not count as a pad.
  ASSERT_EQ(GetFocus(), window);
  Tap(VK_RETURN);
  EXPECT_EQ(Poll(), kNotConnected);
  DestroyWindow(window);
}

}  // namespace
}  // namespace compat
