// Copies of the program that run at once share files. Whoever reads such a file to write it back,
// or writes to a file that others add to, holds the lock of its folder meanwhile: then no other
// program, and no other thread, holds it. It keeps nobody out who does not ask. Any thread.
#pragma once

#include <filesystem>

namespace compat {

class FolderLock {
 public:
  // Waits for its turn. A folder that does not exist, or whose file system has no locks, is not
  // locked.
  explicit FolderLock(const std::filesystem::path& folder);
  ~FolderLock();
  FolderLock(const FolderLock&) = delete;
  FolderLock& operator=(const FolderLock&) = delete;

 private:
  const int descriptor_;
};

}  // namespace compat
