// What one thread sees of waits: result codes, what they take, which end first.
#include <gtest/gtest.h>
#include <windows.h>
#include <winternl.h>

#include <atomic>
#include <string>
#include <vector>

namespace {

// Builds objects from a short description: "E" a set auto-reset event, "M" a set manual-reset one,
// "S2" a semaphore of 2, "X" a free mutant; "e", "m" and "S0" the ones that are not signalled, "x"
// a mutant that an ended thread owned.
HANDLE Make(const std::string& what) {
  switch (what[0]) {
    case 'E':
    case 'e':
      return CreateEventA(nullptr, FALSE, what[0] == 'E', nullptr);
    case 'M':
    case 'm':
      return CreateEventA(nullptr, TRUE, what[0] == 'M', nullptr);
    case 'S':
      // One digit gives the count, so "S2" starts at 2. The limit is 9, which makes "S9" a full
      // semaphore.
      return CreateSemaphoreA(nullptr, what[1] - '0', 9, nullptr);
    case 'X':
      return CreateMutexA(nullptr, FALSE, nullptr);
    case 'x': {
      const HANDLE mutant = CreateMutexA(nullptr, FALSE, nullptr);
      // Takes the mutant and ends without giving it back. The wait for the thread makes sure that
      // the mutant is abandoned before anyone uses it.
      const HANDLE owner = CreateThread(
          nullptr, 0, [](LPVOID mutant) -> DWORD { return WaitForSingleObject(mutant, INFINITE); },
          mutant, 0, nullptr);
      EXPECT_EQ(WaitForSingleObject(owner, INFINITE), WAIT_OBJECT_0);
      CloseHandle(owner);
      return mutant;
    }
  }
  return nullptr;
}

// Any result but a timeout counts, WAIT_ABANDONED_0 included. Asking takes the signal of an
// auto-reset event, one count of a semaphore or the ownership of a mutant, so a second call may
// answer differently.
bool IsSignaled(HANDLE object) {
  return WaitForSingleObject(object, 0) != WAIT_TIMEOUT;
}

struct WaitCase {
  // The table row's line, shown with a failure.
  int line;
  std::vector<std::string> objects;
  BOOL wait_all;
  DWORD result;
  std::string signaled_afterwards;  // one character per object
};

// Nothing here ever blocks, as every wait has a limit of 0. Each object is polled afterwards to
// see what the wait took: from "S0", "S2", "S1" the second ends the wait and drops to 1, which
// leaves "011". A mutant just taken still shows as '1', because its owner may take it again.
TEST(Waits, MultipleObjects) {
  const WaitCase cases[] = {
      {__LINE__, {"e", "m"}, FALSE, WAIT_TIMEOUT, "00"},
      {__LINE__, {"e", "M"}, FALSE, 1, "01"},
      {__LINE__, {"E", "E"}, FALSE, 0, "01"},  // the lowest index, and nothing of the others
      {__LINE__, {"e", "E", "M"}, FALSE, 1, "001"},
      {__LINE__, {"S0", "S2", "S1"}, FALSE, 1, "011"},
      {__LINE__, {"e", "x", "E"}, FALSE, WAIT_ABANDONED_0 + 1, "011"},
      {__LINE__, {"E", "M", "S2", "X"}, TRUE, 0, "0111"},
      {__LINE__, {"E", "S1", "m"}, TRUE, WAIT_TIMEOUT, "110"},  // all or nothing
      {__LINE__, {"E", "x"}, TRUE, WAIT_ABANDONED_0, "01"},
  };
  for (const WaitCase& c : cases) {
    SCOPED_TRACE(c.line);
    std::vector<HANDLE> objects;
    for (const std::string& what : c.objects) objects.push_back(Make(what));
    EXPECT_EQ(WaitForMultipleObjectsEx(static_cast<DWORD>(objects.size()), objects.data(),
                                       c.wait_all, 0, FALSE),
              c.result);
    std::string signaled;
    for (HANDLE object : objects) {
      signaled += IsSignaled(object) ? '1' : '0';
      CloseHandle(object);
    }
    EXPECT_EQ(signaled, c.signaled_afterwards);
  }
}

TEST(Waits, RefusesWhatCannotBeWaitedFor) {
  const HANDLE event = CreateEventA(nullptr, TRUE, TRUE, nullptr);
  // One handle more than a wait accepts, all of the same object. The event is manual-reset and
  // set, so the successful case does not use it up. A wait for any may name an object repeatedly;
  // a wait for all may not.
  std::vector<HANDLE> many(MAXIMUM_WAIT_OBJECTS + 1, event);
  struct Case {
    int line;
    DWORD count;
    BOOL wait_all;
    DWORD result;
    DWORD error;
  };
  const Case cases[] = {
      {__LINE__, MAXIMUM_WAIT_OBJECTS, FALSE, 0, ERROR_SUCCESS},
      {__LINE__, MAXIMUM_WAIT_OBJECTS + 1, FALSE, WAIT_FAILED, ERROR_INVALID_PARAMETER},
      {__LINE__, 0, FALSE, WAIT_FAILED, ERROR_INVALID_PARAMETER},
      {__LINE__, 2, TRUE, WAIT_FAILED, ERROR_INVALID_PARAMETER},  // the same object twice
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.line);
    // Cleared so that an error left by the case before cannot pass for this one's.
    SetLastError(ERROR_SUCCESS);
    EXPECT_EQ(WaitForMultipleObjectsEx(c.count, many.data(), c.wait_all, 0, FALSE), c.result);
    EXPECT_EQ(GetLastError(), c.error);
  }
  CloseHandle(event);
  // The handle's value is still there, but it no longer leads to an object.
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_FAILED);
  EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
  EXPECT_EQ(WaitForSingleObject(INVALID_HANDLE_VALUE, 0), WAIT_FAILED);
}

TEST(Waits, SemaphoreKeepsItsLimits) {
  // A count above the limit and a limit of 0 are both refused.
  EXPECT_EQ(CreateSemaphoreA(nullptr, 3, 2, nullptr), nullptr);
  EXPECT_EQ(CreateSemaphoreA(nullptr, 0, 0, nullptr), nullptr);
  const HANDLE semaphore = CreateSemaphoreA(nullptr, 1, 3, nullptr);
  LONG previous = -1;
  EXPECT_TRUE(ReleaseSemaphore(semaphore, 1, &previous));
  EXPECT_EQ(previous, 1);
  // The count is 2 by now, and 2 more would exceed the limit of 3. Nothing is added, not even the
  // one that would fit.
  EXPECT_FALSE(ReleaseSemaphore(semaphore, 2, &previous));
  EXPECT_EQ(GetLastError(), ERROR_TOO_MANY_POSTS);
  // Added to a count of 2, this would overflow a LONG, so the check must not rely on the plain
  // sum.
  EXPECT_FALSE(ReleaseSemaphore(semaphore, 0x7FFFFFFF, nullptr));
  EXPECT_FALSE(ReleaseSemaphore(semaphore, 0, nullptr));
  EXPECT_TRUE(ReleaseSemaphore(semaphore, 1, &previous));
  EXPECT_EQ(previous, 2);  // the refused ones changed nothing
  CloseHandle(semaphore);
}

TEST(Waits, QueriesTakeNothing) {
  const HANDLE event = CreateEventA(nullptr, FALSE, TRUE, nullptr);
  // The first two queries must both see 1, which shows that asking does not reset the auto-reset
  // event. The third comes after ResetEvent.
  for (const LONG expected : {1, 1, 0}) {
    EVENT_BASIC_INFORMATION state{};
    if (expected == 0) ResetEvent(event);
    ASSERT_EQ(NtQueryEvent(event, EventBasicInformation, &state, sizeof state, nullptr),
              STATUS_SUCCESS);
    EXPECT_EQ(state.EventType, SynchronizationEvent);
    EXPECT_EQ(state.EventState, expected);
  }
  const HANDLE semaphore = CreateSemaphoreA(nullptr, 2, 10, nullptr);
  SEMAPHORE_BASIC_INFORMATION counts{};
  ULONG length = 0;
  EXPECT_EQ(NtQuerySemaphore(semaphore, SemaphoreBasicInformation, &counts, sizeof counts, &length),
            STATUS_SUCCESS);
  EXPECT_EQ(counts.CurrentCount, 2u);
  EXPECT_EQ(counts.MaximumCount, 10u);
  EXPECT_EQ(length, sizeof counts);
  // The handle is valid but belongs to an event, so the kind of object is checked as well.
  EXPECT_EQ(NtQuerySemaphore(event, SemaphoreBasicInformation, &counts, sizeof counts, nullptr),
            STATUS_INVALID_HANDLE);
  // 4 bytes hold only one of the two counts.
  EXPECT_EQ(NtQuerySemaphore(semaphore, SemaphoreBasicInformation, &counts, 4, nullptr),
            STATUS_INFO_LENGTH_MISMATCH);
  CloseHandle(event);
  CloseHandle(semaphore);
}

TEST(Waits, MutantBelongsToItsThread) {
  // Owned from the start, and the wait below takes it a second time. Hence two releases succeed at
  // the end and the third is refused.
  const HANDLE mutant = CreateMutexA(nullptr, TRUE, nullptr);
  EXPECT_EQ(WaitForSingleObject(mutant, 0), WAIT_OBJECT_0);
  // Reports through its exit code: 1 if this thread may neither release the mutant nor take it.
  const auto release_elsewhere = [](LPVOID mutant) -> DWORD {
    const bool is_refused = !ReleaseMutex(mutant) && GetLastError() == ERROR_NOT_OWNER;
    return is_refused && WaitForSingleObject(mutant, 0) == WAIT_TIMEOUT;
  };
  const HANDLE thread = CreateThread(nullptr, 0, release_elsewhere, mutant, 0, nullptr);
  WaitForSingleObject(thread, INFINITE);
  // Starts as the failing answer, in case the exit code cannot be read.
  DWORD is_kept = 0;
  EXPECT_TRUE(GetExitCodeThread(thread, &is_kept));
  EXPECT_TRUE(is_kept);
  EXPECT_TRUE(ReleaseMutex(mutant));
  EXPECT_TRUE(ReleaseMutex(mutant));
  EXPECT_FALSE(ReleaseMutex(mutant));
  CloseHandle(thread);
  CloseHandle(mutant);
}

TEST(Waits, AbandonedMutantIsReportedOnceAndThenOwned) {
  const HANDLE mutant = Make("x");
  // The result tells of the abandonment, but the wait has taken the mutant all the same, so the
  // release succeeds. The next wait is an ordinary one.
  EXPECT_EQ(WaitForSingleObject(mutant, 0), WAIT_ABANDONED_0);
  EXPECT_TRUE(ReleaseMutex(mutant));
  EXPECT_EQ(WaitForSingleObject(mutant, 0), WAIT_OBJECT_0);
  CloseHandle(mutant);  // while owned
}

TEST(Waits, SignalAndWait) {
  const HANDLE event = Make("e"), done = Make("E"), mutant = Make("X"), full = Make("S9");
  EXPECT_EQ(SignalObjectAndWait(event, done, 0, FALSE), WAIT_OBJECT_0);
  EXPECT_TRUE(IsSignaled(event));
  // IsSignaled has just used up the signal, so this wait can only end with the one that the call
  // itself gives.
  EXPECT_EQ(SignalObjectAndWait(event, event, 0, FALSE), WAIT_OBJECT_0);
  // The signal is refused before any waiting: the mutant is not owned, the semaphore is full, and
  // a thread cannot be signalled at all. The result is WAIT_FAILED in each case and not the
  // timeout that the unset event would give.
  EXPECT_EQ(SignalObjectAndWait(mutant, event, 0, FALSE), WAIT_FAILED);
  EXPECT_EQ(GetLastError(), ERROR_NOT_OWNER);
  EXPECT_EQ(SignalObjectAndWait(full, event, 0, FALSE), WAIT_FAILED);
  EXPECT_EQ(GetLastError(), ERROR_TOO_MANY_POSTS);
  EXPECT_EQ(SignalObjectAndWait(GetCurrentThread(), event, 0, FALSE), WAIT_FAILED);
  EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
  for (HANDLE object : {event, done, mutant, full}) CloseHandle(object);
}

// A plain increment, as the call runs on the thread it was queued to. That thread's counter is
// read by others only after it has ended.
void Count(ULONG_PTR counter) {
  ++*reinterpret_cast<int*>(counter);
}

TEST(Waits, ProcedureCallsRunInAlertableWaitsOnly) {
  int calls = 0;
  const HANDLE unset = Make("e"), set = Make("M");
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(QueueUserAPC(Count, GetCurrentThread(), reinterpret_cast<ULONG_PTR>(&calls)));
  }
  // A wait that is not alertable leaves both calls in the queue, even when it lasts until its
  // deadline.
  EXPECT_EQ(WaitForSingleObjectEx(unset, 1, FALSE), WAIT_TIMEOUT);
  EXPECT_EQ(WaitForSingleObjectEx(set, INFINITE, TRUE), WAIT_OBJECT_0);  // objects come first
  EXPECT_EQ(calls, 0);
  // One alertable wait runs everything that is queued, so the counter goes from 0 to 2. It does so
  // with a limit of 0 as well, and the next wait finds the queue empty.
  EXPECT_EQ(WaitForSingleObjectEx(unset, 0, TRUE), WAIT_IO_COMPLETION);
  EXPECT_EQ(calls, 2);
  EXPECT_EQ(WaitForSingleObjectEx(unset, 0, TRUE), WAIT_TIMEOUT);
  EXPECT_TRUE(QueueUserAPC(Count, GetCurrentThread(), reinterpret_cast<ULONG_PTR>(&calls)));
  EXPECT_EQ(SleepEx(INFINITE, TRUE), WAIT_IO_COMPLETION);
  // With nothing queued, even an alertable sleep returns 0.
  EXPECT_EQ(SleepEx(0, TRUE), 0u);
  CloseHandle(unset);
  CloseHandle(set);
}

TEST(Waits, ProcedureCallEndsAWaitInProgress) {
  struct Sleeper {
    HANDLE event = Make("e");
    int calls = 0;
  } sleeper;
  const auto sleep = [](LPVOID data) -> DWORD {
    return WaitForSingleObjectEx(static_cast<Sleeper*>(data)->event, INFINITE, TRUE);
  };
  const HANDLE thread = CreateThread(nullptr, 0, sleep, &sleeper, 0, nullptr);
  // The new thread may not have reached its wait yet. The outcome must be the same whether the
  // call comes before the wait or during it.
  EXPECT_TRUE(QueueUserAPC(Count, thread, reinterpret_cast<ULONG_PTR>(&sleeper.calls)));
  EXPECT_EQ(WaitForSingleObject(thread, INFINITE), WAIT_OBJECT_0);
  DWORD result = 0;
  GetExitCodeThread(thread, &result);
  EXPECT_EQ(result, WAIT_IO_COMPLETION);
  EXPECT_EQ(sleeper.calls, 1);
  EXPECT_FALSE(QueueUserAPC(Count, thread, 0));  // nobody is left to run it
  CloseHandle(thread);
  CloseHandle(sleeper.event);
}

LARGE_INTEGER InMilliseconds(int milliseconds) {
  LARGE_INTEGER due;
  // Due times count in units of 100 ns, and a negative one is relative to now: 2 ms are -20'000.
  due.QuadPart = -10'000LL * milliseconds;
  return due;
}
void CountTimer(LPVOID counter, DWORD, DWORD) {
  ++*static_cast<int*>(counter);
}

TEST(Timers, SignalsAndCallsTheArmingThread) {
  const HANDLE timer = CreateWaitableTimerA(nullptr, TRUE, nullptr);
  int calls = 0;
  // `later` is 1'000 seconds away and will not come during the test.
  const LARGE_INTEGER later = InMilliseconds(1'000'000), soon = InMilliseconds(2);
  ASSERT_TRUE(SetWaitableTimer(timer, &later, 0, CountTimer, &calls, FALSE));
  EXPECT_EQ(WaitForSingleObject(timer, 0), WAIT_TIMEOUT);
  // Replaces the arming above, so the routine runs once in all and not twice.
  ASSERT_TRUE(SetWaitableTimer(timer, &soon, 0, CountTimer, &calls, FALSE));
  // Not alertable, so the timer's signal ends the wait while the routine stays queued. It runs in
  // the SleepEx further down.
  EXPECT_EQ(WaitForSingleObject(timer, INFINITE), WAIT_OBJECT_0);
  EXPECT_EQ(calls, 0);
  EXPECT_EQ(SleepEx(INFINITE, TRUE), WAIT_IO_COMPLETION);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(WaitForSingleObject(timer, 0), WAIT_OBJECT_0);  // stays signalled

  // Cancelling, arming again and closing each take back a call that is already queued.
  LARGE_INTEGER past;
  past.QuadPart = 1;
  // Closing comes last, because the handle is of no use after it.
  void (*const take_back[])(HANDLE) = {
      [](HANDLE timer) { CancelWaitableTimer(timer); },
      [](HANDLE timer) {
        const LARGE_INTEGER later = InMilliseconds(1'000'000);
        SetWaitableTimer(timer, &later, 0, nullptr, nullptr, FALSE);
      },
      [](HANDLE timer) { CloseHandle(timer); },
  };
  for (const auto& action : take_back) {
    ASSERT_TRUE(SetWaitableTimer(timer, &past, 0, CountTimer, &calls, FALSE));
    // The timer becomes signalled and queues its call under the same lock, so the call is in the
    // queue by the time this wait returns.
    EXPECT_EQ(WaitForSingleObject(timer, INFINITE), WAIT_OBJECT_0);
    action(timer);
    // 0 and not WAIT_IO_COMPLETION: the queue is empty again, and `calls` stays at 1 through all
    // three rounds.
    EXPECT_EQ(SleepEx(0, TRUE), 0u);
  }
  EXPECT_EQ(calls, 1);
}

TEST(Timers, RepeatsAndAcceptsAnyDueTime) {
  const HANDLE timer = CreateWaitableTimerA(nullptr, FALSE, nullptr);
  // This is 0, which is not negative and so counts as a system time long past: the timer is due at
  // once.
  LARGE_INTEGER due = InMilliseconds(0);
  EXPECT_FALSE(SetWaitableTimer(timer, &due, -1, nullptr, nullptr, FALSE));
  ASSERT_TRUE(SetWaitableTimer(timer, &due, 1, nullptr, nullptr, FALSE));
  // Each wait takes the signal of the auto-reset timer, so three successes need three expiries.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(WaitForSingleObject(timer, 10'000), WAIT_OBJECT_0);
  // Both lie too far ahead to be counted in nanoseconds and must not wrap around to a time that
  // comes soon. INT64_MIN means 2^63 units from now.
  for (LONGLONG never : {INT64_MAX, INT64_MIN}) {
    due.QuadPart = never;
    ASSERT_TRUE(SetWaitableTimer(timer, &due, 0, nullptr, nullptr, FALSE));
    EXPECT_EQ(WaitForSingleObject(timer, 1), WAIT_TIMEOUT);
  }
  CloseHandle(timer);
}

constexpr ULONG kOnceInTimerThread = WT_EXECUTEINTIMERTHREAD | WT_EXECUTEONLYONCE;

// A queue timer whose callback blocks until it is told to go on.
struct BlockingTimer {
  BlockingTimer() {
    const auto block = [](PVOID data, BYTE) {
      auto& self = *static_cast<BlockingTimer*>(data);
      // Tells the constructor that the callback runs and then blocks, which keeps the queue's only
      // thread busy for every other queue timer.
      SignalObjectAndWait(self.entered, self.proceed, INFINITE, FALSE);
      self.is_over = true;
    };
    // The period of 1 has no effect beside the flag for a single run, so the callback is entered
    // just once.
    EXPECT_TRUE(CreateTimerQueueTimer(&timer, nullptr, block, this, 0, 1, kOnceInTimerThread));
    // When the constructor is done, the callback is known to be running. A test must set `proceed`
    // and let the callback finish before this object goes, as the callback uses its members.
    EXPECT_EQ(WaitForSingleObject(entered, INFINITE), WAIT_OBJECT_0);
  }
  ~BlockingTimer() {
    CloseHandle(entered);
    CloseHandle(proceed);
  }

  HANDLE entered = Make("e"), proceed = Make("e"), timer = nullptr;
  // Written by the queue's thread and read by the test's.
  std::atomic<bool> is_over{false};
};

TEST(Timers, QueueTimerCanBeDeletedWhileItsCallbackBlocks) {
  BlockingTimer blocking;
  // The event is looked up before the timer's handle is closed, so after this refusal the timer
  // can still be deleted.
  EXPECT_FALSE(DeleteTimerQueueTimer(nullptr, blocking.timer, GetCurrentThread()));
  EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE) << "a thread is no event";
  // FALSE with ERROR_IO_PENDING says that the callback is still running. The timer is deleted
  // nevertheless, and its handle is gone for the next call.
  EXPECT_FALSE(DeleteTimerQueueTimer(nullptr, blocking.timer, nullptr));
  EXPECT_EQ(GetLastError(), ERROR_IO_PENDING);
  EXPECT_FALSE(DeleteTimerQueueTimer(nullptr, blocking.timer, nullptr)) << "it is gone";
  EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);

  // One that is due, but finds the thread busy, never runs.
  HANDLE waiting = nullptr;
  std::atomic<int> calls{0};
  const auto count = [](PVOID calls, BYTE) { ++*static_cast<std::atomic<int>*>(calls); };
  ASSERT_TRUE(CreateTimerQueueTimer(&waiting, nullptr, count, &calls, 0, 0, kOnceInTimerThread));
  // Time enough to become due. The call can only be queued, since the queue's thread is held by
  // the blocking callback.
  Sleep(5);
  // TRUE, because this timer's own callback has not begun; the one that blocks belongs to another
  // timer.
  EXPECT_TRUE(DeleteTimerQueueTimer(nullptr, waiting, nullptr));
  SetEvent(blocking.proceed);

  // Shows that the thread goes on after the blocking callback. Calls run in order, so the deleted
  // timer's would have come before this one and raised the count to 2.
  ASSERT_TRUE(CreateTimerQueueTimer(&waiting, nullptr, count, &calls, 0, 0, kOnceInTimerThread));
  // A bounded number of short sleeps, so that a callback that never comes fails the test instead
  // of hanging it.
  for (int i = 0; i < 10'000 && calls == 0; ++i) Sleep(1);
  // INVALID_HANDLE_VALUE waits until the callback is over, so `calls` and the handle's object are
  // out of use afterwards.
  EXPECT_TRUE(DeleteTimerQueueTimer(nullptr, waiting, INVALID_HANDLE_VALUE));
  EXPECT_EQ(calls, 1);
}

TEST(Timers, DeletingAQueueTimerTellsWhenItsCallbackIsOver) {
  const HANDLE over = Make("e");
  {
    BlockingTimer blocking;
    // With an event to report to, deleting succeeds although the callback is still running.
    EXPECT_TRUE(DeleteTimerQueueTimer(nullptr, blocking.timer, over));
    // Must time out, as the callback is still blocked.
    EXPECT_EQ(WaitForSingleObject(over, 5), WAIT_TIMEOUT);
    SetEvent(blocking.proceed);
    // The event is set only after the callback has returned, so is_over must be true by then.
    EXPECT_EQ(WaitForSingleObject(over, INFINITE), WAIT_OBJECT_0);
    EXPECT_TRUE(blocking.is_over);
  }
  {
    BlockingTimer blocking;
    // Set before the deletion, which blocks this very thread until the callback is over; nobody
    // else would let the callback go on.
    SetEvent(blocking.proceed);
    EXPECT_TRUE(DeleteTimerQueueTimer(nullptr, blocking.timer, INVALID_HANDLE_VALUE));
    EXPECT_TRUE(blocking.is_over);
  }
  HANDLE idle = nullptr;
  ASSERT_TRUE(CreateTimerQueueTimer(
      &idle, nullptr, [](PVOID, BYTE) {}, nullptr, 1'000'000, 0, kOnceInTimerThread));
  // No callback is running and none will start, so the event is set before the call returns and a
  // poll finds it. The signal is a new one, since the wait in the first block took the earlier.
  EXPECT_TRUE(DeleteTimerQueueTimer(nullptr, idle, over));
  EXPECT_EQ(WaitForSingleObject(over, 0), WAIT_OBJECT_0);
  CloseHandle(over);
}

}  // namespace
