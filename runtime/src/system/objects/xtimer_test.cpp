// Timers that call guest routines.
#include <orvane/platform/clock.h>
#include <orvane/ppc/fp_environment.h>
#include <orvane/system/xthread.h>
#include <orvane/system/xtimer.h>

#include <algorithm>
#include <chrono>
#include <mutex>
#include <thread>
#include <vector>

#include "testing/kernel_test.h"
#include "testing/long_tests.h"

namespace orvane::system {
namespace {

using Milliseconds = std::chrono::duration<double, std::milli>;

struct Call {
  std::chrono::steady_clock::time_point when;
  const XThread* thread;
  uint32_t context;
  uint64_t guest_time;
};
std::vector<Call> calls;  // of the one thread that arms the timer

void TimerRoutine(PPCContext& ctx, uint8_t*) {
  calls.push_back({std::chrono::steady_clock::now(), XThread::GetCurrentThread(),
                   static_cast<uint32_t>(ctx.r3), ctx.r5 << 32 | ctx.r4});
}

class XTimerTest : public testing::KernelTest {
 protected:
  static constexpr uint32_t kRoutine = testing::TestKernel::kCodeBase;
  static constexpr int64_t kForever = -1'000'000'000;

  void SetUp() override {
    ASSERT_TRUE(kernel_->dispatcher().SetFunction(kRoutine, &TimerRoutine));
    calls.clear();
  }
};

TEST_F(XTimerTest, CallsItsRoutineEverySixteenMilliseconds) {
  const unsigned seconds = testing::Rounds(1, 20);
  constexpr uint32_t kPeriod = 16, kContext = 0x1234;
  const XThread* armed_by = nullptr;
  const auto count_calls = [&] {
    calls.clear();
    XThread* const thread = XThread::GetCurrentThread();
    armed_by = thread;
    const auto timer = make_object<XTimer>(kernel_state());
    timer->Initialize(1);
    const auto start = std::chrono::steady_clock::now();
    const int64_t first = -int64_t{kPeriod} * 10'000;
    ASSERT_EQ(timer->SetTimer(first, kPeriod, kRoutine, kContext, false), X_STATUS_SUCCESS);
    while (std::chrono::steady_clock::now() - start < std::chrono::seconds(seconds)) {
      if (thread->Delay(0, /*alertable=*/true, kForever) == X_STATUS_USER_APC)
        thread->DeliverAPCs();
    }
    EXPECT_EQ(timer->Cancel(), X_STATUS_SUCCESS);
    const size_t called = calls.size();
    thread->Delay(0, true, -3 * int64_t{kPeriod} * 10'000);
    thread->DeliverAPCs();
    EXPECT_EQ(calls.size(), called);
  };
  // A thread that a busy machine lets wait misses calls. It may try again.
  constexpr int kAttempts = 10;
  for (int i = 0; i < kAttempts && calls.size() < 60 * seconds; ++i) {
    testing::OnThread(kernel_state(), count_calls);
    ASSERT_LE(calls.size(), 63 * seconds);
  }
  EXPECT_GE(calls.size(), 60 * seconds);
  for (const Call& call : calls) {
    EXPECT_EQ(call.thread, armed_by);
    EXPECT_EQ(call.context, kContext);
  }
  EXPECT_TRUE(std::ranges::is_sorted(calls, {}, &Call::guest_time));
  EXPECT_LT(Clock::GuestSystemTime() - calls.back().guest_time, 10'000'000u);
}

}  // namespace
}  // namespace orvane::system
