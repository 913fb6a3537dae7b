// The kernel's video exports as a game calls them, with a GPU behind them.
#include <orvane/core/cvar.h>
#include <orvane/graphics/video_mode.h>
#include <orvane/system/export_registry.h>
#include <orvane/system/memory.h>

#include "graphics/commands/testing/gpu_test.h"
#include "testing/captured_log.h"

namespace orvane::graphics::cmd {
namespace {

using ::testing::Each;
using ::testing::ElementsAre;

// Fills guest memory before a call, so that a word the export leaves alone differs from one it
// sets to zero.
constexpr uint32_t kUntouched = 0x55555555;

class VideoExportsTest : public GpuTest {
 protected:
  // Passes the first eight arguments in r3 to r10 and the rest on the guest stack, one word every
  // eight bytes from r1 + 0x54: the ninth lies at 0x54, the tenth at 0x5C. The frame is 256 bytes
  // of fresh memory, enough for the twelve arguments of the longest call here.
  uint32_t Call(const char* name, const Words& arguments = {}) {
    PPCContext context{};
    context.r1 = Allocate(64);
    for (uint32_t i = 0; i < arguments.size(); ++i) {
      if (i < 8) {
        context.r(3 + i) = arguments[i];
      } else {
        *At(static_cast<uint32_t>(context.r1) + 0x54 + 8 * (i - 8)) = arguments[i];
      }
    }
    kernel::FindRegisteredExport(std::string("__imp__") + name)(context,
                                                                gpu_.memory().virtual_membase());
    return static_cast<uint32_t>(context.r3);
  }
  uint32_t Put(const Words& words) { return gpu_.VirtualAddressOf(arena().PutWords(words)); }
  uint32_t Allocate(uint32_t word_count) { return Put(Words(word_count, kUntouched)); }
  be_u32* At(uint32_t address) { return gpu_.memory().TranslateVirtual<be_u32>(address); }
  Words Read(uint32_t address, uint32_t word_count) {
    return {At(address), At(address) + word_count};
  }
};

TEST_F(VideoExportsTest, DescribeTheDisplay) {
  // Each pair is packed with the width in the high half, so kSize is 0x050002D0; k60 holds the
  // bits of the float 60.
  constexpr uint32_t k60 = 0x42700000, kSize = 1280 << 16 | 720, kMargins = 320 << 16 | 180;
  const uint32_t record = Allocate(40), word = Allocate(1);
  EXPECT_EQ(Call("VdQueryVideoMode", {record}), record);
  EXPECT_THAT(Read(record, 13),
              ElementsAre(1280, 720, 0, 1, 1, k60, 1, 0x4A, 1, 0, 0, 0, kUntouched));
  Call("VdGetCurrentDisplayInformation", {record});
  // The record still holds the mode from the call before, so the zeros here show that the export
  // writes them: word 1 goes from 720 to 0.
  EXPECT_EQ(Read(record, 23),
            (Words{kSize, 0, 0, 0, 1280,     720,      1280,  720, 1, 0,    0,         0,
                   1,     0, 0, 0, kMargins, kMargins, kSize, k60, 0, 1280, kUntouched}));
  Call("VdGetCurrentDisplayGamma", {record, record + 4});
  EXPECT_THAT(Read(record, 2), ElementsAre(2, 0x400E38E4));

  Call("VdGetSystemCommandBuffer", {record, word});
  EXPECT_EQ(*At(record), 0xBEEF0000);
  EXPECT_THAT(Read(record + 4, 36), Each(0));
  EXPECT_EQ(At(record)[37], kUntouched);
  EXPECT_EQ(*At(word), 0xBEEF0001);
  EXPECT_EQ(Call("VdPersistDisplay", {0, word}), 1u);
  // The word holds the address of a live allocation; releasing it proves so and gives the memory
  // back.
  EXPECT_TRUE(gpu_.memory().HeapForType(true, 0x10000)->Release(*At(word)));
}

TEST_F(VideoExportsTest, TheModeFollowsTheConfiguration) {
  // In these rows bit 0 of the flags follows 3 * width >= 4 * height, which 640 by 480 just meets
  // with 1920 on both sides, and 800 by 720 misses with 2400 against 2880.
  const struct {
    int line;
    std::map<std::string, std::string> settings;
    uint32_t width, height, flags;
    bool is_high_definition;
  } kCases[] = {
      {__LINE__, {}, 1280, 720, 3, true},
      {__LINE__, {{"window_width", "1920"}}, 1920, 720, 7, true},
      {__LINE__, {{"window_width", "1920"}, {"video_mode_width", "800"}}, 800, 720, 0, true},
      {__LINE__, {{"window_width", "320"}, {"window_height", "200"}}, 640, 480, 1, false},
      {__LINE__, {{"window_width", "8000"}, {"resolution", "1080p"}}, 4095, 1080, 7, true},
      {__LINE__, {{"resolution", "1024x600"}}, 1024, 600, 3, false},
      {__LINE__, {{"resolution", "nonsense"}}, 1280, 720, 3, true},
  };
  for (const auto& row : kCases) {
    SCOPED_TRACE(row.line);
    for (const auto& [name, value] : row.settings) ASSERT_TRUE(cvar::SetFlagByName(name, value));
    const X_VIDEO_MODE mode = QueryVideoMode();
    EXPECT_EQ(mode.display_width, row.width);
    EXPECT_EQ(mode.display_height, row.height);
    EXPECT_EQ(mode.is_high_definition, row.is_high_definition);
    EXPECT_EQ(Call("VdQueryVideoFlags"), row.flags);
    // ChooseExtent asks whether a variable is modified, so a setting left over would decide the
    // next row too.
    for (const auto& [name, value] : row.settings) cvar::ResetFlag(name);
  }
}

TEST_F(VideoExportsTest, SwapWritesCommandsThatTheGpuRuns) {
  const Texture frame = arena().Allocate({.width = 64, .height = 32});
  const auto words = frame.Words();
  Words fetch(words.begin(), words.end());
  // The texture's own words carry the address that the GPU uses, while the export expects the
  // virtual one.
  fetch[1] += gpu_.VirtualAddressOf(frame.address) - frame.address;
  // Sixty-four words are for the commands, and the last one shows a write past them.
  const uint32_t commands = Allocate(65), size = Put({64, 32});
  const auto swap = [&] {
    Call("VdSwap", {commands, Put(fetch), 0, 0, 0, 0, 0, 0, size, size + 4});
  };

  const uint32_t address_word = std::exchange(fetch[1], 0x40000086);
  const orvane::testing::CapturedLog log(log::krnl_category());
  swap();
  EXPECT_THAT(log.lines(),
              ElementsAre("error: VdSwap: Invalid front buffer virtual address 0x40000000"));
  EXPECT_THAT(Read(commands, 65), Each(kUntouched));

  fetch[1] = address_word;
  swap();
  EXPECT_EQ(Read(commands, 65), NewStream().Swap(frame).Filler(52).Raw({kUntouched}).words());
  Submit(NewStream().Raw(Read(commands, 64)));
  EXPECT_THAT(gpu_.backend().TakeCalls(),
              ElementsAre(BackendCall(SwapCall{frame.address, 64, 32})));
  // The words were taken before the address was changed, so the export must have turned the
  // virtual address back into the GPU's.
  EXPECT_EQ(gpu_.registers().GetTextureFetch(0).words(), words);
}

TEST_F(VideoExportsTest, WriteNothingWhenARangeIsNotTheGuests) {
  const uint32_t good = Allocate(64), fetch = Put({0, good, 0, 0, 0, 0});
  const auto scale = [&](uint32_t address, uint32_t count) {
    return Call("VdInitializeScalerCommandBuffer", {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, address, count});
  };
  // A word at 0xFFFFFFFE would run past the end of the 32-bit address space.
  for (const uint32_t bad : {0u, 0xFFFFFFFEu}) {
    Call("VdQueryVideoMode", {bad});
    Call("VdGetCurrentDisplayInformation", {bad});
    for (const char* const name : {"VdGetCurrentDisplayGamma", "VdGetSystemCommandBuffer"}) {
      // With one address bad, the good one must stay untouched as well, so the ranges have to be
      // checked before the first write.
      Call(name, {good, bad});
      Call(name, {bad, good});
    }
    for (const int place : {0, 1, 8, 9}) {
      Words arguments = {good, fetch, 0, 0, 0, 0, 0, 0, fetch, fetch};
      arguments[place] = bad;
      Call("VdSwap", arguments);
    }
    EXPECT_EQ(Call("VdPersistDisplay", {0, bad}), 1u);
    EXPECT_EQ(scale(bad, 5), 5u);
  }
  // 0x40000001 words are 0x100000004 bytes, which 32 bits would cut down to 4, a length that fits.
  EXPECT_EQ(scale(good, 0x40000001), 0x40000001u);
  EXPECT_THAT(Read(good, 64), Each(kUntouched));

  EXPECT_EQ(scale(good, 2), 2u);
  EXPECT_THAT(Read(good, 3), ElementsAre(0x80000000, 0x80000000, kUntouched));
}

}  // namespace
}  // namespace orvane::graphics::cmd
