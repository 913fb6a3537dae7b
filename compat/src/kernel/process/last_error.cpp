/*
 * Keeps one error code for each thread, zero at first.
 */
#include <errhandlingapi.h>

namespace {
thread_local DWORD last_error = 0;
}

DWORD GetLastError() {
  return last_error;
}
void SetLastError(DWORD error) {
  last_error = error;
}
