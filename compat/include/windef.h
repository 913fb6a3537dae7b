// Handles and shapes of the window system.
#pragma once

#include "minwindef.h"

using HWND = struct HWND__*;
using HMENU = struct HMENU__*;
using HICON = struct HICON__*;
using HCURSOR = HICON;
using HBITMAP = struct HBITMAP__*;
using HBRUSH = struct HBRUSH__*;
using HMONITOR = struct HMONITOR__*;
using HDC = struct HDC__*;

using WPARAM = UINT_PTR;
using LPARAM = LONG_PTR;
using LRESULT = LONG_PTR;

// Messages carry two 16-bit values in one parameter.
constexpr LPARAM MAKELPARAM(LONG low, LONG high) {
  return static_cast<LPARAM>((static_cast<DWORD>(low) & 0xFFFF) | static_cast<DWORD>(high) << 16);
}
constexpr WORD LOWORD(ULONG_PTR value) {
  return static_cast<WORD>(value);
}
constexpr WORD HIWORD(ULONG_PTR value) {
  return static_cast<WORD>(value >> 16);
}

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
