/*
 * Translates paths of the interfaces into paths of the host, and errno values into error codes. A
 * path that exists as written, once its separators are turned, is returned after a single lstat.
 * Otherwise it is walked name by name: each name is looked for in the folder found so far, first
 * as spelled, then in a listing compared without regard to case. The result is a snapshot, since
 * nothing stops the files from changing before the caller uses it.
 */
#include "host_path.h"

#include <dirent.h>
#include <locale.h>
#include <sys/stat.h>
#include <wctype.h>
#include <winerror.h>

#include <algorithm>
#include <cerrno>
#include <optional>

#include "kernel/text.h"

namespace compat {
namespace {

char16_t ToUpper(char16_t unit) {
  // ASCII is answered without the locale. Other units are mapped one at a time, so the halves of a
  // surrogate pair only match themselves; without the locale, so does everything beyond ASCII.
  if (unit < 0x80) return unit >= 'a' && unit <= 'z' ? unit - 0x20 : unit;
  static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  return unicode ? static_cast<char16_t>(towupper_l(unit, unicode)) : unit;
}

bool Exists(const std::string& path) {
  struct stat status;
  // The link itself is asked about, not its target, so a dangling link still exists.
  return lstat(path.c_str(), &status) == 0;
}

// How the folder, which ends in a separator or is the current one, spells the name.
std::optional<std::string> FindName(const std::string& folder, std::string_view name) {
  if (Exists(folder + std::string(name))) return std::string(name);
  DIR* const listing = opendir(folder.empty() ? "." : folder.c_str());
  if (!listing) return std::nullopt;
  const std::u16string wanted = ToUtf16(name);
  std::optional<std::string> found;
  while (const dirent* entry = readdir(listing)) {
    // The order of a listing is chance; the first spelling in byte order is not.
    if (CompareNames(ToUtf16(entry->d_name), wanted) == 0 && (!found || entry->d_name < *found)) {
      found = entry->d_name;
    }
  }
  closedir(listing);
  return found;
}

}  // namespace

std::string HostPath(std::u16string_view path) {
  constexpr std::u16string_view kVerbatim = u"\\\\?\\";
  if (path.starts_with(kVerbatim)) return ToUtf8(path.substr(kVerbatim.size()));
  std::string text = ToUtf8(path);
  std::ranges::replace(text, '\\', '/');
  if (Exists(text)) return text;
  std::string found = text.starts_with('/') ? "/" : "";
  size_t begin = 0;
  // For "/Tmp//a" where the disk has "/tmp/a", begin is 1 and end 4, which makes found "/tmp/";
  // the next search skips both slashes to 6 and appends "a".
  while ((begin = text.find_first_not_of('/', begin)) != std::string::npos) {
    const size_t end = std::min(text.find('/', begin), text.size());
    const auto name = FindName(found, std::string_view(text).substr(begin, end - begin));
    // Below a missing name there is nothing to look up, so the rest is appended as given, with its
    // slashes turned.
    if (!name) return found + text.substr(begin);
    found += *name;
    if (end < text.size()) found += '/';
    begin = end;
  }
  return found;
}

int CompareNames(std::u16string_view a, std::u16string_view b) {
  const auto order = std::lexicographical_compare_three_way(
      a.begin(), a.end(), b.begin(), b.end(),
      [](char16_t x, char16_t y) { return ToUpper(x) <=> ToUpper(y); });
  return order < 0 ? -1 : order > 0 ? 1 : 0;
}

DWORD FileError(int host_error, const std::string& host_path) {
  switch (host_error) {
    case ENOENT: {
      // A trailing slash does not count as the start of a name: for "/a/b/" the last other
      // character is at 3, the slash before it at 2, and the folder checked is "/a/".
      const size_t name = host_path.find_last_of('/', host_path.find_last_not_of('/'));
      const bool in_folder = name == std::string::npos || Exists(host_path.substr(0, name + 1));
      return in_folder && !host_path.empty() ? ERROR_FILE_NOT_FOUND : ERROR_PATH_NOT_FOUND;
    }
    case ENOTDIR:
      return ERROR_PATH_NOT_FOUND;
    case EACCES:
    case EPERM:
    case EROFS:
    case EISDIR:
    case EBUSY:
    case ETXTBSY:
      return ERROR_ACCESS_DENIED;
    case EEXIST:
      return ERROR_ALREADY_EXISTS;
    case ENOTEMPTY:
      return ERROR_DIR_NOT_EMPTY;
    case EMFILE:
    case ENFILE:
      return ERROR_TOO_MANY_OPEN_FILES;
    case ENOMEM:
      return ERROR_NOT_ENOUGH_MEMORY;
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
      return ERROR_DISK_FULL;
    case EFAULT:
      return ERROR_NOACCESS;
    case EINVAL:
      return ERROR_INVALID_PARAMETER;
    case ENAMETOOLONG:
    case ELOOP:
      return ERROR_INVALID_NAME;
    case EXDEV:
      return ERROR_NOT_SAME_DEVICE;
    default:
      return ERROR_GEN_FAILURE;
  }
}

}  // namespace compat
