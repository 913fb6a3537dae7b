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

// Undoes the split made in QueueRoutine: r4 holds the low half of the time and r5 the high half,
// so r5 is shifted up by 32 bits before the two are joined.
void TimerRoutine(PPCContext& ctx, uint8_t*) {
  calls.push_back({std::chrono::steady_clock::now(), XThread::GetCurrentThread(),
                   static_cast<uint32_t>(ctx.r3), ctx.r5 << 32 | ctx.r4});
}

class XTimerTest : public testing::KernelTest {
 protected:
  static constexpr uint32_t kRoutine = testing::SmallGame::kCodeBase;
  // A wait from now of 10^9 steps of 100 ns, which is 100 seconds. Next to a period of 16 ms that
  // is long enough for an APC to end each wait first.
  static constexpr int64_t kForever = -1'000'000'000;

  void SetUp() override {
    // Ties the guest address to the host function, so that an APC for kRoutine ends up in
    // TimerRoutine. The list is global and has to be emptied for each test.
    ASSERT_TRUE(kernel_->dispatcher().SetFunction(kRoutine, &TimerRoutine));
    calls.clear();
  }
};

TEST_F(XTimerTest, CallsItsRoutineEverySixteenMilliseconds) {
  const size_t count = testing::Rounds(60, 1200);
  const uint64_t guest_start = Clock::GuestSystemTime();
  constexpr uint32_t kPeriod = 16, kContext = 0x1234;
  const XThread* armed_by = nullptr;
  std::chrono::steady_clock::time_point start;
  // Arming and waiting share one thread, because the routine is queued on the thread that armed
  // the timer.
  testing::OnThread(kernel_state(), [&] {
    XThread* const thread = XThread::GetCurrentThread();
    armed_by = thread;
    const auto timer = make_object<XTimer>(kernel_state());
    timer->Initialize(1);
    start = std::chrono::steady_clock::now();
    // Negative for a wait from now, in steps of 100 ns: 16 ms is -160'000.
    const int64_t first = -int64_t{kPeriod} * 10'000;
    ASSERT_EQ(timer->SetTimer(first, kPeriod, kRoutine, kContext, false), X_STATUS_SUCCESS);
    while (calls.size() < count) {
      // The wait must be alertable for the timer's callback to get in. It then ends with
      // X_STATUS_USER_APC, and DeliverAPCs runs the routine, which lengthens calls.
      if (thread->Delay(0, /*alertable=*/true, kForever) == X_STATUS_USER_APC)
        thread->DeliverAPCs();
    }
    EXPECT_EQ(timer->Cancel(), X_STATUS_SUCCESS);
    // Three more periods, 48 ms, give a timer that is still running time to fire, and DeliverAPCs
    // would add what it had queued.
    const size_t called = calls.size();
    thread->Delay(0, true, -3 * int64_t{kPeriod} * 10'000);
    thread->DeliverAPCs();
    EXPECT_EQ(calls.size(), called);
  });
  // A failed ASSERT in the lambda leaves only the lambda, so the count is checked again before
  // calls[count - 1] is read.
  ASSERT_GE(calls.size(), count);
  // A thread that a busy machine lets wait misses calls, but not each time, and none comes early.
  EXPECT_GE(Milliseconds(calls[count - 1].when - start).count(), (count - 1) * kPeriod);
  // adjacent_find stops at the first two neighbours less than 17 ms apart, so one prompt pair is
  // enough.
  const auto is_prompt = [](const Call& call, const Call& next) {
    return Milliseconds(next.when - call.when).count() < kPeriod + 1;
  };
  EXPECT_NE(std::ranges::adjacent_find(calls, is_prompt), calls.end());
  for (const Call& call : calls) {
    EXPECT_EQ(call.thread, armed_by);
    EXPECT_EQ(call.context, kContext);
  }
  EXPECT_TRUE(std::ranges::is_sorted(calls, {}, &Call::guest_time));
  EXPECT_GT(calls.back().guest_time, guest_start);
  EXPECT_LE(calls.back().guest_time, Clock::GuestSystemTime());
}

}  // namespace
}  // namespace orvane::system
