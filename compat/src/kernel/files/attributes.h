// What the interfaces tell about a file without opening it.
#pragma once

#include <fileapi.h>

#include <optional>
#include <string>

namespace compat {

// Follows links, except one that leads nowhere. Nothing, with errno, when there is no such file.
std::optional<WIN32_FILE_ATTRIBUTE_DATA> AttributesOf(const std::string& host_path);

}  // namespace compat
