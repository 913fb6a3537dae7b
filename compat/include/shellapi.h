// The shell: taking command lines apart.
#pragma once

#include "minwindef.h"

// One block for all arguments, to be given back with LocalFree.
LPWSTR* CommandLineToArgvW(LPCWSTR command_line, int* count);
