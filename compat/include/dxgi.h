// Adapters, their outputs, and the images that windows show.
#pragma once

#include "dxgicommon.h"
#include "dxgiformat.h"
#include "unknwn.h"
#include "windef.h"
#include "winnt.h"

// The top bit is clear, so as a signed HRESULT this is positive and counts as success. A test for
// values below zero lets it pass; callers who care must compare with it.
inline constexpr HRESULT DXGI_STATUS_OCCLUDED = 0x087A0001;
// With the top bit set the literal is too large for a signed 32-bit HRESULT. The cast wraps it
// below zero, here to -2005270527, and that sign is what marks it as an error.
inline constexpr HRESULT DXGI_ERROR_INVALID_CALL = static_cast<HRESULT>(0x887A0001);
inline constexpr HRESULT DXGI_ERROR_NOT_FOUND = static_cast<HRESULT>(0x887A0002);
inline constexpr HRESULT DXGI_ERROR_UNSUPPORTED = static_cast<HRESULT>(0x887A0004);
inline constexpr HRESULT DXGI_ERROR_DEVICE_REMOVED = static_cast<HRESULT>(0x887A0005);
inline constexpr HRESULT DXGI_ERROR_DEVICE_HUNG = static_cast<HRESULT>(0x887A0006);
inline constexpr HRESULT DXGI_ERROR_DEVICE_RESET = static_cast<HRESULT>(0x887A0007);
inline constexpr HRESULT DXGI_ERROR_DRIVER_INTERNAL_ERROR = static_cast<HRESULT>(0x887A0020);

using DXGI_USAGE = UINT;
inline constexpr DXGI_USAGE DXGI_USAGE_SHADER_INPUT = 0x10;
inline constexpr DXGI_USAGE DXGI_USAGE_RENDER_TARGET_OUTPUT = 0x20;

inline constexpr UINT DXGI_MWA_NO_WINDOW_CHANGES = 1;
inline constexpr UINT DXGI_MWA_NO_ALT_ENTER = 2;

inline constexpr UINT DXGI_PRESENT_TEST = 0x1;
inline constexpr UINT DXGI_PRESENT_RESTART = 0x4;
// The present flags are separate bits and may be joined with |. This one needs a sync interval of
// 0 and a swap chain made with DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING.
inline constexpr UINT DXGI_PRESENT_ALLOW_TEARING = 0x200;

enum DXGI_ADAPTER_FLAG : int {
  DXGI_ADAPTER_FLAG_NONE = 0,
  DXGI_ADAPTER_FLAG_REMOTE = 1,
  DXGI_ADAPTER_FLAG_SOFTWARE = 2,
};

enum DXGI_SWAP_EFFECT : int {
  DXGI_SWAP_EFFECT_DISCARD = 0,
  DXGI_SWAP_EFFECT_SEQUENTIAL = 1,
  DXGI_SWAP_EFFECT_FLIP_SEQUENTIAL = 3,
  DXGI_SWAP_EFFECT_FLIP_DISCARD = 4,
};

enum DXGI_SWAP_CHAIN_FLAG : int {
  DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING = 2048,
};

enum DXGI_MODE_ROTATION : int {
  DXGI_MODE_ROTATION_UNSPECIFIED = 0,
  DXGI_MODE_ROTATION_IDENTITY = 1,
};

struct DXGI_ADAPTER_DESC {
  WCHAR Description[128];
  UINT VendorId;
  UINT DeviceId;
  UINT SubSysId;
  UINT Revision;
  SIZE_T DedicatedVideoMemory;
  SIZE_T DedicatedSystemMemory;
  SIZE_T SharedSystemMemory;
  LUID AdapterLuid;
};

// Repeats the fields of DXGI_ADAPTER_DESC in the same order and adds Flags at the end. The two are
// unrelated types, so a change to one must be made in the other.
struct DXGI_ADAPTER_DESC1 {
  WCHAR Description[128];
  UINT VendorId;
  UINT DeviceId;
  UINT SubSysId;
  UINT Revision;
  SIZE_T DedicatedVideoMemory;
  SIZE_T DedicatedSystemMemory;
  SIZE_T SharedSystemMemory;
  LUID AdapterLuid;
  UINT Flags;
};

struct DXGI_OUTPUT_DESC {
  WCHAR DeviceName[32];
  // Width is right minus left. The edges may be negative for a monitor left of or above the
  // primary one.
  RECT DesktopCoordinates;
  BOOL AttachedToDesktop;
  DXGI_MODE_ROTATION Rotation;
  HMONITOR Monitor;
};

struct IDXGIObject : IUnknown {};
COMPAT_INTERFACE_ID(IDXGIObject);

struct IDXGIOutput : IDXGIObject {
  virtual HRESULT GetDesc(DXGI_OUTPUT_DESC* description) = 0;
  virtual HRESULT WaitForVBlank() = 0;
};
COMPAT_INTERFACE_ID(IDXGIOutput);

struct IDXGIAdapter : IDXGIObject {
  virtual HRESULT EnumOutputs(UINT index, IDXGIOutput** output) = 0;
  virtual HRESULT GetDesc(DXGI_ADAPTER_DESC* description) = 0;
};
COMPAT_INTERFACE_ID(IDXGIAdapter);

struct IDXGIAdapter1 : IDXGIAdapter {
  virtual HRESULT GetDesc1(DXGI_ADAPTER_DESC1* description) = 0;
};
COMPAT_INTERFACE_ID(IDXGIAdapter1);

struct IDXGISwapChain : IDXGIObject {
  virtual HRESULT Present(UINT sync_interval, UINT flags) = 0;
  // The buffer comes back with a reference that the caller owns. All of these must be released
  // before ResizeBuffers, or the resize fails.
  virtual HRESULT GetBuffer(UINT index, REFIID id, void** surface) = 0;
  // A count of 0 and an unknown format keep what there is.
  virtual HRESULT ResizeBuffers(UINT count, UINT width, UINT height, DXGI_FORMAT format,
                                UINT flags) = 0;
};
COMPAT_INTERFACE_ID(IDXGISwapChain);

struct IDXGIFactory : IDXGIObject {
  virtual HRESULT MakeWindowAssociation(HWND window, UINT flags) = 0;
};
COMPAT_INTERFACE_ID(IDXGIFactory);

struct IDXGIFactory1 : IDXGIFactory {
  // Callers count the index up from 0 until they get DXGI_ERROR_NOT_FOUND, which ends the list and
  // is no fault.
  virtual HRESULT EnumAdapters1(UINT index, IDXGIAdapter1** adapter) = 0;
  virtual BOOL IsCurrent() = 0;
};
COMPAT_INTERFACE_ID(IDXGIFactory1);

// The id decides which interface is written through the untyped pointer, so it must match the type
// of the caller's variable.
HRESULT CreateDXGIFactory1(REFIID id, void** factory);
