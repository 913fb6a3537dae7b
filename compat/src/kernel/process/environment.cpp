/*
 * Looks up environment variables in the host's environment, converting names and values between
 * UTF-16 and UTF-8.
 */
#include <errhandlingapi.h>
#include <winbase.h>
#include <winerror.h>

#include <cstdlib>

#include "kernel/text.h"

DWORD GetEnvironmentVariableW(LPCWSTR name, LPWSTR value, DWORD size) {
  const char* const found = std::getenv(compat::ToUtf8(name).c_str());
  if (!found) {
    SetLastError(ERROR_ENVVAR_NOT_FOUND);
    return 0;
  }
  SetLastError(ERROR_SUCCESS);  // tells an empty value from a missing one
  const std::u16string text = compat::ToUtf16(found);
  // Returns the size needed, with the terminating zero, and writes nothing: a value of 3 units
  // needs a size of 4.
  if (text.size() >= size) return static_cast<DWORD>(text.size() + 1);
  text.copy(value, text.size());
  value[text.size()] = 0;
  return static_cast<DWORD>(text.size());
}
