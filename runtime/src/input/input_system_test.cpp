/*
 * Checks how one input system combines several drivers, using fakes whose answers are fixed in
 * advance. SystemOf turns a list of answers into drivers in the same order, and the tests poll the
 * system as a game would. They pin down which result wins, how states merge, and what the
 * callbacks may do to a poll.
 */
#include <gtest/gtest.h>
#include <orvane/input/input_system.h>

#include <cstring>

namespace orvane::input {
namespace {

struct Answer {
  X_RESULT result;
  X_INPUT_STATE state = {};
};

class FixedDriver final : public InputDriver {
 public:
  explicit FixedDriver(const Answer& answer) : answer_(answer) {}
  X_STATUS Setup() override { return X_STATUS_SUCCESS; }
  X_RESULT GetCapabilities(uint32_t, uint32_t, X_INPUT_CAPABILITIES*) override {
    return answer_.result;
  }
  X_RESULT SetState(uint32_t, X_INPUT_VIBRATION*) override { return answer_.result; }
  X_RESULT GetKeystroke(uint32_t, uint32_t, X_INPUT_KEYSTROKE*) override { return answer_.result; }
  // The state is written even when the result is an error, so a test can tell whether a failed
  // driver's state is ignored. It is also written without a null check, so a system polled with
  // null has to pass a state of its own.
  X_RESULT GetState(uint32_t, X_INPUT_STATE* out) override {
    *out = answer_.state;
    return answer_.result;
  }

 private:
  Answer answer_;
};

InputSystem SystemOf(const std::vector<Answer>& answers) {
  std::vector<std::unique_ptr<InputDriver>> drivers;
  for (const Answer& answer : answers) drivers.push_back(std::make_unique<FixedDriver>(answer));
  return InputSystem(std::move(drivers));
}

TEST(InputSystem, AsksItsDriversInOrder) {
  // An error need not end the search: 1627 followed by 0 gives 0. Keystrokes differ in the last
  // row, where 4306 from the first driver stands although the second would answer 0.
  const struct {
    int line;
    std::vector<Answer> answers;
    X_RESULT result, keystroke_result;
  } kCases[] = {
      {__LINE__, {}, 1167, 1167},
      {__LINE__, {{1167}, {1167}}, 1167, 1167},
      {__LINE__, {{160}, {1167}}, 4306, 4306},
      {__LINE__, {{1627}, {0}}, 0, 0},
      {__LINE__, {{4306}, {0}}, 0, 4306},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.line);
    InputSystem system = SystemOf(c.answers);
    EXPECT_EQ(system.GetCapabilities(0, 0, nullptr), c.result);
    EXPECT_EQ(system.SetState(0, nullptr), c.result);
    EXPECT_EQ(system.GetState(0, nullptr), c.result);
    EXPECT_EQ(system.GetKeystroke(0, 0, nullptr), c.keystroke_result);
  }
}

TEST(InputSystem, MergesTheStatesOfThoseThatAnswer) {
  // Buttons are joined, 0x1000 and 0x0010 giving 0x1010, and each trigger takes its larger value.
  // Each stick axis takes the value farther from zero: -2000 beats 1000, and -32768 beats 32767,
  // which a 16-bit absolute value would get wrong. The tie of 3000 and -3000 stays 3000. The
  // middle driver fails, so its 0xFFFF must appear nowhere.
  InputSystem system = SystemOf({{0, {0x100, {0x1000, 40, 9, 1000, 3000, 32767, 0x100}}},
                                 {1167, {0xFFFF, {0xFFFF}}},
                                 {0, {0x0FF, {0x0010, 200, 8, -2000, -3000, -32768, 0xFF}}}});
  X_INPUT_STATE state;
  ASSERT_EQ(system.GetState(0, &state), 0u);
  // The bytes are compared as they lie in memory, high byte first. Packet numbers 0x100 and 0xFF
  // must be compared as numbers, since their swapped bytes would order them the other way.
  const uint8_t expected[] = {0,    0,    1,    0,    0x10, 0x10, 200, 9,
                              0xF8, 0x30, 0x0B, 0xB8, 0x80, 0,    1,   0};
  EXPECT_EQ(std::memcmp(&state, expected, sizeof state), 0);
}

TEST(InputSystem, FiltersChangeStatesSwallowKeystrokesAndMayRemoveThemselves) {
  InputSystem system = SystemOf({{0}});
  // The callback replaces itself while it is still running, then goes on to use its arguments. It
  // therefore acts on one poll: user 3 first reads buttons 3, and then 0.
  system.SetStateCallback([&](uint32_t user_index, X_INPUT_STATE& state) {
    system.SetStateCallback({});
    state.gamepad.buttons = static_cast<uint16_t>(user_index);
  });
  system.SetKeystrokeCallback([](uint32_t user_index, auto&) { return user_index == 1; });
  X_INPUT_STATE state;
  for (const uint16_t buttons : {3, 0}) {
    system.GetState(3, &state);
    EXPECT_EQ(state.gamepad.buttons, buttons);
  }
  X_INPUT_KEYSTROKE keystroke;
  EXPECT_EQ(system.GetKeystroke(0, 0, &keystroke), 0u);
  EXPECT_EQ(system.GetKeystroke(1, 0, &keystroke), 4306u);
}

}  // namespace
}  // namespace orvane::input
