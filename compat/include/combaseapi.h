// Memory that one side of an interface allocates and the other frees.
#pragma once

#include "guiddef.h"

LPVOID CoTaskMemAlloc(SIZE_T size);
void CoTaskMemFree(LPVOID memory);
