/*
 * Checks what waits report, on events, a thread, an abandoned mutant and a semaphore. Waits with a
 * timeout of 0 poll the state that the lines before have set up. Order therefore matters within a
 * test: a wait that succeeds may take a signal, a count or ownership, and the next lines rely on
 * that.
 */
#include <gtest/gtest.h>
#include <orvane/platform/event.h>
#include <orvane/platform/mutant.h>
#include <orvane/platform/semaphore.h>
#include <orvane/platform/thread.h>

#include <vector>

namespace orvane::thread {
namespace {

using Result = std::pair<WaitResult, size_t>;

TEST(Waits, ReportResultAndIndex) {
  const auto set = Event::CreateManualResetEvent(true), unset = Event::CreateAutoResetEvent(false);
  struct Case {
    int line;
    std::vector<WaitHandle*> handles;
    bool wait_all;
    Result result;
  };
  // The lists of 64 and 65 handles stand on either side of the limit, and an empty list fails as
  // well.
  const Case cases[] = {
      {__LINE__, {unset.get(), set.get()}, false, {WaitResult::kSuccess, 1}},
      {__LINE__, {unset.get(), set.get()}, true, {WaitResult::kTimeout, 0}},
      {__LINE__, {set.get()}, true, {WaitResult::kSuccess, 0}},
      {__LINE__, std::vector<WaitHandle*>(64, set.get()), false, {WaitResult::kSuccess, 0}},
      {__LINE__, std::vector<WaitHandle*>(65, set.get()), false, {WaitResult::kFailed, 0}},
      {__LINE__, {}, false, {WaitResult::kFailed, 0}},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(WaitMultiple(c.handles, c.wait_all, false, 0), c.result) << "line " << c.line;
  }
  EXPECT_EQ(Wait(unset.get(), false, 0), WaitResult::kTimeout);
  // The signal lets the wait on the same event through, and that wait resets it.
  EXPECT_EQ(SignalAndWait(unset.get(), unset.get(), false), WaitResult::kSuccess);
  EXPECT_EQ(SignalAndWait(Thread::GetCurrentThread(), set.get(), false), WaitResult::kFailed);
}

TEST(Waits, AnAbandonedMutantNamesItsIndexAndIsOwnedThen) {
  const auto mutant = Mutant::Create(false);
  const auto before = Event::CreateAutoResetEvent(false), after = Event::CreateAutoResetEvent(true);
  const auto owner = Thread::Create({}, [&] { Wait(mutant.get(), false); });
  // Once the thread has ended without a release, the mutant is abandoned.
  ASSERT_EQ(Wait(owner.get(), false), WaitResult::kSuccess);
  WaitHandle* const handles[] = {before.get(), mutant.get(), after.get()};
  // after is signalled too, but the lowest index wins.
  EXPECT_EQ(WaitMultiple(handles, false, false, 0), Result(WaitResult::kAbandoned, 1));
  EXPECT_TRUE(mutant->Release());
  EXPECT_FALSE(mutant->Release());
}

TEST(Waits, SemaphoreReportsThePreviousCount) {
  EXPECT_EQ(Semaphore::Create(2, 1), nullptr);
  const auto semaphore = Semaphore::Create(1, 2);
  int32_t previous = -1;
  EXPECT_TRUE(semaphore->Release(1, &previous));
  EXPECT_EQ(previous, 1);
  // The count is already at its maximum of 2, so this adds nothing: two waits pass and the third
  // times out.
  EXPECT_FALSE(semaphore->Release(1, nullptr));
  EXPECT_EQ(Wait(semaphore.get(), false, 0), WaitResult::kSuccess);
  EXPECT_EQ(Wait(semaphore.get(), false, 0), WaitResult::kSuccess);
  EXPECT_EQ(Wait(semaphore.get(), false, 0), WaitResult::kTimeout);
}

}  // namespace
}  // namespace orvane::thread
