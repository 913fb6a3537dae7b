// The sample game as a newcomer runs it: always to its end, always with the same picture.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <string>

#include "testing/expected_picture.h"
#include "testing/long_tests.h"
#include "testing/program_copy.h"
#include "testing/temp_folder.h"
#include "tune.h"

namespace sample {
namespace {

using orvane::testing::Entry;
using orvane::testing::ProgramCopy;
using orvane::testing::ReadText;
using ::testing::HasSubstr;
using ::testing::Not;

TEST(Sample, ShowsEverythingAndEnds) {
  ProgramCopy program(VEYRA_PROGRAM);
  // Even rounds run plainly, odd ones with scribble_heap, where a game that counted on new memory
  // being empty would draw something else.
  for (int round = 0; round < orvane::testing::Rounds(2, 200); ++round) {
    SCOPED_TRACE(round);
    // Otherwise the picture of the round before could pass for this one's.
    std::filesystem::remove(program / "sample.png");
    ASSERT_EQ(program.Run({.arguments = round % 2 ? "--scribble_heap" : ""}), 0);
    const std::string log = program.Log();
    ASSERT_THAT(log, HasSubstr("The game ended with code 100\n"));
    EXPECT_THAT(log, HasSubstr("9 of 9 draws exported their angles"));
    EXPECT_THAT(log, Not(HasSubstr("[error]")));
    ASSERT_EQ(FindFault(LoadPicture(program / "sample.png")), "");
    EXPECT_THAT(program.Output(), HasSubstr((program.path() / "sample.png").string() + "\n"));
  }
}

TEST(Sample, ReadsAndShakesAPad) {
  const std::filesystem::path programs = std::filesystem::path(VEYRA_PROGRAM).parent_path();
  ProgramCopy program(programs / "veyra_with_pad");
  // 4660 is 0x1234, which the log shows as the stick's position.
  orvane::testing::WriteText(program / "script", "press 0\nmove 0 4660\n");
  ASSERT_EQ(program.Run(
                {.environment = "VEYRA_PAD_SCRIPT=script", .arguments = "--input_backend xinput"}),
            0);
  EXPECT_THAT(program.Log(),
              HasSubstr("holds the buttons 1000, the stick at 1234; keystroke 5800."));
  // Both lines are matched as one text, so the motors have to stop directly after they ran.
  EXPECT_THAT(program.Output(), HasSubstr("motors 4000 8000\nmotors 0000 0000\n"));
}

TEST(Sample, PlaysItsTuneUntilItIsTerminated) {
  ProgramCopy program(VEYRA_PROGRAM);
  ASSERT_EQ(program.Run({.entry = Entry::kWithSound, .environment = "SDL_AUDIO_DRIVER=none"}), 0);
  EXPECT_THAT(program.Log(), HasSubstr("there is no sound device"));

  program.Stay();
  // The file is made beforehand, as file_size throws for one that is missing.
  orvane::testing::WriteText(program / "sound", "");
  // SDL's disk driver writes the samples to this file instead of playing them.
  program.Start({.entry = Entry::kWithSound,
                 .environment = "SDL_AUDIO_DRIVER=disk SDL_AUDIO_DISK_OUTPUT_FILE=sound"});
  ASSERT_TRUE(
      program.RunUntil([&] { return std::filesystem::file_size(program / "sound") >= 1'200'000; }));
  program.Signal(SIGTERM);
  // 128 + 15 = 143, by which shells tell of an end by SIGTERM.
  ASSERT_EQ(program.Wait(), 128 + SIGTERM);
  // Where the game was late, whole frames are silent.
  const std::string sound = ReadText(program / "sound");
  const std::vector<float> tune = ComposeTune();
  size_t position = 0;
  float frame[256][6];
  // Takes whole blocks of 256 samples in six channels, 6,144 bytes each; a block cut off at the
  // end is left out.
  for (size_t offset = 0; offset + sizeof frame <= sound.size() && position < tune.size() / 2;
       offset += sizeof frame) {
    std::memcpy(frame, &sound[offset], sizeof frame);
    // A silent block is passed over without moving the position, since the tune goes on after it
    // where it stopped.
    if (std::ranges::all_of(frame, [](const float* samples) { return samples[0] == 0; })) continue;
    for (const float* samples : frame) {
      ASSERT_NEAR(samples[0], tune[position++], 0.005) << position;
      ASSERT_EQ(samples[1], samples[0]);
    }
  }
  // Without this, a file of nothing but silence would pass. At least four blocks, 1,024 samples,
  // must have been compared.
  EXPECT_GE(position, 4u * 256);
}

}  // namespace
}  // namespace sample
