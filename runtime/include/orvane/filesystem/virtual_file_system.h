// The guest's file system: devices, and symbolic links that lead to them, such as "game:". Names
// compare without regard to the case of ASCII letters, both separators count, and ".." never leads
// out of a device. Any thread may call any operation; the global critical region guards the lists.
#pragma once

#include <orvane/core/cvar_declare.h>
#include <orvane/core/x_status.h>
#include <orvane/filesystem/device.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

ORVANE_CVAR_DECLARE(bool, allow_game_relative_writes);

namespace orvane::filesystem {

// What to do with a file that is there, and with one that is not. Values as the console's calls
// pass them.
enum class FileDisposition : uint32_t {
  kSupersede = 0,    // empty it; create it
  kOpen = 1,         // open it; fail
  kCreate = 2,       // fail; create it
  kOpenIf = 3,       // open it; create it
  kOverwrite = 4,    // empty it; fail
  kOverwriteIf = 5,  // empty it; create it
};
// What was done.
enum class FileAction : uint32_t {
  kSuperseded = 0,
  kOpened = 1,
  kCreated = 2,
  kOverwritten = 3,
  kExists = 4,
  kDoesNotExist = 5,
};

class VirtualFileSystem {
 public:
  VirtualFileSystem();
  ~VirtualFileSystem();
  VirtualFileSystem(const VirtualFileSystem&) = delete;
  VirtualFileSystem& operator=(const VirtualFileSystem&) = delete;

  bool RegisterDevice(std::unique_ptr<Device> device);
  // By the path that it was made with. Files that are open on the device stay usable.
  bool UnregisterDevice(std::string_view mount_path);

  // A path that begins with the link stands for one that begins with the target, which may itself
  // begin with a link. A later target takes the place of an earlier one.
  bool RegisterSymbolicLink(std::string_view link, std::string_view target);
  bool UnregisterSymbolicLink(std::string_view link);
  bool FindSymbolicLink(std::string_view link, std::string* out_target);
  // The canonical path without links; empty when they lead in a circle or the path is not text.
  std::string ResolveLinks(std::string_view path);

  // Null when there is nothing. The entry lives as long as its device is registered.
  Entry* ResolvePath(std::string_view path);

  // The path starts from the root entry if there is one. A missing file is X_STATUS_NO_SUCH_FILE.
  X_STATUS OpenFile(Entry* root_entry, std::string_view path, FileDisposition creation_disposition,
                    uint32_t desired_access, bool is_directory, bool is_non_directory,
                    File** out_file, FileAction* out_action);

 private:
  struct SymbolicLink {
    std::string path;
    std::string target;
  };
  // A place on a device, which stays while somebody knows it.
  struct Location {
    std::shared_ptr<Device> device;  // null when no device is there
    std::string path;                // below the mount path
  };

  std::vector<SymbolicLink>::iterator FindLink(std::string_view link);
  Location Locate(std::string_view path);

  std::vector<std::shared_ptr<Device>> devices_;
  std::vector<SymbolicLink> links_;
};

}  // namespace orvane::filesystem
