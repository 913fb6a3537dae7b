// A file or folder of a host path device. A folder may be in the host folder, in the mods folder or
// in both; a file is where the mods folder has it, or else in the host folder.
#pragma once

#include <orvane/filesystem/devices/host_path_device.h>
#include <orvane/filesystem/entry.h>
#include <orvane/platform/filesystem.h>

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::filesystem {

// What the host has under a name.
struct HostItem {
  std::string name;
  FileInfo info;
  bool is_in_host_folder;
  bool is_in_mods;
};

class HostPathEntry final : public Entry {
 public:
  HostPathEntry(HostPathDevice* device, Entry* parent, const HostItem& item);

  X_STATUS Open(uint32_t desired_access, File** out_file) override;
  X_STATUS Truncate() override;
  bool can_map() override;
  std::unique_ptr<memory::MappedMemory> OpenMapped(memory::MappedMemory::Mode mode, uint64_t offset,
                                                   uint64_t length) override;

 protected:
  bool Refresh() override;
  void RefreshChildren() override;
  X_STATUS CreateOnHost(std::string_view name, bool is_directory) override;
  X_STATUS MoveOnHost(Entry* new_parent, std::string_view new_name) override;

 private:
  HostPathDevice& host_device() const { return static_cast<HostPathDevice&>(*device()); }
  // Whether the host folder has nothing to say about the entry.
  bool IsFromMods() const;
  bool IsReadOnly() const { return host_device().is_read_only() || IsFromMods(); }

  // Where the entry would be below the folder.
  std::filesystem::path PathIn(const std::filesystem::path& folder) const;
  std::filesystem::path HostPath() const;
  void TakeOver(const std::vector<HostItem>& items);
  void Update(const HostItem& item);
  // What it comes down to when the host refuses something.
  X_STATUS Refusal();

  bool is_in_host_folder_;
  bool is_in_mods_;
  uint64_t last_listing_ = 0;  // the step that the children are from; 0 before the first
};

}  // namespace orvane::filesystem
