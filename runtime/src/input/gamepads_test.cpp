// Virtual pads through the exports, with each of the two gamepad drivers.
#include <SDL3/SDL_audio.h>
#include <SDL3/SDL_hints.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/log.h>
#include <orvane/input/ui_request.h>
#include <orvane/input/xinput/xinput_input_driver.h>
#include <orvane/kernel/export.h>
#include <orvane/kernel/xam/xam_input.h>
#include <orvane/kernel/xam/xam_module.h>

#include <array>
#include <chrono>
#include <cstring>
#include <list>
#include <optional>
#include <random>
#include <semaphore>
#include <thread>

#include "input/testing/input_runtime.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/virtual_pad.h"

namespace orvane::input {
namespace {

using testing::InputRuntime;
using testing::VirtualPad;

// Runs each test once per driver, whose name is the parameter. The member game_ is built before
// the pads that a test body declares and destroyed after them, so the tests plug pads into a
// running game.
class GamepadsTest : public ::testing::TestWithParam<std::string_view> {
 protected:
  // The first poll has the events pumped.
  uint64_t Poll(uint32_t user) {
    game_.GetState(user);
    return game_.GetState(user);
  }
  const X_INPUT_STATE& state() const { return game_.records->state; }

  InputRuntime game_{GetParam()};
};

// What the game has to see of one pad.
struct ModelPad {
  void Play(std::mt19937& random) {
    // Indexed by SDL's button number. Entry 5 is the guide button, which the model expects to
    // change nothing while guide_button is off.
    constexpr uint16_t kBits[] = {0x1000, 0x2000, 0x4000, 0x8000, 0x20, 0, 0x10, 0x40,
                                  0x80,   0x100,  0x200,  1,      2,    4, 8};
    if (const int button = random() % 30; button < 15) {
      const bool is_down = random() % 2;
      pad.Press(button, is_down);
      const int buttons = bytes[0] << 8 | bytes[1];
      Put(0, is_down ? buttons | kBits[button] : buttons & ~kBits[button]);
    } else if (const int axis = random() % 6; axis < 4) {
      // One draw in eight is an extreme: 0x8000 becomes -32768 and 0x7FFF is 32767.
      const auto value = static_cast<int16_t>(random() % 8 ? random() : 0x8000 - random() % 2);
      pad.Move(axis, value);
      // SDL counts the vertical axes downwards and the guest upwards. -1 - value turns -32768 into
      // 32767, where a plain minus would give 32768, which does not fit into 16 bits.
      Put(4 + 2 * axis, axis % 2 ? -1 - value : value);
    } else {
      const int pull = random() % 256;
      // Aims at the middle of the 256 raw values that make up one pull, which leaves room for
      // rounding on the way: a pull of 0 is sent as -32640, one of 255 as 32640.
      pad.Move(axis, static_cast<int16_t>(pull * 256 + 128 - 32768));
      bytes[axis - 2] = static_cast<uint8_t>(pull);
    }
  }
  void Put(int offset, int value) {
    bytes[offset] = static_cast<uint8_t>(value >> 8);
    bytes[offset + 1] = static_cast<uint8_t>(value);
  }

  VirtualPad pad;
  // Twelve bytes as they lie in guest memory, high byte first. The vertical sticks rest at -1
  // because -1 - 0 is what Play expects of a centred one.
  std::array<uint8_t, 12> bytes = {0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 0, 0, 0xFF, 0xFF};
};

TEST_P(GamepadsTest, ARandomScriptEqualsAModel) {
  std::mt19937 random(1);
  std::array<std::optional<ModelPad>, 4> ports;
  // Only taken ports are asked: an empty one would be left alone for a while.
  for (int step = 0; step < testing::Rounds(10'000, 100'000); ++step) {
    SCOPED_TRACE(step);
    const auto free = std::ranges::find_if(ports, [](const auto& port) { return !port; });
    auto port = ports.begin() + random() % 4;
    if (!*port) {
      // A new pad is expected at the lowest free port: with 1 and 3 free and 3 drawn, it is
      // modelled at 1.
      port = free;
      port->emplace();
      // SDL reports an axis only once it has moved.
      for (const int16_t value : {20000, 0}) {
        for (int axis = 0; axis < 4; ++axis) (*port)->pad.Move(axis, value);
        Poll(port - ports.begin());
      }
    } else if (random() % 100 == 0) {
      port->reset();
      game_.Call(__imp__XamInputGetKeystroke, {0, 0, game_.AddressOf(&game_.records->keystroke)});
      continue;
    } else if (free == ports.end() && random() % 100 == 0) {
      // With four ports taken, a fifth pad must change none of them. It is gone again before the
      // comparison below.
      VirtualPad fifth;
      fifth.Press(SDL_GAMEPAD_BUTTON_SOUTH);
      Poll(0);
    } else {
      (*port)->Play(random);
    }
    for (uint32_t user = 0; user < 4; ++user) {
      if (!ports[user]) continue;
      ASSERT_EQ(Poll(user), 0u);
      ASSERT_EQ((std::bit_cast<std::array<uint8_t, 12>>(state().gamepad)), ports[user]->bytes);
    }
  }
}

TEST_P(GamepadsTest, APadHasCapabilitiesKeystrokesAndMotors) {
  uint32_t motors = 0;
  VirtualPad first, pad([&](uint16_t left, uint16_t right) { motors = left << 16 | right; });
  auto& records = *game_.records;
  ASSERT_EQ(Poll(1), 0u);
  ASSERT_EQ(game_.Call(__imp__XamInputGetCapabilitiesEx,
                       {9, 1, 3, game_.AddressOf(&records.capabilities)}),
            0u);
  std::array<uint8_t, 20> capabilities;
  capabilities.fill(0xFF);
  // Type 1, subtype 1, no flags, then the button mask 0xF3FF. Bit 0x0400, which the guide button
  // sets when allowed, is not in it.
  std::ranges::copy(std::array<uint8_t, 5>{1, 1, 0, 0, 0xF3}, capabilities.begin());
  EXPECT_EQ((std::bit_cast<std::array<uint8_t, 20>>(records.capabilities)), capabilities);

  records.vibration = {0x1234, 0xFFFF};
  EXPECT_EQ(game_.Call(__imp__XamInputSetState, {1, 0, game_.AddressOf(&records.vibration)}), 0u);
  EXPECT_EQ(motors, 0x1234FFFFu);

  const uint32_t packet_number = state().packet_number;
  pad.Press(SDL_GAMEPAD_BUTTON_START);
  Poll(1);
  EXPECT_EQ(state().packet_number, packet_number + 1);
  const auto get_keystroke = [&] {
    // The word is both input and output of the export, so the user is set again before each call.
    records.word = 1;
    return game_.Call(__imp__XamInputGetKeystrokeEx,
                      {game_.AddressOf(&records.word), 0, game_.AddressOf(&records.keystroke)});
  };
  ASSERT_EQ(get_keystroke(), 0u);
  // Virtual key 0x5814, no character, flag 1, user 1 and HID code 0, in the big-endian layout of
  // the record.
  EXPECT_EQ((std::bit_cast<std::array<uint8_t, 8>>(records.keystroke)),
            (std::array<uint8_t, 8>{0x58, 0x14, 0, 0, 0, 1, 1, 0}));
  EXPECT_EQ(get_keystroke(), 4306u);  // games read until there is none
}

TEST_P(GamepadsTest, TheGameHearsNothingWhileTheSystemAsksItsUser) {
  VirtualPad pad;
  Poll(0);
  const auto press = [&](bool is_down) {
    pad.Press(SDL_GAMEPAD_BUTTON_SOUTH, is_down);
    EXPECT_EQ(Poll(0), 0u);
    return std::pair<int, int>(state().gamepad.buttons,
                               game_.Call(__imp__XamInputGetKeystroke,
                                          {0, 0, game_.AddressOf(&game_.records->keystroke)}));
  };
  // Stands for an open dialog: the poll still succeeds, yet shows no buttons and yields no
  // keystroke, while an absent user is still reported as absent with 1167.
  ++kernel::xam::active_dialog_count;
  EXPECT_EQ(press(true), std::pair(0, 4306));
  EXPECT_EQ(press(false), std::pair(0, 4306));
  EXPECT_EQ(
      game_.Call(__imp__XamInputGetKeystroke, {1, 0, game_.AddressOf(&game_.records->keystroke)}),
      1167u);
  --kernel::xam::active_dialog_count;
  EXPECT_EQ(press(true), std::pair(0x1000, 0));
}

TEST_P(GamepadsTest, MotorsStopWhenTheGameHasEnded) {
  uint32_t motors = 0;
  VirtualPad pad([&](uint16_t left, uint16_t right) { motors = left << 16 | right; });
  ASSERT_EQ(Poll(0), 0u);
  X_INPUT_VIBRATION vibration = {1, 2};
  ASSERT_EQ(game_.input().SetState(0, &vibration), 0u);
  ASSERT_EQ(motors, 0x00010002u);
  // The pad stays plugged in, so the zero has to come from the detaching itself.
  game_.input().DetachWindow();
  EXPECT_EQ(motors, 0u);
}

TEST_P(GamepadsTest, ThePadThatComesNextRunsNoMotorsOfTheLast) {
  const VirtualPad first;
  std::optional<VirtualPad> pad(std::in_place);
  ASSERT_EQ(Poll(1), 0u);
  X_INPUT_VIBRATION vibration = {1, 2};
  ASSERT_EQ(game_.input().SetState(1, &vibration), 0u);
  game_.input().RestMotors(true);
  // The exchange happens while the motors rest, and the first pad keeps port 0 taken, so the new
  // one comes to port 1, where the speeds 1 and 2 were set. Ending the rest must not send them to
  // it.
  pad.reset();
  uint32_t motors = 0;
  pad.emplace([&](uint16_t left, uint16_t right) { motors = left << 16 | right; });
  game_.input().RestMotors(false);
  EXPECT_EQ(motors, 0u);
}

TEST_P(GamepadsTest, KeysAndTheSilentPadAreNoGamepads) {
  cvar::SetFlagByName("mnk_mode", "true");
  {
    const VirtualPad pad;
    Poll(0);
    EXPECT_TRUE(game_.input().HasGamepad());
  }
  // User 0 still gets an answer with the pad gone, from a driver that HasGamepad passes over
  // because it does not serve gamepads.
  EXPECT_EQ(Poll(0), 0u);
  EXPECT_FALSE(game_.input().HasGamepad());
}

TEST_P(GamepadsTest, GuideNeedsItsSetting) {
  for (const bool is_allowed : {false, true}) {
    cvars::guide_button() = is_allowed;
    VirtualPad pad;
    Poll(0);
    pad.Press(SDL_GAMEPAD_BUTTON_GUIDE);
    Poll(0);
    EXPECT_EQ(state().gamepad.buttons, is_allowed ? 0x0400 : 0);
  }
}

TEST_P(GamepadsTest, AButtonEndsReleasedHoweverManyThreadsPoll) {
  VirtualPad pad;
  Poll(0);
  std::list<std::jthread> pollers;
  for (int i = 0; i < 4; ++i) {
    // Each thread polls into its own record and past the exports, since the record in guest memory
    // is shared with Poll.
    pollers.emplace_back([&](std::stop_token stop) {
      for (X_INPUT_STATE state; !stop.stop_requested();) game_.input().GetState(0, &state);
    });
  }
  std::optional<VirtualPad> other;
  for (int i = 0; i < testing::Rounds(2000, 200'000); ++i) {
    pad.Press(SDL_GAMEPAD_BUTTON_SOUTH, i % 2 == 0);
    SDL_PumpEvents();
    if (i % 100 == 0) other ? other.reset() : void(other.emplace());
    // Odd steps release the button, so steps 3, 7 and so on are checked right after a release; the
    // count of rounds is even, so the loop also ends on one.
    if (i % 4 != 3) continue;
    // Whichever thread has taken the release, no poll gets ahead of it.
    ASSERT_EQ(Poll(0), 0u);
    ASSERT_EQ(state().gamepad.buttons, 0) << i;
  }
  pollers.clear();
  ASSERT_EQ(Poll(0), 0u);
  EXPECT_EQ(state().gamepad.buttons, 0);
}

INSTANTIATE_TEST_SUITE_P(Backends, GamepadsTest, ::testing::Values("sdl", "xinput"));

TEST(SdlDriver, TakesOverThePadThatTheLauncherUsed) {
  VirtualPad pad;
  XINPUT_STATE host_state;
  ASSERT_EQ(XInputGetState(0, &host_state), 0u);
  InputRuntime game;
  game.GetState(0);
  pad.Press(SDL_GAMEPAD_BUTTON_EAST);
  game.GetState(0);
  game.GetState(0);
  EXPECT_EQ(game.records->state.gamepad.buttons, 0x2000);
  EXPECT_EQ(game.GetState(1), 1167u);
}

TEST(SdlDriver, StopsTheMotorsOfAPadThatOthersKeepOpen) {
  uint32_t motors = 0;
  VirtualPad pad([&](uint16_t left, uint16_t right) { motors = left << 16 | right; });
  InputRuntime game;
  X_INPUT_VIBRATION vibration = {1, 2};
  ASSERT_EQ(game.input().SetState(0, &vibration), 0u);
  ASSERT_EQ(motors, 0x00010002u);
  // The game lives on to the end of the test, so the zero must come from the close request and not
  // from a destructor.
  game.window->SendCloseRequest();
  EXPECT_EQ(motors, 0u);
}

TEST(Motors, RunInTheNextGameAlsoWhenTheLastEndedDuringAQuestion) {
  uint32_t motors = 0;
  VirtualPad pad([&](uint16_t left, uint16_t right) { motors = left << 16 | right; });
  for (int start = 0; start < 2; ++start) {
    InputRuntime game;
    X_INPUT_VIBRATION vibration = {1, 2};
    ASSERT_EQ(game.input().SetState(0, &vibration), 0u);
    EXPECT_EQ(motors, 0x00010002u);
    // Leaves the motors at rest when the first game ends; the second can run them because
    // InputSystem::Setup lifts the rest.
    game.input().RestMotors(true);
  }
}

TEST(SdlDriver, ShowsAnIdlePadWhileAnOverlayHasTheInput) {
  InputRuntime game;
  bool is_active = true;
  game.input().SetActiveCallback([&] { return is_active; });
  VirtualPad pad;
  game.GetState(0);
  pad.Press(SDL_GAMEPAD_BUTTON_SOUTH);
  game.GetState(0);
  const X_INPUT_STATE& state = game.records->state;
  const uint32_t first = state.packet_number;
  const struct {
    bool is_active;
    // The changes are counted from the packet number after the press. Going idle is one change and
    // coming back another, while a repeated poll adds none; the press turns up as a keystroke
    // once, after the overlay has let go.
    uint32_t changes, keystroke_result;
  } rows[] = {{false, 1, 4306}, {false, 1, 4306}, {true, 2, 0}, {true, 2, 4306}};
  for (const auto& row : rows) {
    is_active = row.is_active;
    game.GetState(0);
    EXPECT_EQ(state.packet_number, first + row.changes);
    EXPECT_EQ(state.gamepad.buttons, is_active ? 0x1000 : 0);
    EXPECT_EQ(
        game.Call(__imp__XamInputGetKeystroke, {0, 0, game.AddressOf(&game.records->keystroke)}),
        row.keystroke_result);
  }
}

TEST(SdlDriver, HearsNoEventsOnceItsWindowIsGone) {
  VirtualPad pad;
  for (const bool is_closed : {false, true}) {
    std::optional<InputRuntime> game(std::in_place);
    std::jthread([&] { game->GetState(0); }).join();  // leaves a pump queued
    if (is_closed) game->window->SendCloseRequest();
    game.reset();
    pad.Press(SDL_GAMEPAD_BUTTON_SOUTH, is_closed);
    SDL_PumpEvents();  // the address sanitizer judges
  }
}

TEST(SdlDriver, ClosesItsWindowWhileAnotherThreadWaitsForASoundServer) {
  InputRuntime game;
  SDL_SetHint(SDL_HINT_AUDIO_DRIVER, "dummy");
  ASSERT_TRUE(compat::StartSdl(SDL_INIT_AUDIO)) << SDL_GetError();
  SDL_ResetHint(SDL_HINT_AUDIO_DRIVER);
  // SDL destroys what is left of its streams when its audio ends, and waits here meanwhile.
  struct Server {
    std::binary_semaphore is_asked{0}, answers{0};
    bool has_answered = false;
  } server;
  const auto ask = [](void*, void* value) {
    auto& server = *static_cast<Server*>(value);
    server.is_asked.release();
    // The answer comes only after SendCloseRequest has returned. If closing waited for the audio
    // thread, both would stand still until the minute is over, and has_answered would be false
    // instead of the test hanging.
    server.has_answered = server.answers.try_acquire_for(std::chrono::minutes(1));
  };
  const SDL_AudioSpec format = {SDL_AUDIO_F32LE, 2, 48'000};
  SDL_AudioStream* const stream = SDL_CreateAudioStream(&format, &format);
  // The callback runs as the cleanup of this property, on the thread that ends the audio and so
  // destroys the stream.
  ASSERT_TRUE(SDL_SetPointerPropertyWithCleanup(SDL_GetAudioStreamProperties(stream), "server",
                                                &server, ask, nullptr));

  std::jthread audio([] { compat::QuitSdl(SDL_INIT_AUDIO); });
  // Closing starts only when the audio thread is known to be inside the callback.
  server.is_asked.acquire();
  game.window->SendCloseRequest();
  server.answers.release();
  audio.join();
  EXPECT_TRUE(server.has_answered) << "the window has waited for the server";
}

TEST(UIRequest, IsQueuedOnceAndNeverWaitedFor) {
  testing::InputRuntime game("none");
  ui::WindowedAppContext& context = game.window->app_context();
  UIRequest request;
  int runs = 0;
  static uint64_t now;
  request.Open(
      context, [&] { ++runs; }, [] { return now; });
  for (const int expected : {1, 2, 2}) {
    now += 1000;
    // The thread is joined before the queue runs, so a Make that waited for the UI thread would
    // never return. A million calls lead to one run.
    std::jthread([&] {
      for (int i = 0; i < 1'000'000; ++i) request.Make();
    }).join();
    // True first in the third round, where the request has been made already: closing it must keep
    // it from running, so the count stays 2.
    if (runs == 2) request.Close();
    context.ExecutePendingFunctionsFromUIThread(false);
    EXPECT_EQ(runs, expected);
  }
}

// The UI thread hears its window, and quits, only when it finds its queue empty.
TEST(UIRequest, LetsTheQueueRunEmptyHoweverFastTheGamePolls) {
  constexpr int kEndless = 200;
  testing::InputRuntime game("none");
  ui::WindowedAppContext& context = game.window->app_context();
  UIRequest requests[2];
  const auto poll = [&] {
    std::jthread([&] {
      for (UIRequest& request : requests) request.Make();
    }).join();
  };
  static uint64_t now;
  int runs = 0;
  for (UIRequest& request : requests) {
    request.Open(
        context,
        [&] {
          // Each run makes both requests again while the clock stands still. They must not run
          // before it moves on, hence 2 runs and then 4; the limit lets a failure end near 200
          // rather than never.
          if (++runs < kEndless) poll();
        },
        [] { return now; });
  }
  for (const int expected : {2, 4}) {
    now += 1000;
    poll();
    context.ExecutePendingFunctionsFromUIThread(false);
    EXPECT_EQ(runs, expected);
  }
}

TEST(XinputDriver, LeavesAnEmptyPortAloneForAWhile) {
  static uint64_t now;
  now = 5000;
  xinput::XinputInputDriver driver([] { return now; });
  ASSERT_EQ(driver.Setup(), X_STATUS_SUCCESS);
  X_INPUT_STATE state;
  X_INPUT_CAPABILITIES capabilities;
  X_INPUT_KEYSTROKE keystroke;
  EXPECT_EQ(driver.GetState(4, &state), 160u);
  EXPECT_EQ(driver.GetState(0, &state), 1167u);
  VirtualPad pad;
  // The port was found empty at 5000. At 6099 it is still reported so although a pad is there, and
  // at 6100 it is asked again, so the calls in between must not prolong the wait.
  now += 1099;
  EXPECT_EQ(driver.GetState(0, &state), 1167u);
  EXPECT_EQ(driver.GetCapabilities(0, 0, &capabilities), 1167u);
  EXPECT_EQ(driver.GetKeystroke(0, 0, &keystroke), 4306u);
  now += 1;
  EXPECT_EQ(driver.GetState(0, &state), 0u);
}

TEST(InputExports, MapUsersAndCheckTheirArguments) {
  InputRuntime game("none");
  auto& records = *game.records;
  const uint32_t state = game.AddressOf(&records.state), word = game.AddressOf(&records.word);
  const uint32_t keystroke = game.AddressOf(&records.keystroke);
  // User 3 is not connected here, yet succeeds with the flag 0x40000000, and so do the users 0xFF
  // and 0x1FF: these reach user 0.
  const struct {
    int line;
    PPCFunc* function;
    std::array<uint32_t, 3> arguments;
    // Compared as the whole 64-bit register: a failure such as 0x8007048F arrives sign-extended,
    // with 1167 as 0x48F in its low half.
    uint64_t result;
  } kCases[] = {
      {__LINE__, __imp__XamInputGetState, {0x1FF, 0, state}, 0},
      {__LINE__, __imp__XamInputGetState, {3, 0x40000000, state}, 0},
      {__LINE__, __imp__XamInputGetState, {3, 0, state}, 1167},
      {__LINE__, __imp__XamInputGetState, {0, 2, state}, 1167},
      {__LINE__, __imp__XamInputGetState, {0, 0x100, 0}, 0},
      {__LINE__, kernel::ExportShim<kernel::xam::XamInputGetState>, {0, 3, state}, 0},
      {__LINE__, __imp__XamInputGetCapabilities, {0, 0, 0}, 160},
      {__LINE__, __imp__XamInputSetState, {0xFF, 2, state}, 0},
      {__LINE__, __imp__XamInputSetState, {1, 0, 0}, 160},
      {__LINE__, __imp__XamInputGetKeystroke, {0, 2, 0}, 160},
      {__LINE__, __imp__XamInputGetKeystroke, {0, 0, keystroke}, 4306},
      {__LINE__, __imp__XamInputGetKeystrokeEx, {0, 0, keystroke}, 160},
      {__LINE__, __imp__XamUserGetDeviceContext, {0xFF, 0, word}, 0},
      {__LINE__, __imp__XamUserGetDeviceContext, {1, 0, word}, 0xFFFFFFFF8007048F},
      {__LINE__, __imp__XamUserGetDeviceContext, {0, 0, 0}, 0xFFFFFFFF80070057},
      {__LINE__, __imp__XamResetInactivity, {7}, 7},
      {__LINE__, __imp__XamEnableInactivityProcessing, {7}, 0},
  };
  for (const auto& [line, function, arguments, result] : kCases) {
    EXPECT_EQ(game.Call(function, {arguments[0], arguments[1], arguments[2]}), result)
        << "line " << line;
  }

  records.word = 0xFF;
  // A wrong user index is planted in the record, so a copy of it into the word after a failed call
  // would show.
  records.keystroke.user_index = 2;
  EXPECT_EQ(game.Call(__imp__XamInputGetKeystrokeEx, {word, 0, keystroke}), 4306u);
  EXPECT_EQ(records.word, 0xFFu) << "no keystroke names a user";

  for (int i = 0; i < 16; ++i) game.GetState(0);
  const testing::CapturedLog log(log::krnl_category());
  for (int i = 0; i < 600; ++i) game.GetState(0);
  EXPECT_EQ(log.lines().size(), 2u);
}

}  // namespace
}  // namespace orvane::input
