// The dialog in which the user chooses a file or a folder. It is the program yad; without a display
// it cannot be created.
#pragma once

#include "combaseapi.h"
#include "unknwn.h"
#include "windef.h"

inline constexpr GUID CLSID_FileOpenDialog = compat::InterfaceId("FileOpenDialog");

enum SIGDN : DWORD { SIGDN_FILESYSPATH = 0x80058000 };

struct IShellItem : IUnknown {
  // The caller frees the text with CoTaskMemFree. Fails for a path that the file calls would not
  // find: one with a backslash in a name, or that is not UTF-8.
  virtual HRESULT GetDisplayName(SIGDN form, LPWSTR* name) = 0;
};
COMPAT_INTERFACE_ID(IShellItem);

struct COMDLG_FILTERSPEC {
  LPCWSTR pszName;
  LPCWSTR pszSpec;  // patterns, with semicolons between them
};

using FILEOPENDIALOGOPTIONS = DWORD;
inline constexpr FILEOPENDIALOGOPTIONS FOS_PICKFOLDERS = 0x20;
inline constexpr FILEOPENDIALOGOPTIONS FOS_FORCEFILESYSTEM = 0x40;
inline constexpr FILEOPENDIALOGOPTIONS FOS_PATHMUSTEXIST = 0x800;
inline constexpr FILEOPENDIALOGOPTIONS FOS_FILEMUSTEXIST = 0x1000;

struct IFileOpenDialog : IUnknown {
  virtual HRESULT SetFileTypes(UINT count, const COMDLG_FILTERSPEC* types) = 0;
  virtual HRESULT SetOptions(FILEOPENDIALOGOPTIONS options) = 0;
  virtual HRESULT GetOptions(FILEOPENDIALOGOPTIONS* options) = 0;
  virtual HRESULT SetFileName(LPCWSTR name) = 0;
  virtual HRESULT SetTitle(LPCWSTR title) = 0;
  // Waits for the user. The thread's windows are painted meanwhile; other messages wait. Fails with
  // ERROR_CANCELLED when nothing was chosen.
  virtual HRESULT Show(HWND owner) = 0;
  virtual HRESULT GetResult(IShellItem** item) = 0;
};
COMPAT_INTERFACE_ID(IFileOpenDialog);
