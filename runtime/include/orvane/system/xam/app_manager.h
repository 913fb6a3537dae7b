// The system library's apps: what answers the numbered messages of games. The set-up registers them
// before any guest code runs; afterwards any thread may send messages.
#pragma once

#include <orvane/core/x_status.h>

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

namespace orvane::memory {
class Memory;
}

namespace orvane::system {
class KernelState;
}

namespace orvane::system::xam {

class App {
 public:
  App(KernelState* kernel_state, uint32_t app_id);
  virtual ~App() = default;
  App(const App&) = delete;
  App& operator=(const App&) = delete;

  uint32_t app_id() const { return app_id_; }

  // The buffer holds the arguments and takes the results.
  virtual X_RESULT DispatchMessageSync(uint32_t message, uint32_t buffer_ptr,
                                       uint32_t buffer_length) = 0;

 protected:
  KernelState* const kernel_state_;
  memory::Memory* const memory_;

 private:
  const uint32_t app_id_;
};

class AppManager {
 public:
  static constexpr X_RESULT kNoSuchApp = 0x80070490;

  // The first app with an id gets its messages.
  void RegisterApp(std::unique_ptr<App> app);

  X_RESULT DispatchMessageSync(uint32_t app_id, uint32_t message, uint32_t buffer_ptr,
                               uint32_t buffer_length);
  // Despite its name, handles the message before it returns.
  X_RESULT DispatchMessageAsync(uint32_t app_id, uint32_t message, uint32_t buffer_ptr,
                                uint32_t buffer_length) {
    return DispatchMessageSync(app_id, message, buffer_ptr, buffer_length);
  }

 private:
  std::vector<std::unique_ptr<App>> apps_;
  std::unordered_map<uint32_t, App*> apps_by_id_;
};

}  // namespace orvane::system::xam
