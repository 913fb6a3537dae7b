/*
 * Checks the menu's filters from single polls up to real polling threads. The first tests feed
 * MenuInput made-up states and keystrokes and compare what is left for the game with the command
 * that waits. Later ones go through an InputSystem with virtual pads, where the order of
 * installing, opening and removing the filters counts. The last drives a whole NativeGameMenu
 * frame by frame.
 */
#include "menu/menu_input.h"

#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/input/input_system.h>
#include <orvane/kernel/xam/xam_module.h>

#include <atomic>
#include <cstring>
#include <memory>
#include <thread>
#include <vector>

#include "menu/native_game_menu.h"
#include "testing/temp_folder.h"
#include "testing/virtual_pad.h"
#include "ui/testing/dialog_test.h"

namespace veyra {
namespace {

using enum MenuCommand;
using orvane::input::X_INPUT_STATE;

TEST(MenuInput, PollsBecomeRequestsAndCommands) {
  constexpr int kOpen = -1;             // in the place of a user: the UI thread opens the menu
  constexpr uint16_t kAtRest = 0xFFFF;  // the whole pad, not only its buttons
  struct Poll {
    int user;
    uint16_t buttons = 0, seen = 0;
    MenuCommand command = kNone;
  };
  // Cases run from a closed menu. In the first, START alone passes, START + BACK with A shows only
  // A, and holding the two asks no second time. In the second, another user's START + BACK adds no
  // request, as the first is still unanswered. Where several buttons go down at once, as in
  // 0x3208, the direction wins because it stands first in the table; 0x3308 then adds only the
  // left shoulder. Users 4 and 255 share one pad, so the second A is no new press.
  const struct {
    // Names the failing case in the messages, as the polls alone would not.
    int line;
    std::vector<Poll> polls;
    int request_count;
  } kCases[] = {
      {__LINE__,
       {{0, 0x0010, 0x0010}, {0, 0x1030, 0x1000}, {0, 0x0030, 0}, {0, 0x1000, 0x1000}},
       1},
      {__LINE__, {{0, 0x30, 0}, {0, 0, 0}, {1, 0x30, 0}}, 1},
      {__LINE__,
       {{0, 0x30, 0}, {kOpen}, {0, 0x30, kAtRest}, {0, 0, kAtRest}, {0, 0x31, kAtRest, kBack}},
       1},
      {__LINE__,
       {{kOpen},
        {0, 0x3208, kAtRest, kRight},
        {0, 0x3208, kAtRest},
        {0, 0x3308, kAtRest, kPreviousTab}},
       0},
      // Each user has buttons of his own.
      {__LINE__,
       {{kOpen}, {0, 2, kAtRest, kDown}, {1, 0, kAtRest}, {0, 2, kAtRest}, {1, 2, kAtRest, kDown}},
       0},
      {__LINE__, {{0, 0x30, 0}, {kOpen}, {1, 0, kAtRest}, {0, 0x30, kAtRest}}, 1},
      {__LINE__, {{kOpen}, {4, 0x1000, kAtRest, kAccept}, {255, 0x1000, kAtRest}}, 0},
  };
  for (const auto& c : kCases) {
    int request_count = 0;
    MenuInput input([&] { ++request_count; });
    for (const Poll& poll : c.polls) {
      SCOPED_TRACE(testing::Message() << "line " << c.line << ", poll " << &poll - &c.polls[0]);
      if (poll.user == kOpen) {
        input.Open();
        continue;
      }
      // Sticks and triggers are not zero here, so the comparison also shows whether they were
      // cleared or left alone. The packet number 7 has to survive either way.
      X_INPUT_STATE state = {7, {poll.buttons, 1, 2, 3, 4, 5, 6}};
      input.FilterInputState(poll.user, state);
      const X_INPUT_STATE expected =
          poll.seen == kAtRest ? X_INPUT_STATE{7} : X_INPUT_STATE{7, {poll.seen, 1, 2, 3, 4, 5, 6}};
      EXPECT_EQ(std::memcmp(&state, &expected, sizeof state), 0);
      // Taken after each poll, so that a command is charged to the poll that made it.
      EXPECT_EQ(input.TakeCommand(), poll.command);
    }
    EXPECT_EQ(request_count, c.request_count) << "line " << c.line;
  }
}

TEST(MenuInput, TheGameNeverSeesWhatWasPressedForTheMenu) {
  constexpr uint16_t kB = 0x2000, kStart = 0x10, kBackButton = 0x20, kA = 0x1000;
  MenuInput input({});
  const auto poll = [&](uint16_t buttons) {
    X_INPUT_STATE state = {0, {buttons}};
    input.FilterInputState(0, state);
    return uint16_t{state.gamepad.buttons};
  };
  const auto reaches_game = [&](uint16_t key, uint16_t flags) {
    return !input.TakesKeystroke({.virtual_key = key, .flags = flags});
  };
  // A repeat carries the bit of a press too: 5 is 1 for down and 4 for repeat.
  constexpr uint16_t kKeyB = 0x5801, kKeyStart = 0x5814, kDown = 1, kUp = 2, kRepeat = 5;

  EXPECT_EQ(poll(kStart | kBackButton), 0);  // asks for the menu
  EXPECT_EQ(poll(kStart), 0);                // the thumbs let go one after the other
  EXPECT_FALSE(reaches_game(kKeyStart, kRepeat));
  input.Open();
  EXPECT_EQ(poll(0), 0);
  EXPECT_EQ(poll(kB), 0);
  EXPECT_EQ(input.TakeCommand(), kBack);
  // B is still down here and stays in taken_buttons, which is what hides it from now on.
  input.Close();
  EXPECT_FALSE(reaches_game(kKeyB, kDown)) << "the game asks for keystrokes after the state";
  EXPECT_EQ(poll(kB), 0);
  EXPECT_FALSE(reaches_game(kKeyB, kRepeat));
  // A was not pressed for the menu and passes while B is still hidden.
  EXPECT_EQ(poll(kB | kA), kA);
  EXPECT_EQ(poll(kA), kA);
  // B has already left taken_buttons; the release is hidden because its press was, as taken_keys
  // remembers.
  EXPECT_FALSE(reaches_game(kKeyB, kUp));
  EXPECT_EQ(poll(kB), kB);
  EXPECT_TRUE(reaches_game(kKeyB, kDown));
  EXPECT_TRUE(reaches_game(kKeyB, kUp));
}

// Follows keys whose press and release fall on different sides of the menu's opening or closing.
// The left trigger has no button bit, so only taken_keys can answer for it.
TEST(MenuInput, TheGameHearsGoUpWhatItHasHeardGoDown) {
  constexpr uint16_t kStart = 0x5814, kBackButton = 0x5815, kLeftTrigger = 0x5806;
  constexpr uint16_t kDown = 1, kUp = 2, kRepeat = 5;
  MenuInput input({});
  const auto reaches_game = [&](uint16_t key, uint16_t flags) {
    return !input.TakesKeystroke({.virtual_key = key, .flags = flags});
  };
  for (const uint16_t key : {kStart, kBackButton, kLeftTrigger}) {
    EXPECT_TRUE(reaches_game(key, kDown));
  }
  X_INPUT_STATE state = {0, {0x30}};
  input.FilterInputState(0, state);
  EXPECT_FALSE(reaches_game(kBackButton, kRepeat));
  // The repeat was hidden, but the press was heard before START + BACK was complete, so the
  // release has to come through.
  EXPECT_TRUE(reaches_game(kBackButton, kUp));
  input.Open();
  EXPECT_TRUE(reaches_game(kStart, kUp));
  EXPECT_TRUE(reaches_game(kLeftTrigger, kUp));

  EXPECT_FALSE(reaches_game(kLeftTrigger, kDown));
  input.Close();
  // The menu is closed and no button stands for the trigger; the bit from the hidden press alone
  // hides this.
  EXPECT_FALSE(reaches_game(kLeftTrigger, kRepeat));
  EXPECT_FALSE(reaches_game(kLeftTrigger, kUp));
  EXPECT_TRUE(reaches_game(kLeftTrigger, kDown));
}

TEST(MenuInput, APressIsOneCommandWhileAnotherPadIsPolled) {
  MenuInput input({});
  input.Open();
  const auto poll = [&](uint32_t user, uint16_t buttons) {
    X_INPUT_STATE state = {0, {buttons}};
    input.FilterInputState(user, state);
  };
  // Polls a second user at rest without pause. If the two shared their previous buttons, a held
  // press would look new again.
  const std::jthread other([&](std::stop_token stop) {
    while (!stop.stop_requested()) poll(1, 0);
  });
  int command_count = 0;
  for (int i = 0; i < 100'000; ++i) {
    // Fifty polls at rest, then fifty with DOWN held: 100,000 polls make 1000 presses.
    poll(0, i / 50 % 2 ? 2 : 0);
    command_count += input.TakeCommand() == kDown;
  }
  EXPECT_EQ(command_count, 1000);
}

TEST(MenuInput, TwoPadsDriveItFromTwoThreadsUntilItGoesInMidPoll) {
  using orvane::input::InputSystem;
  orvane::testing::VirtualPad pads[2];
  // Needed only while the system is created; the flags are put back right after.
  orvane::cvar::SetFlagByName("input_backend", "xinput");
  const auto owner = InputSystem::Create(/*tool_mode=*/false);
  orvane::cvar::ResetAllFlags();
  auto& system = static_cast<InputSystem&>(*owner);
  std::atomic<int> request_count = 0;
  auto input = std::make_shared<MenuInput>([&] { ++request_count; });
  InstallMenuFilters(system, input);

  std::atomic<int> poll_counts[2] = {};
  std::atomic<uint16_t> seen[2] = {};
  const auto poll = [&](std::stop_token stop, uint32_t user) {
    for (X_INPUT_STATE state; !stop.stop_requested(); std::this_thread::yield()) {
      if (system.GetState(user, &state) == 0) seen[user] = state.gamepad.buttons;
      // Counted after the poll, so whoever sees the count rise can rely on what that poll stored
      // in seen.
      ++poll_counts[user];
    }
  };
  const std::jthread pollers[] = {std::jthread(poll, 0), std::jthread(poll, 1)};
  const auto await_polls = [&] {
    for (const auto& count : poll_counts) {
      // The first of the three may have begun before the change being waited for; the other two
      // have not.
      for (const int start = count; count < start + 3;) std::this_thread::yield();
    }
  };

  pads[1].Press(SDL_GAMEPAD_BUTTON_START);
  pads[1].Press(SDL_GAMEPAD_BUTTON_BACK);
  await_polls();
  input->Open();
  await_polls();
  EXPECT_EQ(request_count, 1);
  // START and BACK were already down when the menu opened, so they are no command to it.
  EXPECT_EQ(input->TakeCommand(), kNone);
  // BACK stays down to the end, for the last check.
  pads[1].Release(SDL_GAMEPAD_BUTTON_START);
  for (int round = 0; round < 10; ++round) {
    pads[round % 2].Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
    // The second wait, with the button still held, must bring nothing more.
    for (const MenuCommand expected : {kDown, kNone}) {
      await_polls();
      EXPECT_EQ(input->TakeCommand(), expected);
      EXPECT_EQ(seen[0] | seen[1], 0);
    }
    pads[round % 2].Release(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
    await_polls();
  }

  // The pollers keep running while the filters and then the input go away.
  system.SetStateCallback({});
  system.SetKeystrokeCallback({});
  input->ForceClose();
  input.reset();
  await_polls();
  // Without the filters the game sees BACK, which the open menu had hidden.
  EXPECT_EQ(seen[1], orvane::input::X_INPUT_GAMEPAD_BACK);
}

TEST(MenuInput, ObeysNoPadThatAnswersAQuestionOverTheMenu) {
  using orvane::input::InputSystem;
  using orvane::kernel::xam::active_dialog_count;
  orvane::testing::VirtualPad pad;
  orvane::cvar::SetFlagByName("input_backend", "xinput");
  const auto owner = InputSystem::Create(/*tool_mode=*/false);
  orvane::cvar::ResetAllFlags();
  auto& system = static_cast<InputSystem&>(*owner);
  auto input = std::make_shared<MenuInput>([] {});
  InstallMenuFilters(system, input);
  input->Open();
  // Polls once with the button down and once with it up, and returns the command that waits after
  // both.
  const auto press = [&] {
    for (const bool is_down : {true, false}) {
      pad.Press(SDL_GAMEPAD_BUTTON_SOUTH, is_down);
      EXPECT_EQ(system.GetState(0, nullptr), 0u);
    }
    return input->TakeCommand();
  };
  // Stands for a question that is open over the menu.
  ++active_dialog_count;
  EXPECT_EQ(press(), kNone);
  pad.Press(SDL_GAMEPAD_BUTTON_DPAD_LEFT);  // and holds it until the question has gone
  EXPECT_EQ(system.GetState(0, nullptr), 0u);
  --active_dialog_count;
  // LEFT is still down in the first poll after the question; as a held button it must not become a
  // command.
  EXPECT_EQ(system.GetState(0, nullptr), 0u);
  EXPECT_EQ(input->TakeCommand(), kNone);
  EXPECT_EQ(press(), kAccept);
}

using MenuDialog = orvane::testing::DialogTest;

TEST_F(MenuDialog, LetsTheKeyboardGoOnlyWhileThereIsAPad) {
  using orvane::input::InputSystem;
  const orvane::testing::TempFolder folder;
  orvane::cvar::SetFlagByName("input_backend", "xinput");
  orvane::cvar::SetFlagByName("mnk_mode", "true");
  const auto system = InputSystem::Create(/*tool_mode=*/false);
  NativeGameMenu menu(&drawer_, nullptr, nullptr, static_cast<InputSystem*>(system.get()),
                      folder / "veyra.toml", folder.path(), {}, {});
  menu.Open();
  // Feeds the press and the release straight to the menu's input, with a frame after each to act
  // on it, so commands come even without a pad.
  const auto press = [&](uint16_t button) {
    for (const uint16_t buttons : {button, uint16_t{0}}) {
      X_INPUT_STATE state = {0, {buttons}};
      menu.input()->FilterInputState(0, state);
      Frame();
    }
    return orvane::cvar::GetFlagValue("mnk_mode");
  };
  constexpr uint16_t kRightShoulder = 0x200, kDownButton = 2, kRightButton = 8;
  press(kRightShoulder);
  press(kRightShoulder);
  EXPECT_EQ(press(kDownButton), "true");
  {
    // Lives only in this block: within it the mode can be switched off and on again, and after it
    // the same press changes nothing.
    const orvane::testing::VirtualPad pad;
    EXPECT_EQ(press(kRightButton), "false");
    EXPECT_EQ(press(kRightButton), "true");
  }
  EXPECT_EQ(press(kRightButton), "true");
}

}  // namespace
}  // namespace veyra
