// The game's saved content: packages in folders of the host.
#pragma once

#include <filesystem>
#include <utility>

namespace orvane::system {
class KernelState;
}

namespace orvane::system::xam {

class ContentManager {
 public:
  ContentManager(KernelState* kernel_state, std::filesystem::path root_path)
      : kernel_state_(kernel_state), root_path_(std::move(root_path)) {}

  KernelState* kernel_state() const { return kernel_state_; }
  const std::filesystem::path& root_path() const { return root_path_; }

 private:
  KernelState* kernel_state_;
  std::filesystem::path root_path_;
};

}  // namespace orvane::system::xam
