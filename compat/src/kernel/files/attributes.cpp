/*
 * Answers queries about a file's kind, size and times by asking the host with statx and
 * translating the reply into the Windows structure. GetFileAttributesExW checks its arguments,
 * converts the path and passes it to AttributesOf. A failure travels back as an empty result with
 * the reason in errno.
 */
#include "attributes.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "host_path.h"
#include "kernel/result.h"

namespace compat {
namespace {

// Windows counts steps of 100 nanoseconds from 1601, so the start of 1970 becomes
// 116444736000000000, split into two halves of 32 bits.
FILETIME FileTimeOf(const statx_timestamp& time) {
  constexpr int64_t kSecondsFrom1601To1970 = 11'644'473'600;
  const auto units = static_cast<uint64_t>((time.tv_sec + kSecondsFrom1601To1970) * 10'000'000 +
                                           time.tv_nsec / 100);
  return {static_cast<DWORD>(units), static_cast<DWORD>(units >> 32)};
}

DWORD AttributeBits(mode_t mode) {
  // Read-only means that nobody may write, neither owner, group nor others: mode 0444 is, 0644 is
  // not.
  const DWORD read_only = mode & 0222 ? 0 : FILE_ATTRIBUTE_READONLY;
  if (S_ISDIR(mode)) return FILE_ATTRIBUTE_DIRECTORY | read_only;
  return read_only ? read_only : FILE_ATTRIBUTE_NORMAL;  // "normal" stands alone
}

}  // namespace

std::optional<WIN32_FILE_ATTRIBUTE_DATA> AttributesOf(const std::string& host_path) {
  constexpr unsigned kFields = STATX_BASIC_STATS | STATX_BTIME;
  struct statx status;
  if (statx(AT_FDCWD, host_path.c_str(), 0, kFields, &status) != 0 &&
      statx(AT_FDCWD, host_path.c_str(), AT_SYMLINK_NOFOLLOW, kFields, &status) != 0) {
    return std::nullopt;
  }
  const bool is_folder = S_ISDIR(status.stx_mode);
  const uint64_t size = is_folder ? 0 : status.stx_size;
  // Not every file system records a creation time; the last write stands in for it then.
  const bool knows_birth = status.stx_mask & STATX_BTIME;
  return WIN32_FILE_ATTRIBUTE_DATA{
      .dwFileAttributes = AttributeBits(mode_t{status.stx_mode}),
      .ftCreationTime = FileTimeOf(knows_birth ? status.stx_btime : status.stx_mtime),
      .ftLastAccessTime = FileTimeOf(status.stx_atime),
      .ftLastWriteTime = FileTimeOf(status.stx_mtime),
      .nFileSizeHigh = static_cast<DWORD>(size >> 32),
      .nFileSizeLow = static_cast<DWORD>(size),
  };
}

}  // namespace compat

BOOL GetFileAttributesExW(LPCWSTR path, GET_FILEEX_INFO_LEVELS level, LPVOID information) {
  using namespace compat;
  if (!path || !information || level != GetFileExInfoStandard) {
    return Report(ERROR_INVALID_PARAMETER);
  }
  const std::string host_path = HostPath(path);
  const auto attributes = AttributesOf(host_path);
  // Nothing that could change errno may come between the query and this line.
  if (!attributes) return Report(FileError(errno, host_path));
  *static_cast<WIN32_FILE_ATTRIBUTE_DATA*>(information) = *attributes;
  return TRUE;
}
