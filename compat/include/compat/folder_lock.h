// Copies of the program that run at once share files. Whoever reads such a file to write it back,
// or writes to a file that others add to, holds the lock of its folder meanwhile: then no other
// program, and no other thread, holds it. It keeps nobody out who does not ask. Any thread.
#pragma once

#include <chrono>
#include <filesystem>

namespace compat {

class FolderLock {
 public:
  static constexpr std::chrono::seconds kPatience{30};

  // Waits for its turn, though not for ever: a program that was stopped keeps its locks, and a game
  // that hangs is worse than one that goes on unlocked. After that it waits only briefly, until the
  // folder has been free again. A folder that does not exist, or whose file system has no locks, is
  // not locked either.
  explicit FolderLock(const std::filesystem::path& folder,
                      std::chrono::milliseconds patience = kPatience);
  ~FolderLock();
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

 private:
  const int descriptor_;
};

}  // namespace compat
