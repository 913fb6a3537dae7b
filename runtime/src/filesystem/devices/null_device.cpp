/*
 * Provides a device whose files swallow writes and stay empty. Initialize builds a root folder
 * with one entry per given name; opening one makes a NullFile, which checks the access rights at
 * each transfer and keeps nothing.
 */
#include <orvane/filesystem/devices/null_device.h>
#include <orvane/filesystem/file.h>

#include <algorithm>

namespace orvane::filesystem {
namespace {

class NullFile final : public File {
 public:
  NullFile(uint32_t desired_access, Entry* entry) : File(desired_access, entry) {}

  X_STATUS ReadSync(void*, size_t, uint64_t, size_t* out_bytes_read) override {
    *out_bytes_read = 0;
    return AllowsReading(desired_access()) ? X_STATUS_END_OF_FILE : X_STATUS_ACCESS_DENIED;
  }
  X_STATUS WriteSync(const void*, size_t length, uint64_t, size_t* out_bytes_written) override {
    // The full length counts as written, so that the caller sees no short write.
    const bool is_allowed = AllowsWriting(desired_access());
    *out_bytes_written = is_allowed ? length : 0;
    return is_allowed ? X_STATUS_SUCCESS : X_STATUS_ACCESS_DENIED;
  }
  X_STATUS SetLength(uint64_t) override {
    return AllowsWriting(desired_access()) ? X_STATUS_SUCCESS : X_STATUS_ACCESS_DENIED;
  }
};

class NullEntry final : public Entry {
 public:
  using Entry::Entry;

  // Any access is granted here; the transfers check it later.
  X_STATUS Open(uint32_t desired_access, File** out_file) override {
    *out_file = new NullFile(desired_access, this);
    return X_STATUS_SUCCESS;
  }
  X_STATUS Truncate() override { return X_STATUS_SUCCESS; }

  void AddChild(std::string_view name) {
    children().push_back(std::make_unique<NullEntry>(device(), this, name, EntryInfo()));
  }
};

}  // namespace

NullDevice::NullDevice(std::string_view mount_path, std::vector<std::string> names)
    : Device(mount_path), names_(std::move(names)) {}

bool NullDevice::Initialize() {
  auto root = std::make_unique<NullEntry>(this, nullptr, "",
                                          EntryInfo{.attributes = EntryInfo::kDirectory});
  for (const std::string_view name : names_) {
    // \Partition0 becomes Partition0. A name of separators alone gives npos, which is cut to the
    // size, since substr would throw beyond it.
    root->AddChild(name.substr(std::min(name.find_first_not_of("\\/"), name.size())));
  }
  root_entry_ = std::move(root);
  return true;
}

}  // namespace orvane::filesystem
