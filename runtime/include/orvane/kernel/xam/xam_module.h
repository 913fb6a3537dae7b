// The console's system library, which games import from: players, saved games, dialogs and more.
#pragma once

#include <orvane/system/kernel_module.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace orvane::kernel::xam {

class RetiredResults;

// How many system dialogs are on the screen. Each counts itself.
extern constinit std::atomic<int32_t> active_dialog_count;
inline bool brXamIsUIActive() {
  return active_dialog_count > 0;
}

class XamModule final : public system::KernelModule {
 public:
  // What a title leaves for the next one when it starts it.
  struct TitleLaunchInfo {
    bool has_data = false;
    std::vector<uint8_t> data;
    uint32_t flags = 0;
    std::string path;
  };

  XamModule(Runtime* runtime, system::KernelState* kernel_state);

  // The running kernel's, which keeps it. Null where the application has loaded no such library.
  static XamModule* Current();

  TitleLaunchInfo& launch_info() { return launch_info_; }
  // 0 until the game asks for it. For holders of the global critical region.
  uint32_t& online_schema_address() { return online_schema_address_; }
  // Shared with enumerators, which may be destroyed later than the module.
  const std::shared_ptr<RetiredResults>& retired_statistics() const { return retired_statistics_; }

 private:
  TitleLaunchInfo launch_info_;
  uint32_t online_schema_address_ = 0;
  const std::shared_ptr<RetiredResults> retired_statistics_;
};

}  // namespace orvane::kernel::xam
