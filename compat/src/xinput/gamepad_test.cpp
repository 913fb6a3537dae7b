/*
 * Feeds made-up pads and clock readings to a KeystrokeSource and checks which keystroke, if any,
 * each call gives. Each case runs on a fresh source, so a step depends on those before it in its
 * case. Nothing sleeps, since the time is an argument.
 */
#include <compat/gamepad.h>
#include <gtest/gtest.h>

#include <vector>

namespace compat {
namespace {

TEST(Keystrokes, FollowThePadAndTheClock) {
  constexpr WORD kDown = 1, kUp = 2, kRepeat = 5;
  constexpr XINPUT_GAMEPAD kA = {0x1000}, kAAndB = {0x3000};
  struct Step {
    // The clock may wrap: from 0xFFFFFFF0 to 400 is 416 ms, more than the 400 that must have
    // passed before a first repetition. Later ones take more than 100, hence 401 and 502.
    uint32_t milliseconds;
    XINPUT_GAMEPAD pad;
    WORD key = 0;  // none
    WORD flags = 0;
  };
  const struct {
    int line;
    std::vector<Step> steps;
  } kCases[] = {
      {__LINE__,
       {{0, kA, 0x5800, kDown},
        {400, kA},
        {401, kA, 0x5800, kRepeat},
        {501, kA},
        {502, kA, 0x5800, kRepeat},
        {503, {}, 0x5800, kUp},
        {2000, {}}}},
      // The last press repeats, and any release ends that.
      {__LINE__,
       {{0, kAAndB, 0x5800, kDown},
        {0, kAAndB, 0x5801, kDown},
        {500, kAAndB, 0x5801, kRepeat},
        {500, kA, 0x5801, kUp},
        {5000, kA}}},
      // Nobody has asked for a while.
      {__LINE__, {{0, kA, 0x5800, kDown}, {500, {}, 0x5800, kUp}, {5000, {}}}},
      {__LINE__, {{0, kA, 0x5800, kDown}, {2000, kA}, {2016, {}, 0x5800, kUp}}},
      {__LINE__, {{0, kA, 0x5800, kDown}, {2000, kA}, {2400, kA}, {2401, kA, 0x5800, kRepeat}}},
      {__LINE__,
       {{0, kAAndB, 0x5800, kDown},
        {0, kAAndB, 0x5801, kDown},
        {5000, kA, 0x5801, kUp},
        {9000, {}, 0x5800, kUp}}},
      {__LINE__, {{0xFFFFFFF0, kA, 0x5800, kDown}, {0xFFFFFFF1, kA}, {400, kA, 0x5800, kRepeat}}},
      // Guide is not a key.
      {__LINE__, {{0, {0x0400}}, {0, {0x0600}, 0x5804, kDown}}},
      {__LINE__, {{0, {0, 31, 32}, 0x5807, kDown}, {0, {0, 31, 32}}}},
      {__LINE__,
       {{0, {0, 0, 0, 30000, 30000}, 0x5825, kDown},
        {0, {0, 0, 0, 30000, 0}, 0x5825, kUp},
        {0, {0, 0, 0, 30000, 0}, 0x5822, kDown}}},
      {__LINE__,
       {{0, {0, 0, 0, 19968, -19969}},
        {0, {0, 0, 0, 0, 0, -19970, -19970}, 0x5837, kDown},
        {0, {0, 0, 0, 0, 19969, -19970, -19970}, 0x5820, kDown}}},
  };
  for (const auto& c : kCases) {
    KeystrokeSource source;
    for (const Step& step : c.steps) {
      SCOPED_TRACE(testing::Message() << "line " << c.line << ", step " << &step - &c.steps[0]);
      // A call gives one keystroke at most, so two buttons that go down together take two steps
      // with the same time: first 0x5800, then 0x5801.
      const auto keystroke = source.Next(step.pad, 2, step.milliseconds);
      // Ends the whole test, since the steps after a wrong one would start from another state.
      ASSERT_EQ(keystroke.has_value(), step.key != 0);
      if (!keystroke) continue;
      EXPECT_EQ(keystroke->VirtualKey, step.key);
      EXPECT_EQ(keystroke->Flags, step.flags);
      EXPECT_EQ(keystroke->UserIndex, 2);
    }
  }
}

}  // namespace
}  // namespace compat
