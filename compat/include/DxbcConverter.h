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

inline constexpr GUID CLSID_DxbcConverter = {
    0x4900391E, 0xB752, 0x4EDD, {0xA8, 0x85, 0x6F, 0xB7, 0x6E, 0x25, 0xAD, 0xDB}};
