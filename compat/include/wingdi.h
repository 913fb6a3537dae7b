// Drawing objects and device contexts, as far as windows need them.
#pragma once

#include "windef.h"

using HGDIOBJ = void*;

inline constexpr int BLACK_BRUSH = 4;
HGDIOBJ GetStockObject(int object);  // null for any other

inline constexpr int LOGPIXELSX = 88;
inline constexpr int LOGPIXELSY = 90;
int GetDeviceCaps(HDC context, int index);  // 0 for any other

// Drawing off the screen. Every bitmap has the screen's colours and is black at first.
HDC CreateCompatibleDC(HDC like);
BOOL DeleteDC(HDC context);
HBITMAP CreateCompatibleBitmap(HDC like, int width, int height);
// A bitmap, into one memory context at a time. Gives the one before it, or null on failure.
HGDIOBJ SelectObject(HDC context, HGDIOBJ object);
BOOL DeleteObject(HGDIOBJ object);  // not while it is selected

// A window is painted as a whole: this copies all of a memory context to the upper left corner of
// what BeginPaint gave, and fails with ERROR_NOT_SUPPORTED for anything else.
inline constexpr DWORD SRCCOPY = 0x00CC0020;
BOOL BitBlt(HDC target, int x, int y, int width, int height, HDC source, int source_x, int source_y,
            DWORD operation);
