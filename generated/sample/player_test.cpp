// What the sample's player has after its first run, the second one finds.
#include <gmock/gmock.h>

#include "testing/program_copy.h"
#include "user/x11/testing/test_desktop.h"

namespace sample {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

TEST(SamplePlayer, KeepsTheSaveTheSettingAndTheAchievement) {
  compat::TestDesktop desktop;
  orvane::testing::ProgramCopy program(VEYRA_PROGRAM);
  program.Stay();
  program.Start({.entry = orvane::testing::Entry::kSeen, .environment = "SDL_AUDIO_DRIVER=dummy"});
  ASSERT_TRUE(program.AwaitLog("Achievement unlocked: id=1"));
  // The badge at the left of the toast
  EXPECT_TRUE(program.RunUntil([&] {
    return std::ranges::count_if(desktop.Screenshot().pixels, [](uint32_t pixel) {
             return (pixel & 0xFFFFFF) == 0x4EA63A;
           }) > 500;
  }));
  ASSERT_TRUE(program.AwaitLog("Save: 'tour' is written"));
  EXPECT_THAT(program.Log(), HasSubstr("! 8 notifications were waiting, and a task has run."));
  EXPECT_THAT(program.Log(), HasSubstr("unlocked before this run: 0."));
  program.Signal(SIGKILL);
  program.Wait();

  std::filesystem::remove(program / "game/stay");
  ASSERT_EQ(program.Run(), 0);
  EXPECT_THAT(program.Log(),
              HasSubstr("'tour' with the score 1234; the profile has the volume 7."));
  EXPECT_THAT(program.Log(), HasSubstr("unlocked before this run: 1."));
  EXPECT_THAT(program.Log(), Not(HasSubstr("Achievement unlocked")));
  // Unasked, it makes no session and does not start the service that would advertise one.
  EXPECT_THAT(program.Log(), Not(HasSubstr("[LIFECYCLE]")));
  EXPECT_THAT(program.Log(), Not(HasSubstr("System-link discovery")));
}

}  // namespace
}  // namespace sample
