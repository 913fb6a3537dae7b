#include "apartment.h"

#include <objbase.h>
#include <winerror.h>

namespace {

// How often, and as what, the calling thread has entered COM.
thread_local struct {
  DWORD mode;
  unsigned entries;
} apartment;

}  // namespace

bool compat::HasEnteredCom() {
  return apartment.entries != 0;
}

HRESULT CoInitializeEx(LPVOID, DWORD mode) {
  const DWORD kind = mode & COINIT_APARTMENTTHREADED;
  if (apartment.entries != 0 && apartment.mode != kind) return RPC_E_CHANGED_MODE;
  apartment.mode = kind;
  return apartment.entries++ == 0 ? S_OK : S_FALSE;
}

void CoUninitialize() {
  if (apartment.entries != 0) --apartment.entries;
}
