// Handles and shapes of the window system.
#pragma once

#include "minwindef.h"

using HWND = struct HWND__*;
using HMENU = struct HMENU__*;
using HICON = struct HICON__*;
using HCURSOR = HICON;
using HBRUSH = struct HBRUSH__*;
using HMONITOR = struct HMONITOR__*;
using HDC = struct HDC__*;

using WPARAM = UINT_PTR;
using LPARAM = LONG_PTR;
using LRESULT = LONG_PTR;

struct POINT {
  LONG x;
  LONG y;
};
struct SIZE {
  LONG cx;
  LONG cy;
};
// Right and bottom lie just outside.
struct RECT {
  LONG left;
  LONG top;
  LONG right;
  LONG bottom;
};
