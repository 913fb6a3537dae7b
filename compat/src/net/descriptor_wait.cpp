#include "descriptor_wait.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <memory>
#include <mutex>
#include <vector>

#include "kernel/sync/waitable.h"

namespace compat {
namespace {

constexpr uint64_t kMillisecond = 1'000'000;

// Where one thread sleeps: at a set of descriptors, one of which is for waking it. Unlike a plain
// poll, the set does not keep closed sockets alive. Others may wake the thread late, so sleepers
// are never freed but used again.
class Sleeper final : public HostSleep {
 public:
  ~Sleeper() {
    close(set_);
    close(waker_);
  }
  // False when the process has no descriptors left.
  bool Initialize() { return Add({.fd = waker_, .events = POLLIN, .revents = 0}); }

  bool Add(const pollfd& descriptor) {
    epoll_event event = {.events = static_cast<uint32_t>(descriptor.events),
                         .data = {.fd = descriptor.fd}};
    return epoll_ctl(set_, EPOLL_CTL_ADD, descriptor.fd, &event) == 0;
  }
  void Remove(int descriptor) { epoll_ctl(set_, EPOLL_CTL_DEL, descriptor, nullptr); }

  bool Sleep(uint64_t deadline) override {
    const uint64_t now = MonotonicNow();
    const uint64_t remaining = deadline > now ? (deadline - now - 1) / kMillisecond + 1 : 0;
    epoll_event event;
    const int count = epoll_wait(
        set_, &event, 1,
        deadline == kNever ? -1 : static_cast<int>(std::min<uint64_t>(remaining, INT_MAX)));
    if (count < 0) return true;  // by a signal
    if (count == 0) return MonotonicNow() < deadline;
    if (event.data.fd != waker_) return false;
    eventfd_t times;
    eventfd_read(waker_, &times);
    return !is_interrupted_.exchange(false);
  }
  void Wake() override { eventfd_write(waker_, 1); }
  void Interrupt() {
    is_interrupted_ = true;
    Wake();
  }

 private:
  const int set_ = epoll_create1(EPOLL_CLOEXEC);
  const int waker_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  std::atomic<bool> is_interrupted_{false};
};

struct Sleepers {
  std::mutex lock;
  std::vector<std::unique_ptr<Sleeper>> all;
  std::vector<Sleeper*> unused;
};
// Never destroyed: threads wait until the process ends.
Sleepers& sleepers() {
  static Sleepers& instance = *new Sleepers;
  return instance;
}

Sleeper* TakeSleeper() {
  Sleepers& pool = sleepers();
  std::lock_guard guard(pool.lock);
  if (pool.unused.empty()) {
    auto sleeper = std::make_unique<Sleeper>();
    if (!sleeper->Initialize()) return nullptr;
    pool.all.push_back(std::move(sleeper));
    return pool.all.back().get();
  }
  Sleeper* const sleeper = pool.unused.back();
  pool.unused.pop_back();
  return sleeper;
}

// One wait. Its thread may be ended in the middle.
class DescriptorWait {
 public:
  explicit DescriptorWait(std::span<const pollfd> descriptors) : descriptors_(descriptors) {
    for (const pollfd& descriptor : descriptors_) {
      // One that was put out of use cannot be waited for, and nobody will say so later.
      if (sleeper_ && descriptor.fd >= 0 && !sleeper_->Add(descriptor)) sleeper_->Interrupt();
    }
  }
  ~DescriptorWait() {
    if (!sleeper_) return;
    for (const pollfd& descriptor : descriptors_) sleeper_->Remove(descriptor.fd);
    Sleepers& pool = sleepers();
    std::lock_guard guard(pool.lock);
    pool.unused.push_back(sleeper_);
  }
  DescriptorWait(const DescriptorWait&) = delete;
  DescriptorWait& operator=(const DescriptorWait&) = delete;

  void Until(uint64_t deadline) {
    // Without descriptors of its own, look again soon.
    if (!sleeper_) deadline = std::min(deadline, MonotonicNow() + kMillisecond);
    Wait({}, {.deadline = deadline, .host_sleep = sleeper_});
  }

 private:
  const std::span<const pollfd> descriptors_;
  Sleeper* const sleeper_ = TakeSleeper();
};

}  // namespace

void WaitForDescriptors(std::span<const pollfd> descriptors, uint64_t deadline) {
  DescriptorWait(descriptors).Until(deadline);
}

void EndDescriptorWaits() {
  Sleepers& pool = sleepers();
  std::lock_guard guard(pool.lock);
  for (const auto& sleeper : pool.all) sleeper->Interrupt();
}

}  // namespace compat
