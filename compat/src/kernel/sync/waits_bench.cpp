// The dispatcher beside what the standard library offers; compare within one run.
#include <benchmark/benchmark.h>
#include <windows.h>

#include <condition_variable>
#include <mutex>
#include <thread>

namespace {

// A round trip between two threads, twice "signalled until the waiter runs".
void EventPingPong(benchmark::State& state) {
  const HANDLE ping = CreateEventA(nullptr, FALSE, FALSE, nullptr);
  const HANDLE pong = CreateEventA(nullptr, FALSE, FALSE, nullptr);
  // Not atomic: it is written before the SetEvent that ends the other thread's wait and read after
  // that wait.
  bool is_over = false;
  std::thread other([&] {
    for (;;) {
      WaitForSingleObject(ping, INFINITE);
      if (is_over) return;
      SetEvent(pong);
    }
  });
  for (auto _ : state) {
    SetEvent(ping);
    WaitForSingleObject(pong, INFINITE);
  }
  is_over = true;
  SetEvent(ping);
  other.join();
  CloseHandle(ping);
  CloseHandle(pong);
}

// The same round trip with a mutex and one condition variable for both directions. `turn` says
// whose move it is, so a wake-up without news is slept through.
void ConditionVariablePingPong(benchmark::State& state) {
  std::mutex mutex;
  std::condition_variable changed;
  enum { kIdle, kPing, kPong, kOver } turn = kIdle;
  std::thread other([&] {
    std::unique_lock lock(mutex);
    for (;;) {
      changed.wait(lock, [&] { return turn == kPing || turn == kOver; });
      if (turn == kOver) return;
      turn = kPong;
      // With two threads the only possible waiter is the other one, so notifying one is enough.
      changed.notify_one();
    }
  });
  for (auto _ : state) {
    std::unique_lock lock(mutex);
    turn = kPing;
    changed.notify_one();
    changed.wait(lock, [&] { return turn == kPong; });
  }
  {
    // Changed under the mutex, so that it cannot fall between the other thread's check of `turn`
    // and its sleep.
    std::lock_guard lock(mutex);
    turn = kOver;
  }
  changed.notify_one();
  other.join();
}

// The poll takes the signal of the auto-reset event, so every round begins with an unset one and
// no thread has to be woken.
void SetAndPoll(benchmark::State& state) {
  const HANDLE event = CreateEventA(nullptr, FALSE, FALSE, nullptr);
  for (auto _ : state) {
    SetEvent(event);
    benchmark::DoNotOptimize(WaitForSingleObject(event, 0));
  }
  CloseHandle(event);
}

void PollAnyOf(benchmark::State& state) {
  HANDLE events[MAXIMUM_WAIT_OBJECTS];
  for (HANDLE& event : events) event = CreateEventA(nullptr, FALSE, FALSE, nullptr);
  // No event is ever set, so each poll has to look at all `count` of them and ends with a timeout.
  const auto count = static_cast<DWORD>(state.range(0));
  for (auto _ : state) {
    benchmark::DoNotOptimize(WaitForMultipleObjectsEx(count, events, FALSE, 0, FALSE));
  }
  for (HANDLE event : events) CloseHandle(event);
}

void StartAndAwaitThread(benchmark::State& state) {
  for (auto _ : state) {
    const HANDLE thread = CreateThread(
        nullptr, 0, [](LPVOID) -> DWORD { return 0; }, nullptr, 0, nullptr);
    WaitForSingleObject(thread, INFINITE);
    CloseHandle(thread);
  }
}
void StartAndJoinStandardThread(benchmark::State& state) {
  for (auto _ : state) std::thread([] {}).join();
}

// Real time, because half of the work is done by a second thread, whose processor time would not
// be counted.
BENCHMARK(EventPingPong)->UseRealTime();
BENCHMARK(ConditionVariablePingPong)->UseRealTime();
BENCHMARK(SetAndPoll);
// Each of the four threads runs the whole function with its own event, so what they share is the
// dispatcher and not the object.
BENCHMARK(SetAndPoll)->Name("SetAndPollOnOwnEvents")->Threads(4)->UseRealTime();
BENCHMARK(PollAnyOf)->Arg(2)->Arg(64);
BENCHMARK(StartAndAwaitThread)->UseRealTime();
BENCHMARK(StartAndJoinStandardThread)->UseRealTime();

}  // namespace
