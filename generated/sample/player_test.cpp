// What the sample's player has after its first run, the second one finds.
#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <vector>

#include "testing/program_copy.h"
#include "user/x11/testing/test_desktop.h"

namespace sample {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

// It shows for five seconds, in which a starved machine may paint nothing. So it is missing only
// when several pictures of that time lack it.
void ExpectToast(const compat::TestDesktop& desktop, orvane::testing::ProgramCopy& program) {
  using Clock = std::chrono::steady_clock;
  Clock::time_point still_locked;
  ASSERT_TRUE(program.RunUntil([&] {
    const Clock::time_point now = Clock::now();
    if (program.Log().find("Achievement unlocked: id=1") != std::string::npos) return true;
    still_locked = now;
    return false;
  }));
  constexpr uint32_t kBadgeColor = 0xFF4EA63A;
  int pictures_without = 0;
  for (std::vector<uint32_t> previous;;) {
    std::vector<uint32_t> pixels = desktop.Screenshot().pixels;
    if (std::ranges::count(pixels, kBadgeColor) > 500) return;
    if (Clock::now() > still_locked + std::chrono::seconds(5)) break;
    pictures_without += pixels != previous;
    previous = std::move(pixels);
  }
  EXPECT_LT(pictures_without, 8) << "There is no toast.";
}

TEST(SamplePlayer, KeepsTheSaveTheSettingAndTheAchievement) {
  compat::TestDesktop desktop;
  orvane::testing::ProgramCopy program(VEYRA_PROGRAM);
  program.Stay();
  program.Start({.entry = orvane::testing::Entry::kSeen, .environment = "SDL_AUDIO_DRIVER=dummy"});
  ExpectToast(desktop, program);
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
