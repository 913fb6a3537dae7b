/*
 * Grows one tree of hw_params files step by step and checks the highest playback channel count
 * after each step, so a step also sees what the earlier ones left.
 */
#include <compat/sound_cards.h>
#include <gtest/gtest.h>

#include "testing/temp_folder.h"

namespace compat {
namespace {

TEST(SoundCards, OnlyWhatIsPlayedCounts) {
  const orvane::testing::TempFolder cards;
  // The iterator fails on a missing folder, so the loop never runs and the count stays 0.
  EXPECT_EQ(PlayedChannelCount(cards / "nothing"), 0);
  const struct {
    int line;
    const char* stream;
    const char* parameters;
    int count;
  } kSteps[] = {
      {__LINE__, "card0/pcm0p/sub0", "closed\n", 0},
      {__LINE__, "card0/pcm0c/sub0", "format: S16_LE\nsubformat: STD\nchannels: 8\n", 0},
      {__LINE__, "card1/pcm3p/sub0",
       "access: MMAP_INTERLEAVED\nformat: S32_LE\nsubformat: STD\nchannels: 6\n"
       "rate: 48000 (48000/1)\nperiod_size: 1024\nbuffer_size: 2048\n",
       6},
      {__LINE__, "card2/pcm0p/sub1", "format: S16_LE\nsubformat: STD\nchannels: 2\n", 6},
      {__LINE__, "card1/pcm3p/sub0", "closed\n", 2},
  };
  for (const auto& step : kSteps) {
    SCOPED_TRACE(step.line);
    create_directories(cards / step.stream);
    // Replaces what an earlier step wrote: closing card1's stream takes its 6 channels away, which
    // leaves card2's 2.
    orvane::testing::WriteText(cards / step.stream / "hw_params", step.parameters);
    EXPECT_EQ(PlayedChannelCount(cards.path()), step.count);
  }
}

}  // namespace
}  // namespace compat
