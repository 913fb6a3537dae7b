/*
 * Walks a path one name at a time from the root entry; a name without a child ends in null.
 */
#include <orvane/filesystem/device.h>
#include <orvane/platform/path.h>

namespace orvane::filesystem {

Entry* Device::ResolvePath(std::string_view path) {
  Entry* entry = root_entry_.get();
  for (const std::string_view name : string::SplitPath(path)) {
    if (!entry) return nullptr;
    entry = entry->GetChild(name);
  }
  return entry;
}

}  // namespace orvane::filesystem
