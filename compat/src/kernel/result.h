// How a function that answers TRUE or FALSE says why it failed.
#pragma once

#include <errhandlingapi.h>
#include <winerror.h>

namespace compat {

// TRUE for ERROR_SUCCESS. Any other code becomes the last error, and the result is FALSE.
inline BOOL Report(DWORD error) {
  if (error == ERROR_SUCCESS) return TRUE;
  SetLastError(error);
  return FALSE;
}

}  // namespace compat
