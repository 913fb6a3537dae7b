#include <compat/folder_lock.h>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <set>
#include <thread>

#include "host_path.h"

namespace compat {
namespace {

// Folders whose lock somebody has kept for longer than we waited. That is no reason to wait as long
// each time.
class KeptFolders {
 public:
  bool Contains(const std::filesystem::path& folder) {
    const std::lock_guard lock(mutex_);
    return folders_.contains(folder);
  }
  void Note(const std::filesystem::path& folder, bool is_kept) {
    const std::lock_guard lock(mutex_);
    if (is_kept) {
      folders_.insert(folder);
    } else {
      folders_.erase(folder);
    }
  }

 private:
  std::mutex mutex_;
  std::set<std::filesystem::path> folders_;
};

KeptFolders& kept_folders() {
  static auto* const folders = new KeptFolders;  // threads may still save while the process ends
  return *folders;
}

// False when others held it all the time.
bool Lock(int descriptor, std::chrono::milliseconds patience) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::microseconds kPause(200);  // the others' breaks are short
  const auto deadline = Clock::now() + patience;
  while (flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
    if (Clock::now() >= deadline) return false;
    std::this_thread::sleep_for(kPause);
  }
  return true;
}

}  // namespace

FolderLock::FolderLock(const std::filesystem::path& folder, std::chrono::milliseconds patience)
    : descriptor_(open(HostPath(folder.u16string()).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
  constexpr std::chrono::milliseconds kBriefly(100);
  if (descriptor_ < 0) return;
  if (kept_folders().Contains(folder)) patience = std::min(patience, kBriefly);
  kept_folders().Note(folder, !Lock(descriptor_, patience));
}

FolderLock::~FolderLock() {
  if (descriptor_ >= 0) close(descriptor_);
}

}  // namespace compat
