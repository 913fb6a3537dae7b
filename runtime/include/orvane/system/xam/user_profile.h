// The one local player.
#pragma once

namespace orvane::system {
class KernelState;
}

namespace orvane::system::xam {

class UserProfile {
 public:
  KernelState* kernel_state() const { return kernel_state_; }
  void set_kernel_state(KernelState* kernel_state) { kernel_state_ = kernel_state; }

 private:
  KernelState* kernel_state_ = nullptr;
};

}  // namespace orvane::system::xam
