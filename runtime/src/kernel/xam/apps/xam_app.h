// The system library's own app, through which games walk enumerators. It has no state.
#pragma once

#include <orvane/system/xam/app_manager.h>

namespace orvane::kernel::xam::apps {

class XamApp final : public system::xam::App {
 public:
  static constexpr uint32_t kId = 0xFE;

  explicit XamApp(system::KernelState* kernel_state) : App(kernel_state, kId) {}

  X_RESULT DispatchMessageSync(uint32_t message_id, uint32_t buffer, uint32_t length) override;
};

}  // namespace orvane::kernel::xam::apps
