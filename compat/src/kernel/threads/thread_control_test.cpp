// Suspending and ending threads wherever they are. VEYRA_LONG_TESTS=1 runs the full length.
#include <compat/thread_control.h>
#include <gtest/gtest.h>
#include <unistd.h>
#include <windows.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <mutex>
#include <random>
#include <string>

#include "kernel/testing/stoppable_code_sample.h"
#include "testing/long_tests.h"

namespace {

using stoppable_sample::State;

void RegisterSample() {
  static std::once_flag once;
  std::call_once(once, [] {
    compat::RegisterStoppableCode(stoppable_sample::__start_stoppable_sample,
                                  stoppable_sample::__stop_stoppable_sample);
  });
}

std::mutex log_mutex;
std::string log_text;

// Host functions as exports are: each ends with a stop point.
void AllocateAndLog(State& state) {
  {
    char line[64];
    std::snprintf(line, sizeof line, "round %lu of some thread\n", state.progress);
    // The guard goes with this block, before the stop point. A thread ended there thus leaves
    // log_mutex free, which the test checks with try_lock.
    std::lock_guard guard(log_mutex);
    log_text = log_text.size() > 1000 ? std::string() : log_text + line;
  }
  compat::StopPoint(__builtin_return_address(0));
}
void WaitForEver(State& state) {
  WaitForSingleObject(state.data, INFINITE);
  compat::StopPoint(__builtin_return_address(0));
}
void WaitBriefly(State&) {
  Sleep(1);
  compat::StopPoint(__builtin_return_address(0));
}
void Poll(State& state) {
  // A timeout of 0 makes this a poll, which is not stoppable, so a request is met at the stop
  // point below or by an interruption in the sample's code.
  WaitForSingleObject(state.data, 0);
  compat::StopPoint(__builtin_return_address(0));
}
void ReadPipe(State& state) {
  char byte;
  if (read(*static_cast<int*>(state.data), &byte, 1) != 1) std::abort();
  compat::StopPoint(__builtin_return_address(0));
}

// What a subject does: run is the sample's code, and host_function is what that code calls, null
// where it calls nothing of the host.
struct Activity {
  const char* name;
  void (*run)(State& state);
  void (*host_function)(State& state);
};
constexpr Activity kActivities[] = {
    {"allocate and log", stoppable_sample::CallHostFunction, AllocateAndLog},
    {"wait", stoppable_sample::CallHostFunction, WaitForEver},
    {"wait briefly", stoppable_sample::CallHostFunction, WaitBriefly},
    {"poll", stoppable_sample::CallHostFunction, Poll},
#ifndef __SANITIZE_THREAD__  // which never interrupts a thread that calls nothing
    {"spin", stoppable_sample::SpinWithoutCalls, nullptr},
    {"call each other", stoppable_sample::CallOwnFunctions, nullptr},
#endif
};

struct Subject {
  const Activity* activity;
  State state;
  std::atomic<bool> has_unwound{false};
};

DWORD RunActivity(LPVOID data) {
  auto& subject = *static_cast<Subject*>(data);
  // Its destructor shows that the stack was unwound when the thread was ended, not just dropped.
  struct Unwound {
    std::atomic<bool>& flag;
    ~Unwound() { flag = true; }
  } unwound{subject.has_unwound};
  subject.activity->run(subject.state);
  // Differs from the 5 that the test ends threads with, so a routine that returned by itself would
  // show.
  return 1;
}

int CountThreads() {
  return static_cast<int>(
      std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}));
}
int CountMappings() {
  std::ifstream maps("/proc/self/maps");
  return static_cast<int>(std::count(std::istreambuf_iterator(maps), {}, '\n'));
}

// Each round picks an activity, pauses the thread up to twice, ends it, and checks that it stood
// still, was unwound, holds no lock and gave the right exit code. Threads and mappings are counted
// over all rounds to find leaks.
TEST(ThreadControl, PausesAndEndsThreadsWhateverTheyDo) {
  RegisterSample();
  const HANDLE never = CreateEventA(nullptr, TRUE, FALSE, nullptr);
  // A fixed seed gives the same choices in each run; only the timing differs.
  std::mt19937 random(1);
  const int rounds = orvane::testing::Rounds(150, 10'000);
  int threads_before = 0, mappings_before = 0;
  for (int round = 0; round < rounds; ++round) {
    if (round == 30) {  // caches are filled
      threads_before = CountThreads();
      mappings_before = CountMappings();
    }
    Subject subject{&kActivities[random() % std::size(kActivities)], {}};
    SCOPED_TRACE(subject.activity->name);
    subject.state.host_function = subject.activity->host_function;
    subject.state.data = never;
    const HANDLE thread = CreateThread(nullptr, 16 << 20, RunActivity, &subject, 0, nullptr);
    ASSERT_NE(thread, nullptr);
    // In about a quarter of the rounds nobody waits for progress, so the requests may meet a
    // thread that has hardly started.
    const bool may_start = random() % 4 != 0;
    // A thread that waits for ever would make no progress to wait for.
    if (may_start && subject.activity->host_function != WaitForEver) {
      while (subject.state.Progress() == 0) SwitchToThread();
    }
    for (int pause = random() % 3; pause > 0; --pause) {
      // The previous count is 0 each time, since the loop goes on only after a Resume that brought
      // it back to 0.
      ASSERT_EQ(SuspendThread(thread), 0u);
      const uint64_t paused_at = subject.state.Progress();
      for (int i = random() % 100; i > 0; --i) SwitchToThread();
      // SuspendThread has to return only when the thread stands still; a late step would show as a
      // difference here.
      ASSERT_EQ(subject.state.Progress(), paused_at);
      if (random() % 4 != 0)
        ASSERT_EQ(ResumeThread(thread), 1u);
      else
        break;
    }
    // When the loop above was left by its break, the thread is still suspended and has to end all
    // the same.
    ASSERT_TRUE(TerminateThread(thread, 5));
    ASSERT_EQ(WaitForSingleObject(thread, 20'000), WAIT_OBJECT_0);
    DWORD exit_code = 0;
    EXPECT_TRUE(GetExitCodeThread(thread, &exit_code));
    EXPECT_EQ(exit_code, 5u);
    // Without progress the thread may have ended before its routine was entered, and then there
    // was nothing to unwind.
    EXPECT_TRUE(subject.has_unwound || subject.state.Progress() == 0);
    ASSERT_TRUE(log_mutex.try_lock());
    log_mutex.unlock();
    CloseHandle(thread);
  }
  CloseHandle(never);
  // The last thread has signalled its end but may still be on its way out.
  for (int i = 0; i < 1000 && CountThreads() > threads_before; ++i) Sleep(1);
  EXPECT_LE(CountThreads(), threads_before);
  // Allocators and sanitizers map some more now and then; a leak would be one a round.
  EXPECT_LE(CountMappings(), mappings_before + rounds / 10);
}

// A stop waits while the thread defers it.
TEST(ThreadControl, ThreadsFinishWhatTheyMustNotLeave) {
  RegisterSample();
  struct Shared {
    HANDLE entered = CreateEventA(nullptr, FALSE, FALSE, nullptr);
    HANDLE proceed = CreateEventA(nullptr, FALSE, FALSE, nullptr);
    bool is_finished = false;
  } shared;
  const auto run = [](LPVOID data) -> DWORD {
    auto& shared = *static_cast<Shared*>(data);
    {
      compat::StopDeferral deferral;
      // Announces itself and waits in one call. The deferral makes this wait unstoppable, so the
      // request to end stays pending until the block is left.
      SignalObjectAndWait(shared.entered, shared.proceed, INFINITE, FALSE);
      shared.is_finished = true;
    }
    // The first stoppable wait after the deferral, where the pending request is met at the latest.
    Sleep(INFINITE);
    return 1;
  };
  const HANDLE thread = CreateThread(nullptr, 0, run, &shared, 0, nullptr);
  WaitForSingleObject(shared.entered, INFINITE);
  EXPECT_TRUE(TerminateThread(thread, 0));
  // Still held by the deferral, so the thread must not have ended yet.
  EXPECT_EQ(WaitForSingleObject(thread, 5), WAIT_TIMEOUT);
  SetEvent(shared.proceed);
  EXPECT_EQ(WaitForSingleObject(thread, 10'000), WAIT_OBJECT_0);
  EXPECT_TRUE(shared.is_finished);
  for (HANDLE handle : {thread, shared.entered, shared.proceed}) CloseHandle(handle);
}

// A host function may be blocked in the system for ever. That must not hold up whoever suspends the
// thread, and when it returns, the thread goes no further.
TEST(ThreadControl, SuspendingDoesNotWaitForBlockedHostFunctions) {
  RegisterSample();
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  // Borrows the calling loop of the first activity; the host function is replaced by a read that
  // blocks as long as the pipe is empty.
  Subject subject{&kActivities[0], {}};
  subject.state.host_function = ReadPipe;
  subject.state.data = &ends[0];
  const HANDLE thread = CreateThread(nullptr, 0, RunActivity, &subject, 0, nullptr);
  // Has to return although the read may be blocked and the thread cannot reach a stop point.
  EXPECT_EQ(SuspendThread(thread), 0u);
  // The first byte lets the read return into its stop point, where the suspension holds the
  // thread, so the progress is still 0 below. After the resume both bytes are used up and the
  // progress reaches 2.
  ASSERT_EQ(write(ends[1], "xx", 2), 2);
  compat::WaitUntilSuspended(thread);
  Sleep(2);
  EXPECT_EQ(subject.state.Progress(), 0u);
  ResumeThread(thread);
  while (subject.state.Progress() < 2) SwitchToThread();
  TerminateThread(thread, 0);
  // The third read is blocked again, and one more byte lets it return to the stop point where the
  // thread ends.
  ASSERT_EQ(write(ends[1], "x", 1), 1);
  EXPECT_EQ(WaitForSingleObject(thread, 10'000), WAIT_OBJECT_0);
  CloseHandle(thread);
  close(ends[0]);
  close(ends[1]);
}

// Each asks the other to stop; neither may wait for ever for the other to do so.
TEST(ThreadControl, ThreadsThatSuspendEachOtherBothStop) {
  struct Pair {
    HANDLE threads[2];
  } pair{};
  struct Member {
    Pair* pair;
    int other;
  } members[] = {{&pair, 1}, {&pair, 0}};
  const auto run = [](LPVOID data) -> DWORD {
    const auto& member = *static_cast<Member*>(data);
    for (;;) {
      // Both threads may be in this call at once, each waiting for the other to stand still. That
      // wait can itself be stopped, so each can come to a standstill while it waits for the other.
      SuspendThread(member.pair->threads[member.other]);
      ResumeThread(member.pair->threads[member.other]);
    }
  };
  for (int i = 0; i < 2; ++i) {
    // Created suspended, so that neither runs before both handles are in pair.threads.
    pair.threads[i] = CreateThread(nullptr, 0, run, &members[i], CREATE_SUSPENDED, nullptr);
  }
  for (int round = 0; round < 200; ++round) {
    for (HANDLE thread : pair.threads) ResumeThread(thread);
    SwitchToThread();
    for (HANDLE thread : pair.threads) SuspendThread(thread);
  }
  // The threads were just suspended and may also have suspended each other; ending them does not
  // depend on their counts.
  for (HANDLE thread : pair.threads) TerminateThread(thread, 0);
  EXPECT_EQ(WaitForMultipleObjectsEx(2, pair.threads, TRUE, 10'000, FALSE), WAIT_OBJECT_0);
  for (HANDLE thread : pair.threads) CloseHandle(thread);
}

}  // namespace
