/*
 * Tests the timer queue's firing order, lateness, disarming, full ring and behaviour at program
 * exit. The queue is one object for the whole process with a single worker thread, so tests that
 * need a known state first hold that worker inside a callback, queue their items, and then let it
 * proceed. Callbacks count in atomics that the test polls; those captured by reference must
 * outlive the items.
 */
#include <gtest/gtest.h>
#include <orvane/platform/event.h>
#include <orvane/platform/thread.h>
#include <orvane/platform/timer_queue.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>

namespace orvane::thread {
namespace {

using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;

void AwaitCount(const std::atomic<int>& count, int expected) {
  // Gives up after 10'000 sleeps of at least a millisecond, so at least ten seconds. The count
  // must then match exactly: one too many also fails.
  for (int i = 0; i < 10'000 && count < expected; ++i) std::this_thread::sleep_for(milliseconds(1));
  ASSERT_EQ(count, expected);
}

// Keeps the queue's thread in a callback while it lives.
class StalledQueue {
 public:
  // Returns only once the worker is inside the callback. What is queued after that stays in the
  // ring until Proceed() and is then taken as one batch. The callback uses this object's events,
  // so Proceed() has to come before the object goes.
  StalledQueue() {
    QueueTimerOnce([this](void*) { SignalAndWait(stalled_.get(), proceed_.get(), false); }, nullptr,
                   Clock::now());
    Wait(stalled_.get(), false);
  }
  void Proceed() { proceed_->Set(); }

 private:
  std::unique_ptr<Event> stalled_ = Event::CreateAutoResetEvent(false);
  std::unique_ptr<Event> proceed_ = Event::CreateAutoResetEvent(false);
};

// The order in which items have fired that are queued in the order "dcba" for the given time, and a
// little before and after it. Empty when that time had come before all were queued.
std::string OrderOfFiring(Clock::time_point time) {
  StalledQueue queue;
  std::string order;
  std::atomic<int> count{0};
  const auto append = [&](char letter) {
    return [&, letter](void*) {
      // Written by the worker alone. The atomic increment comes after it, so a reader that has
      // seen the full count also sees the letters.
      order += letter;
      ++count;
    };
  };
  const auto first = time - milliseconds(1);
  QueueTimerOnce(append('d'), nullptr, time + milliseconds(1));
  QueueTimerOnce(append('c'), nullptr, time);
  QueueTimerOnce(append('b'), nullptr, time);
  QueueTimerOnce(append('a'), nullptr, first);
  // Queue() moves a due time that has passed up to the present, which would change the order under
  // test. Such a run is discarded.
  const bool is_in_time = Clock::now() < first;
  queue.Proceed();
  AwaitCount(count, 4);
  return is_in_time ? order : "";
}

TEST(TimerQueue, FiresByDueTimeAndTheNewestOfABatchFirst) {
  std::string order;
  // Tries again with 5, 10, 20 ms and so on until a run has queued its items in time. Then 'a' is
  // earliest and 'd' latest, while 'b' precedes 'c' at the same time because it was queued later.
  for (auto notice = milliseconds(5); order.empty(); notice *= 2) {
    order = OrderOfFiring(Clock::now() + notice);
  }
  EXPECT_EQ(order, "abcd");
}

TEST(TimerQueue, ALateRecurringItemMakesUpForOneInterval) {
  std::atomic<int> count{0};
  constexpr auto kInterval = std::chrono::hours(1);
  const auto item = QueueTimerRecurring([&](void*) { ++count; }, nullptr,
                                        Clock::now() - 100 * kInterval, kInterval);
  AwaitCount(count, 2);
  std::this_thread::sleep_for(milliseconds(20));
  EXPECT_EQ(count, 2);
  // The callback refers to the local count, so the item must not outlive the test.
  item.lock()->Disarm();
}

TEST(TimerQueue, ADisarmedItemNeverFires) {
  StalledQueue queue;
  std::atomic<int> fired{0}, later_fired{0};
  const auto count = [](void* fired) { ++*static_cast<std::atomic<int>*>(fired); };
  const auto now = Clock::now();
  const auto item = QueueTimerOnce(count, &fired, now);
  // Due after the disarmed item, so once this one has fired, the other's turn has passed and its
  // count can be checked.
  QueueTimerOnce(count, &later_fired, now + milliseconds(1));
  item.lock()->Disarm();
  queue.Proceed();
  AwaitCount(later_fired, 1);
  EXPECT_EQ(fired, 0);
}

TEST(TimerQueue, DisarmWaitsForARunningCallback) {
  const auto entered = Event::CreateAutoResetEvent(false);
  std::atomic<bool> is_over{false};
  const auto item = QueueTimerRecurring(
      [&](void*) {
        entered->Set();
        // Longer than the interval, so the item is late after each run. Disarm() has to mark it
        // while it runs, rather than wait to find it at rest.
        std::this_thread::sleep_for(milliseconds(5));
        is_over = true;
      },
      nullptr, Clock::now(), milliseconds(1));
  Wait(entered.get(), false);
  // The queue drops the item when it finishes. This share keeps it alive for the second Disarm(),
  // which finds it finished and returns at once.
  const auto kept = item.lock();
  kept->Disarm();
  EXPECT_TRUE(is_over);
  kept->Disarm();
}

TEST(TimerQueue, ACallbackMayDisarmItselfTwiceAndQueueMoreThanTheRingHolds) {
  std::atomic<int> fired{0}, runs{0};
  std::weak_ptr<TimerQueueWaitItem> item;
  // Holds the worker until item has been assigned, since the callback reads it.
  StalledQueue queue;
  item = QueueTimerRecurring(
      [&](void*) {
        item.lock()->Disarm();
        // The first call marks the running item as disarmed. This one finds that mark and must
        // return, because waiting on the worker's own thread would never end.
        item.lock()->Disarm();
        // More than the ring's 512 slots. Items queued on the worker go to a list of its own,
        // since only the worker could make room in the ring.
        for (int i = 0; i < 600; ++i) {
          QueueTimerOnce([](void* fired) { ++*static_cast<std::atomic<int>*>(fired); }, &fired,
                         Clock::now());
        }
        ++runs;
      },
      nullptr, Clock::now(), milliseconds(1));
  queue.Proceed();
  AwaitCount(fired, 600);
  EXPECT_EQ(runs, 1);
}

TEST(TimerQueue, ProducersWaitForRoomInTheRing) {
  std::atomic<int> queued{0}, fired{0};
  StalledQueue queue;
  std::jthread producer([&] {
    for (int i = 0; i < 600; ++i) {
      QueueTimerOnce([&](void*) { ++fired; }, nullptr, Clock::now());
      ++queued;
    }
  });
  // If the stalling item had sequence number s, then taken_ is s. Number s + 512 still passes, as
  // s is not less than s, but s + 513 has to wait until the worker takes more.
  AwaitCount(queued, 512);
  // Time for a further item to slip through if the producer did not wait.
  std::this_thread::sleep_for(milliseconds(5));
  EXPECT_EQ(queued, 512);
  queue.Proceed();
  AwaitCount(fired, 600);
}

// Each ends the program in a way that could wait for itself.
TEST(TimerQueueDeathTest, TheProgramEndsWhateverTheQueueDoes) {
  // Runs the death test's statement in a freshly started process, which has its own queue and
  // worker.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Here the exit happens on the worker, so the queue's destructor must not wait for that thread.
  EXPECT_EXIT(
      {
        QueueTimerOnce([](void*) { std::exit(3); }, nullptr, Clock::now());
        Sleep(UINT64_MAX);
      },
      testing::ExitedWithCode(3), "");
  // Here the destructor waits for the worker while items are due up to 599 ms ahead. The worker
  // sleeps at most a millisecond at a time and leaves the rest unfired.
  EXPECT_EXIT(
      {
        for (int i = 0; i < 600; ++i) QueueTimerOnce({}, nullptr, Clock::now() + milliseconds(i));
        std::exit(4);
      },
      testing::ExitedWithCode(4), "");
}

}  // namespace
}  // namespace orvane::thread
