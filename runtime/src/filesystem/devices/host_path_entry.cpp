#include "filesystem/devices/host_path_entry.h"

#include <orvane/filesystem/file.h>
#include <orvane/filesystem/read_patch.h>
#include <orvane/system/global_region.h>

#include <algorithm>
#include <mutex>
#include <system_error>
#include <unordered_map>

#include "filesystem/devices/host_path_file.h"
#include "filesystem/guest_path.h"
#include "system/name_case.h"

namespace orvane::filesystem {
namespace {

EntryInfo InfoOf(const FileInfo& host, bool is_read_only) {
  constexpr uint64_t kAllocationUnit = 0x1000;
  const bool is_directory = host.type == FileInfo::Type::kDirectory;
  return {
      .attributes = is_directory   ? EntryInfo::kDirectory
                    : is_read_only ? EntryInfo::kReadOnly
                                   : EntryInfo::kNormal,
      .size = host.total_size,
      .allocation_size = (host.total_size + kAllocationUnit - 1) & ~(kAllocationUnit - 1),
      .create_timestamp = host.create_timestamp,
      .access_timestamp = host.access_timestamp,
      .write_timestamp = host.write_timestamp,
  };
}

}  // namespace

HostPathEntry::HostPathEntry(HostPathDevice* device, Entry* parent, const HostItem& item)
    : Entry(device, parent, item.name, {}) {
  Update(item);
}

void HostPathEntry::Update(const HostItem& item) {
  is_in_host_folder_ = item.is_in_host_folder;
  is_in_mods_ = item.is_in_mods;
  const bool is_file = item.info.type == FileInfo::Type::kFile;
  set_info(InfoOf(item.info, host_device().is_read_only() || (is_file && is_in_mods_)));
}

bool HostPathEntry::IsFromMods() const {
  return is_in_mods_ && (!is_in_host_folder_ || !last_info().is_directory());
}

std::filesystem::path HostPathEntry::PathIn(const std::filesystem::path& folder) const {
  if (!parent()) return folder;
  return static_cast<HostPathEntry*>(parent())->PathIn(folder) / PathFromUtf8(current_name());
}

std::filesystem::path HostPathEntry::HostPath() const {
  return PathIn(IsFromMods() ? host_device().mods_path() : host_device().host_path());
}

bool HostPathEntry::Refresh() {
  if (host_device().is_read_only()) return true;
  FileInfo info;
  if (!GetInfo(HostPath(), &info)) return false;
  set_info(InfoOf(info, IsFromMods()));
  return true;
}

std::vector<HostItem> HostPathEntry::ListItems() const {
  std::vector<HostItem> items;
  const auto list = [](const std::filesystem::path& folder, auto add) {
    for (FileInfo& info : ListFiles(folder)) {
      std::string name = PathToUtf8(info.name);
      if (IsValidName(name)) add(std::move(name), info);
    }
  };
  if (is_in_host_folder_) {
    list(PathIn(host_device().host_path()), [&](std::string name, const FileInfo& info) {
      items.push_back({std::move(name), info, true, false});
    });
  }
  if (is_in_mods_) {
    list(PathIn(host_device().mods_path()), [&](std::string name, const FileInfo& info) {
      const auto covered = std::ranges::find_if(
          items, [&](const HostItem& item) { return system::IsSameName(item.name, name); });
      if (covered == items.end()) {
        items.push_back({std::move(name), info, false, true});
      } else if (covered->info.type == info.type) {  // no file takes the place of a folder
        covered->info = info;
        covered->is_in_mods = true;
      }
    });
  }
  return items;
}

void HostPathEntry::RefreshChildren() {
  if (!last_info().is_directory() || (are_children_known_ && host_device().is_read_only())) return;
  are_children_known_ = true;
  std::vector<HostItem> items = ListItems();
  std::unordered_map<std::string_view, const HostItem*> new_items;
  for (const HostItem& item : items) new_items.emplace(item.name, &item);

  // Those that are still there keep their places, which searches count.
  std::vector<std::unique_ptr<Entry>> entries;
  for (std::unique_ptr<Entry>& child : children()) {
    auto& entry = static_cast<HostPathEntry&>(*child);
    const auto item = new_items.find(entry.current_name());
    if (item == new_items.end()) {
      device()->KeepRemoved(std::move(child));
    } else {
      entry.Update(*item->second);
      new_items.erase(item);
      entries.push_back(std::move(child));
    }
  }
  for (const HostItem& item : items) {
    if (!new_items.contains(item.name)) continue;
    entries.push_back(
        std::make_unique<HostPathEntry>(static_cast<HostPathDevice*>(device()), this, item));
  }
  children() = std::move(entries);
}

X_STATUS HostPathEntry::Refusal() {
  FileInfo info;
  return GetInfo(HostPath(), &info) ? X_STATUS_ACCESS_DENIED : X_STATUS_NO_SUCH_FILE;
}

X_STATUS HostPathEntry::Open(uint32_t desired_access, File** out_file) {
  *out_file = nullptr;
  std::unique_lock region(runtime::GetGlobalCriticalMutex());
  if (AllowsWriting(desired_access) && IsReadOnly()) return X_STATUS_ACCESS_DENIED;
  const std::filesystem::path path = HostPath();
  region.unlock();  // the host may take its time

  auto handle = FileHandle::OpenExisting(path, desired_access);
  if (!handle) {
    region.lock();
    return Refusal();
  }
  *out_file = new HostPathFile(desired_access, this, std::move(handle));
  return X_STATUS_SUCCESS;
}

X_STATUS HostPathEntry::Truncate() {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  if (IsReadOnly()) return X_STATUS_ACCESS_DENIED;
  return CreateEmptyFile(HostPath()) ? X_STATUS_SUCCESS : Refusal();
}

bool HostPathEntry::can_map() {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  // A mapping would show the file as it is.
  return !last_info().is_directory() && !FindReadPatchSet(ReadPatchKey(HostPath()));
}

std::unique_ptr<memory::MappedMemory> HostPathEntry::OpenMapped(memory::MappedMemory::Mode mode,
                                                                uint64_t offset, uint64_t length) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const bool is_allowed = mode == memory::MappedMemory::Mode::kRead || !IsReadOnly();
  if (!is_allowed || !can_map()) return nullptr;
  return memory::MappedMemory::Open(HostPath(), mode, offset, length);
}

X_STATUS HostPathEntry::CreateOnHost(std::string_view name, bool is_directory) {
  if (IsReadOnly()) return X_STATUS_ACCESS_DENIED;
  const std::filesystem::path path = HostPath() / PathFromUtf8(name);
  std::error_code error;
  const bool is_made =
      is_directory ? std::filesystem::create_directory(path, error) : CreateEmptyFile(path);
  return is_made ? X_STATUS_SUCCESS : Refusal();
}

X_STATUS HostPathEntry::MoveOnHost(Entry* new_parent, std::string_view new_name) {
  const auto& folder = static_cast<HostPathEntry&>(*new_parent);
  // A folder that mods add to would leave them behind.
  if (IsReadOnly() || folder.IsReadOnly() || is_in_mods_) return X_STATUS_ACCESS_DENIED;
  const std::filesystem::path new_path = folder.HostPath() / PathFromUtf8(new_name);
  return MoveFileTo(HostPath(), new_path) ? X_STATUS_SUCCESS : Refusal();
}

}  // namespace orvane::filesystem
