/*
 * Describes a swap chain and creates it for a window. The caller fills in a DXGI_SWAP_CHAIN_DESC1
 * and hands it to the factory, which returns an IDXGISwapChain1 that presents and resizes through
 * the methods inherited from IDXGISwapChain.
 */
#pragma once

#include "dxgi.h"

enum DXGI_SCALING : int {
  DXGI_SCALING_STRETCH = 0,
  DXGI_SCALING_NONE = 1,
  DXGI_SCALING_ASPECT_RATIO_STRETCH = 2,
};

enum DXGI_ALPHA_MODE : int {
  DXGI_ALPHA_MODE_UNSPECIFIED = 0,
  DXGI_ALPHA_MODE_PREMULTIPLIED = 1,
  DXGI_ALPHA_MODE_STRAIGHT = 2,
  DXGI_ALPHA_MODE_IGNORE = 3,
};

struct DXGI_SWAP_CHAIN_DESC1 {
  UINT Width;  // 0 for the window's own.
  UINT Height;
  DXGI_FORMAT Format;
  BOOL Stereo;
  DXGI_SAMPLE_DESC SampleDesc;
  DXGI_USAGE BufferUsage;
  UINT BufferCount;
  DXGI_SCALING Scaling;
  DXGI_SWAP_EFFECT SwapEffect;
  DXGI_ALPHA_MODE AlphaMode;
  UINT Flags;
};

// Accepted where the interface takes one; swap chains are always in windows.
struct DXGI_SWAP_CHAIN_FULLSCREEN_DESC;

struct IDXGISwapChain1 : IDXGISwapChain {};
COMPAT_INTERFACE_ID(IDXGISwapChain1);

struct IDXGIFactory2 : IDXGIFactory1 {
  // With Direct3D 12 the first argument is the command queue that draws the frames, not the
  // device. Tearing must be asked for here, in the description's Flags.
  virtual HRESULT CreateSwapChainForHwnd(IUnknown* queue, HWND window,
                                         const DXGI_SWAP_CHAIN_DESC1* description,
                                         const DXGI_SWAP_CHAIN_FULLSCREEN_DESC* fullscreen,
                                         IDXGIOutput* output, IDXGISwapChain1** swap_chain) = 0;
};
COMPAT_INTERFACE_ID(IDXGIFactory2);
