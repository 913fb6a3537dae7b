// Waits of many threads: step by step against a naive model, and all at once for what may never be
// lost or taken by halves. VEYRA_LONG_TESTS=1 runs the full length.
#include <gtest/gtest.h>
#include <windows.h>

#include <algorithm>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <utility>
#include <vector>

#include "testing/long_tests.h"

namespace {

using orvane::testing::Rounds;

enum class Kind { kAutoEvent, kManualEvent, kSemaphore, kMutant, kTimer };

constexpr LONG kSemaphoreLimit = 3;

// What one kernel object is expected to hold. An event or timer uses count as a flag, 0 or 1, a
// semaphore as its count; a mutant leaves it at 0 and goes by owner and recursion.
struct ModelObject {
  Kind kind;
  int count = 0;   // signalled when above 0
  int owner = -1;  // a mutant's
  int recursion = 0;
  int taken_at = 0;  // which of its owner's mutants it is
  bool is_abandoned = false;

  bool IsSignaledFor(int thread) const {
    return kind == Kind::kMutant ? owner == -1 || owner == thread : count > 0;
  }
  bool Take(int thread) {
    if (kind == Kind::kMutant) {
      owner = thread;
      ++recursion;
      // Only the first to take an abandoned mutant hears of it; the flag is cleared with the same
      // step.
      return std::exchange(is_abandoned, false);
    }
    // A manual-reset event stays signalled. The others give up one: a semaphore goes from 3 to 2,
    // an auto-reset event or timer from 1 to 0.
    if (kind != Kind::kManualEvent) --count;
    return false;
  }
};

struct WaitRequest {
  int thread;
  std::vector<int> objects;
  bool wait_all;
};

// Who waits for what, in the order of arrival.
struct Model {
  std::vector<ModelObject> objects;
  std::vector<WaitRequest> waiting;
  std::vector<std::optional<DWORD>> results;  // of each thread's last wait; none while it lasts
  int takes = 0;

  // Taking a mutant again keeps its first number, because recursion is above 0 by then. EndOwner
  // relies on this to give mutants back in the order in which they were first taken.
  bool Take(ModelObject& object, int thread) {
    if (object.recursion == 0) object.taken_at = ++takes;
    return object.Take(thread);
  }

  // Ends the wait as a whole or changes nothing. The result has the form of
  // WaitForMultipleObjectsEx: for any, the position in the request, so an abandoned mutant at
  // position 1 gives WAIT_ABANDONED_0 + 1; for all, just 0 or WAIT_ABANDONED_0.
  std::optional<DWORD> TryFinish(const WaitRequest& wait) {
    DWORD abandoned = 0;
    if (wait.wait_all) {
      // All objects are checked before the first is taken, so a wait that cannot end leaves no
      // trace.
      for (int i : wait.objects) {
        if (!objects[i].IsSignaledFor(wait.thread)) return std::nullopt;
      }
      for (int i : wait.objects) {
        if (Take(objects[i], wait.thread)) abandoned = WAIT_ABANDONED_0;
      }
      return abandoned;
    }
    for (size_t i = 0; i < wait.objects.size(); ++i) {
      ModelObject& object = objects[wait.objects[i]];
      if (!object.IsSignaledFor(wait.thread)) continue;
      return static_cast<DWORD>(i) + (Take(object, wait.thread) ? WAIT_ABANDONED_0 : 0);
    }
    return std::nullopt;
  }
  // A wait that cannot end at once goes to the back, which keeps the list in order of arrival.
  void Begin(WaitRequest wait) {
    results[wait.thread] = TryFinish(wait);
    if (!results[wait.thread]) waiting.push_back(std::move(wait));
  }
  // Frees the mutants of a thread that has ended. The thread must not be waiting itself, as its
  // request would stay in the list.
  void EndOwner(int thread) {
    std::vector<ModelObject*> owned;
    for (ModelObject& object : objects) {
      if (object.owner == thread) owned.push_back(&object);
    }
    std::ranges::sort(owned, {}, &ModelObject::taken_at);
    // Waits are tried after each single mutant, not after all of them, so a wait for any of two
    // ends with the one that was taken first.
    for (ModelObject* object : owned) {
      *object = {Kind::kMutant};
      object->is_abandoned = true;
      OnSignaled();
    }
  }
  // Tries the waits from the oldest on and starts over after each one that ends, until none can.
  // With a semaphore at 2 and three waits for it, the first two end and the third stays.
  void OnSignaled() {
    for (size_t i = 0; i < waiting.size();) {
      const std::optional<DWORD> result = TryFinish(waiting[i]);
      if (!result) {
        ++i;
        continue;
      }
      results[waiting[i].thread] = result;
      waiting.erase(waiting.begin() + static_cast<ptrdiff_t>(i));
      i = 0;
    }
  }
  bool IsWaiting(int thread) const { return !results[thread]; }
};

// A thread that does one thing at a time when told to.
class Worker {
 public:
  Worker() : thread_(CreateThread(nullptr, 0, Run, this, 0, nullptr)) {}
  ~Worker() {
    // The thread never returns by itself and may be in an endless wait. Ending it this way also
    // abandons the mutants it owns, which the random test makes use of.
    TerminateThread(thread_, 0);
    // go_ and the other members may go only when the thread no longer runs.
    WaitForSingleObject(thread_, INFINITE);
    CloseHandle(thread_);
    CloseHandle(go_);
  }

  void Wait(std::vector<HANDLE> objects, bool wait_all) {
    // None stands for a wait in progress, as in the model's results.
    result = std::nullopt;
    // The task owns the handles, since the wait goes on after this function has returned.
    Do([this, objects = std::move(objects), wait_all] {
      result = WaitForMultipleObjectsEx(static_cast<DWORD>(objects.size()), objects.data(),
                                        wait_all, INFINITE, FALSE);
    });
  }
  void Release(HANDLE mutant) {
    Do([mutant] { ReleaseMutex(mutant); });
  }
  // Returns when the thread waits, be it for the test's objects or for something to do.
  void Settle() {
    // Both calls return the suspend count from before: 0 when nobody else had paused the thread,
    // then 1 from the line above.
    ASSERT_EQ(SuspendThread(thread_), 0u);
    ASSERT_EQ(ResumeThread(thread_), 1u);
  }

  // Starts as 0, like the model's entry for a new thread, so that the two compare equal before the
  // first wait.
  std::optional<DWORD> result = 0;

 private:
  // Only for a worker whose last task is over: task_ is replaced without a lock, and the event
  // would not be seen before the old task returns.
  void Do(std::function<void()> task) {
    task_ = std::move(task);
    SetEvent(go_);
    Settle();
  }
  static DWORD Run(LPVOID data) {
    auto* const self = static_cast<Worker*>(data);
    for (;;) {
      // The event resets itself, so each SetEvent runs the task once.
      WaitForSingleObject(self->go_, INFINITE);
      self->task_();
    }
  }

  HANDLE go_ = CreateEventA(nullptr, FALSE, FALSE, nullptr);
  std::function<void()> task_;
  // Declared last because its thread starts at once and uses the members above.
  HANDLE thread_;
};

// Each step does one random thing to the real objects and the same to the model, then compares
// what every thread's wait has returned. The threads settle after each step, so the outcome does
// not depend on timing.
TEST(WaitModel, RandomWaitsOfSixteenThreads) {
  constexpr int kThreads = 16;
  constexpr Kind kKinds[] = {Kind::kAutoEvent, Kind::kManualEvent, Kind::kSemaphore, Kind::kMutant,
                             Kind::kTimer,     Kind::kAutoEvent,   Kind::kMutant,    Kind::kMutant};
  constexpr int kObjects = std::size(kKinds);
  Model model;
  std::vector<HANDLE> handles;
  for (Kind kind : kKinds) {
    model.objects.push_back({kind});
    switch (kind) {
      case Kind::kAutoEvent:
      case Kind::kManualEvent:
        handles.push_back(CreateEventA(nullptr, kind == Kind::kManualEvent, FALSE, nullptr));
        break;
      case Kind::kSemaphore:
        handles.push_back(CreateSemaphoreA(nullptr, 0, kSemaphoreLimit, nullptr));
        break;
      case Kind::kMutant:
        handles.push_back(CreateMutexA(nullptr, FALSE, nullptr));
        break;
      case Kind::kTimer:
        handles.push_back(CreateWaitableTimerA(nullptr, FALSE, nullptr));
        break;
    }
  }
  std::vector<std::unique_ptr<Worker>> workers;
  for (int i = 0; i < kThreads; ++i) {
    workers.push_back(std::make_unique<Worker>());
    model.results.push_back(0);
  }

  // The fixed seed makes a failing step come again at the same number.
  std::mt19937 random(1);
  const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
  const int steps = Rounds(3000, 300'000);
  // A failed ASSERT in Settle leaves only Settle, so the loop has to look for failures itself.
  for (int step = 0; step < steps && !HasFailure(); ++step) {
    const int thread = below(kThreads);
    const int index = below(kObjects);
    ModelObject& object = model.objects[index];
    if (below(2) == 0 && !model.IsWaiting(thread)) {
      WaitRequest wait{thread, {}, below(2) == 0};
      std::vector<int> order(kObjects);
      for (int i = 0; i < kObjects; ++i) order[i] = i;
      std::shuffle(order.begin(), order.end(), random);
      // One to three objects from the front of a permutation. None can occur twice, which a wait
      // for all would refuse.
      wait.objects.assign(order.begin(), order.begin() + 1 + below(3));
      std::vector<HANDLE> objects;
      for (int i : wait.objects) objects.push_back(handles[i]);
      workers[thread]->Wait(std::move(objects), wait.wait_all);
      model.Begin(std::move(wait));
    } else if (object.kind == Kind::kAutoEvent || object.kind == Kind::kManualEvent) {
      const int action = below(3);
      // A pulse counts as signalled while the waits are tried and drops to 0 further down, so only
      // waits already in progress can profit from it.
      object.count = action == 0 ? 0 : 1;
      action == 0   ? ResetEvent(handles[index])
      : action == 1 ? SetEvent(handles[index])
                    : PulseEvent(handles[index]);
      model.OnSignaled();
      if (action == 2) object.count = 0;
    } else if (object.kind == Kind::kSemaphore) {
      const LONG count = 1 + below(kSemaphoreLimit);
      const bool fits = object.count + count <= kSemaphoreLimit;
      // A release that does not fit is refused whole: at 2 of 3, releasing 2 leaves 2.
      ASSERT_EQ(ReleaseSemaphore(handles[index], count, nullptr), fits);
      if (fits) object.count += count;
      model.OnSignaled();
    } else if (object.kind == Kind::kTimer) {
      // Its call comes after the waits it ends.
      LARGE_INTEGER past;
      // A positive time is absolute, and this one is long past, so the timer is due at once.
      past.QuadPart = 1;
      SetWaitableTimer(
          handles[index], &past, 0, [](LPVOID, DWORD, DWORD) {}, nullptr, FALSE);
      // The routine is queued to this thread, which armed the timer. Once it has run, the expiry
      // is over and the workers can be compared.
      ASSERT_EQ(SleepEx(INFINITE, TRUE), WAIT_IO_COMPLETION);
      // Set and not added to, as a timer that is signalled already gains nothing from another
      // expiry.
      object.count = 1;
      model.OnSignaled();
    } else if (object.owner != -1 && !model.IsWaiting(object.owner)) {
      // A copy, because EndOwner resets the object that the reference leads to.
      const int owner = object.owner;
      if (below(8) == 0) {
        // Ends the thread while it owns at least this mutant. The model follows, and a fresh
        // worker takes the same place.
        workers[owner] = nullptr;
        model.EndOwner(owner);
        workers[owner] = std::make_unique<Worker>();
        model.results[owner] = 0;
      } else {
        workers[owner]->Release(handles[index]);
        // Only the last of several releases frees the mutant.
        if (--object.recursion == 0) object.owner = -1;
        model.OnSignaled();
      }
    }
    // One step may end the waits of several threads, so all of them must settle. Two empty results
    // are equal and mean that both sides still wait.
    for (int i = 0; i < kThreads; ++i) {
      workers[i]->Settle();
      ASSERT_EQ(workers[i]->result, model.results[i]) << "thread " << i << ", step " << step;
    }
  }
  // The workers go first, as their threads may still wait for the handles closed next.
  workers.clear();
  for (HANDLE handle : handles) CloseHandle(handle);
}

// Two threads take pairs in opposite orders; a third offers them.
TEST(WaitModel, PairsAreTakenWhole) {
  struct Taker {
    HANDLE pair[2];
    HANDLE taken;
    int wakes;
  };
  const HANDLE a = CreateEventA(nullptr, FALSE, FALSE, nullptr);
  const HANDLE b = CreateEventA(nullptr, FALSE, FALSE, nullptr);
  const HANDLE taken = CreateSemaphoreA(nullptr, 0, 1, nullptr);
  // If a wait took its events one by one, one taker could hold a while the other holds b, and
  // neither would get on.
  Taker takers[] = {{{a, b}, taken, 0}, {{b, a}, taken, 0}};
  const auto take = [](LPVOID data) -> DWORD {
    auto& taker = *static_cast<Taker*>(data);
    for (;;) {
      if (WaitForMultipleObjectsEx(2, taker.pair, TRUE, INFINITE, FALSE) != WAIT_OBJECT_0) return 1;
      // A plain int will do: each taker has its own, and the test reads them only after the
      // threads have ended.
      ++taker.wakes;
      ReleaseSemaphore(taker.taken, 1, nullptr);
    }
  };
  HANDLE threads[2];
  for (int i = 0; i < 2; ++i) threads[i] = CreateThread(nullptr, 0, take, &takers[i], 0, nullptr);
  const int pairs = Rounds(20'000, 1'000'000);
  for (int i = 0; i < pairs; ++i) {
    // The event that completes the pair alternates, so each taker meets both orders.
    SetEvent(i % 2 ? a : b);
    SetEvent(i % 2 ? b : a);
    // The next pair must not come before this one is taken, since setting an event that is set
    // already adds nothing. The time limit turns a lost wake-up into a failure instead of a hang.
    ASSERT_EQ(WaitForSingleObject(taken, 10'000), WAIT_OBJECT_0) << "pair " << i;
  }
  for (HANDLE thread : threads) TerminateThread(thread, 0);
  EXPECT_EQ(WaitForMultipleObjectsEx(2, threads, TRUE, 10'000, FALSE), WAIT_OBJECT_0);
  // Each pair ended exactly one wait.
  EXPECT_EQ(takers[0].wakes + takers[1].wakes, pairs);
  for (HANDLE handle : {a, b, taken, threads[0], threads[1]}) CloseHandle(handle);
}

// Threads that wait, take and give back at the same time: what comes in equals what goes out, and a
// mutant has one owner.
TEST(WaitModel, NothingIsLostBetweenSixteenThreads) {
  constexpr int kThreads = 16, kSemaphores = 4, kMutants = 3;
  struct Shared {
    HANDLE objects[kSemaphores + kMutants];
    std::atomic<int> taken[kSemaphores]{};
    std::atomic<int> given[kSemaphores]{};
    // Not atomic, so that two owners at once could lose an increment. The atomic `changes` counts
    // the same steps for comparison.
    int guarded[kMutants]{};  // each by its mutant
    std::atomic<int> changes{0};
    int rounds = Rounds(1000, 100'000);
    std::atomic<unsigned> seed{0};
  } shared;
  for (int i = 0; i < kSemaphores; ++i) {
    shared.objects[i] = CreateSemaphoreA(nullptr, 1, kThreads * 2, nullptr);
  }
  for (int i = 0; i < kMutants; ++i) {
    shared.objects[kSemaphores + i] = CreateMutexA(nullptr, FALSE, nullptr);
  }
  const auto work = [](LPVOID data) -> DWORD {
    auto& shared = *static_cast<Shared*>(data);
    // Gives each thread a seed of its own, 1 to 16.
    std::mt19937 random(++shared.seed);
    for (int round = 0; round < shared.rounds; ++round) {
      int order[kSemaphores + kMutants];
      for (int i = 0; i < kSemaphores + kMutants; ++i) order[i] = i;
      std::shuffle(std::begin(order), std::end(order), random);
      const DWORD count = 1 + random() % 4;
      const bool wait_all = random() % 2;
      HANDLE objects[4];
      for (DWORD i = 0; i < count; ++i) objects[i] = shared.objects[order[i]];
      // The short limit lets some waits give up while others signal. One that times out must have
      // taken nothing, or a semaphore would be short at the end.
      const DWORD result = WaitForMultipleObjectsEx(count, objects, wait_all, 1, FALSE);
      if (result == WAIT_TIMEOUT) continue;
      // Catches WAIT_FAILED and also the abandoned results, which lie above any count used here:
      // no thread may end while it owns a mutant.
      if (result >= count) return 1;
      // A wait for all took everything from 0 to count - 1, a wait for any only the object at
      // `result`.
      const DWORD first = wait_all ? 0 : result, last = wait_all ? count - 1 : result;
      for (DWORD i = first; i <= last; ++i) {
        const int index = order[i];
        if (index < kSemaphores) {
          ++shared.taken[index];
          ++shared.given[index];
          if (!ReleaseSemaphore(shared.objects[index], 1, nullptr)) return 2;
        } else {
          ++shared.guarded[index - kSemaphores];
          ++shared.changes;
          if (!ReleaseMutex(shared.objects[index])) return 3;
        }
      }
    }
    return 0;
  };
  HANDLE threads[kThreads];
  for (HANDLE& thread : threads) thread = CreateThread(nullptr, 0, work, &shared, 0, nullptr);
  ASSERT_EQ(WaitForMultipleObjectsEx(kThreads, threads, TRUE, INFINITE, FALSE), WAIT_OBJECT_0);
  for (HANDLE thread : threads) {
    // A value that no thread returns, so a failed query does not pass for success.
    DWORD exit_code = 99;
    GetExitCodeThread(thread, &exit_code);
    EXPECT_EQ(exit_code, 0u);
    CloseHandle(thread);
  }
  for (int i = 0; i < kSemaphores; ++i) {
    LONG left = 0;
    // The release reports the count before it, which must be the initial 1 again once all threads
    // have given back what they took.
    EXPECT_TRUE(ReleaseSemaphore(shared.objects[i], 1, &left));
    EXPECT_EQ(left, 1);
  }
  int changes = 0;
  for (int count : shared.guarded) changes += count;
  EXPECT_EQ(changes, shared.changes);
  for (HANDLE object : shared.objects) CloseHandle(object);
}

}  // namespace
