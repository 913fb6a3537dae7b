/*
 * Wraps the Linux futex call for sleeping and waking on a word, and builds the slow path of
 * ShortLock on it: spin for a while, then mark the word as contended and sleep.
 */
#include "futex.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>

namespace compat {

uint64_t MonotonicNow() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return static_cast<uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<uint64_t>(now.tv_nsec);
}

bool FutexWait(const std::atomic<uint32_t>& word, uint32_t value, uint64_t deadline) {
  const timespec until{static_cast<time_t>(deadline / 1'000'000'000),
                       static_cast<long>(deadline % 1'000'000'000)};
  // The BITSET form takes a point in time, not a span, so waiting again after an early return does
  // not move the deadline.
  const long result =
      syscall(SYS_futex, &word, FUTEX_WAIT_BITSET_PRIVATE, value,
              deadline == kNever ? nullptr : &until, nullptr, FUTEX_BITSET_MATCH_ANY);
  return result == 0 || errno != ETIMEDOUT;
}

void FutexWakeOne(const std::atomic<uint32_t>* word) {
  syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, 1);
}

void ShortLock::LockSlowly() {
  for (int spin = 0; spin < 100; ++spin) {
    uint32_t expected = kFree;
    if (state_.load(std::memory_order_relaxed) == kFree &&
        state_.compare_exchange_weak(expected, kHeld, std::memory_order_acquire)) {
      return;
    }
    _mm_pause();
  }
  // Taking the lock this way leaves it marked contended. That may cost a needless wake, but other
  // sleepers are not forgotten.
  while (state_.exchange(kContended, std::memory_order_acquire) != kFree) {
    FutexWait(state_, kContended);
  }
}

}  // namespace compat
