// What the device has to say. Its interfaces only tell that something failed; the log tells what
// was refused, and why.
#pragma once

#include <minwindef.h>

#include <string>

namespace compat::d3d12 {

// A message that has been given before is not repeated.
[[gnu::format(printf, 1, 2)]] void Report(const char* format, ...);

// The same for functions that return a result.
[[gnu::format(printf, 2, 3)]] HRESULT Refuse(HRESULT result, const char* format, ...);

}  // namespace compat::d3d12
