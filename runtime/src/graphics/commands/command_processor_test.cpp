/*
 * Exercises the command processor through calls handed to its thread, rings placed in guest
 * memory, and the settings it takes from variables. The ring tests store a stream that holds a
 * swap packet, point the ring at it and move the write index through CP_RB_WPTR, then compare the
 * calls that the backend recorded. Where there is no read index to wait for, an empty OnGpuThread
 * call serves as a barrier.
 */
#include <orvane/core/cvar.h>
#include <orvane/graphics/flags.h>
#include <orvane/system/xthread.h>

#include <future>

#include "graphics/commands/testing/gpu_test.h"
#include "testing/captured_log.h"

ORVANE_CVAR(bool, older_readback_switch, false, "Test", "");

namespace orvane::graphics::cmd {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using Effect = CommandProcessor::SwapPostEffect;

using CommandProcessorTest = GpuTest;

TEST_F(CommandProcessorTest, CallsRunOnTheThreadInTheirOrder) {
  std::vector<int> order;
  CommandProcessor& processor = gpu_.processor();
  gpu_.OnGpuThread([&] {
    EXPECT_THAT(system::XThread::GetCurrentThread()->thread_name(), HasSubstr("GPU Commands"));
    // Called on the thread itself with nothing queued, this runs at once, which puts 1 before 2.
    processor.CallInThread([&] { order.push_back(1); });
    order.push_back(2);
    // From another thread the call is queued. get() waits only until it has been posted, so 4
    // comes after the 3 that the running call still has to push.
    std::async(std::launch::async, [&] {
      processor.CallInThread([&] { order.push_back(4); });
    }).get();
    // Now 4 is waiting, so even a call from the thread itself has to line up behind it.
    processor.CallInThread([&] { order.push_back(5); });
    order.push_back(3);
  });
  // The calls for 4 and 5 may still be queued here. This one runs behind them, so the vector is
  // complete before it is read.
  gpu_.OnGpuThread([] {});
  EXPECT_THAT(order, ElementsAre(1, 2, 3, 4, 5));
}

TEST_F(CommandProcessorTest, CallsBeforeTheStartWaitForItAndThoseAfterTheEndAreDropped) {
  RecordingCommandProcessor processor(&gpu_.graphics());
  processor.SetDesiredSwapPostEffect(Effect::kFxaa);
  EXPECT_EQ(processor.swap_post_effect(), Effect::kNone);
  std::promise<Effect> seen;
  // Queued behind the change of effect, so it must see kFxaa, although the getter above still
  // gives kNone.
  processor.CallInThread([&] { seen.set_value(processor.swap_post_effect()); });
  ASSERT_TRUE(processor.Initialize());
  EXPECT_EQ(seen.get_future().get(), Effect::kFxaa);
  processor.Shutdown();

  // The count shows that the dropped call was destroyed as well as not run: a closure left in a
  // queue would keep it at 2.
  const auto kept = std::make_shared<int>();
  processor.CallInThread([kept] { ADD_FAILURE(); });
  EXPECT_EQ(kept.use_count(), 1);
}

TEST_F(CommandProcessorTest, ARingThatDoesNotFitLeavesNone) {
  const Buffer swap = NewStream().SwapPacket(1, 2, 3).Store();
  // The sizes are exponents. 32 + 4 would pass for the valid size 4 if only the low five bits of a
  // shift count were used, and 0xFFFFFFFD wraps round when a little is added to it. The last
  // address lies eight bytes below the end of the 32-bit range.
  const std::pair<uint32_t, uint32_t> kRings[] = {
      {swap.address, 26},         {0, 27},        {swap.address, 29}, {swap.address, 32 + 4},
      {swap.address, 0xFFFFFFFD}, {0xFFFFFFF8, 1}};
  for (const auto& [address, size_log2] : kRings) {
    // Each case starts with a working ring, so that a refused one is seen to remove it and not
    // just to be ignored.
    gpu_.NewRing(4);
    const orvane::testing::CapturedLog log(log::gpu_category());
    gpu_.graphics().InitializeRingBuffer(address, size_log2);
    WriteWindow(reg::CP_RB_WPTR, swap.word_count);
    gpu_.OnGpuThread([] {});
    gpu_.OnGpuThread([] {});
    // Exactly one line: moving the write index afterwards must not log anything more.
    EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("does not fit in physical memory")))
        << size_log2;
    EXPECT_EQ(gpu_.ring().read_index(), 0u);
  }
  EXPECT_THAT(gpu_.backend().TakeCalls(), IsEmpty());

  // The write index has stayed, and the ring's address may be that of any window.
  const uint32_t read_index = arena().Allocate(4);
  gpu_.graphics().EnableReadPointerWriteBack(read_index, 0);
  gpu_.graphics().InitializeRingBuffer(0xA0000000 | swap.address, 4);
  gpu_.ring().WaitFor(read_index, swap.word_count);
  EXPECT_THAT(gpu_.backend().TakeCalls(), ElementsAre(BackendCall(SwapCall{1, 2, 3})));
}

TEST_F(CommandProcessorTest, ARingSetUpDuringARunStartsAtItsBeginning) {
  const Buffer swap = NewStream().SwapPacket(1, 2, 3).Store();
  const uint32_t read_index = arena().Allocate(4);
  // Runs on the GPU thread in the middle of the first ring's draw packet, so the position reached
  // in that ring must not carry over to the new one.
  gpu_.backend().on_draw = [&](const DrawingCall&) {
    gpu_.graphics().InitializeRingBuffer(swap.address, 4);
    gpu_.graphics().EnableReadPointerWriteBack(read_index, 0);
    WriteWindow(reg::CP_RB_WPTR, swap.word_count);
    return true;
  };
  gpu_.ring().Submit(NewStream().Draw({}));
  gpu_.ring().WaitFor(read_index, swap.word_count);
  EXPECT_THAT(gpu_.backend().TakeCalls(),
              ElementsAre(::testing::_, BackendCall(SwapCall{1, 2, 3})));
}

TEST_F(CommandProcessorTest, ReadbackSettingsMergeWithTheOlderOnes) {
  using enum ReadbackResolveMode;
  const RecordingCommandProcessor processor(&gpu_.graphics(), "older_readback_switch");
  // The flag counts only beside "none", which it raises to kFast. Any other text wins over it:
  // "some" with true stays kSome.
  const std::tuple<const char*, bool, ReadbackResolveMode> kCases[] = {{"none", false, kNone},
                                                                       {"none", true, kFast},
                                                                       {"fast", false, kFast},
                                                                       {"some", true, kSome},
                                                                       {"full", true, kFull}};
  for (const auto& [text, legacy_flag, mode] : kCases) {
    ASSERT_TRUE(cvar::SetFlagByName("readback_resolve", text));
    EXPECT_EQ(processor.GetReadbackResolveMode(legacy_flag), mode) << text;
  }
  EXPECT_FALSE(cvar::SetFlagByName("readback_resolve", "Full"));

  EXPECT_TRUE(processor.IsReadbackMemexportEnabled(false));
  cvar::SetFlagByName("older_readback_switch", "true");
  cvar::SetFlagByName("readback_memexport", "false");
  // Both processors get the same argument, but only the first was given the name of the older
  // variable, which keeps readback on although readback_memexport is off.
  EXPECT_TRUE(processor.IsReadbackMemexportEnabled(true));
  EXPECT_FALSE(gpu_.processor().IsReadbackMemexportEnabled(true));
}

TEST_F(CommandProcessorTest, ThePostEffectComesFromItsVariable) {
  EXPECT_EQ(CommandProcessor::ParseSwapPostEffect("FXAA-EXTREME"), Effect::kFxaaExtreme);
  EXPECT_EQ(CommandProcessor::ParseSwapPostEffect("extreme"), Effect::kFxaaExtreme);
  EXPECT_EQ(CommandProcessor::ParseSwapPostEffect("fxaa2"), Effect::kNone);
  cvar::SetFlagByName("swap_post_effect", "fxaa");
  // The variable has to be set before the restart, so that the new processor finds it when it
  // starts.
  gpu_.Restart();
  gpu_.OnGpuThread([&] { EXPECT_EQ(gpu_.backend().swap_post_effect(), Effect::kFxaa); });
}

}  // namespace
}  // namespace orvane::graphics::cmd
