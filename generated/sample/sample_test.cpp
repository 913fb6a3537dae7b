// The sample game as a newcomer runs it: always to its end, always with the same picture.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>

#include "testing/long_tests.h"
#include "testing/program_copy.h"
#include "testing/temp_folder.h"
#include "tune.h"

namespace sample {
namespace {

using orvane::testing::ReadText;
using orvane::testing::TempFolder;
using ::testing::HasSubstr;
using ::testing::Not;

TEST(Sample, ShowsEverythingAndEnds) {
  const TempFolder folder;
  orvane::testing::CopyProgram(VEYRA_PROGRAM, folder);
  const std::string place = folder.path().string();
  const std::string picture = ReadText(EXPECTED_PICTURE);
  for (int round = 0; round < orvane::testing::Rounds(2, 200); ++round) {
    SCOPED_TRACE(round);
    std::filesystem::remove(folder / "sample.png");
    std::filesystem::remove_all(folder / "logs");
    ASSERT_EQ(std::system(("timeout 60 '" + place + "/veyra' >'" + place + "/output'").c_str()), 0);
    const std::string log = ReadText(folder / "logs" / "veyra_001.log");
    ASSERT_THAT(log, HasSubstr("The game ended with code 100\n"));
    EXPECT_THAT(log, HasSubstr("16 frames went 4 times round the ring and raised 16 interrupts"));
    EXPECT_THAT(log, Not(HasSubstr("[error]")));
    ASSERT_TRUE(ReadText(folder / "sample.png") == picture) << "see " << EXPECTED_PICTURE;
    EXPECT_THAT(ReadText(folder / "output"), HasSubstr(place + "/sample.png\n"));
    EXPECT_THAT(ReadText(folder / "output"), HasSubstr(place + "/logs/veyra_001.log\n"));
  }
}

TEST(Sample, ReadsAndShakesAPad) {
  const std::filesystem::path programs = std::filesystem::path(VEYRA_PROGRAM).parent_path();
  const TempFolder folder;
  orvane::testing::CopyProgram(programs / "veyra_with_pad", folder);
  orvane::testing::WriteText(folder / "script", "press 0\nmove 0 4660\n");
  const std::string command =
      "cd '" + folder.path().string() +
      "' && VEYRA_PAD_SCRIPT=script timeout 60 ./veyra --input_backend xinput >output";
  ASSERT_EQ(std::system(command.c_str()), 0);
  EXPECT_THAT(ReadText(folder / "logs" / "veyra_001.log"),
              HasSubstr("holds the buttons 1000, the stick at 1234; keystroke 5800."));
  EXPECT_THAT(ReadText(folder / "output"), HasSubstr("motors 4000 8000\nmotors 0000 0000\n"));
}

TEST(Sample, PlaysItsTuneUntilItIsTerminated) {
  const std::filesystem::path program = VEYRA_PROGRAM;
  const TempFolder folder;
  std::filesystem::copy(program, folder / "veyra");
  std::filesystem::copy(program.parent_path() / "game", folder / "game");
  const std::string start = "cd '" + folder.path().string() + "' && ";
  ASSERT_EQ(std::system((start + "SDL_AUDIO_DRIVER=none timeout 60 ./veyra >output").c_str()), 0);
  EXPECT_THAT(ReadText(folder / "logs" / "veyra_001.log"), HasSubstr("there is no sound device"));

  orvane::testing::WriteText(folder / "game" / "stay", "");
  ASSERT_EQ(std::system((start + R"({
    : >sound
    SDL_AUDIO_DRIVER=disk SDL_AUDIO_DISK_OUTPUT_FILE=sound ./veyra >output &
    while kill -0 $! && [ $(stat -c %s sound) -lt 1200000 ]; do sleep 0.1; done
    kill $!; wait $!; [ $? = 143 ]; })")
                            .c_str()),
            0);
  // Where the game was late, whole frames are silent.
  const std::string sound = ReadText(folder / "sound");
  const std::vector<float> tune = ComposeTune();
  size_t position = 0;
  float frame[256][6];
  for (size_t offset = 0; offset + sizeof frame <= sound.size() && position < tune.size() / 2;
       offset += sizeof frame) {
    std::memcpy(frame, &sound[offset], sizeof frame);
    if (std::ranges::all_of(frame, [](const float* samples) { return samples[0] == 0; })) continue;
    for (const float* samples : frame) {
      ASSERT_NEAR(samples[0], tune[position++], 0.005) << position;
      ASSERT_EQ(samples[1], samples[0]);
    }
  }
  EXPECT_GE(position, 4u * 256);
}

}  // namespace
}  // namespace sample
