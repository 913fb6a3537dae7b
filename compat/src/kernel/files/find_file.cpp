/*
 * Searches a folder by wildcard. FindFirstFileW splits the path at its last separator, reads the
 * folder once and keeps the matching names, sorted, in a Search behind a handle, through which
 * FindNextFileW then steps. Files made later therefore do not appear, while attributes are read at
 * each step and are up to date.
 */
#include <dirent.h>
#include <fileapi.h>
#include <handleapi.h>
#include <stdio.h>
#include <utf8.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstring>
#include <string>
#include <vector>

#include "attributes.h"
#include "host_path.h"
#include "kernel/handles.h"
#include "kernel/result.h"
#include "kernel/text.h"

namespace compat {
namespace {

// '*' stands for any text, '?' for any one character.
bool Matches(std::u16string_view name, std::u16string_view pattern) {
  size_t at = 0, in_pattern = 0;
  // Where the last star stood, and where in the name the text after it was last tried.
  size_t star = std::u16string_view::npos, after_star = 0;
  while (at < name.size()) {
    if (in_pattern < pattern.size() && pattern[in_pattern] == '*') {
      star = in_pattern++;
      after_star = at;
    } else if (in_pattern < pattern.size() &&
               (pattern[in_pattern] == '?' ||
                CompareNames(name.substr(at, 1), pattern.substr(in_pattern, 1)) == 0)) {
      ++at, ++in_pattern;
    } else if (star != std::u16string_view::npos) {
      // Lets the last star take one more character and tries again behind it. For "abab" and "*ab"
      // the first "ab" uses up the pattern too early; starting over at 1 fails, and at 2 it
      // matches to the end.
      in_pattern = star + 1;
      at = ++after_star;
    } else {
      return false;
    }
  }
  // Stars left over stand for nothing, so "a" matches "a**"; anything else left over is a
  // mismatch.
  return pattern.find_first_not_of(u'*', in_pattern) == std::u16string_view::npos;
}

struct Name {
  std::string host;
  std::u16string wide;
};

// The names in the folder that match, in the interfaces' order: "." and "..", then by name without
// regard to case.
std::vector<Name> ListNames(DIR* listing, std::u16string_view pattern) {
  if (pattern == u"*.*") pattern = u"*";  // means everything, dot or not
  std::vector<Name> names;
  while (const dirent* entry = readdir(listing)) {
    const std::string_view host = entry->d_name;
    if (!utf8::is_valid(host.begin(), host.end())) {
      fprintf(stderr, "Skipping a file whose name is not UTF-8: %s\n", entry->d_name);
      continue;
    }
    std::u16string wide = ToUtf16(host);
    // Keeps names short enough for cFileName with its terminator.
    if (wide.size() < MAX_PATH && Matches(wide, pattern)) {
      names.push_back({std::string(host), std::move(wide)});
    }
  }
  std::ranges::sort(names, [](const Name& a, const Name& b) {
    const auto is_special = [](const Name& name) { return name.host == "." || name.host == ".."; };
    if (is_special(a) != is_special(b)) return is_special(a);
    const int order = CompareNames(a.wide, b.wide);
    // Names that differ only in case are ordered by their bytes, so the list does not depend on
    // the order in which the host gives them.
    return order != 0 ? order < 0 : a.host < b.host;
  });
  return names;
}

class Search : public KernelObject {
 public:
  Search(std::string folder, std::vector<Name> names)
      : folder_(std::move(folder)), names_(std::move(names)) {}

  // False when there are no more. What was deleted meanwhile is left out.
  bool Next(WIN32_FIND_DATAW* data) {
    while (next_ < names_.size()) {
      const Name& name = names_[next_++];
      // Joins without adding a separator, so folder_ has to be empty or end in one.
      const auto attributes = AttributesOf(folder_ + name.host);
      if (!attributes) continue;
      // The attributes have the layout of everything in front of cFileName, so one copy fills all
      // of it.
      static_assert(offsetof(WIN32_FIND_DATAW, cFileName) == sizeof *attributes);
      std::memcpy(data, &*attributes, sizeof *attributes);
      data->cFileName[name.wide.copy(data->cFileName, MAX_PATH - 1)] = 0;
      return true;
    }
    return false;
  }

 private:
  std::string folder_;
  std::vector<Name> names_;
  size_t next_ = 0;
};

}  // namespace
}  // namespace compat

HANDLE FindFirstFileW(LPCWSTR path, WIN32_FIND_DATAW* data) {
  using namespace compat;
  const std::u16string_view text = path ? path : u"";
  const size_t name = text.find_last_of(u"/\\") + 1;  // 0 when there is no separator
  std::string folder = HostPath(text.substr(0, name));
  DIR* const listing = opendir(folder.empty() ? "." : folder.c_str());
  if (!listing) {
    Report(errno == ENOENT ? ERROR_PATH_NOT_FOUND : FileError(errno, folder));
    return INVALID_HANDLE_VALUE;
  }
  auto search = std::make_shared<Search>(std::move(folder), ListNames(listing, text.substr(name)));
  closedir(listing);
  // Also the case when all that matched has been deleted since. No handle exists yet, so the
  // Search simply goes.
  if (!search->Next(data)) {
    Report(ERROR_FILE_NOT_FOUND);
    return INVALID_HANDLE_VALUE;
  }
  return OpenHandle(std::move(search));
}

BOOL FindNextFileW(HANDLE handle, WIN32_FIND_DATAW* data) {
  using namespace compat;
  const auto search = FindObject<Search>(handle);
  if (!search) return FALSE;
  return Report(search->Next(data) ? ERROR_SUCCESS : ERROR_NO_MORE_FILES);
}

// Looks for a Search first, so that a handle to something else is not closed.
BOOL FindClose(HANDLE handle) {
  return compat::FindObject<compat::Search>(handle) && CloseHandle(handle);
}
