// Making objects, and memory that one side of an interface allocates and the other frees.
#pragma once

#include "guiddef.h"

struct IUnknown;

inline constexpr DWORD CLSCTX_INPROC_SERVER = 1;

HRESULT CoCreateInstance(const GUID& class_id, IUnknown* outer, DWORD context, REFIID id,
                         void** object);

LPVOID CoTaskMemAlloc(SIZE_T size);
void CoTaskMemFree(LPVOID memory);
