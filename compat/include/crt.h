// What the Windows C library adds to the standard one. On Windows these names come with the
// standard headers.
#pragma once

#include "minwindef.h"

// The running program's full path.
int _get_wpgmptr(WCHAR** path);
