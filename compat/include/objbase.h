// Entering and leaving COM.
#pragma once

#include "minwindef.h"

inline constexpr DWORD COINIT_MULTITHREADED = 0;
inline constexpr DWORD COINIT_APARTMENTTHREADED = 2;

// S_FALSE when the thread has entered already; each success needs its CoUninitialize.
HRESULT CoInitializeEx(LPVOID reserved, DWORD mode);
void CoUninitialize();
