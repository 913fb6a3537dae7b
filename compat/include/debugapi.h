// The attached debugger, if any.
#pragma once

#include "minwindef.h"

BOOL IsDebuggerPresent();
void OutputDebugStringA(LPCSTR text);
void DebugBreak();
