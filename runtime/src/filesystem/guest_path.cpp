/*
 * Checks and cuts guest paths purely as text, without asking the host about any file. PathBelow
 * expects what CanonicalGuestPath returns, while IsValidName judges a single component.
 */
#include "filesystem/guest_path.h"

#include <orvane/platform/path.h>
#include <utf8.h>

#include <algorithm>

#include "platform/name_case.h"

namespace orvane::filesystem {

std::optional<std::string> CanonicalGuestPath(std::string_view path) {
  if (!utf8::is_valid(path.begin(), path.end())) return std::nullopt;
  return string::CanonicalizePath(path, U'\\');
}

std::optional<std::string_view> PathBelow(std::string_view path, std::string_view start) {
  while (start.ends_with('\\')) start.remove_suffix(1);
  if (path.size() < start.size() || !system::IsSameName(path.substr(0, start.size()), start)) {
    return std::nullopt;
  }
  std::string_view rest = path.substr(start.size());
  // The match must end where a component ends. The start "\Device\Content\1" leaves "0\old" of
  // "\Device\Content\10\old", which is refused; "game:" may be followed directly by "default.xex".
  const bool is_component = rest.empty() || rest.starts_with('\\') || start.ends_with(':');
  if (!is_component) return std::nullopt;
  if (rest.starts_with('\\')) rest.remove_prefix(1);
  return rest;
}

bool IsValidName(std::string_view name) {
  const auto is_control = [](char c) { return static_cast<unsigned char>(c) < 0x20; };
  return name.find_first_not_of(". ") != std::string_view::npos &&
         name.find_first_of("\"*/:<>?\\|") == std::string_view::npos &&
         std::ranges::none_of(name, is_control) && utf8::is_valid(name.begin(), name.end());
}

}  // namespace orvane::filesystem
