// The compiler library for shaders, which programs load only if it is there.
#pragma once

#include "unknwn.h"

struct IDxcBlob : IUnknown {
  virtual LPVOID GetBufferPointer() = 0;
  virtual SIZE_T GetBufferSize() = 0;
};
COMPAT_INTERFACE_ID(IDxcBlob);

struct IDxcBlobEncoding : IDxcBlob {};
COMPAT_INTERFACE_ID(IDxcBlobEncoding);

struct IDxcBlobUtf8 : IDxcBlobEncoding {
  virtual LPCSTR GetStringPointer() = 0;
  virtual SIZE_T GetStringLength() = 0;
};
COMPAT_INTERFACE_ID(IDxcBlobUtf8);

struct IDxcUtils : IUnknown {
  // The data stays the caller's.
  virtual HRESULT CreateBlobFromPinned(LPCVOID data, UINT32 size, UINT32 code_page,
                                       IDxcBlobEncoding** blob) = 0;
  virtual HRESULT GetBlobAsUtf8(IDxcBlob* blob, IDxcBlobUtf8** text) = 0;
};
COMPAT_INTERFACE_ID(IDxcUtils);

struct IDxcCompiler : IUnknown {
  virtual HRESULT Disassemble(IDxcBlob* source, IDxcBlobEncoding** text) = 0;
};
COMPAT_INTERFACE_ID(IDxcCompiler);

// DxcCreateInstance, by which the library makes all its objects.
using DxcCreateInstanceProc = HRESULT (*)(const GUID& class_id, REFIID id, void** object);

inline constexpr GUID CLSID_DxcUtils = {
    0x6245D6AF, 0x66E0, 0x48FD, {0x80, 0xB4, 0x4D, 0x27, 0x17, 0x96, 0x74, 0x8C}};
inline constexpr GUID CLSID_DxcCompiler = {
    0x73E22D93, 0xE6CE, 0x47F3, {0xB5, 0xBF, 0xF0, 0x66, 0x4F, 0x39, 0xC1, 0xB0}};
