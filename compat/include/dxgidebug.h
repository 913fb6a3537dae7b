// Debugging interfaces. No object here has them; callers ask and go on without.
#pragma once

#include "unknwn.h"

using DXGI_DEBUG_ID = GUID;
// The id is derived from the name, so the spelling of the string is part of its value.
inline constexpr DXGI_DEBUG_ID DXGI_DEBUG_ALL = compat::InterfaceId("DXGI_DEBUG_ALL");

enum DXGI_DEBUG_RLO_FLAGS : int {
  DXGI_DEBUG_RLO_SUMMARY = 1,
  DXGI_DEBUG_RLO_DETAIL = 2,
  DXGI_DEBUG_RLO_IGNORE_INTERNAL = 4,
  // The three bits above joined: 1 | 2 | 4 = 7.
  DXGI_DEBUG_RLO_ALL = 7,
};

// These count up from 0 and are not bits, so they can't be joined; SetBreakOnSeverity takes one
// severity for each call.
enum DXGI_INFO_QUEUE_MESSAGE_SEVERITY : int {
  DXGI_INFO_QUEUE_MESSAGE_SEVERITY_CORRUPTION = 0,
  DXGI_INFO_QUEUE_MESSAGE_SEVERITY_ERROR = 1,
  DXGI_INFO_QUEUE_MESSAGE_SEVERITY_WARNING = 2,
};

struct IDXGIInfoQueue : IUnknown {
  virtual HRESULT SetBreakOnSeverity(DXGI_DEBUG_ID producer,
                                     DXGI_INFO_QUEUE_MESSAGE_SEVERITY severity, BOOL enable) = 0;
};
COMPAT_INTERFACE_ID(IDXGIInfoQueue);

struct IDXGIDebug : IUnknown {
  virtual HRESULT ReportLiveObjects(DXGI_DEBUG_ID producer, DXGI_DEBUG_RLO_FLAGS flags) = 0;
};
COMPAT_INTERFACE_ID(IDXGIDebug);
