// Guest and host paths as text. Nothing here looks at a file system. A separator is one code point,
// slash or backslash in this system.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace orvane::string {

// The pieces between delimiters, as views into the text. Nothing follows a trailing delimiter.
std::vector<std::string_view> Split(std::string_view text, std::string_view delimiters,
                                    bool drop_empty);
// The components between slashes and backslashes.
std::vector<std::string_view> SplitPath(std::string_view path);

// Puts a separator between the two unless the left one ends with it.
std::string JoinPaths(std::string_view left, std::string_view right, char32_t separator);
std::string Join(const std::vector<std::string>& items, char32_t separator);
std::string Join(const std::vector<std::string_view>& items, char32_t separator);

// Every run of slashes and backslashes becomes one separator.
std::string FixPathSeparators(std::string_view path, char32_t separator);

// The last component; "a/b/" gives "b".
std::string FindNameFromPath(std::string_view path, char32_t separator);
std::string FindNameWithoutExtension(std::string_view path, char32_t separator);
// What comes before the last component. A device keeps its separator: "game:/x" gives "game:/".
std::string FindBasePathFromPath(std::string_view path, char32_t separator);

// Resolves "." and "..", which never climb out of a device.
std::string CanonicalizePath(std::string_view path, char32_t separator);

// The name under which the translated code of a module is registered: "game:\Bin\A.XEX" gives
// "bin/a.xex".
std::string NormalizeModulePath(std::string_view path);

}  // namespace orvane::string
