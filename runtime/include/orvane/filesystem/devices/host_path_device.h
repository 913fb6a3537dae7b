// A folder of the host as a device. No guest path leads out of it, only links that somebody has put
// there, unless the device is confined. What changes in the folder shows at once, unless the device
// is read-only: then each folder is read once, when it is first needed.
#pragma once

#include <orvane/filesystem/device.h>

#include <filesystem>

namespace orvane::filesystem {

class HostPathDevice final : public Device {
 public:
  // The files of the mods folder, if there is one, lie over those of the host folder. Nobody can
  // write to them. When there is a folder to confine the device to, what links have outside of it
  // does not exist.
  HostPathDevice(std::string_view mount_path, std::filesystem::path host_path, bool is_read_only,
                 std::filesystem::path mods_path = {}, std::filesystem::path confined_to = {});

  bool Initialize() override;

  const std::filesystem::path& host_path() const { return host_path_; }
  const std::filesystem::path& mods_path() const { return mods_path_; }
  const std::filesystem::path& confined_to() const { return confined_to_; }
  bool is_read_only() const { return is_read_only_; }

 private:
  friend class HostPathEntry;

  const std::filesystem::path host_path_;
  const std::filesystem::path mods_path_;
  const std::filesystem::path confined_to_;
  const bool is_read_only_;
  // Listings and changes are numbered as they begin, under the global critical region.
  uint64_t last_step_ = 0;
  uint64_t last_rename_ = 0;
};

}  // namespace orvane::filesystem
