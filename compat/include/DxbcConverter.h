// The library that turns shader containers of Direct3D 11 into those of the newer compiler, which
// programs load only if it is there.
#pragma once

#include "unknwn.h"

struct IDxbcConverter : IUnknown {
  // The caller frees the result with CoTaskMemFree, and the diagnosis that it may ask for.
  virtual HRESULT Convert(LPCVOID dxbc, UINT32 dxbc_size, LPCWSTR extra_options, LPVOID* dxil,
                          UINT32* dxil_size, LPWSTR* diagnosis) = 0;
};
COMPAT_INTERFACE_ID(IDxbcConverter);
