// Paths of the interfaces as paths of the host: both separators, names without regard to case.
#pragma once

#include <minwindef.h>

#include <string>
#include <string_view>

namespace compat {

// The path as the host spells it, as far as it exists; the rest as it was given. Among names that
// differ in case only, the exact one wins. What follows "\\?\" goes to the host unchanged.
std::string HostPath(std::u16string_view path);

// Below, equal to or above 0, without regard to case.
int CompareNames(std::u16string_view a, std::u16string_view b);

// The error code for what a call to the host said in errno about the path.
DWORD FileError(int host_error, const std::string& host_path);

}  // namespace compat
