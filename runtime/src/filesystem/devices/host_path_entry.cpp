/*
 * Shows the files of a host folder, with an optional mods folder laid over it, as guest entries.
 * RefreshChildren has ListItems merge both folders by folded name, then TakeOver brings the
 * children in line. Each entry notes which of the two folders hold it, and its host path,
 * attributes and write protection follow from that. The device counts steps for listings and
 * renames, so that a listing made with the global region released can be recognized as outdated.
 */
#include "filesystem/devices/host_path_entry.h"

#include <orvane/filesystem/file.h>
#include <orvane/filesystem/read_patch.h>
#include <orvane/ppc/global_region.h>

#include <mutex>
#include <optional>
#include <unordered_map>

#include "filesystem/devices/host_path_file.h"
#include "filesystem/guest_path.h"
#include "platform/name_case.h"

namespace orvane::filesystem {
namespace {

EntryInfo InfoOf(const FileInfo& host, bool is_read_only) {
  // Sizes are rounded up to this unit: 5000 + 4095 = 9095, and clearing the low twelve bits leaves
  // 8192. An empty file takes 0.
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

// An empty folder confines nothing.
bool IsBeyond(const std::filesystem::path& confined_to, const std::filesystem::path& path) {
  std::error_code ignored;
  return !confined_to.empty() && std::filesystem::is_symlink(path, ignored) &&
         LeadsOutOf(confined_to, path);
}

// What both folders hold together; an empty path is not a folder.
std::optional<std::vector<HostItem>> ListItems(const std::filesystem::path& host_folder,
                                               const std::filesystem::path& mods_folder,
                                               const std::filesystem::path& confined_to) {
  const auto list = [](const std::filesystem::path& folder) {
    return folder.empty() ? std::vector<FileInfo>() : TryListFiles(folder);
  };
  const auto host_files = list(host_folder), mod_files = list(mods_folder);
  // A failed listing must not pass for an empty folder, or TakeOver would drop the children.
  if (!host_files || !mod_files) return std::nullopt;

  std::vector<HostItem> items;
  std::unordered_map<std::string, size_t> places;  // by folded name
  for (const FileInfo& info : *host_files) {
    std::string name = PathToUtf8(info.name);
    if (!IsValidName(name) || IsBeyond(confined_to, host_folder / info.name)) continue;
    if (!mod_files->empty()) places.emplace(system::FoldName(name), items.size());
    items.push_back({std::move(name), info, true, false});
  }
  for (const FileInfo& info : *mod_files) {
    std::string name = PathToUtf8(info.name);
    if (!IsValidName(name)) continue;
    // Finds the host's a.txt for a mod's A.TXT, which then covers it under the host's spelling. A
    // new name points to the item that is pushed next.
    const auto [place, is_new] = places.emplace(system::FoldName(name), items.size());
    if (is_new) {
      items.push_back({std::move(name), info, false, true});
    } else if (HostItem& covered = items[place->second]; covered.info.type == info.type) {
      covered.info = info;  // no file takes the place of a folder
      covered.is_in_mods = true;
    }
  }
  return items;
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
  // A file in both folders is the mods' own; a folder in both still belongs to the host folder, so
  // new files go there.
  return is_in_mods_ && (!is_in_host_folder_ || !last_info().is_directory());
}

std::filesystem::path HostPathEntry::PathIn(const std::filesystem::path& folder) const {
  if (!parent()) return folder;
  // Built anew from the current names up to the root, so a renamed folder changes the paths of all
  // below it.
  return static_cast<HostPathEntry*>(parent())->PathIn(folder) / PathFromUtf8(current_name());
}

std::filesystem::path HostPathEntry::HostPath() const {
  return PathIn(IsFromMods() ? host_device().mods_path() : host_device().host_path());
}

bool HostPathEntry::Refresh() {
  if (host_device().is_read_only()) return true;
  FileInfo info;
  // A false result leaves the last info as it was.
  if (!GetInfo(HostPath(), &info)) return false;
  set_info(InfoOf(info, IsFromMods()));
  return true;
}

void HostPathEntry::RefreshChildren() {
  HostPathDevice& device = host_device();
  std::unique_lock region(runtime::GetGlobalCriticalMutex());
  // A read-only device keeps its first successful listing for good.
  if (!last_info().is_directory() || (last_listing_ && device.is_read_only())) return;
  // A listing that a rename overtook would undo it. The second try lets nobody in.
  for (const bool holds_region : {false, true}) {
    const uint64_t step = ++device.last_step_;
    // Taken while the region is held, as names and parents may change once it is released.
    const auto host_folder = is_in_host_folder_ ? PathIn(device.host_path()) : "";
    const auto mods_folder = is_in_mods_ ? PathIn(device.mods_path()) : "";
    if (!holds_region) region.unlock();
    const std::optional<std::vector<HostItem>> items =
        ListItems(host_folder, mods_folder, device.confined_to());
    if (!holds_region) region.lock();
    // A failed listing changes nothing and can be tried again. Nor does an older one replace what
    // another thread took over meanwhile.
    if (!items || last_listing_ > step) return;
    // If the listing has step 5 and a rename took step 6 meanwhile, the list may hold the old
    // name, so it is made again.
    if (device.last_rename_ > step) continue;
    last_listing_ = step;
    return TakeOver(*items);
  }
}

void HostPathEntry::TakeOver(const std::vector<HostItem>& items) {
  std::unordered_map<std::string_view, const HostItem*> new_items(items.size());
  for (const HostItem& item : items) new_items.emplace(item.name, &item);
  for (std::unique_ptr<Entry>& child : children()) {
    auto& entry = static_cast<HostPathEntry&>(*child);
    // Taking the match out leaves only the new names behind.
    if (const auto item = new_items.extract(entry.current_name())) {
      entry.Update(*item.mapped());
    } else {
      // Files that are still open may point at the entry, so the device keeps it. The emptied slot
      // goes after the loop.
      device()->KeepRemoved(std::move(child));
    }
  }
  std::erase(children(), nullptr);
  // Goes by the items and not by the map, so that new children keep the order of the listing.
  for (const HostItem& item : items) {
    if (new_items.contains(item.name)) {
      AddChild(std::make_unique<HostPathEntry>(&host_device(), this, item));
    }
  }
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
    // Refusal looks up the host path again, which needs the region.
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
  // can_map takes the region a second time, so its mutex has to be recursive.
  if (!is_allowed || !can_map()) return nullptr;
  return memory::MappedMemory::Open(HostPath(), mode, offset, length);
}

X_STATUS HostPathEntry::CreateOnHost(std::string_view name, bool is_directory) {
  if (IsReadOnly()) return X_STATUS_ACCESS_DENIED;
  const std::filesystem::path path = HostPath() / PathFromUtf8(name);
  if (is_directory ? CreateFolder(path) : CreateNewFile(path)) return X_STATUS_SUCCESS;
  // The host takes more letters for the same than the guest does.
  FileInfo info;
  return GetInfo(path, &info) ? X_STATUS_OBJECT_NAME_COLLISION : Refusal();
}

X_STATUS HostPathEntry::MoveOnHost(Entry* new_parent, std::string_view new_name) {
  const auto& folder = static_cast<HostPathEntry&>(*new_parent);
  // A folder that mods add to would leave them behind.
  if (IsReadOnly() || folder.IsReadOnly() || is_in_mods_) return X_STATUS_ACCESS_DENIED;
  const std::filesystem::path new_path = folder.HostPath() / PathFromUtf8(new_name);
  // Counted before the move, so that a listing already under way is made again, even if the move
  // then fails.
  host_device().last_rename_ = ++host_device().last_step_;
  return MoveFileTo(HostPath(), new_path) ? X_STATUS_SUCCESS : Refusal();
}

}  // namespace orvane::filesystem
