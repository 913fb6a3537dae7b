/*
 * Checks how priorities, affinities, pauses and delays set on a thread show up in its guest record
 * and on the host. Some tests only set values on a thread that stays suspended; others let one
 * loop and watch a shared atomic counter to tell whether it gets on. The counters are static
 * because the guest functions are lambdas without captures.
 */
#include <orvane/core/cvar_declare.h>
#include <orvane/platform/clock.h>
#include <orvane/system/xthread.h>

#include <atomic>

#include "testing/guest_thread_test.h"
#include "testing/long_tests.h"

ORVANE_CVAR_DECLARE(bool, ignore_thread_priorities);

namespace orvane::system {
namespace {

class XThreadScheduleTest : public testing::GuestThreadTest {};

TEST_F(XThreadScheduleTest, MapsPriorities) {
  auto thread = MakeSuspended();
  thread->SetPriority(35);
  EXPECT_EQ(thread->guest_record()->priority, 31);
  EXPECT_EQ(thread->QueryPriority(), 0) << "the game's priorities do not count";

  // The setting is global, so it is put back below; the checks in between are EXPECT and do not
  // leave the test early.
  cvars::ignore_thread_priorities() = false;
  const struct {
    int line;
    int32_t increment;
    uint8_t guest;
    int32_t host;
  } kCases[] = {
      {__LINE__, 35, 31, 2},  {__LINE__, 34, 31, 1},  {__LINE__, 18, 18, 1},
      {__LINE__, 17, 17, 0},  {__LINE__, 0, 0, 0},    {__LINE__, -17, 0, 0},
      {__LINE__, -18, 0, -1}, {__LINE__, -34, 0, -1}, {__LINE__, -35, 0, -2},
  };
  for (const auto& c : kCases) {
    thread->SetPriority(c.increment);
    EXPECT_EQ(thread->guest_record()->priority, c.guest) << "line " << c.line;
    EXPECT_EQ(thread->QueryPriority(), c.host) << "line " << c.line;
  }
  cvars::ignore_thread_priorities() = true;
  thread->Terminate(0);
  Close(thread);
}

TEST_F(XThreadScheduleTest, ChoosesProcessors) {
  auto thread = MakeSuspended();
  const struct {
    int line;
    uint32_t affinity;
    uint8_t processor;
  } kCases[] = {
      {__LINE__, 0x04, 2}, {__LINE__, 0x30, 5}, {__LINE__, 0x80, 7}, {__LINE__, 0x101, 0}};
  for (const auto& c : kCases) {
    thread->SetAffinity(c.affinity);
    EXPECT_EQ(thread->active_cpu(), c.processor) << "line " << c.line;
  }
  // 0x100 has no bit in the low eight, so this takes a processor from the shared counter and gives
  // the loop a known start. Twelve rounds pass the wrap from 5 to 0 twice.
  thread->SetAffinity(0x100);
  for (int i = 0; i < 12; ++i) {
    const uint8_t previous = thread->active_cpu();
    thread->SetAffinity(0);
    EXPECT_EQ(thread->active_cpu(), (previous + 1) % 6);
  }
  thread->Terminate(0);
  Close(thread);
}

TEST_F(XThreadScheduleTest, CountsSuspensions) {
  static std::atomic<uint32_t> rounds;
  rounds = 0;
  auto thread = Start([](PPCContext&, uint8_t*) {
    for (;; ++rounds) XThread::GetCurrentThread()->Delay(0, false, -10'000);
  });
  const auto await_progress = [] {
    // Two steps, as the first may end a delay that began before the count was read.
    for (const uint32_t before = rounds; rounds < before + 2;) thread::Sleep(1000);
  };
  await_progress();
  // A value that no call here would give, so a count left unwritten shows.
  uint32_t previous = 99;
  EXPECT_EQ(thread->Resume(&previous), X_STATUS_SUCCESS);
  EXPECT_EQ(previous, 0u);
  EXPECT_EQ(thread->suspend_count(), 0) << "no less than that";
  EXPECT_EQ(thread->Suspend(&previous), X_STATUS_SUCCESS);
  EXPECT_EQ(previous, 0u);
  EXPECT_EQ(thread->Suspend(&previous), X_STATUS_SUCCESS);
  EXPECT_EQ(previous, 1u);
  const uint32_t paused_at = rounds;
  thread::Sleep(5000);
  EXPECT_EQ(rounds, paused_at);
  EXPECT_EQ(thread->Resume(&previous), X_STATUS_SUCCESS);
  EXPECT_EQ(previous, 2u);
  // Two pauses need two resumptions; one is still left here.
  thread::Sleep(5000);
  EXPECT_EQ(rounds, paused_at);
  EXPECT_EQ(thread->Resume(&previous), X_STATUS_SUCCESS);
  EXPECT_EQ(previous, 1u);
  await_progress();
  thread->Terminate(0);
  Close(thread);
}

// Workers pause themselves until there is work. Whoever sees the pause in the guest's record and
// ends it must not come too early.
TEST_F(XThreadScheduleTest, NoResumptionIsLost) {
  static std::atomic<int> rounds_left;
  rounds_left = testing::Rounds(200, 20'000);
  auto thread = Start([](PPCContext&, uint8_t*) {
    for (; rounds_left > 0; --rounds_left) XThread::GetCurrentThread()->Suspend();
  });
  // A resumption lost between the raised count and the host's pause would leave the count at 0 and
  // the thread asleep, and this loop would never end.
  while (rounds_left > 0) {
    if (thread->suspend_count() > 0) thread->Resume();
  }
  EXPECT_TRUE(HasEnded(*thread));
  Close(thread);
}

// Delay runs on the test's own thread; the suspended one only lends its priority. With an interval
// of zero, priority 0 takes the yielding path and -1 the sleeping one.
TEST_F(XThreadScheduleTest, Sleeps) {
  auto thread = MakeSuspended();
  const struct {
    int line;
    bool alertable;
    int64_t interval;
    uint64_t shortest;  // milliseconds
  } kCases[] = {
      {__LINE__, false, -200'000, 20}, {__LINE__, true, -200'000, 20},  {__LINE__, false, 0, 0},
      {__LINE__, true, 0, 0},          {__LINE__, false, INT64_MAX, 0},
  };
  for (const int32_t priority : {0, -1}) {
    thread->SetPriority(priority);
    for (const auto& c : kCases) {
      const uint64_t start = Clock::QueryHostUptimeMillis();
      EXPECT_EQ(thread->Delay(0, c.alertable, c.interval), X_STATUS_SUCCESS) << "line " << c.line;
      const uint64_t duration = Clock::QueryHostUptimeMillis() - start;
      // One millisecond of slack, so 19 measured for 20 passes.
      EXPECT_GE(duration + 1, c.shortest) << "line " << c.line;
      EXPECT_LT(duration, 10'000u) << "line " << c.line;
    }
  }
  thread->Terminate(0);
  Close(thread);
}

}  // namespace
}  // namespace orvane::system
