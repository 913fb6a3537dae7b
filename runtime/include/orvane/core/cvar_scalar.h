// The value of a configuration variable that is a switch or a number. It is used like a plain one,
// but threads may read it while another sets it; reading costs no more than reading a plain one.
#pragma once

#include <atomic>

namespace orvane::cvar {

template <typename T>
class Scalar {
 public:
  constexpr explicit Scalar(T initial) : value_(initial) {}

  operator T() const { return value_.load(std::memory_order_relaxed); }
  Scalar& operator=(T value) {
    value_.store(value, std::memory_order_relaxed);
    return *this;
  }

 private:
  std::atomic<T> value_;
};

}  // namespace orvane::cvar
