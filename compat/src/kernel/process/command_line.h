// One text for all arguments, as Windows hands it over; CommandLineToArgvW takes it apart again.
#pragma once

#include <minwindef.h>

#include <string>
#include <vector>

namespace compat {

std::u16string JoinArguments(const std::vector<std::u16string>& arguments);

// The line from its first argument on.
LPWSTR SkipProgram(LPWSTR line);

}  // namespace compat
