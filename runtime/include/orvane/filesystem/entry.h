// A file or folder that the guest can name. Its device owns it, and keeps it to its own end even
// when it is gone from the host. Any thread may call any operation; the global critical region
// guards the tree.
#pragma once

#include <orvane/core/x_status.h>
#include <orvane/platform/mapped_memory.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::filesystem {

class Device;
class File;
class WildcardEngine;

struct EntryInfo {
  static constexpr uint32_t kReadOnly = 0x01;
  static constexpr uint32_t kDirectory = 0x10;
  static constexpr uint32_t kNormal = 0x80;  // stands alone

  uint32_t attributes = kNormal;
  uint64_t size = 0;
  uint64_t allocation_size = 0;
  // In units of 100 ns since 1601, UTC.
  uint64_t create_timestamp = 0;
  uint64_t access_timestamp = 0;
  uint64_t write_timestamp = 0;

  bool is_directory() const { return attributes & kDirectory; }
};

class Entry {
 public:
  // The root of a device has no parent and no name.
  Entry(Device* device, Entry* parent, std::string_view name, const EntryInfo& info);
  virtual ~Entry();
  Entry(const Entry&) = delete;
  Entry& operator=(const Entry&) = delete;

  Device* device() const { return device_; }
  std::string name();
  // From the device's mount path on.
  std::string absolute_path();
  // As it is now. An entry that is gone stays as it was last.
  EntryInfo info();
  uint64_t size() { return info().size; }
  bool is_directory() { return info().is_directory(); }

  // The access is a mask of the rights in file.h.
  virtual X_STATUS Open(uint32_t desired_access, File** out_file) = 0;
  virtual X_STATUS Truncate() { return X_STATUS_ACCESS_DENIED; }
  virtual bool can_map() { return false; }
  // Null when it cannot be mapped so. A length of 0 reaches to the end.
  virtual std::unique_ptr<memory::MappedMemory> OpenMapped(memory::MappedMemory::Mode mode,
                                                           uint64_t offset = 0,
                                                           uint64_t length = 0);

  // The name is exact, or else differs in the case of ASCII letters only.
  Entry* GetChild(std::string_view name);
  // The next child, from the index on, whose name matches; the index moves past it. An index
  // stays good while children come, go and are renamed.
  Entry* IterateChildren(const WildcardEngine& engine, uint64_t* in_out_index);
  // Nothing of that name may be there.
  X_STATUS CreateChild(std::string_view name, bool is_directory, Entry** out_child);

  // To a name in the same folder, or to a path on the same device without symbolic links. Replaces
  // nothing.
  X_STATUS Rename(std::string_view new_path);

 protected:
  // Takes over which children the host has. Called without the region: that can take long.
  virtual void RefreshChildren() {}

  // All of these are called with the region held.
  Entry* parent() const { return parent_; }
  const std::string& current_name() const { return name_; }
  const EntryInfo& last_info() const { return info_; }
  void set_info(const EntryInfo& info) { info_ = info; }
  std::vector<std::unique_ptr<Entry>>& children() { return children_; }
  void AddChild(std::unique_ptr<Entry> child);

  // Takes over what changed on the host. False when the entry is gone.
  virtual bool Refresh() { return true; }
  // Makes the file or folder, not the entry.
  virtual X_STATUS CreateOnHost(std::string_view name, bool is_directory);
  virtual X_STATUS MoveOnHost(Entry* new_parent, std::string_view new_name);

 private:
  Entry* FindChild(std::string_view name);

  Device* const device_;
  Entry* parent_;
  std::string name_;
  EntryInfo info_;
  uint64_t place_ = 0;  // among its siblings; none is given twice
  uint64_t next_place_ = 0;
  std::vector<std::unique_ptr<Entry>> children_;  // by their places
};

}  // namespace orvane::filesystem
