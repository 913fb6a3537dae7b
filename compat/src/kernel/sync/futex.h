// Sleeping on a word of memory, and the short lock made of it.
#pragma once

#include <immintrin.h>

#include <atomic>
#include <cstdint>

namespace compat {

// Points in time are nanoseconds of the monotonic clock.
inline constexpr uint64_t kAlreadyDue = 0;
inline constexpr uint64_t kNever = UINT64_MAX;
uint64_t MonotonicNow();

// Sleeps while the word has that value. May return early; false only at the deadline.
bool FutexWait(const std::atomic<uint32_t>& word, uint32_t value, uint64_t deadline = kNever);
// The word's memory may be gone by now.
void FutexWakeOne(const std::atomic<uint32_t>* word);

// For sections of some dozen instructions: a waiter spins before it sleeps.
class ShortLock {
 public:
  void lock() {
    uint32_t expected = kFree;
    if (!state_.compare_exchange_strong(expected, kHeld, std::memory_order_acquire)) LockSlowly();
  }
  void unlock() {
    if (state_.exchange(kFree, std::memory_order_release) == kContended) FutexWakeOne(&state_);
  }

 private:
  enum : uint32_t { kFree, kHeld, kContended };

  void LockSlowly();

  std::atomic<uint32_t> state_{kFree};
};

}  // namespace compat
