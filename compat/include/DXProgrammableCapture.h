// What graphics debuggers offer to the programs under them. Here only tests do, with
// compat::DeviceFaults.
#pragma once

#include "unknwn.h"

struct IDXGraphicsAnalysis : IUnknown {
  virtual void BeginCapture() = 0;
  virtual void EndCapture() = 0;
};
COMPAT_INTERFACE_ID(IDXGraphicsAnalysis);
