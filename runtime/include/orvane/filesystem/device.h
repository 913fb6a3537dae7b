// What is mounted at one path of the virtual file system: a tree of entries. The virtual file
// system owns it, together with the files that are open on it.
#pragma once

#include <orvane/filesystem/entry.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::filesystem {

class Device : public std::enable_shared_from_this<Device> {
 public:
  explicit Device(std::string_view mount_path) : mount_path_(mount_path) {}
  virtual ~Device() = default;
  Device(const Device&) = delete;
  Device& operator=(const Device&) = delete;

  // Before the device is registered. False when there is nothing to show.
  virtual bool Initialize() = 0;

  const std::string& mount_path() const { return mount_path_; }

  // By a canonical path below the mount path; the root for an empty one. Null when it is not there.
  Entry* ResolvePath(std::string_view path);

  // Files may still be open on an entry that has left the tree. Called with the region held.
  void KeepRemoved(std::unique_ptr<Entry> entry) { removed_entries_.push_back(std::move(entry)); }

 protected:
  std::unique_ptr<Entry> root_entry_;

 private:
  const std::string mount_path_;
  std::vector<std::unique_ptr<Entry>> removed_entries_;
};

}  // namespace orvane::filesystem
