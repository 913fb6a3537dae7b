/*
 * Replaces a file as a whole: new bytes go to a temporary file in the same folder, and Commit
 * moves it over the target in one step. The constructor settles the target, waits until no other
 * FileReplacement in the process holds the temporary name and opens the stream. KeepOldFile may
 * move the old file aside before Commit, and the destructor removes what was not committed and
 * frees the name. The first error stays in error_ and makes Commit fail, so a caller may check
 * only there.
 */
#include <errhandlingapi.h>
#include <fmt/core.h>
#include <orvane/core/file_replacement.h>
#include <orvane/core/log.h>
#include <winbase.h>
#include <winerror.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <mutex>
#include <set>
#include <system_error>
#include <utility>

#include "core/wide_path.h"

namespace orvane {
namespace {

// The temporary files in use. Each file has only the one, so that a kill leaves no litter that the
// next save does not clear away.
class Claims {
 public:
  // Tests and claims in one step under the lock. The wait lasts until the holder is destroyed, not
  // just committed, so a thread that already holds a path would wait for itself.
  void Take(const std::filesystem::path& path) {
    std::unique_lock lock(mutex_);
    given_back_.wait(lock, [&] { return paths_.insert(path).second; });
  }
  void GiveBack(const std::filesystem::path& path) {
    const std::lock_guard lock(mutex_);
    paths_.erase(path);
    given_back_.notify_all();
  }

 private:
  std::mutex mutex_;
  std::condition_variable given_back_;
  std::set<std::filesystem::path> paths_;
};

Claims& claims() {
  static auto* const claims = new Claims;  // threads may still save while the process ends
  return *claims;
}

// The name may already be as long as a disk takes it.
std::filesystem::path TemporaryFor(const std::filesystem::path& target, std::string_view suffix) {
  constexpr size_t kLongestName = 255;
  std::string name = target.filename().string();
  // With the suffix .tmp, 251 bytes are left. If byte 251 is the second half of a two-byte
  // character, kept steps back to 250 and the new name is 254 bytes long.
  size_t kept = std::min(name.size(), kLongestName - suffix.size());
  while (kept < name.size() && (name[kept] & 0xC0) == 0x80) --kept;  // only whole characters
  return target.parent_path() / name.replace(kept, name.npos, suffix);
}

std::string StreamErrorText() {
  return std::generic_category().message(errno ? errno : EIO);
}

std::string MoveErrorText(DWORD error) {
  switch (error) {
    case ERROR_FILE_NOT_FOUND:
    case ERROR_PATH_NOT_FOUND:
      return std::generic_category().message(ENOENT);
    case ERROR_ACCESS_DENIED:
      return std::generic_category().message(EACCES);
    case ERROR_DISK_FULL:
      return std::generic_category().message(ENOSPC);
    default:
      return fmt::format("System error {}", error);
  }
}

}  // namespace

FileReplacement::FileReplacement(const std::filesystem::path& path) : FileReplacement(path, {}) {}

FileReplacement::FileReplacement(const std::filesystem::path& path, const Options& options)
    : is_spelt_as_on_disk_(options.is_spelt_as_on_disk), target_(path) {
  std::error_code error;
  if (options.follow_link && std::filesystem::is_symlink(path, error)) {
    const std::filesystem::path linked = std::filesystem::canonical(path, error);
    if (!error) target_ = linked;
  }
  // Root could put a file in the place of a device. A folder fails when the file is moved there.
  const std::filesystem::file_status old = std::filesystem::symlink_status(target_, error);
  const bool is_safe = is_regular_file(old) || is_symlink(old) || is_directory(old) || !exists(old);
  if (!target_.has_filename() || !is_safe) {
    Fail("Not a regular file");
    return;
  }
  temporary_ = TemporaryFor(target_, options.temporary_suffix);
  // Must come before the stream opens, since trunc would empty the file that another replacement
  // is still writing.
  claims().Take(temporary_);
  if (std::filesystem::is_symlink(temporary_, error)) std::filesystem::remove(temporary_, error);
  stream_.open(temporary_, std::ios::binary | std::ios::trunc);
  has_temporary_ = CheckStream();
  // Nobody gets to read more than before. A temporary file that is left over stays writable.
  if (has_temporary_ && is_regular_file(old)) {
    std::filesystem::permissions(temporary_,
                                 old.permissions() | std::filesystem::perms::owner_write, error);
  }
}

FileReplacement::~FileReplacement() {
  // Closed first, as an open file may not be removable. The name is freed last, or the next
  // holder's new file could be removed here.
  stream_.close();
  std::error_code ignored;
  if (has_temporary_) std::filesystem::remove(temporary_, ignored);
  claims().GiveBack(temporary_);
}

bool FileReplacement::Fail(std::string text) {
  if (error_.empty()) error_ = std::move(text);
  return false;
}

bool FileReplacement::CheckStream() {
  return stream_ ? error_.empty() : Fail(StreamErrorText());
}

void FileReplacement::Write(std::string_view bytes) {
  stream_.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  CheckStream();
}

bool FileReplacement::Flush() {
  stream_.flush();
  return CheckStream();
}

std::filesystem::path FileReplacement::KeepOldFile(std::string_view suffix) {
  if (std::error_code error; !Flush() || std::filesystem::is_directory(target_, error)) return {};
  // With the suffix .bad it tries file.bad, file.bad2, file.bad3 and so on. The move has no flag
  // to replace, so a taken name fails and the next is tried.
  for (int number = 1;; ++number) {
    std::filesystem::path kept = target_;
    kept += number == 1 ? std::string(suffix) : fmt::format("{}{}", suffix, number);
    if (MoveFileExW(WidePath(target_).c_str(), WidePath(kept).c_str(), 0)) {
      log::Warn(log::core_category(), "{} was not valid and is kept as {}", target_.string(),
                kept.string());
      return kept;
    }
    const DWORD error = GetLastError();
    if (error == ERROR_ALREADY_EXISTS) continue;
    // A missing target leaves nothing to keep and is no error. Other failures make Commit fail
    // too, which leaves the old file alone.
    if (error != ERROR_FILE_NOT_FOUND) Fail(MoveErrorText(error));
    return {};
  }
}

bool FileReplacement::Commit() {
  stream_.close();
  // The prefix turns off the tidying of paths by Windows, which would drop dots and spaces at the
  // end of a name.
  const auto target = (is_spelt_as_on_disk_ ? u"\\\\?\\" : u"") + WidePath(target_);
  const bool is_committed =
      CheckStream() && (MoveFileExW(WidePath(temporary_).c_str(), target.c_str(),
                                    MOVEFILE_REPLACE_EXISTING | MOVEFILE_WRITE_THROUGH) ||
                        Fail(MoveErrorText(GetLastError())));
  std::error_code ignored;
  if (std::exchange(has_temporary_, false) && !is_committed) {
    std::filesystem::remove(temporary_, ignored);
  }
  return is_committed;
}

std::optional<std::string> ReadWholeFile(const std::filesystem::path& path,
                                         std::string* out_error) {
  const auto fail = [out_error](std::string text) {
    if (out_error) *out_error = std::move(text);
    return std::nullopt;
  };
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) {
    return fail(error ? error.message() : "Not a regular file");
  }
  std::ifstream stream(path, std::ios::binary);
  std::string bytes;
  // A short last read fails the stream but still delivers gcount bytes: 5000 bytes come as 4096
  // and 904. A stream that did not open skips the loop without reaching eof, so it ends as an
  // error.
  for (char block[4096]; stream;) {
    stream.read(block, sizeof block);
    bytes.append(block, static_cast<size_t>(stream.gcount()));
  }
  if (!stream.eof()) return fail(StreamErrorText());
  return bytes;
}

}  // namespace orvane
