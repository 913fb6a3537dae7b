// Whose heartbeat packet came last: the connection pump notes it and the lobby asks, maybe on
// another thread.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>

namespace veyra {

class LastHeartbeat {
 public:
  void Note(uint64_t identity, std::chrono::nanoseconds now) {
    const std::lock_guard lock(mutex_);
    identity_ = identity;
    seen_at_ = now;
  }
  // 0 when none came lately.
  uint64_t FreshIdentity(std::chrono::nanoseconds now) {
    const std::lock_guard lock(mutex_);
    return now - seen_at_ <= kFreshFor ? identity_ : 0;
  }

 private:
  static constexpr std::chrono::seconds kFreshFor{5};

  std::mutex mutex_;
  uint64_t identity_ = 0;
  std::chrono::nanoseconds seen_at_{0};
};

inline constinit LastHeartbeat last_heartbeat;

}  // namespace veyra
