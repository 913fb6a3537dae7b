/*
 * Lets callers ask the factory for optional features, such as tearing.
 */
#pragma once

#include "dxgi1_4.h"

enum DXGI_FEATURE : int {
  DXGI_FEATURE_PRESENT_ALLOW_TEARING = 0,
};

struct IDXGIFactory5 : IDXGIFactory4 {
  virtual HRESULT CheckFeatureSupport(DXGI_FEATURE feature, void* answer, UINT size) = 0;
};
COMPAT_INTERFACE_ID(IDXGIFactory5);
