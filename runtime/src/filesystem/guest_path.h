// Paths as the guest gives them: bytes of any kind, with symbolic links already resolved.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace orvane::filesystem {

// With single backslashes and without "." and "..". Nothing when the path is not text.
std::optional<std::string> CanonicalGuestPath(std::string_view path);

// What follows the start in a path that lies at it or below it. Both are canonical, but the start
// may end in a backslash.
std::optional<std::string_view> PathBelow(std::string_view path, std::string_view start);

// Whether the host can have a file of that name in a folder, and only there: separators, drive
// letters and names that some hosts read as "..", would lead elsewhere.
bool IsValidName(std::string_view name);

}  // namespace orvane::filesystem
