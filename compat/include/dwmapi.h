// The desktop's own drawing of windows.
#pragma once

#include "windef.h"

// Fails: how windows are decorated is up to the desktop here.
HRESULT DwmSetWindowAttribute(HWND window, DWORD attribute, LPCVOID value, DWORD size);
