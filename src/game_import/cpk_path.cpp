/*
 * Turns the folder and file name of a table row into one relative path with backslashes, or into
 * nothing. MakeEntryPath decodes both, refuses rooted ones, joins and splits them, resolves the
 * dots, and checks the result once more. ToHostPath later makes a path of the running system from
 * it.
 */
#include "game_import/cpk_path.h"

#include <stringapiset.h>

#include <algorithm>
#include <vector>

namespace veyra {
namespace {

constexpr UINT kShiftJis = 932;
constexpr std::u16string_view kSeparators = u"\\/";

// A drive letter counts even without a separator after it, as in "C:x".
bool IsRooted(std::u16string_view path) {
  if (path.find_first_of(kSeparators) == 0) return true;
  if (path.size() < 2 || path[1] != u':') return false;
  return (path[0] >= u'A' && path[0] <= u'Z') || (path[0] >= u'a' && path[0] <= u'z');
}

// With the empty ones between two separators and after a last one.
std::vector<std::u16string_view> SplitElements(std::u16string_view path) {
  std::vector<std::u16string_view> elements;
  // The bound includes the size itself, which yields the empty element after a last separator:
  // "a/" gives "a" and "".
  for (size_t begin = 0; begin <= path.size();) {
    const size_t end = std::min(path.find_first_of(kSeparators, begin), path.size());
    elements.push_back(path.substr(begin, end - begin));
    begin = end + 1;
  }
  return elements;
}

bool IsDots(std::u16string_view element) {
  return element == u"." || element == u"..";
}

// Of a relative path. A ".." that has nothing to remove stays.
std::u16string Normalise(const std::vector<std::u16string_view>& elements) {
  std::vector<std::u16string_view> kept;
  for (const std::u16string_view element : elements) {
    // From a, b, .., c the "b" goes and a\c is left. A ".." at the front is kept, so that the
    // caller can see it and refuse the path.
    if (element == u".." && !kept.empty() && kept.back() != u"..") {
      kept.pop_back();
    } else if (!element.empty() && element != u".") {
      kept.push_back(element);
    }
  }
  std::u16string path;
  for (const std::u16string_view element : kept)
    path.append(path.empty() ? u"" : u"\\").append(element);
  return path;
}

}  // namespace

std::u16string DecodeCpkName(std::string_view bytes) {
  const int size = static_cast<int>(bytes.size());
  std::u16string name(bytes.size(), u'\0');  // neither has fewer bytes than the name has units
  // UTF-8 is tried first and strictly; bytes that are not valid there fail as a whole and are then
  // read as Shift-JIS.
  for (const UINT code_page : {CP_UTF8, kShiftJis}) {
    const int length =
        MultiByteToWideChar(code_page, MB_ERR_INVALID_CHARS, bytes.data(), size, name.data(), size);
    if (length > 0) return name.substr(0, length);
  }
  return {};
}

bool IsSafeRelativePath(std::u16string_view path) {
  return !path.empty() && !IsRooted(path) && std::ranges::none_of(SplitElements(path), IsDots);
}

std::optional<std::u16string> MakeEntryPath(std::string_view dir_name, std::string_view file_name) {
  // Decoded before they are split: the second byte of a Shift-JIS character may be a backslash's.
  const std::u16string folder = dir_name == "<NULL>" ? u"" : DecodeCpkName(dir_name);
  const std::u16string name = DecodeCpkName(file_name);
  if (IsRooted(folder) || IsRooted(name)) return std::nullopt;
  const std::u16string joined = folder + u'\\' + name;
  const std::vector<std::u16string_view> elements = SplitElements(joined);
  // Such a name means a folder, and Normalise would hide that: "a" with "b/" would become a file
  // a\b.
  if (elements.back().empty() || IsDots(elements.back())) return std::nullopt;
  std::u16string path = Normalise(elements);
  // Needed although both parts were checked: "a/.." with "./C:x" only becomes "C:x" once the dots
  // are resolved.
  if (!IsSafeRelativePath(path)) return std::nullopt;
  return path;
}

std::filesystem::path ToHostPath(std::u16string_view entry_path) {
  std::filesystem::path path;
  // Joined by element, because not every system takes a backslash for a separator. The path has to
  // be a checked one, as a rooted element would replace what came before it.
  for (const std::u16string_view element : SplitElements(entry_path)) path /= element;
  return path;
}

}  // namespace veyra
