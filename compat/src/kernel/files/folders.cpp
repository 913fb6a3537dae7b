/*
 * Makes folders and gives paths in the spelling that HostPath finds for them, with host errors
 * turned into last errors.
 */
#include <fileapi.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <string>

#include "host_path.h"
#include "kernel/result.h"
#include "kernel/text.h"

BOOL CreateDirectoryW(LPCWSTR path, SECURITY_ATTRIBUTES*) {
  using namespace compat;
  const std::string host_path = HostPath(path);
  return Report(mkdir(host_path.c_str(), 0777) == 0 ? ERROR_SUCCESS : FileError(errno, host_path));
}

DWORD GetLongPathNameW(LPCWSTR path, LPWSTR buffer, DWORD room) {
  using namespace compat;
  const std::string host_path = HostPath(path);
  if (struct stat status; lstat(host_path.c_str(), &status) != 0) {
    Report(FileError(errno, host_path));
    return 0;
  }
  const std::u16string spelt = ToUtf16(host_path);
  const auto length = static_cast<DWORD>(spelt.size());
  // Counts the terminator only when room is short: three characters give 4 for a room of 3, but 3
  // for a room of 4.
  if (length >= room) return length + 1;
  std::copy_n(spelt.c_str(), length + 1, buffer);
  return length;
}
