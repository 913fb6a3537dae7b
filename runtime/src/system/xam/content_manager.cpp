/*
 * Turns content records (owner, title, type and file name) into folders below one root, and
 * creates, opens, lists and deletes the packages there. A package is root/owner/title/type/name,
 * while its header lies apart from it, in root/owner/title/Headers/type/name.header. Names from
 * records and players go through Child and then Locate, and an empty path from these means that
 * the name was refused. The mounted packages are shared state in open_packages_: methods that
 * mount, close, delete or set a thumbnail hold the package lock, while listing and reading take
 * none.
 */
#include <fmt/core.h>
#include <orvane/core/byte_reader.h>
#include <orvane/core/file_replacement.h>
#include <orvane/core/log.h>
#include <orvane/core/tell_player.h>
#include <orvane/platform/filesystem.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xam/content_manager.h>
#include <orvane/system/xam/user_profile.h>

#include <algorithm>
#include <system_error>
#include <utility>

#include "content_package.h"
#include "filesystem/guest_path.h"
#include "platform/name_case.h"

namespace orvane::system::xam {
namespace {

using Path = std::filesystem::path;

constexpr std::string_view kThumbnailName = "__thumbnail.png";
constexpr uint32_t kHardDisk = 1;

std::string Hex32(uint32_t value) {
  return fmt::format("{:08X}", value);
}

// Shared content has owner 0 whatever its record says. Otherwise 0 and kCallersXuid both mean the
// caller: for caller 0xAB, a saved game with xuid 0 is 0xAB's and one with xuid 0xCD is 0xCD's.
uint64_t OwnerOf(const XCONTENT_OWNED_DATA& record, uint64_t caller) {
  if (record.content_type == kSharedContent) return 0;
  return record.xuid == 0 || record.xuid == kCallersXuid ? caller : record.xuid.get();
}

// Bytes from 0x80 up are parts of longer UTF-8 characters and cannot be judged one by one, so only
// the last check covers them. The name ".." passes the loop, since "a." is valid, and then becomes
// "__". An empty name stays empty, and Child refuses it.
std::string FolderNameOfPlayer(std::string name) {
  for (char& c : name) {
    // Beside a letter, since dots and spaces are refused only when there is nothing else.
    const char beside_letter[] = {'a', c};
    if (static_cast<unsigned char>(c) < 0x80 && !filesystem::IsValidName({beside_letter, 2})) {
      c = '_';
    }
  }
  return filesystem::IsValidName(name) ? name : std::string(name.size(), '_');
}

// An empty path and one that cannot be examined both count as absent.
bool Exists(const Path& path) {
  std::error_code ignored;
  return std::filesystem::exists(path, ignored);
}

bool EnsureFolder(const Path& path) {
  // The return value is false for a folder that is already there, so the error alone tells
  // success.
  std::error_code error;
  std::filesystem::create_directories(path, error);
  return !error;
}

// A commit that fails is reported as "file not found", whatever the cause.
X_RESULT Replace(const Path& path, const void* bytes, size_t size) {
  FileReplacement file(path);
  file.Write({static_cast<const char*>(bytes), size});
  return file.Commit() ? X_ERROR_SUCCESS : X_ERROR_FILE_NOT_FOUND;
}

}  // namespace

ContentManager::ContentManager(KernelState* kernel_state, Path root_path)
    : kernel_state_(kernel_state), root_path_(std::move(root_path)) {}

ContentManager::~ContentManager() = default;

// Gives the path in the spelling that the disk has, or an empty path when a link on the way leads
// out of the root.
Path ContentManager::Locate(const Path& path) const {
  Path spelt = filesystem::SpellAsOnDisk(path);
  if (!filesystem::LeadsOutOf(root_path_, spelt)) return spelt;
  TellOfLink(std::move(spelt));
  return {};
}

void ContentManager::TellOfLink(Path path) const {
  // Climbs to the topmost part that leads out, which is the link itself. If root/AB is the link,
  // root/AB/4F560001/00000001/a climbs to root/AB, whose parent is still inside. The first
  // condition ends the climb at the top of the file system, which is its own parent.
  while (path.has_relative_path() && filesystem::LeadsOutOf(root_path_, path.parent_path())) {
    path = path.parent_path();
  }
  std::error_code error;
  if (!std::filesystem::is_symlink(path, error)) return;
  // Lookups that hold no package lock get here too, so the set of links already told needs its own
  // mutex.
  const std::lock_guard lock(told_links_mutex_);
  if (!told_links_.insert(path).second) return;
  TellPlayer(fmt::format(
      "{} is a link that leads out of the saves, so nothing behind it is used. Put what "
      "it leads to in its place, or move all of {} and make that a link.",
      filesystem::PathToUtf8(path), filesystem::PathToUtf8(root_path_)));
}

// The name must be valid as a single path component before anything is joined, so it cannot climb
// out of the folder. The extension is appended rather than replaced: "a.b" gives "a.b.header".
Path ContentManager::Child(const Path& folder, std::string_view name,
                           std::string_view extension) const {
  if (!filesystem::IsValidName(name)) return {};
  return Locate(folder / (filesystem::PathFromUtf8(name) += extension));
}

uint32_t ContentManager::ResolveTitleId(uint32_t title_id) const {
  return title_id == kRunningTitle ? kernel_state_->title_id() : title_id;
}

Path ContentManager::TitleFolder(uint64_t xuid, uint32_t title_id) const {
  return root_path_ / fmt::format("{:016X}", xuid) / Hex32(ResolveTitleId(title_id));
}

// Takes the owner as given, even for shared content, which is stored under owner 0. The type comes
// before the title here, but after it in ResolvePackageHeaderPath and ReadContentHeader; both are
// uint32_t, so the compiler does not notice a swap.
Path ContentManager::ResolvePackageRoot(uint64_t xuid, uint32_t content_type,
                                        uint32_t title_id) const {
  return TitleFolder(xuid, title_id) / Hex32(content_type);
}

Path ContentManager::ResolvePackagePath(uint64_t xuid, const XCONTENT_OWNED_DATA& record) const {
  return Child(ResolvePackageRoot(OwnerOf(record, xuid), record.content_type, record.title_id),
               record.file_name_text());
}

Path ContentManager::ResolvePackageHeaderPath(std::string_view file_name, uint64_t xuid,
                                              uint32_t title_id, uint32_t content_type) const {
  const Path title = TitleFolder(content_type == kSharedContent ? 0 : xuid, title_id);
  return Child(title / "Headers" / Hex32(content_type), file_name, ".header");
}

Path ContentManager::HeaderPathOf(uint64_t xuid, const XCONTENT_OWNED_DATA& record) const {
  return ResolvePackageHeaderPath(record.file_name_text(), OwnerOf(record, xuid), record.title_id,
                                  record.content_type);
}

// When the player's own folder does not exist, the settings folder written last is used instead,
// so a player with a new name still gets the existing settings. With no such folder, the result is
// the player's own path, not yet created.
Path ContentManager::ResolveProfileSettingsPath() const {
  const Path profiles = root_path_ / Hex32(kernel_state_->title_id()) / "profile";
  const Path own = Child(profiles, FolderNameOfPlayer(kernel_state_->user_profile()->name()));
  if (own.empty() || Exists(own)) return own;
  std::vector<filesystem::FileInfo> folders = filesystem::ListFiles(profiles);
  // Plain files drop out, and so do folders that are links out of the root, for these would
  // otherwise get in without passing Child.
  std::erase_if(folders, [&](const filesystem::FileInfo& folder) {
    return folder.type != filesystem::FileInfo::Type::kDirectory ||
           Locate(profiles / folder.name).empty();
  });
  const auto last = std::ranges::max_element(folders, {}, &filesystem::FileInfo::write_timestamp);
  return last == folders.end() ? own : profiles / last->name;
}

// Makes a record that leads back to this very folder. A usable header supplies the details; name,
// owner and title are then corrected, because the folder's place on disk decides them.
XCONTENT_OWNED_DATA ContentManager::RecordOfFolder(const std::string& name, uint64_t xuid,
                                                   uint32_t content_type, uint32_t title_id) const {
  XCONTENT_OWNED_DATA record{};
  if (ReadContentHeader(name, xuid, title_id, content_type, record) != X_ERROR_SUCCESS) {
    record.device_id = kHardDisk;
    record.content_type = content_type;
    // The name is cut to the size of file_name first, which bounds what goes into display_name:
    // UTF-16 needs no more units than UTF-8 needs bytes.
    std::ranges::copy(
        string::ToUtf16Lossy(std::string_view(name).substr(0, sizeof record.file_name)),
        record.display_name);
  }
  // The player may have copied the package, with the header, under another name or to another
  // owner.
  if (!IsSameName(record.file_name_text(), name)) {
    // Cleared first, or the end of a longer name would remain: "copy" written over "whole" would
    // read "copye".
    std::ranges::fill(record.file_name, '\0');
    name.copy(record.file_name, sizeof record.file_name);
  }
  // A header from owner 0xAB found under 0xCD gets xuid 0xCD. A stored 0 already means the caller
  // and stays, and so does the xuid of shared content listed under owner 0.
  if (OwnerOf(record, xuid) != xuid) record.xuid = xuid;
  record.title_id = ResolveTitleId(title_id);
  return record;
}

std::vector<XCONTENT_OWNED_DATA> ContentManager::ListContent(uint64_t xuid, uint32_t content_type,
                                                             uint32_t title_id) const {
  std::vector<XCONTENT_OWNED_DATA> records;
  const Path root = ResolvePackageRoot(xuid, content_type, title_id);
  for (const filesystem::FileInfo& entry : filesystem::ListFiles(root)) {
    if (entry.type != filesystem::FileInfo::Type::kDirectory) continue;
    const XCONTENT_OWNED_DATA record =
        RecordOfFolder(entry.name.string(), xuid, content_type, title_id);
    // A folder that no record can name is not a package.
    const Path path = ResolvePackagePath(xuid, record);
    // The record must resolve to the folder it was made from, or opening or deleting by it would
    // reach another one. A name of 43 bytes is cut to 42 and fails here; a link out of the root
    // gives an empty path.
    if (!path.empty() && path == filesystem::SpellAsOnDisk(root / entry.name)) {
      records.push_back(record);
    }
  }
  return records;
}

bool ContentManager::ContentExists(uint64_t xuid, const XCONTENT_OWNED_DATA& record) const {
  return Exists(ResolvePackagePath(xuid, record));
}

// Leaves out_record untouched on failure, which RecordOfFolder relies on when it fills in a blank
// record. Owner and title are not compared here.
X_RESULT ContentManager::ReadContentHeader(std::string_view file_name, uint64_t xuid,
                                           uint32_t title_id, uint32_t content_type,
                                           XCONTENT_OWNED_DATA& out_record) const {
  const std::string bytes =
      ReadWholeFile(ResolvePackageHeaderPath(file_name, xuid, title_id, content_type)).value_or("");
  // A missing file reads as no bytes, and too few bytes give no record. One of full length but all
  // zeros fails on its content type instead.
  const auto record = ByteReader(bytes.data(), bytes.size()).Read<XCONTENT_OWNED_DATA>(0);
  if (!record || record->content_type != content_type) return X_ERROR_FILE_NOT_FOUND;
  out_record = *record;
  return X_ERROR_SUCCESS;
}

bool ContentManager::HasContentHeader(uint64_t xuid, const XCONTENT_OWNED_DATA& record) const {
  XCONTENT_OWNED_DATA ignored;
  return ReadContentHeader(record.file_name_text(), OwnerOf(record, xuid), record.title_id,
                           record.content_type, ignored) == X_ERROR_SUCCESS;
}

// Changes the caller's record too: the placeholders for the running title and the caller become
// real ids, since the file must mean the same to whoever reads it later. An xuid of 0 is kept.
X_RESULT ContentManager::WriteContentHeader(uint64_t xuid, XCONTENT_OWNED_DATA& record) const {
  record.title_id = ResolveTitleId(record.title_id);
  if (record.xuid == kCallersXuid) record.xuid = xuid;
  const Path path = HeaderPathOf(xuid, record);
  if (path.empty() || !EnsureFolder(path.parent_path())) return X_ERROR_ACCESS_DENIED;
  return Replace(path, &record, sizeof record);
}

// Call with the packages locked. The iterator holds only until open_packages_ changes.
ContentManager::Packages::iterator ContentManager::FindOpenPackage(std::string_view root_name) {
  return std::ranges::find_if(open_packages_, [&](const auto& package) {
    return IsSameName(package->root_name(), root_name);
  });
}

bool ContentManager::Mount(std::string_view root_name, const XCONTENT_OWNED_DATA& record,
                           const Path& folder) {
  auto package = ContentPackage::Mount(kernel_state_, root_name, record, folder);
  if (!package) return false;
  open_packages_.push_back(std::move(package));
  return true;
}

// Makes and mounts the folder but writes no header; that is left to WriteContentHeader. A refused
// name does not exist either, so it passes the second check and ends as access denied.
X_RESULT ContentManager::CreateContent(std::string_view root_name, uint64_t xuid,
                                       const XCONTENT_OWNED_DATA& record) {
  const auto lock = LockPackages();
  if (FindOpenPackage(root_name) != open_packages_.end()) return X_ERROR_ALREADY_EXISTS;
  const Path folder = ResolvePackagePath(xuid, record);
  if (Exists(folder)) return X_ERROR_ALREADY_EXISTS;
  if (folder.empty() || !EnsureFolder(folder)) return X_ERROR_ACCESS_DENIED;
  if (Mount(root_name, record, folder)) return X_ERROR_SUCCESS;
  std::error_code ignored;
  std::filesystem::remove(folder, ignored);  // or the next attempt would find it taken
  return X_ERROR_ACCESS_DENIED;
}

// Opening the same package again under the same root name succeeds without a second mount. Nothing
// counts the openers, so a single CloseContent ends it for all of them.
X_RESULT ContentManager::OpenContent(std::string_view root_name, uint64_t xuid,
                                     const XCONTENT_OWNED_DATA& record) {
  const auto lock = LockPackages();
  const auto package = FindOpenPackage(root_name);
  if (package == open_packages_.end()) {
    const Path folder = ResolvePackagePath(xuid, record);
    return Exists(folder) && Mount(root_name, record, folder) ? X_ERROR_SUCCESS
                                                              : X_ERROR_FILE_NOT_FOUND;
  }
  const XCONTENT_OWNED_DATA& open = (*package)->content_data();
  // Either title id may still be the placeholder for the running title, so both are resolved
  // before they are compared.
  if (ResolveTitleId(open.title_id) != ResolveTitleId(record.title_id) ||
      open.content_type != record.content_type ||
      open.file_name_text() != record.file_name_text()) {
    return X_ERROR_ALREADY_EXISTS;
  }
  log::Info(log::core_category(), "Content root '{}' already mounts '{}'; reusing it",
            string::ToValidUtf8(root_name), record.file_name_text());
  return X_ERROR_SUCCESS;
}

bool ContentManager::IsRootOpen(std::string_view root_name) {
  const auto lock = LockPackages();
  return FindOpenPackage(root_name) != open_packages_.end();
}

X_RESULT ContentManager::CloseContent(std::string_view root_name) {
  const auto lock = LockPackages();
  const auto package = FindOpenPackage(root_name);
  if (package == open_packages_.end()) return X_ERROR_FILE_NOT_FOUND;
  (*package)->ReleaseOpenFiles();
  open_packages_.erase(package);
  return X_ERROR_SUCCESS;
}

X_RESULT ContentManager::GetContentThumbnail(uint64_t xuid, const XCONTENT_OWNED_DATA& record,
                                             std::vector<uint8_t>& out_bytes) const {
  const Path folder = ResolvePackagePath(xuid, record);
  // An empty folder must be caught first, since joining the thumbnail's name to it would give a
  // relative path.
  const auto bytes = folder.empty() ? std::nullopt : ReadWholeFile(Child(folder, kThumbnailName));
  if (!bytes) return X_ERROR_FILE_NOT_FOUND;
  out_bytes.assign(bytes->begin(), bytes->end());
  return X_ERROR_SUCCESS;
}

// Creates the package's folder if there is none yet, so a thumbnail may come before the package.
X_RESULT ContentManager::SetContentThumbnail(uint64_t xuid, const XCONTENT_OWNED_DATA& record,
                                             std::span<const uint8_t> bytes) {
  const auto lock = LockPackages();  // or its folder might be deleted meanwhile
  const Path folder = ResolvePackagePath(xuid, record);
  if (folder.empty() || !EnsureFolder(folder)) return X_ERROR_FILE_NOT_FOUND;
  return Replace(Child(folder, kThumbnailName), bytes.data(), bytes.size());
}

bool ContentManager::IsContentOpen(uint64_t xuid, const XCONTENT_OWNED_DATA& record) {
  // DeleteContent calls this with the packages already locked, so the lock must be one that its
  // holder can take again.
  const auto lock = LockPackages();
  const std::string folder = ResolvePackagePath(xuid, record).string();
  return std::ranges::any_of(open_packages_, [&](const auto& package) {
    const XCONTENT_OWNED_DATA& open = package->content_data();
    // Comparing folders finds the package even when one record has the real title id and the other
    // the placeholder.
    return IsSameName(package->host_path().string(), folder) ||
           (open.device_id == record.device_id && open.title_id == record.title_id &&
            open.content_type == record.content_type &&
            open.file_name_text() == record.file_name_text());
  });
}

X_RESULT ContentManager::DeleteContent(uint64_t xuid, const XCONTENT_OWNED_DATA& record) {
  const auto lock = LockPackages();
  const Path folder = ResolvePackagePath(xuid, record);
  if (folder.empty()) return X_ERROR_FILE_NOT_FOUND;
  if (IsContentOpen(xuid, record)) return X_ERROR_ACCESS_DENIED;

  // The folder goes first, so if that fails the header is still there for what remains. A link
  // inside the package is removed itself, not what it leads to. Either the folder or the header is
  // enough to count as found.
  std::error_code error;
  const bool had_folder = std::filesystem::remove_all(folder, error) != 0;
  if (error) return X_ERROR_ACCESS_DENIED;
  const bool had_header = std::filesystem::remove(HeaderPathOf(xuid, record), error) || error;
  return had_folder || had_header ? X_ERROR_SUCCESS : X_ERROR_FILE_NOT_FOUND;
}

}  // namespace orvane::system::xam
