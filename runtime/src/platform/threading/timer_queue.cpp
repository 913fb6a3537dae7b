#include <emmintrin.h>
#include <orvane/platform/thread.h>
#include <orvane/platform/timer_queue.h>

#include <algorithm>
#include <array>
#include <forward_list>
#include <thread>
#include <utility>

namespace orvane::thread {
namespace {

using Clock = std::chrono::steady_clock;

constinit thread_local bool is_worker_thread = false;

// Waiting without the system: first by spinning, then by yielding with a short sleep now and then.
class Backoff {
 public:
  void Pause() {
    using std::chrono::milliseconds;
    if (step_ < kSpinSteps) {
      for (int i = 0; i < 4 << step_; ++i) _mm_pause();
    } else if ((step_ - kSpinSteps) % 20 == 19) {
      std::this_thread::sleep_for(milliseconds(1));
    } else {
      std::this_thread::yield();
    }
    step_ = step_ == UINT32_MAX ? kSpinSteps : step_ + 1;
  }

 private:
  static constexpr uint32_t kSpinSteps = 10;
  uint32_t step_ = LogicalProcessorCount() < 2 ? kSpinSteps : 0;
};

}  // namespace

class TimerQueue {
 public:
  using Item = TimerQueueWaitItem;

  static TimerQueue& Get() {
    static TimerQueue instance;
    return instance;
  }

  TimerQueue() {
    for (int64_t slot = 0; slot < kSlots; ++slot) published_[slot] = slot - kSlots;
    worker_ = Thread::Create({}, [this] { Run(); });
  }

  ~TimerQueue() {
    is_stopping_ = true;
    // A callback may be what ends the program.
    if (worker_ && !is_worker_thread) Wait(worker_.get(), false);
  }

  std::weak_ptr<Item> Queue(Item::Callback callback, void* user_data, Item::Time due,
                            Item::Interval interval) {
    const auto item = std::make_shared<Item>(std::move(callback), user_data, this,
                                             std::max(due, Clock::now() - interval), interval);
    if (is_worker_thread) {
      // It cannot wait for itself to make room in the ring.
      queued_by_callbacks_.push_front(item);
    } else {
      Publish(item);
    }
    return item;
  }

 private:
  using Items = std::forward_list<std::shared_ptr<Item>>;

  static constexpr int64_t kSlots = 512;

  void Publish(const std::shared_ptr<Item>& item) {
    const int64_t sequence = next_claim_.fetch_add(1);
    for (Backoff backoff; taken_ < sequence - kSlots; backoff.Pause()) {
      if (is_stopping_) return;
    }
    slots_[sequence % kSlots] = item;
    published_[sequence % kSlots] = sequence;
  }

  void Run() {
    is_worker_thread = true;
    SetCurrentThreadName("orvane::thread::TimerQueue");
    while (!is_stopping_) {
      AwaitWork();
      TakeItems();
      FireDueItems();
    }
  }

  void AwaitWork() {
    if (pending_.empty()) {
      for (Backoff backoff; !HasNewItem() && !is_stopping_;) backoff.Pause();
      return;
    }
    // The guest's clock ticks each millisecond. Spinning and yielding again after each tick would
    // cost more than all else in a game that only waits.
    constexpr Clock::duration kLongestSleep = std::chrono::milliseconds(1);
    while (!HasNewItem() && !is_stopping_) {
      const Clock::duration left = pending_.front()->due_ - Clock::now();
      if (left <= Clock::duration::zero()) return;
      std::this_thread::sleep_for(std::min(left, kLongestSleep));
    }
  }

  bool HasNewItem() const { return published_[next_take_ % kSlots] == next_take_; }

  void TakeItems() {
    Items batch;
    while (HasNewItem()) {
      batch.push_front(std::move(slots_[next_take_ % kSlots]));
      taken_ = next_take_++;
    }
    Merge(std::move(batch));
  }

  void FireDueItems() {
    Items rearmed;
    while (!pending_.empty() && pending_.front()->due_ <= Clock::now()) {
      std::shared_ptr<Item> item = std::move(pending_.front());
      pending_.pop_front();
      if (Fire(*item)) rearmed.push_front(std::move(item));
    }
    Merge(std::move(rearmed));
    Merge(std::exchange(queued_by_callbacks_, {}));
  }

  // True when the item is to fire again.
  static bool Fire(Item& item) {
    auto expected = Item::State::kArmed;
    if (!item.state_.compare_exchange_strong(expected, Item::State::kRunning)) return false;
    if (item.callback_) item.callback_(item.user_data_);
    if (item.interval_ != Item::Interval::zero()) {
      item.due_ += item.interval_;
      expected = Item::State::kRunning;
      if (item.state_.compare_exchange_strong(expected, Item::State::kArmed)) return true;
    }
    item.state_ = Item::State::kFinished;
    item.state_.notify_all();
    return false;
  }

  // The batch holds the newest item first. Among equal times, what is pending stays ahead.
  void Merge(Items batch) {
    const auto is_earlier = [](const std::shared_ptr<Item>& a, const std::shared_ptr<Item>& b) {
      return a->due_ < b->due_;
    };
    batch.sort(is_earlier);
    pending_.merge(batch, is_earlier);
  }

  // The ring: any thread claims a sequence number, fills its slot and publishes the number there.
  std::array<std::shared_ptr<Item>, kSlots> slots_;
  std::array<std::atomic<int64_t>, kSlots> published_;
  std::atomic<int64_t> next_claim_{0};
  std::atomic<int64_t> taken_{-1};  // the last sequence number taken out
  std::atomic<bool> is_stopping_{false};

  // The worker's own.
  int64_t next_take_ = 0;
  Items pending_;  // by time
  Items queued_by_callbacks_;

  std::unique_ptr<Thread> worker_;
};

void TimerQueueWaitItem::Disarm() {
  State state = state_;
  while (state != State::kFinished) {
    if (state == State::kArmed) {
      if (state_.compare_exchange_weak(state, State::kFinished)) return;
    } else if (state == State::kRunning) {
      // Asking ends an item that is always late, and so never found at rest.
      if (state_.compare_exchange_weak(state, State::kRunningDisarmed)) {
        state = State::kRunningDisarmed;
      }
    } else {
      if (is_worker_thread) return;  // inside the item's own callback
      state_.wait(state);
      state = state_;
    }
  }
}

std::weak_ptr<TimerQueueWaitItem> QueueTimerOnce(TimerQueueWaitItem::Callback callback,
                                                 void* user_data, TimerQueueWaitItem::Time due) {
  return TimerQueue::Get().Queue(std::move(callback), user_data, due,
                                 TimerQueueWaitItem::Interval::zero());
}

std::weak_ptr<TimerQueueWaitItem> QueueTimerRecurring(TimerQueueWaitItem::Callback callback,
                                                      void* user_data, TimerQueueWaitItem::Time due,
                                                      TimerQueueWaitItem::Interval interval) {
  return TimerQueue::Get().Queue(std::move(callback), user_data, due, interval);
}

}  // namespace orvane::thread
