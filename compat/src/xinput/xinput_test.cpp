/*
 * Drives the XInput calls with virtual pads that come, change and go between calls, and checks
 * ports, packet numbers, keystrokes and signals. The ports are static and outlive a test, so a new
 * pad gets port 0 again only because the calls drop pads that have gone. PadHistory is tested by
 * itself.
 */
#include <SDL3/SDL_events.h>
#include <compat/gamepad.h>
#include <gtest/gtest.h>
#include <libloaderapi.h>
#include <signal.h>
#include <xinput.h>

#include <chrono>
#include <optional>
#include <thread>
#include <vector>

#include "testing/virtual_pad.h"

namespace compat {
namespace {

using orvane::testing::VirtualPad;

TEST(XInput, RefusesWhatIsNoPortAndTellsEmptyOnes) {
  XINPUT_STATE state;
  XINPUT_KEYSTROKE keystroke;
  EXPECT_EQ(XInputGetState(3, &state), 1167u);
  EXPECT_EQ(XInputGetState(4, &state), 160u);
  EXPECT_EQ(XInputGetState(255, &state), 160u);
  EXPECT_EQ(XInputGetKeystroke(3, 0, &keystroke), 1167u);
  EXPECT_EQ(XInputGetKeystroke(4, 0, &keystroke), 160u);
  // 255 means any port, which only the keystroke call accepts; with nothing to tell it answers
  // 4306 (ERROR_EMPTY) even though no pad is there.
  EXPECT_EQ(XInputGetKeystroke(255, 0, &keystroke), 4306u);
}

TEST(XInput, APadKeepsItsPortAndCountsItsChanges) {
  std::optional<VirtualPad> first(std::in_place);
  VirtualPad second;
  XINPUT_STATE before, after;
  ASSERT_EQ(XInputGetState(1, &before), 0u);
  first.reset();
  EXPECT_EQ(XInputGetState(0, &after), 1167u);
  ASSERT_EQ(XInputGetState(1, &after), 0u);
  EXPECT_EQ(after.dwPacketNumber, before.dwPacketNumber);

  second.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  ASSERT_EQ(XInputGetState(1, &after), 0u);
  EXPECT_EQ(after.dwPacketNumber, before.dwPacketNumber + 1);
  XINPUT_KEYSTROKE keystroke;
  ASSERT_EQ(XInputGetKeystroke(255, 0, &keystroke), 0u);
  EXPECT_EQ(keystroke.VirtualKey, 0x5800);
  EXPECT_EQ(keystroke.UserIndex, 1);
  second.Release(SDL_GAMEPAD_BUTTON_SOUTH);
  ASSERT_EQ(XInputGetKeystroke(255, 0, &keystroke), 0u);
  EXPECT_EQ(keystroke.Flags, XINPUT_KEYSTROKE_KEYUP);
  // SDL numbers its joystick and gamepad events in this range, and the calls must leave none of
  // them in the queue.
  EXPECT_FALSE(SDL_HasEvents(0x600, 0x6FF));
}

TEST(XInput, APadThatGoesLetsGoOfWhatItHeld) {
  std::optional<VirtualPad> pad(std::in_place);
  pad->Press(SDL_GAMEPAD_BUTTON_DPAD_LEFT);
  XINPUT_KEYSTROKE keystroke;
  ASSERT_EQ(XInputGetKeystroke(255, 0, &keystroke), 0u);
  pad.reset();
  ASSERT_EQ(XInputGetKeystroke(255, 0, &keystroke), 0u);
  // The port's state was reset but its KeystrokeSource kept, so the source compares an empty pad
  // with the held button and gives the release.
  EXPECT_EQ(keystroke.VirtualKey, 0x5812);
  EXPECT_EQ(keystroke.Flags, XINPUT_KEYSTROKE_KEYUP);
  EXPECT_EQ(XInputGetKeystroke(0, 0, &keystroke), 1167u);
}

TEST(XInput, ThePadThatComesNextRepeatsNothingOfTheLast) {
  std::optional<VirtualPad> pad(std::in_place);
  pad->Press(SDL_GAMEPAD_BUTTON_SOUTH);
  XINPUT_KEYSTROKE keystroke;
  ASSERT_EQ(XInputGetKeystroke(0, 0, &keystroke), 0u);
  pad.reset();
  // No XInput call comes between, so a single one finds the old pad gone and puts the new one into
  // the same port.
  pad.emplace();
  std::this_thread::sleep_for(std::chrono::milliseconds(450));  // a repetition would be due
  ASSERT_EQ(XInputGetKeystroke(0, 0, &keystroke), 0u);
  EXPECT_EQ(keystroke.Flags, XINPUT_KEYSTROKE_KEYUP);
  EXPECT_EQ(XInputGetKeystroke(0, 0, &keystroke), 4306u);
}

// Nobody takes it while the window is minimised.
TEST(PadHistory, KeepsEachPressAndNoUnsteadyStick) {
  VirtualPad pad;
  PadHistory history;
  history.Take();
  for (int16_t i = 1; i <= 1000; ++i) pad.Move(SDL_GAMEPAD_AXIS_LEFTX, i);
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  pad.Release(SDL_GAMEPAD_BUTTON_SOUTH);
  std::vector<WORD> buttons;
  for (const PadHistory::Entry& entry : history.Take()) buttons.push_back(entry.state.wButtons);
  // The moves leave no more than the leading entry without buttons, while the press and the
  // release have one each, though nobody looked between them.
  EXPECT_EQ(buttons, (std::vector<WORD>{0, XINPUT_GAMEPAD_A, 0}));
}

TEST(XInput, OnlyTheOrdinalReportsGuide) {
  VirtualPad pad;
  pad.Press(SDL_GAMEPAD_BUTTON_GUIDE);
  const HMODULE module = LoadLibraryW(u"XInput1_4.dll");
  for (const LPCSTR name : {"XInputGetState", reinterpret_cast<LPCSTR>(100)}) {
    const auto get_state = reinterpret_cast<decltype(&XInputGetState)>(
        reinterpret_cast<void*>(GetProcAddress(module, name)));
    XINPUT_STATE state;
    ASSERT_EQ(get_state(0, &state), 0u);
    EXPECT_EQ(state.Gamepad.wButtons, name == reinterpret_cast<LPCSTR>(100) ? 0x0400 : 0);
  }
  FreeLibrary(module);
}

TEST(XInput, LeavesTheProgramItsSignals) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  XINPUT_STATE state;
  // SDL can install a SIGTERM handler that turns the signal into a quit event; the process would
  // then survive the raise.
  EXPECT_EXIT((XInputGetState(0, &state), raise(SIGTERM)), testing::KilledBySignal(SIGTERM), "");
}

}  // namespace
}  // namespace compat
