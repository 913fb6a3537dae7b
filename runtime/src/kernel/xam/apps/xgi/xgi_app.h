// The game interface: users' contexts and properties, achievements, sessions, searches and
// statistics. What the console would ask its online service is answered on this machine and on the
// local network. The kernel state owns it; any thread may send messages.
#pragma once

#include <orvane/system/xam/app_manager.h>

#include "xgi_state.h"

namespace orvane::kernel::xam::apps {

class XgiApp final : public system::xam::App {
 public:
  static constexpr uint32_t kId = 0xFB;

  explicit XgiApp(system::KernelState* kernel_state);
  ~XgiApp() override;

  X_RESULT DispatchMessageSync(uint32_t message_id, uint32_t buffer, uint32_t length) override;

 private:
  XgiState state_;
};

}  // namespace orvane::kernel::xam::apps
