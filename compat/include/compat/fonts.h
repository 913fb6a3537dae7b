// The fonts that Windows brings along, as far as this system has something in their place.
#pragma once

#include <string>
#include <string_view>

namespace compat {

// The TrueType file that serves for the one of that name in Windows' own folder of fonts, such as
// "msgothic.ttc". Empty when none is installed.
std::string FindSystemFont(std::string_view file_name);

}  // namespace compat
