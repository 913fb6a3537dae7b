// The lock on all that draws. A list may take seconds, and a window still has to be painted
// meanwhile: so a holder who has had its turn lets those who wait in between two of its steps.
#pragma once

#include <chrono>

#include "fair_lock.h"

namespace compat::d3d12 {

class TurnLock {
 public:
  void lock() {
    lock_.lock();
    turn_end_ = Clock::now() + kTurn;
  }
  void unlock() { lock_.unlock(); }

  // Whether the holder has had its turn and others wait. Its workers may ask, too.
  bool IsTurnOver() const { return lock_.line_length() > 1 && Clock::now() >= turn_end_; }
  // Comes back with the lock and a new turn.
  void LetOthersIn() {
    unlock();
    lock();
  }

 private:
  using Clock = std::chrono::steady_clock;
  // Longer than the lists of a game that runs smoothly. To paint a window takes a few turns.
  static constexpr std::chrono::milliseconds kTurn{20};

  FairLock lock_;
  Clock::time_point turn_end_;
};

}  // namespace compat::d3d12
