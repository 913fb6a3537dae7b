// A package that is open: its folder is a device of the guest, and its root name leads there, for
// as long as this lives. The content manager makes and destroys it while it has the packages
// locked.
#pragma once

#include <orvane/system/xam/content_records.h>

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

namespace orvane::system {
class KernelState;
}

namespace orvane::system::xam {

class ContentPackage {
 public:
  // Null when the folder cannot be mounted under that name.
  static std::unique_ptr<ContentPackage> Mount(KernelState* kernel_state,
                                               std::string_view root_name,
                                               const XCONTENT_OWNED_DATA& record,
                                               const std::filesystem::path& folder);
  ~ContentPackage();
  ContentPackage(const ContentPackage&) = delete;
  ContentPackage& operator=(const ContentPackage&) = delete;

  const std::string& root_name() const { return root_name_; }
  const std::filesystem::path& host_path() const { return host_path_; }
  const XCONTENT_OWNED_DATA& content_data() const { return content_data_; }

  void ReleaseOpenFiles() const;

 private:
  ContentPackage(KernelState* kernel_state, std::string_view root_name,
                 const XCONTENT_OWNED_DATA& record, std::filesystem::path folder);
  std::string link() const { return root_name_ + ':'; }

  KernelState* const kernel_state_;
  const std::string root_name_;
  const std::string device_path_;
  const std::filesystem::path host_path_;
  const XCONTENT_OWNED_DATA content_data_;
  bool is_linked_ = false;
  std::string covered_target_;  // where the root name led before, as "game" does
};

}  // namespace orvane::system::xam
