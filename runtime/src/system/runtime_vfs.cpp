// The user's folders, and the devices under which the game sees them.
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/filesystem/devices/host_path_device.h>
#include <orvane/filesystem/devices/null_device.h>
#include <orvane/filesystem/virtual_file_system.h>
#include <orvane/platform/filesystem.h>
#include <orvane/system/runtime.h>

#include <string>
#include <system_error>
#include <utility>
#include <vector>

// Only game_mods_root is read below, at the moment the game is mounted; SetupVfs takes the game
// and update folders from members instead.
ORVANE_CVAR(std::string, game_data_root, "", "Runtime", "Override game data path");
ORVANE_CVAR(std::string, user_data_root, "", "Runtime", "Override user data path");
ORVANE_CVAR(std::string, update_data_root, "", "Runtime", "Override update data path");
ORVANE_CVAR(std::string, cache_path, "", "Runtime", "Override shader cache path");
ORVANE_CVAR(std::string, game_mods_root, "", "Runtime",
            "Read-only loose file overlay for the game data root");

namespace orvane {
namespace {

constexpr char kGameDevice[] = "\\Device\\Harddisk0\\Partition1";
constexpr char kUpdateDevice[] = "\\Device\\Harddisk0\\PartitionUpdate";
constexpr char kDisk[] = "\\Device\\Harddisk0";

// Takes the error code form so that an error of the file system does not throw. On failure the
// path goes on as it was given, so the result may still be relative.
std::filesystem::path Absolute(const std::filesystem::path& path) {
  std::error_code error;
  std::filesystem::path absolute = std::filesystem::absolute(path, error);
  return error ? path : absolute;
}

// What cannot be looked at is not there.
bool Exists(const std::filesystem::path& path) {
  std::error_code error;
  // A path that is simply missing sets no error and gives a quiet false. The warning below is for
  // failures such as a folder that may not be searched, which give false as well.
  const bool exists = std::filesystem::exists(path, error);
  if (error) {
    log::Warn(log::sys_category(), "Cannot look at {}: {}", filesystem::PathToUtf8(path),
              error.message());
  }
  return exists;
}

}  // namespace

// An unset game folder counts as success with nothing mounted, not even the update. False comes
// back only for a game folder that is set but missing, or whose device cannot be set up; the
// update and the null device are optional.
bool Runtime::SetupVfs() {
  if (game_data_root_.empty()) {
    log::Warn(log::sys_category(),
              "Runtime::SetupVfs: No game_data_root specified, skipping VFS setup");
    return true;
  }
  const std::filesystem::path root = Absolute(game_data_root_);
  if (!Exists(root)) {
    log::Error(log::sys_category(), "Runtime::SetupVfs: game_data_root does not exist: {}",
               filesystem::PathToUtf8(root));
    return false;
  }
  if (!MountGame(root)) return false;
  MountUpdate();

  auto disk = std::make_unique<filesystem::NullDevice>(
      kDisk, std::vector<std::string>{"\\Partition0", "\\Cache0", "\\Cache1"});
  if (disk->Initialize() && file_system_->RegisterDevice(std::move(disk))) {
    log::Debug(log::sys_category(),
               "  Registered NullDevice for \\Device\\Harddisk0\\{{Partition0,Cache0,Cache1}}");
  }
  return true;
}

bool Runtime::MountGame(const std::filesystem::path& root) {
  std::filesystem::path mods = filesystem::PathFromUtf8(cvars::game_mods_root());
  // An unset overlay has to stay empty: with some standard libraries, absolute makes the current
  // directory of an empty path.
  if (!mods.empty()) mods = Absolute(mods);

  const bool is_read_only = !cvars::allow_game_relative_writes();
  auto device = std::make_unique<filesystem::HostPathDevice>(kGameDevice, root, is_read_only, mods);
  if (!device->Initialize()) {
    log::Error(log::sys_category(), "Runtime::SetupVfs: Failed to initialize host path device");
    return false;
  }
  if (!file_system_->RegisterDevice(std::move(device))) {
    log::Error(log::sys_category(), "Runtime::SetupVfs: Failed to register host path device");
    return false;
  }
  log::Info(log::sys_category(), "  Mounted {} at {}", filesystem::PathToUtf8(root), kGameDevice);
  // Both links lead to the one device and come only after it is registered, so a failure above
  // leaves no link behind.
  file_system_->RegisterSymbolicLink("game:", kGameDevice);
  file_system_->RegisterSymbolicLink("d:", kGameDevice);
  log::Debug(log::sys_category(), "  Registered symbolic links: game:, d:");
  return true;
}

void Runtime::MountUpdate() {
  if (update_data_root_.empty()) return;
  const std::filesystem::path root = Absolute(update_data_root_);
  if (!Exists(root)) return;
  // Read-only in any case: allow_game_relative_writes counts for the game's device alone.
  auto device = std::make_unique<filesystem::HostPathDevice>(kUpdateDevice, root, true);
  // The device is handed over only once Initialize has succeeded. After either failure there is no
  // update: link, and setup goes on.
  if (!device->Initialize() || !file_system_->RegisterDevice(std::move(device))) return;
  file_system_->RegisterSymbolicLink("update:", kUpdateDevice);
  log::Info(log::sys_category(), "  Mounted {} at update:", filesystem::PathToUtf8(root));
}

}  // namespace orvane
