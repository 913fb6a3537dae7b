// Drawing objects and device contexts, as far as windows need them.
#pragma once

#include "windef.h"

using HGDIOBJ = void*;

inline constexpr int BLACK_BRUSH = 4;
HGDIOBJ GetStockObject(int object);  // null for any other

inline constexpr int LOGPIXELSX = 88;
inline constexpr int LOGPIXELSY = 90;
int GetDeviceCaps(HDC context, int index);  // 0 for any other
