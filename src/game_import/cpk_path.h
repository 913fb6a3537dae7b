// The paths of entries in an archive. They follow the rules of Windows (both separators, drive
// letters) as text, whatever std::filesystem makes of them on this host: the system's file calls
// take a backslash for a separator. Any thread.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace veyra {

// UTF-8, or else Shift-JIS. Empty when it is neither.
std::u16string DecodeCpkName(std::string_view bytes);

// Not empty, without a root or a drive, and without an element "." or "..".
bool IsSafeRelativePath(std::u16string_view path);

// Normalised, with backslashes. Nothing when it leads out of the archive or names no file.
std::optional<std::u16string> MakeEntryPath(std::string_view dir_name, std::string_view file_name);
// That path, element by element.
std::filesystem::path ToHostPath(std::u16string_view entry_path);

}  // namespace veyra
