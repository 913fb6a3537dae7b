#include <orvane/platform/path.h>
#include <orvane/platform/string.h>
#include <utf8.h>

#include <algorithm>

namespace orvane::string {
namespace {

constexpr std::string_view kAnySeparator = "\\/";

void RemoveTrailing(std::string_view& path, std::string_view separator) {
  while (path.ends_with(separator)) path.remove_suffix(separator.size());
}

// Cuts the path after the last separator that is left once trailing ones are gone.
std::string_view TakeName(std::string_view& path, std::string_view separator) {
  CountCodePoints(path);  // refuses malformed text
  RemoveTrailing(path, separator);
  const size_t found = path.rfind(separator);
  const size_t start = found == npos ? 0 : found + separator.size();
  const std::string_view name = path.substr(start);
  path = path.substr(0, start);
  return name;
}

template <typename Text>
std::string JoinAll(const std::vector<Text>& items, char32_t separator) {
  std::string result;
  for (const Text& item : items) result = JoinPaths(result, item, separator);
  return result;
}

}  // namespace

std::vector<std::string_view> Split(std::string_view text, std::string_view delimiters,
                                    bool drop_empty) {
  std::vector<std::string_view> pieces;
  CountCodePoints(delimiters);
  const auto add = [&](std::string_view piece) {
    if (!piece.empty() || !drop_empty) pieces.push_back(piece);
  };
  size_t start = 0;
  for (auto next = text.begin(); next != text.end();) {
    const auto offset = static_cast<size_t>(next - text.begin());
    utf8::next(next, text.end());
    const auto end = static_cast<size_t>(next - text.begin());
    if (delimiters.find(text.substr(offset, end - offset)) == npos) continue;
    add(text.substr(start, offset - start));
    start = end;
  }
  if (start < text.size()) add(text.substr(start));
  return pieces;
}

std::vector<std::string_view> SplitPath(std::string_view path) {
  return Split(path, kAnySeparator, true);
}

std::string JoinPaths(std::string_view left, std::string_view right, char32_t separator) {
  const std::string between = FromCodePoint(separator);
  if (left.empty()) return std::string(right);
  std::string result(left);
  if (right.empty()) return result;
  if (!EndsWith(left, between)) result += between;
  return result += right;
}

std::string Join(const std::vector<std::string>& items, char32_t separator) {
  return JoinAll(items, separator);
}
std::string Join(const std::vector<std::string_view>& items, char32_t separator) {
  return JoinAll(items, separator);
}

std::string FixPathSeparators(std::string_view path, char32_t separator) {
  const std::string wanted = FromCodePoint(separator);
  const char32_t other = separator == U'\\' ? U'/' : U'\\';
  std::string result;
  bool in_run = false;
  for (auto next = path.begin(); next != path.end();) {
    const auto start = next;
    const auto code_point = static_cast<char32_t>(utf8::next(next, path.end()));
    const bool is_separator = code_point == separator || code_point == other;
    if (!is_separator) {
      result.append(start, next);
    } else if (!in_run) {
      result += wanted;
    }
    in_run = is_separator;
  }
  return result;
}

std::string FindNameFromPath(std::string_view path, char32_t separator) {
  return std::string(TakeName(path, FromCodePoint(separator)));
}

std::string FindNameWithoutExtension(std::string_view path, char32_t separator) {
  std::string name = FindNameFromPath(path, separator);
  const size_t dot = name.rfind('.');
  if (dot != npos && dot != 0) name.resize(dot);
  return name;
}

std::string FindBasePathFromPath(std::string_view path, char32_t separator) {
  const std::string text = FromCodePoint(separator);
  TakeName(path, text);
  std::string_view base = path;
  RemoveTrailing(base, text);
  return std::string(base.ends_with(':') ? path : base);
}

std::string CanonicalizePath(std::string_view path, char32_t separator) {
  std::vector<std::string_view> components;
  for (const std::string_view component : SplitPath(path)) {
    if (component == ".") continue;
    if (component != "..") {
      components.push_back(component);
    } else if (!components.empty() && !components.back().ends_with(':')) {
      components.pop_back();
    }
  }
  const std::string joined = Join(components, separator);
  return StartsWithCodePoint(path, separator) ? FromCodePoint(separator) + joined : joined;
}

std::string NormalizeModulePath(std::string_view path) {
  std::string fixed = FixPathSeparators(path, U'/');
  const size_t colon = fixed.find(':');
  if (colon != npos && fixed.compare(colon + 1, 1, "/") == 0) fixed.erase(0, colon + 2);
  const std::string canonical = CanonicalizePath(fixed, U'/');
  return LowerAscii(TrimLeft(canonical, "/"));
}

}  // namespace orvane::string
