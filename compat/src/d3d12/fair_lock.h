// A lock that is handed on in the order of arrival. With a plain one, a thread that comes straight
// back gets it again before a sleeper has woken, and may do so for ever.
#pragma once

#include <atomic>
#include <cstdint>

namespace compat::d3d12 {

class FairLock {
 public:
  void lock() {
    const uint32_t ticket = next_ticket_++;
    for (uint32_t served; (served = served_ticket_.load()) != ticket;) served_ticket_.wait(served);
  }
  void unlock() {
    ++served_ticket_;
    served_ticket_.notify_all();
  }
  // The holder included.
  uint32_t line_length() const { return next_ticket_ - served_ticket_; }

 private:
  std::atomic<uint32_t> next_ticket_ = 0;
  std::atomic<uint32_t> served_ticket_ = 0;
};

}  // namespace compat::d3d12
