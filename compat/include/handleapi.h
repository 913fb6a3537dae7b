// Handles of kernel objects: threads, waitable objects, files and mappings.
#pragma once

#include "minwindef.h"

BOOL CloseHandle(HANDLE object);
