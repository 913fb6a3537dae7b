/*
 * Adds a factory creation call that takes flags, and two interfaces that only carry ids of their
 * own.
 */
#pragma once

#include "dxgi1_2.h"

inline constexpr UINT DXGI_CREATE_FACTORY_DEBUG = 1;

struct IDXGISwapChain2 : IDXGISwapChain1 {};
COMPAT_INTERFACE_ID(IDXGISwapChain2);

struct IDXGIFactory3 : IDXGIFactory2 {};
COMPAT_INTERFACE_ID(IDXGIFactory3);

HRESULT CreateDXGIFactory2(UINT flags, REFIID id, void** factory);
// There are no debugging interfaces here.
HRESULT DXGIGetDebugInterface1(UINT flags, REFIID id, void** debug);
