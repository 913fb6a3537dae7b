/*
 * Sets up a device over a host folder, with an optional mods folder on top; Initialize has to
 * succeed before paths resolve, since it creates the root entry.
 */
#include <orvane/filesystem/devices/host_path_device.h>

#include "filesystem/devices/host_path_entry.h"

namespace orvane::filesystem {

HostPathDevice::HostPathDevice(std::string_view mount_path, std::filesystem::path host_path,
                               bool is_read_only, std::filesystem::path mods_path,
                               std::filesystem::path confined_to)
    : Device(mount_path),
      host_path_(std::move(host_path)),
      mods_path_(std::move(mods_path)),
      confined_to_(std::move(confined_to)),
      is_read_only_(is_read_only) {}

bool HostPathDevice::Initialize() {
  HostItem root = {.name = "", .is_in_host_folder = true, .is_in_mods = !mods_path_.empty()};
  // A missing path or a plain file fails here and leaves the root unset, so ResolvePath then gives
  // null.
  if (!GetInfo(host_path_, &root.info) || root.info.type != FileInfo::Type::kDirectory)
    return false;
  root_entry_ = std::make_unique<HostPathEntry>(this, nullptr, root);
  return true;
}

}  // namespace orvane::filesystem
