/*
 * Turns guest paths into entries of mounted devices and opens files on them. A path is made
 * canonical, its symbolic links are replaced until none matches, and the device with the longest
 * matching mount path looks up what is left. OpenFile takes the same way and lets the disposition
 * decide whether to open, create, empty or refuse. The global critical region guards the lists of
 * links and devices. It is released before the device is asked, and the Location keeps the device
 * alive meanwhile.
 */
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/filesystem/file.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/platform/path.h>
#include <orvane/ppc/global_region.h>

#include <algorithm>
#include <mutex>

#include "filesystem/guest_path.h"
#include "platform/name_case.h"

ORVANE_CVAR(bool, allow_game_relative_writes, false, "Filesystem",
            "Allow the game to write to its own folder")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::filesystem {
namespace {

// More can only be a circle.
constexpr int kMaxLinksInPath = 16;

// The item whose path reaches furthest into this one, and what follows it.
template <typename Items, typename PathOf>
auto FindLongest(Items& items, std::string_view path, PathOf path_of) {
  struct Found {
    typename Items::value_type* item = nullptr;
    std::string_view rest;
  } found;
  for (auto& item : items) {
    const auto rest = PathBelow(path, path_of(item));
    // The shortest rest means the longest match. For "\Device\Harddisk0\Partition1\default.xex", a
    // device at "\Device\Harddisk0" leaves 22 characters and one at "\Device\Harddisk0\Partition1"
    // leaves 11, so the second wins. The rest points into the caller's path, which must outlive
    // it.
    if (rest && (!found.item || rest->size() < found.rest.size())) found = {&item, *rest};
  }
  return found;
}

bool Creates(FileDisposition disposition) {
  return disposition != FileDisposition::kOpen && disposition != FileDisposition::kOverwrite;
}

// What happens to a file that is there.
FileAction ActionOnExisting(FileDisposition disposition) {
  switch (disposition) {
    case FileDisposition::kSupersede:
      return FileAction::kSuperseded;
    case FileDisposition::kOpen:
    case FileDisposition::kOpenIf:
      return FileAction::kOpened;
    case FileDisposition::kOverwrite:
    case FileDisposition::kOverwriteIf:
      return FileAction::kOverwritten;
    case FileDisposition::kCreate:
      break;
  }
  // For kCreate an existing file is a failure, and OpenFile takes this value as the sign to
  // refuse.
  return FileAction::kExists;
}

// With the folders above it already there.
X_STATUS Create(Device* device, std::string_view path, bool is_directory, Entry** out_entry) {
  const std::string name = string::FindNameFromPath(path, U'\\');
  // For "a\b\new" the folder is "a\b\". Only the last component is created; a missing folder above
  // it is an error.
  Entry* const folder = device->ResolvePath(path.substr(0, path.size() - name.size()));
  if (!folder) return X_STATUS_OBJECT_PATH_NOT_FOUND;
  return folder->CreateChild(name, is_directory, out_entry);
}

}  // namespace

VirtualFileSystem::VirtualFileSystem() = default;
VirtualFileSystem::~VirtualFileSystem() = default;

bool VirtualFileSystem::RegisterDevice(std::unique_ptr<Device> device) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  devices_.push_back(std::move(device));
  return true;
}

bool VirtualFileSystem::UnregisterDevice(std::string_view mount_path) {
  std::shared_ptr<Device> device;  // goes when the region is free again
  {
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    const auto found = std::ranges::find_if(devices_, [&](const std::shared_ptr<Device>& device) {
      return system::IsSameName(device->mount_path(), mount_path);
    });
    if (found == devices_.end()) return false;
    // Only the list's share is given up. An open file has its own, so the device can live on until
    // that file is destroyed.
    device = std::move(*found);
    devices_.erase(found);
  }
  log::Debug(log::fs_category(), "Unregistered device: {}", mount_path);
  return true;
}

std::vector<VirtualFileSystem::SymbolicLink>::iterator VirtualFileSystem::FindLink(
    std::string_view link) {
  // Callers hold the region for as long as they use the iterator. A link that is not text becomes
  // an empty path, which matches nothing because registration refuses empty links.
  const std::string path = CanonicalGuestPath(link).value_or("");
  return std::ranges::find_if(
      links_, [&](const SymbolicLink& known) { return system::IsSameName(known.path, path); });
}

bool VirtualFileSystem::RegisterSymbolicLink(std::string_view link, std::string_view target) {
  const std::string path = CanonicalGuestPath(link).value_or("");
  // The root would stand for every path.
  if (path.find_first_not_of('\\') == std::string::npos || !CanonicalGuestPath(target))
    return false;
  {
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    if (const auto known = FindLink(link); known != links_.end()) links_.erase(known);
    // The target is kept as it was given, so FindSymbolicLink returns the same spelling. That it
    // can be made canonical was checked above, and ResolveLinks relies on this when it
    // dereferences the result.
    links_.push_back({path, std::string(target)});
  }
  log::Debug(log::fs_category(), "Registered symbolic link: {} => {}", link, target);
  return true;
}

bool VirtualFileSystem::UnregisterSymbolicLink(std::string_view link) {
  SymbolicLink removed;
  {
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    const auto found = FindLink(link);
    if (found == links_.end()) return false;
    removed = std::move(*found);
    links_.erase(found);
  }
  log::Debug(log::fs_category(), "Unregistered symbolic link: {} => {}", removed.path,
             removed.target);
  return true;
}

bool VirtualFileSystem::FindSymbolicLink(std::string_view link, std::string* out_target) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const auto found = FindLink(link);
  if (found == links_.end()) return false;
  *out_target = found->target;
  return true;
}

std::string VirtualFileSystem::ResolveLinks(std::string_view path) {
  // Any ".." is removed before a link is replaced, so it cannot climb out of the link's target:
  // "game:\..\outside" is already "game:\outside" when "game:" is looked up.
  std::string resolved = CanonicalGuestPath(path).value_or("");
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  // Sixteen replacements need a seventeenth pass to see that no link is left. A path that still
  // matches a link in that pass gives an empty result.
  for (int count = 0; count <= kMaxLinksInPath; ++count) {
    const auto [link, rest] = FindLongest(
        links_, resolved, [](const SymbolicLink& link) { return std::string_view(link.path); });
    if (!link) return resolved;
    resolved = string::JoinPaths(*CanonicalGuestPath(link->target), rest, U'\\');
  }
  return {};
}

VirtualFileSystem::Location VirtualFileSystem::Locate(std::string_view path) {
  const std::string resolved = ResolveLinks(path);
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const auto [device, rest] = FindLongest(
      devices_, resolved,
      [](const std::shared_ptr<Device>& device) { return std::string_view(device->mount_path()); });
  // Copying the shared pointer lets the caller use the device after the region is released, even
  // if it is unregistered by then.
  return device ? Location{*device, std::string(rest)} : Location{};
}

Entry* VirtualFileSystem::ResolvePath(std::string_view path) {
  const Location location = Locate(path);
  return location.device ? location.device->ResolvePath(location.path) : nullptr;
}

X_STATUS VirtualFileSystem::OpenFile(Entry* root_entry, std::string_view path,
                                     FileDisposition creation_disposition, uint32_t desired_access,
                                     bool is_directory, bool is_non_directory, File** out_file,
                                     FileAction* out_action) {
  *out_file = nullptr;
  *out_action = FileAction::kDoesNotExist;
  // A number past the last disposition would otherwise count as one that creates files.
  if (creation_disposition > FileDisposition::kOverwriteIf) return X_STATUS_INVALID_PARAMETER;
  std::string full_path(path);
  if (root_entry) {
    // Made canonical on its own before the join, so ".." cannot lead above the root entry:
    // "..\default.xex" below "Data" means "Data\default.xex".
    const std::optional<std::string> relative = CanonicalGuestPath(path);
    if (!relative) return X_STATUS_OBJECT_NAME_INVALID;
    full_path = string::JoinPaths(root_entry->absolute_path(), *relative, U'\\');
  }
  const Location location = Locate(full_path);
  if (!location.device) return X_STATUS_NO_SUCH_FILE;

  *out_action = ActionOnExisting(creation_disposition);
  Entry* entry = location.device->ResolvePath(location.path);
  if (!entry) {
    const X_STATUS status = Creates(creation_disposition)
                                ? Create(location.device.get(), location.path, is_directory, &entry)
                                : X_STATUS_NO_SUCH_FILE;
    // Of two threads that want to create the file, one does and the other finds it.
    if (status == X_STATUS_OBJECT_NAME_COLLISION)
      entry = location.device->ResolvePath(location.path);
    // The action was set above as if the file existed, and that stays right for the thread that
    // lost the race: with kOpenIf it opens the other's file, with kCreate it is refused below.
    if (XSucceeded(status)) *out_action = FileAction::kCreated;
    if (!entry) {
      *out_action = FileAction::kDoesNotExist;
      return status;
    }
  }
  if (*out_action == FileAction::kExists) return X_STATUS_OBJECT_NAME_COLLISION;
  // Both checks come before the file is opened and emptied, so a request of the wrong kind changes
  // nothing.
  if (is_directory && !entry->is_directory()) return X_STATUS_NOT_A_DIRECTORY;
  if (is_non_directory && entry->is_directory()) return X_STATUS_FILE_IS_A_DIRECTORY;

  File* file;
  X_STATUS status = entry->Open(desired_access, &file);
  if (XFailed(status)) return status;
  if (*out_action == FileAction::kSuperseded || *out_action == FileAction::kOverwritten) {
    // A superseded file is emptied in place like an overwritten one; only the reported action
    // differs. A file just created has kCreated and skips this.
    status = entry->Truncate();
  }
  if (XFailed(status)) {
    // The caller gets no file along with a failed status, so the file has to be given back here.
    file->Destroy();
  } else {
    *out_file = file;
  }
  return status;
}

}  // namespace orvane::filesystem
