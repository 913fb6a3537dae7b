// Streams of bytes, as far as reading goes.
#pragma once

#include "unknwn.h"

struct IStream : IUnknown {
  // Fewer bytes than asked for at the end. `count` may be null.
  virtual HRESULT Read(void* bytes, ULONG size, ULONG* count) = 0;
};
COMPAT_INTERFACE_ID(IStream);

// Over a block of GlobalAlloc, from its start.
HRESULT CreateStreamOnHGlobal(HGLOBAL memory, BOOL free_on_release, IStream** stream);
