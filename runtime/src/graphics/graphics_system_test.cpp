/*
 * Tests the graphics system against a test kernel and a recording backend: register window,
 * interrupts, blank timing, queued requests, setup failures and the frame meter. The fixture
 * installs a guest routine that forwards to a global function, and the blank thread or a submitted
 * command stream then sets it off. Because that happens on other threads, tests shut the graphics
 * down before they read plain results or let captured locals die.
 */
#include <orvane/core/cvar.h>
#include <orvane/platform/clock.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>

#include <future>
#include <thread>

#include "graphics/commands/testing/gpu_test.h"
#include "testing/captured_log.h"
#include "testing/kernel_test.h"

namespace orvane::graphics::cmd {
namespace {

using namespace std::chrono_literals;
using orvane::testing::CapturedLog;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

// What the game's interrupt routine does in the running test: (source, data).
std::function<void(uint32_t, uint32_t)> on_interrupt;

class GraphicsSystemTest : public GpuTest {
 protected:
  // The function is stored before the callback is registered, as a blank may call it at once. The
  // guest routine captures nothing and so has to reach it through the global.
  void SetRoutine(std::function<void(uint32_t, uint32_t)> routine, uint32_t data) {
    on_interrupt = std::move(routine);
    gpu_.graphics().SetInterruptCallback(gpu_.GuestAddressOf([](PPCContext& context, uint8_t*) {
      on_interrupt(static_cast<uint32_t>(context.r3), static_cast<uint32_t>(context.r4));
    }),
                                         data);
  }
  void WaitForBlanks(uint32_t count) {
    // The unsigned difference stays right when the counter wraps. Starting at 7, a count of 2 is
    // reached at 9.
    const uint32_t first = gpu_.processor().swap_counter();
    while (gpu_.processor().swap_counter() - first < count) std::this_thread::sleep_for(1ms);
  }
};

TEST_F(GraphicsSystemTest, TheWindowAnswersForTheDisplay) {
  // An unusual height shows that the answers at 0x194C and 0x1961 follow the setting.
  cvar::SetFlagByName("video_mode_height", "1000");
  const std::pair<uint32_t, uint32_t> kReads[] = {
      {0x0F00, 0x08100748},        {0x0F01, 0x200E}, {0x194C, 1000}, {0x1951, 1},
      {0x1961, 1280 << 16 | 1000}, {0x2000, 0x55},   {0x3FFF, 0x55}};
  for (const auto& [index, value] : kReads) {
    // Registers with a fixed answer must ignore this 0x55, while 0x2000 and 0x3FFF must keep it.
    WriteWindow(index, 0x55);
    EXPECT_EQ(ReadWindow(index), value) << index;
  }

  // Capturing starts after the loop above, whose accesses may log too. The exact match below also
  // proves that writing 0x1844 and reading 0x578 log nothing.
  const CapturedLog log(log::gpu_category());
  WriteWindow(0x1844, 1);
  WriteWindow(0x578, 2);
  ReadWindow(0x578);
  ReadWindow(0x3FFF);
  gpu_.ring().Finish();
  EXPECT_THAT(log.lines(), ElementsAre("warning: Unknown GPU register 0578 write: 00000002",
                                       "debug: GPU: Read from unknown register (3FFF)"));

  gpu_.graphics().Shutdown();
  // With the window closed the write is dropped: the read gives 0 and the register still holds the
  // earlier 2.
  WriteWindow(0x578, 3);
  EXPECT_EQ(ReadWindow(0x578), 0u);
  EXPECT_EQ(gpu_.registers()[0x578], 2u);
}

TEST_F(GraphicsSystemTest, InterruptsComeOnTheirProcessorsInTheCriticalRegion) {
  std::vector<uint32_t> cpus[2];
  SetRoutine(
      [&](uint32_t source, uint32_t data) {
        EXPECT_EQ(data, 0xDA7Au);
        EXPECT_TRUE(runtime::GetGlobalCriticalMutex().IsHeldByCaller());
        cpus[source].push_back(system::XThread::GetCurrentThread()->active_cpu());
      },
      0xDA7A);
  // Bits 0, 3, 5, 6 and 7 are set, but the routine is expected on processors 0, 3 and 5 alone, so
  // the top two bits must be ignored.
  Submit(NewStream().Interrupt(0b1110'1001));
  // Two blanks are needed for one sure interrupt: the counter rises before the routine runs, but
  // the second rise comes after the first routine has returned.
  WaitForBlanks(2);
  // Joins the blank thread, so the vectors can be read without a lock.
  gpu_.graphics().Shutdown();
  EXPECT_THAT(cpus[0], ::testing::AllOf(::testing::Not(IsEmpty()), ::testing::Each(2)));
  EXPECT_THAT(cpus[1], ElementsAre(0, 3, 5));
}

TEST_F(GraphicsSystemTest, ARoutineAlwaysGetsItsOwnData) {
  // Static, because the guest routines capture nothing.
  static std::atomic<uint32_t> mismatch_count;
  const uint32_t routines[] = {
      gpu_.GuestAddressOf([](PPCContext& context, uint8_t*) { mismatch_count += context.r4 != 0; }),
      gpu_.GuestAddressOf(
          [](PPCContext& context, uint8_t*) { mismatch_count += context.r4 != 1; })};
  Stream stream = NewStream();
  for (int i = 0; i < 5000; ++i) stream.Interrupt(1);
  gpu_.ring().Submit(stream);
  // Switches between routine 0 with data 0 and routine 1 with data 1 while interrupts arrive,
  // until the ring's read index moves. A routine that sees the other's number counts a mismatch.
  for (uint32_t i = 0; gpu_.ring().read_index() == 0; i ^= 1)
    gpu_.graphics().SetInterruptCallback(routines[i], i);
  EXPECT_EQ(mismatch_count, 0u);
}

TEST_F(GraphicsSystemTest, MissedBlanksAreMadeUpForAndNoneComesEarly) {
  // Taken before the restart, so the blanks due since then can be no fewer than those the new
  // thread may have made.
  const uint64_t start = Clock::GuestTickCount();
  gpu_.Restart();
  WaitForBlanks(1);
  std::promise<void> stalled;
  std::atomic<bool> is_first = true;
  SetRoutine(
      [&](uint32_t, uint32_t) {
        // Only the first call stalls. The later ones return here, since setting the promise twice
        // would throw.
        if (!is_first.exchange(false)) return;
        std::this_thread::sleep_for(500ms);
        stalled.set_value();
      },
      0);
  stalled.get_future().get();
  const auto blanks_due = [&] { return (Clock::GuestTickCount() - start) / 833'333; };
  // Without making up, the count would stay 30 behind for ever.
  const auto deadline = std::chrono::steady_clock::now() + TestRing::kDeadline;
  // The allowed lag of 20 is below the 30 blanks lost in the stall, so the loop ends only if they
  // are made up for. Adding 20 on the left avoids an unsigned subtraction below zero.
  while (gpu_.processor().swap_counter() + 20 < blanks_due()) {
    ASSERT_LT(std::chrono::steady_clock::now(), deadline);
    std::this_thread::sleep_for(1ms);
  }
  // Read before the blanks due are worked out, so time passing in between can only raise the
  // limit.
  const uint32_t count = gpu_.processor().swap_counter();
  EXPECT_LE(count, blanks_due());
  gpu_.graphics().Shutdown();
}

TEST_F(GraphicsSystemTest, RequestsReachTheBackend) {
  GraphicsSystem& graphics = gpu_.graphics();
  graphics.ClearCaches();
  graphics.InvalidateGpuMemory();
  // Blocking on the last request means that the two queued before it have run when the calls are
  // checked.
  graphics.InitializeShaderStorage("cache", 1, /*blocking=*/true);
  EXPECT_EQ(gpu_.backend().TakeCalls(),
            (std::vector<BackendCall>{PlainCall::kClearCaches, PlainCall::kInvalidateMemory,
                                      PlainCall::kShaderStorage}));
  cvar::SetFlagByName("store_shaders", "false");
  graphics.InitializeShaderStorage("cache", 1, true);
  EXPECT_THAT(gpu_.backend().TakeCalls(), IsEmpty());

  // The flag must be on again, or the last call would return before it reached the stopped
  // processor.
  cvar::ResetFlag("store_shaders");
  gpu_.processor().Shutdown();
  graphics.InitializeShaderStorage("cache", 1, true);  // has nobody to wait for
}

// Gets SetupPresentation past the provider check, so that it fails at the presenter.
class ProviderWithoutPresenter final : public ui::GraphicsProvider {
  std::unique_ptr<ui::Presenter> CreatePresenter(ui::Presenter::DeviceLostCallback) override {
    return nullptr;
  }
  std::unique_ptr<ui::ImmediateDrawer> CreateImmediateDrawer() override { return nullptr; }
};

class SystemWithProvider final : public RecordingGraphicsSystem {
  void CreateProvider(bool) override { provider_ = std::make_unique<ProviderWithoutPresenter>(); }
};

TEST(GraphicsSetupTest, FailuresAreReported) {
  orvane::testing::TestKernel kernel;
  const CapturedLog log(log::gpu_category());
  EXPECT_EQ(RecordingGraphicsSystem().SetupPresentation(nullptr), X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(SystemWithProvider().SetupPresentation(nullptr), X_STATUS_UNSUCCESSFUL);

  // Another device has the window's addresses.
  ASSERT_TRUE(kernel.memory().AddVirtualMappedRange(
      0x7FC80000, 0xFFFF0000, 0xFFFF, nullptr, [](void*, void*, uint32_t) { return 0u; },
      [](void*, void*, uint32_t, uint32_t) {}));
  // This setup creates a headless provider before it fails at the register window. That provider
  // stays, so the SetupPresentation that follows is refused for its order.
  SystemWithProvider graphics;
  EXPECT_EQ(graphics.SetupGuestGpu(&kernel.dispatcher(), &kernel.state()), X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(graphics.SetupPresentation(nullptr), X_STATUS_UNSUCCESSFUL);
  EXPECT_THAT(
      log.lines(),
      ElementsAre(
          "error: Unable to create graphics provider", "error: Unable to create presenter",
          "error: Unable to map the GPU's registers",
          "error: SetupPresentation called after headless SetupGuestGpu; call order is reversed"));
}

TEST(GraphicsSetupDeathTest, LosingTheDeviceEndsTheProcess) {
  // The statement runs in a child process, so the fatal error does not end the test run.
  EXPECT_DEATH(RecordingGraphicsSystem().ReportHostGpuLoss(true),
               "FATAL ERROR: Graphics device lost");
}

TEST(GuestFrameMeterTest, MeasuresOverWholeSeconds) {
  const struct {
    uint64_t milliseconds;
    double frame_time_ms;
    double fps;
  } kSwaps[] = {{5000, 0, 0}, {5400, 400, 0}, {5999, 599, 0},
                {6000, 1, 4}, {6500, 500, 4}, {10000, 3500, 0.5}};
  GuestFrameMeter meter;
  for (const auto& swap : kSwaps) {
    meter.RecordSwap(swap.milliseconds, 1000);
    EXPECT_EQ(meter.stats().frame_time_ms, swap.frame_time_ms) << swap.milliseconds;
    EXPECT_EQ(meter.stats().fps, swap.fps) << swap.milliseconds;
  }
  EXPECT_EQ(meter.stats().swap_count, std::size(kSwaps));
}

}  // namespace
}  // namespace orvane::graphics::cmd
