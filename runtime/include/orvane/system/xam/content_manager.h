// The game's saved content: packages in folders of the host, below the content root.
//
//   XUID/TITLE/TYPE/name/                 the game's files, and __thumbnail.png
//   XUID/TITLE/Headers/TYPE/name.header   the package's record; without it the name has to do
//   TITLE/profile/player/                 the profile's settings for that title
//
// The kernel state owns the one manager; any thread may call any operation, but not while it holds
// the global critical region: nobody waits for a disk with interrupts disabled. The XUID that they
// take is the caller's, which counts unless the record names an owner. File names and root names
// may be any bytes and compare without regard to ASCII case. A file name that the host could not
// have, or that would lead elsewhere, names a package that does not exist and cannot be made. The
// same goes for whatever links lead to outside the content root: a save may come from anybody. The
// player is told of each such link once.
#pragma once

#include <orvane/core/x_status.h>
#include <orvane/system/xam/content_records.h>

#include <cstdint>
#include <filesystem>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::system {
class KernelState;
}

namespace orvane::system::xam {

class ContentPackage;

class ContentManager {
 public:
  ContentManager(KernelState* kernel_state, std::filesystem::path root_path);
  ~ContentManager();  // unmounts what is still open

  KernelState* kernel_state() const { return kernel_state_; }
  const std::filesystem::path& root_path() const { return root_path_; }

  // Until it is given back, no other thread makes, opens, closes or deletes a package.
  [[nodiscard]] std::unique_lock<std::recursive_mutex> LockPackages() {
    return std::unique_lock(packages_mutex_);
  }

  // Spelt as on the disk where they exist. Empty for a file name that cannot be, and for what lies
  // outside the root.
  std::filesystem::path ResolvePackageRoot(uint64_t xuid, uint32_t content_type,
                                           uint32_t title_id) const;
  std::filesystem::path ResolvePackagePath(uint64_t xuid, const XCONTENT_OWNED_DATA& record) const;
  std::filesystem::path ResolvePackageHeaderPath(std::string_view file_name, uint64_t xuid,
                                                 uint32_t title_id, uint32_t content_type) const;
  // Where the player last had the title's settings, under whatever name, unless there are some
  // under the present one.
  std::filesystem::path ResolveProfileSettingsPath() const;
  // Any path that begins with the root's.
  std::filesystem::path Locate(const std::filesystem::path& path) const;

  // In the host's order. Each record leads to its package, whatever the header says, and without
  // one too.
  std::vector<XCONTENT_OWNED_DATA> ListContent(uint64_t xuid, uint32_t content_type,
                                               uint32_t title_id = kRunningTitle) const;
  bool ContentExists(uint64_t xuid, const XCONTENT_OWNED_DATA& record) const;

  X_RESULT ReadContentHeader(std::string_view file_name, uint64_t xuid, uint32_t title_id,
                             uint32_t content_type, XCONTENT_OWNED_DATA& out_record) const;
  bool HasContentHeader(uint64_t xuid, const XCONTENT_OWNED_DATA& record) const;
  // Puts the running title and the caller into the record where it only stands for them.
  X_RESULT WriteContentHeader(uint64_t xuid, XCONTENT_OWNED_DATA& record) const;

  // Both make the package's files reachable as "root_name:\". Creating writes no header.
  X_RESULT CreateContent(std::string_view root_name, uint64_t xuid,
                         const XCONTENT_OWNED_DATA& record);
  X_RESULT OpenContent(std::string_view root_name, uint64_t xuid,
                       const XCONTENT_OWNED_DATA& record);
  bool IsRootOpen(std::string_view root_name);
  bool IsContentOpen(uint64_t xuid, const XCONTENT_OWNED_DATA& record);
  // Files that the game left open in the package lose their handles.
  X_RESULT CloseContent(std::string_view root_name);

  X_RESULT GetContentThumbnail(uint64_t xuid, const XCONTENT_OWNED_DATA& record,
                               std::vector<uint8_t>& out_bytes) const;
  X_RESULT SetContentThumbnail(uint64_t xuid, const XCONTENT_OWNED_DATA& record,
                               std::span<const uint8_t> bytes);
  // Access is denied while the package is open.
  X_RESULT DeleteContent(uint64_t xuid, const XCONTENT_OWNED_DATA& record);

 private:
  using Packages = std::vector<std::unique_ptr<ContentPackage>>;

  void TellOfLink(std::filesystem::path path) const;
  std::filesystem::path Child(const std::filesystem::path& folder, std::string_view name,
                              std::string_view extension = {}) const;
  XCONTENT_OWNED_DATA RecordOfFolder(const std::string& name, uint64_t xuid, uint32_t content_type,
                                     uint32_t title_id) const;
  uint32_t ResolveTitleId(uint32_t title_id) const;
  std::filesystem::path TitleFolder(uint64_t xuid, uint32_t title_id) const;
  std::filesystem::path HeaderPathOf(uint64_t xuid, const XCONTENT_OWNED_DATA& record) const;
  // These need the packages locked.
  Packages::iterator FindOpenPackage(std::string_view root_name);
  bool Mount(std::string_view root_name, const XCONTENT_OWNED_DATA& record,
             const std::filesystem::path& folder);

  KernelState* const kernel_state_;
  const std::filesystem::path root_path_;
  // Comes before the global critical region, since the disk may take its time.
  std::recursive_mutex packages_mutex_;
  Packages open_packages_;
  mutable std::mutex told_links_mutex_;
  mutable std::set<std::filesystem::path> told_links_;
};

}  // namespace orvane::system::xam
