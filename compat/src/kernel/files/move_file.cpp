#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>
#include <winbase.h>

#include <cerrno>
#include <string>

#include "attributes.h"
#include "host_path.h"
#include "kernel/result.h"
#include "kernel/text.h"

namespace compat {
namespace {

std::string FolderOf(const std::string& path) {
  const size_t name = path.find_last_of('/');
  return name == std::string::npos ? "." : path.substr(0, name + 1);
}

// What is written, or renamed in a folder, is on the disk when this returns, unless its file system
// leaves the time to itself, as shared folders of virtual machines do.
bool Sync(const std::string& path) {
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (descriptor < 0) return false;
  const bool synced = fsync(descriptor) == 0 || errno == EINVAL;
  close(descriptor);
  return synced;
}

DWORD Move(const std::string& from, const std::string& to, bool replace, bool write_through) {
  const auto source = AttributesOf(from);
  if (!source) return FileError(errno, from);
  if (from == to) return ERROR_SUCCESS;
  const auto target = AttributesOf(to);
  if (target && target->dwFileAttributes & (FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_READONLY)) {
    return replace ? ERROR_ACCESS_DENIED : ERROR_ALREADY_EXISTS;
  }
  const bool is_folder = source->dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY;
  // The content first: after a crash the name must not lead to a file that was never written.
  if (write_through && !is_folder && !Sync(from)) return FileError(errno, from);
  int result =
      renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), replace ? 0 : RENAME_NOREPLACE);
  if (result != 0 && errno == EINVAL && !replace && !target) {
    result = rename(from.c_str(), to.c_str());  // the file system does not know the flag
  }
  if (result != 0) return FileError(errno, to);
  if (write_through) {
    const std::string from_folder = FolderOf(from), to_folder = FolderOf(to);
    const bool synced = Sync(to_folder) && (from_folder == to_folder || Sync(from_folder));
    if (!synced) return FileError(errno, to);
  }
  return ERROR_SUCCESS;
}

}  // namespace
}  // namespace compat

BOOL MoveFileExW(LPCWSTR from, LPCWSTR to, DWORD flags) {
  using namespace compat;
  if (!from || !to || flags & ~(MOVEFILE_REPLACE_EXISTING | MOVEFILE_WRITE_THROUGH)) {
    return Report(ERROR_INVALID_PARAMETER);
  }
  const std::string source = HostPath(from);
  std::string target = HostPath(to);
  if (source == target) {  // a file may change the case of its own name
    const std::u16string_view text = to;
    target = FolderOf(target) + ToUtf8(text.substr(text.find_last_of(u"/\\") + 1));
  }
  return Report(
      Move(source, target, flags & MOVEFILE_REPLACE_EXISTING, flags & MOVEFILE_WRITE_THROUGH));
}
