// The global critical region stands in for the console's disabled interrupts: one recursive lock
// for the whole process. Translated code holds it from the instruction that disables interrupts to
// the one that restores them, and the runtime holds it around what it shares with guest interrupt
// handlers and guest threads. It comes before every other lock but those that wait for a disk.
//
// Translated code includes this header, so nothing here is noexcept or has a destructor. Host code
// locks with std::lock_guard and std::unique_lock.
#pragma once

#include <atomic>
#include <cstdint>

namespace orvane::runtime {

class GlobalCriticalMutex {
 public:
  constexpr GlobalCriticalMutex() = default;
  GlobalCriticalMutex(const GlobalCriticalMutex&) = delete;
  GlobalCriticalMutex& operator=(const GlobalCriticalMutex&) = delete;

  void lock();
  bool try_lock();
  // Translated code that gives the region back is paused or ended here when that was asked
  // meanwhile: nobody stops while holding it.
  void unlock();

  bool IsHeldByCaller() const;

 private:
  void LockSlowly();

  std::atomic<uint32_t> is_held_{0};
  std::atomic<uint32_t> sleepers_{0};
  int32_t recursion_ = 0;                    // the owner's
  std::atomic<const void*> owner_{nullptr};  // an address that differs between threads
};

extern constinit GlobalCriticalMutex global_critical_mutex;
inline GlobalCriticalMutex& GetGlobalCriticalMutex() { return global_critical_mutex; }

// How deeply the guest has disabled interrupts. Only translated code changes it, atomically and
// with the region held.
extern constinit int32_t interrupt_disable_depth;

}  // namespace orvane::runtime
