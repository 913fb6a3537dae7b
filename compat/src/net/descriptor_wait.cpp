#include "descriptor_wait.h"

#include <sys/epoll.h>
#include <sys/prctl.h>
#include <unistd.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "../kernel/sync/affinity.h"
#include "../kernel/sync/event.h"

namespace compat {
namespace {

// What one thread waits for: a set of its own, which is itself a descriptor that the poller waits
// for. The poller may hold news of it when the wait is over, so it is never freed but used again.
struct Watch {
  explicit Watch(int set) : set(set) {}

  const int set;
  Event news{/*manual_reset=*/true, /*is_set=*/false};
};

class Poller {
 public:
  // Never destroyed: threads wait until the process ends.
  static Poller& Get() {
    static Poller& instance = *new Poller;
    return instance;
  }

  // Null when the process has no descriptors left.
  Watch* Take() {
    std::lock_guard guard(lock_);
    if (unused_.empty() && !Add()) return nullptr;
    Watch* const watch = unused_.back();
    unused_.pop_back();
    return watch;
  }
  void GiveBack(Watch* watch) {
    std::lock_guard guard(lock_);
    unused_.push_back(watch);
  }

  // Tells once when the watch's set has something ready.
  void Report(Watch* watch) { Register(EPOLL_CTL_MOD, watch, EPOLLIN | EPOLLONESHOT); }

  void WakeAll() {
    std::lock_guard guard(lock_);
    for (const auto& watch : watches_) watch->news.Set();
  }

 private:
  Poller() = default;

  [[noreturn]] void Run() {
    RunOnAllProcessors();  // whatever its creator does
    prctl(PR_SET_NAME, "socket poller");
    for (;;) {
      epoll_event events[16];
      const int count = epoll_wait(sets_, events, std::size(events), -1);
      for (int i = 0; i < count; ++i) static_cast<Watch*>(events[i].data.ptr)->news.Set();
    }
  }

  bool Add() {
    const int set = epoll_create1(EPOLL_CLOEXEC);
    if (set < 0) return false;
    auto watch = std::make_unique<Watch>(set);
    if (!Register(EPOLL_CTL_ADD, watch.get(), 0)) {
      close(set);
      return false;
    }
    if (watches_.empty()) std::thread([this] { Run(); }).detach();
    unused_.push_back(watch.get());
    watches_.push_back(std::move(watch));
    return true;
  }

  bool Register(int operation, Watch* watch, uint32_t events) {
    epoll_event event = {.events = events, .data = {.ptr = watch}};
    return epoll_ctl(sets_, operation, watch->set, &event) == 0;
  }

  const int sets_ = epoll_create1(EPOLL_CLOEXEC);
  std::mutex lock_;
  std::vector<std::unique_ptr<Watch>> watches_;
  std::vector<Watch*> unused_;
};

// One wait. Its thread may be ended in the middle.
class DescriptorWait {
 public:
  explicit DescriptorWait(std::span<const pollfd> descriptors) : descriptors_(descriptors) {
    if (!watch_) return;
    watch_->news.Reset();
    for (const pollfd& descriptor : descriptors_) {
      if (descriptor.fd < 0) continue;
      epoll_event event = {.events = static_cast<uint32_t>(descriptor.events), .data = {}};
      // One that was put out of use cannot be waited for, and nobody will say so later.
      if (epoll_ctl(watch_->set, EPOLL_CTL_ADD, descriptor.fd, &event) != 0) watch_->news.Set();
    }
    Poller::Get().Report(watch_);
  }
  ~DescriptorWait() {
    if (!watch_) return;
    for (const pollfd& descriptor : descriptors_) {
      epoll_ctl(watch_->set, EPOLL_CTL_DEL, descriptor.fd, nullptr);
    }
    Poller::Get().GiveBack(watch_);
  }
  DescriptorWait(const DescriptorWait&) = delete;
  DescriptorWait& operator=(const DescriptorWait&) = delete;

  void Until(uint64_t deadline) {
    if (watch_) {
      Waitable* const news[] = {&watch_->news};
      Wait(news, {.deadline = deadline});
    } else {
      // Without a descriptor to wait with, look again soon.
      Wait({}, {.deadline = std::min(deadline, MonotonicNow() + 1'000'000)});
    }
  }

 private:
  const std::span<const pollfd> descriptors_;
  Watch* const watch_ = Poller::Get().Take();
};

}  // namespace

void WaitForDescriptors(std::span<const pollfd> descriptors, uint64_t deadline) {
  DescriptorWait(descriptors).Until(deadline);
}

void EndDescriptorWaits() {
  Poller::Get().WakeAll();
}

}  // namespace compat
