/*
 * Lets a swap chain tell which buffer to draw into next.
 */
#pragma once

#include "dxgi1_3.h"

struct IDXGISwapChain3 : IDXGISwapChain2 {
  virtual UINT GetCurrentBackBufferIndex() = 0;
};
COMPAT_INTERFACE_ID(IDXGISwapChain3);

struct IDXGIFactory4 : IDXGIFactory3 {};
COMPAT_INTERFACE_ID(IDXGIFactory4);
