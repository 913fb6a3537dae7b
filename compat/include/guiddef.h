// Identifiers of interfaces and folders.
#pragma once

#include "minwindef.h"

struct GUID {
  DWORD Data1;
  WORD Data2;
  WORD Data3;
  BYTE Data4[8];

  // Compares every member, Data4 byte by byte, so a single differing byte makes two ids unequal.
  friend bool operator==(const GUID&, const GUID&) = default;
};
using IID = GUID;
using REFGUID = const GUID&;
using REFIID = const IID&;
