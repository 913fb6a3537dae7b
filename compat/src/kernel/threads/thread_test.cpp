// Threads: starting, pausing, priorities, processors, local storage, fibers.
#include <gtest/gtest.h>
#include <windows.h>
#include <xmmintrin.h>

#include <atomic>
#include <fstream>
#include <string>

namespace {

TEST(Threads, StartWithDefaultModesWhateverTheCreatorUses) {
  const unsigned mode = _mm_getcsr();
  // Flushing to zero and rounding toward zero both differ from the defaults, so a mode inherited
  // by the new thread would show in its exit code.
  _mm_setcsr(mode | _MM_FLUSH_ZERO_ON | _MM_ROUND_TOWARD_ZERO);
  const HANDLE thread = CreateThread(
      nullptr, 0, [](LPVOID) -> DWORD { return _mm_getcsr(); }, nullptr, 0, nullptr);
  _mm_setcsr(mode);
  WaitForSingleObject(thread, INFINITE);
  DWORD started_with = 0;
  GetExitCodeThread(thread, &started_with);
  // The default of MXCSR on x86: all exceptions masked, rounding to nearest, no flushing to zero.
  EXPECT_EQ(started_with, 0x1F80u);
  CloseHandle(thread);
}

TEST(Threads, SuspendCountsUpAndHoldsTheThread) {
  std::atomic<int> runs{0};
  DWORD id = 0;
  const auto run = [](LPVOID runs) -> DWORD {
    for (;;) {
      ++*static_cast<std::atomic<int>*>(runs);
      Sleep(1);
    }
  };
  const HANDLE thread = CreateThread(nullptr, 0, run, &runs, CREATE_SUSPENDED, &id);
  EXPECT_EQ(GetThreadId(thread), id);
  EXPECT_NE(id, GetCurrentThreadId());
  Sleep(5);
  EXPECT_EQ(runs, 0);
  // Each call returns the count before it: 1 from CREATE_SUSPENDED, then 2 and 1 on the way down.
  // The last Resume finds 0 and leaves it there.
  EXPECT_EQ(SuspendThread(thread), 1u);
  EXPECT_EQ(ResumeThread(thread), 2u);
  EXPECT_EQ(ResumeThread(thread), 1u);
  EXPECT_EQ(ResumeThread(thread), 0u);
  while (runs == 0) Sleep(1);

  EXPECT_EQ(SuspendThread(thread), 0u);
  const int paused_at = runs;
  Sleep(5);
  EXPECT_EQ(runs, paused_at);
  DWORD exit_code = 0;
  EXPECT_TRUE(GetExitCodeThread(thread, &exit_code));
  EXPECT_EQ(exit_code, STILL_ACTIVE);

  EXPECT_TRUE(TerminateThread(thread, 7));  // also while it is suspended
  EXPECT_EQ(WaitForSingleObject(thread, 10'000), WAIT_OBJECT_0);
  // Succeeds on a thread that has already ended, but the code stays 7, as checked below.
  EXPECT_TRUE(TerminateThread(thread, 8));
  EXPECT_TRUE(GetExitCodeThread(thread, &exit_code));
  EXPECT_EQ(exit_code, 7u);
  // The failure value of SuspendThread, (DWORD)-1.
  EXPECT_EQ(SuspendThread(thread), 0xFFFFFFFFu);
  CloseHandle(thread);
}

TEST(Threads, SuspendedWaitTakesNothingUntilItIsResumed) {
  const HANDLE event = CreateEventA(nullptr, FALSE, FALSE, nullptr);
  const auto wait = [](LPVOID event) -> DWORD { return WaitForSingleObject(event, INFINITE); };
  const HANDLE thread = CreateThread(nullptr, 0, wait, event, 0, nullptr);
  // The thread may be in its wait already or not have got there yet; the outcome must be the same.
  EXPECT_EQ(SuspendThread(thread), 0u);
  SetEvent(event);
  // Takes the event, which resets itself, so the suspended waiter cannot have had it. It is then
  // set again for that waiter.
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_OBJECT_0);  // still there for others
  SetEvent(event);
  EXPECT_EQ(WaitForSingleObject(thread, 2), WAIT_TIMEOUT);
  ResumeThread(thread);
  EXPECT_EQ(WaitForSingleObject(thread, 10'000), WAIT_OBJECT_0);
  // Shows that the resumed thread took the second signal and did not just return.
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_TIMEOUT);
  CloseHandle(thread);
  CloseHandle(event);
}

TEST(Threads, ThreadLocalObjectsAreGoneWhenTheHandleIsSignalled) {
  static std::atomic<bool> is_destroyed;
  struct Slow {
    ~Slow() {
      // Long enough that a handle signalled before the thread-local destructors have run would let
      // the check below see false.
      Sleep(5);
      is_destroyed = true;
    }
  };
  // The flag is static and would still be true if the test is run again in the same process.
  is_destroyed = false;
  const auto run = [](LPVOID) -> DWORD {
    thread_local Slow slow;
    ExitThread(3);
  };
  const HANDLE thread = CreateThread(nullptr, 0, run, nullptr, 0, nullptr);
  EXPECT_EQ(WaitForSingleObject(thread, INFINITE), WAIT_OBJECT_0);
  EXPECT_TRUE(is_destroyed);
  CloseHandle(thread);
}

TEST(Threads, PriorityReadsBack) {
  EXPECT_EQ(GetThreadPriority(GetCurrentThread()), THREAD_PRIORITY_NORMAL);
  // Ends with 0, which puts the normal priority back.
  for (int priority : {-15, -2, -1, 1, 2, 15, 0}) {
    EXPECT_TRUE(SetThreadPriority(GetCurrentThread(), priority));
    EXPECT_EQ(GetThreadPriority(GetCurrentThread()), priority);
  }
  EXPECT_FALSE(SetThreadPriority(GetCurrentThread(), 3));
  EXPECT_EQ(GetThreadPriority(nullptr), THREAD_PRIORITY_ERROR_RETURN);
}

TEST(Threads, AffinityStaysWithinTheProcess) {
  DWORD_PTR process = 0, system = 0;
  ASSERT_TRUE(GetProcessAffinityMask(GetCurrentProcess(), &process, &system));
  ASSERT_NE(process, 0u);
  EXPECT_EQ(process & ~system, 0u);
  EXPECT_EQ(SetThreadAffinityMask(GetCurrentThread(), 0), 0u);
  // With all 64 processors present there is no bit left to ask for.
  if (~system != 0) {
    EXPECT_EQ(SetThreadAffinityMask(GetCurrentThread(), ~system), 0u);
    EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
  }
  // Leaves only the lowest set bit: 0b0110 gives 0b0010.
  const DWORD_PTR lowest = process & -process;
  EXPECT_EQ(SetThreadAffinityMask(GetCurrentThread(), lowest), process);

  // A new thread does not inherit its creator's processors.
  const auto query = [](LPVOID lowest) -> DWORD {
    DWORD_PTR mask = reinterpret_cast<DWORD_PTR>(lowest);
    // The call returns the mask in force before it, which is the one the thread started with. An
    // exit code holds only its low 32 bits, hence the cast in the comparison below.
    return static_cast<DWORD>(SetThreadAffinityMask(GetCurrentThread(), mask));
  };
  const HANDLE thread =
      CreateThread(nullptr, 0, query, reinterpret_cast<LPVOID>(lowest), 0, nullptr);
  WaitForSingleObject(thread, INFINITE);
  DWORD started_with = 0;
  GetExitCodeThread(thread, &started_with);
  EXPECT_EQ(started_with, static_cast<DWORD>(process));
  CloseHandle(thread);

  EXPECT_EQ(SetThreadAffinityMask(GetCurrentThread(), process), lowest);
  EXPECT_TRUE(SetProcessAffinityMask(GetCurrentProcess(), lowest));
  DWORD_PTR restricted = 0;
  GetProcessAffinityMask(GetCurrentProcess(), &restricted, &system);
  EXPECT_EQ(restricted, lowest);
  // Widens the process to the whole system again, so that later tests are not held to one
  // processor.
  EXPECT_TRUE(SetProcessAffinityMask(GetCurrentProcess(), system));
  EXPECT_EQ(SetThreadAffinityMask(GetCurrentThread(), system), system);
}

TEST(Threads, DescriptionReachesTheSystemWithoutCutCharacters) {
  struct Case {
    int line;
    const char16_t* description;
    const char* name;
  };
  // Linux keeps 15 bytes of a thread's name. "Kernel Dispatch" is exactly 15, so the rest is cut.
  // The last case has 14 letters and one that takes two bytes in UTF-8, 16 in all, so that letter
  // is dropped whole.
  const Case cases[] = {
      {__LINE__, u"GPU Commands", "GPU Commands"},
      {__LINE__, u"Kernel Dispatch (F8000010)", "Kernel Dispatch"},
      {__LINE__, u"fourteen chars\u00E9", "fourteen chars"},
  };
  const std::string path = "/proc/self/task/" + std::to_string(GetCurrentThreadId()) + "/comm";
  std::string before;
  std::getline(std::ifstream(path), before);
  for (const Case& c : cases) {
    EXPECT_EQ(SetThreadDescription(GetCurrentThread(), c.description), S_OK);
    std::string name;
    std::getline(std::ifstream(path), name);
    EXPECT_EQ(name, c.name) << c.line;
  }
  // Puts the old name back. Each byte becomes one UTF-16 unit, which is right for a name in ASCII.
  SetThreadDescription(GetCurrentThread(), std::u16string(before.begin(), before.end()).c_str());
}

TEST(ThreadLocalStorage, SlotsStartEmptyOnEveryThread) {
  const DWORD slot = TlsAlloc();
  ASSERT_NE(slot, TLS_OUT_OF_INDEXES);
  int value = 0;
  EXPECT_TRUE(TlsSetValue(slot, &value));
  EXPECT_EQ(TlsGetValue(slot), &value);
  EXPECT_TRUE(TlsFree(slot));
  // A slot that is no longer allocated is refused, both here and by TlsSetValue.
  EXPECT_FALSE(TlsFree(slot));
  EXPECT_FALSE(TlsSetValue(slot, &value));
  const DWORD again = TlsAlloc();
  // Even if the same slot is handed out again, the earlier pointer to value must not show through.
  EXPECT_EQ(TlsGetValue(again), nullptr);
  EXPECT_TRUE(TlsFree(again));
  EXPECT_EQ(TlsGetValue(TLS_OUT_OF_INDEXES), nullptr);
  EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
}

TEST(Fibers, SwitchBackAndForthAndEndTheThread) {
  struct Shared {
    LPVOID thread_fiber = nullptr;
    LPVOID fiber = nullptr;
    std::string trace;
  } shared;
  const auto run = [](LPVOID data) -> DWORD {
    auto& shared = *static_cast<Shared*>(data);
    shared.thread_fiber = ConvertThreadToFiber(nullptr);
    // The thread is a fiber by now, so a second conversion has to return null.
    if (ConvertThreadToFiber(nullptr)) return 1;
    shared.fiber = CreateFiber(
        0,
        [](LPVOID data) {
          auto& shared = *static_cast<Shared*>(data);
          shared.trace += "b";
          SwitchToFiber(shared.thread_fiber);
          shared.trace += "d";
        },
        &shared);
    shared.trace += "a";
    // Control goes back and forth: a here, b in the fiber, c back here, then d in the fiber, whose
    // return ends the thread before the last two lines are reached.
    SwitchToFiber(shared.fiber);
    shared.trace += "c";
    SwitchToFiber(shared.fiber);  // which returns, and with it the thread ends
    shared.trace += "never";
    return 2;
  };
  const HANDLE thread = CreateThread(nullptr, 0, run, &shared, 0, nullptr);
  EXPECT_EQ(WaitForSingleObject(thread, 10'000), WAIT_OBJECT_0);
  // Neither the expected 0 nor a code that run returns, so a failed query would show.
  DWORD exit_code = 9;
  GetExitCodeThread(thread, &exit_code);
  EXPECT_EQ(exit_code, 0u);
  EXPECT_EQ(shared.trace, "abcd");
  DeleteFiber(shared.fiber);
  CloseHandle(thread);
}

TEST(Fibers, EndWithTheirThread) {
  struct Shared {
    LPVOID fiber = nullptr;
    HANDLE entered = CreateEventA(nullptr, FALSE, FALSE, nullptr);
    int unwound = 0;
  } shared;
  struct Unwinding {
    // Counts to 2 only if the stack of the thread and that of the fiber are both unwound.
    ~Unwinding() { ++count; }
    int& count;
  };
  const auto run = [](LPVOID data) -> DWORD {
    auto& shared = *static_cast<Shared*>(data);
    const Unwinding unwinding{shared.unwound};
    ConvertThreadToFiber(nullptr);
    shared.fiber = CreateFiber(
        0,
        [](LPVOID data) {
          auto& shared = *static_cast<Shared*>(data);
          const Unwinding unwinding{shared.unwound};
          SetEvent(shared.entered);
          // The thread is ended while it sleeps on the fiber's stack, with its own stack left
          // behind in SwitchToFiber.
          Sleep(INFINITE);
        },
        &shared);
    SwitchToFiber(shared.fiber);
    return 1;
  };
  const HANDLE thread = CreateThread(nullptr, 0, run, &shared, 0, nullptr);
  // Makes sure the fiber is running, with both counters alive, before the thread is ended.
  WaitForSingleObject(shared.entered, INFINITE);
  EXPECT_TRUE(TerminateThread(thread, 6));
  EXPECT_EQ(WaitForSingleObject(thread, 10'000), WAIT_OBJECT_0);
  DWORD exit_code = 0;
  GetExitCodeThread(thread, &exit_code);
  EXPECT_EQ(exit_code, 6u);
  EXPECT_EQ(shared.unwound, 2) << "both stacks";
  DeleteFiber(shared.fiber);
  CloseHandle(thread);
  CloseHandle(shared.entered);
}

}  // namespace
