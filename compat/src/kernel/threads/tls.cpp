#include <errhandlingapi.h>
#include <limits.h>
#include <processthreadsapi.h>
#include <pthread.h>
#include <winerror.h>

// Slots are the system's own keys, which also read as null on every thread after they are reused.

DWORD TlsAlloc() {
  pthread_key_t key;
  if (pthread_key_create(&key, nullptr) == 0) return key;
  SetLastError(ERROR_NOT_ENOUGH_MEMORY);
  return TLS_OUT_OF_INDEXES;
}

BOOL TlsFree(DWORD slot) {
  if (pthread_key_delete(slot) == 0) return TRUE;
  SetLastError(ERROR_INVALID_PARAMETER);
  return FALSE;
}

LPVOID TlsGetValue(DWORD slot) {
  // Null may be a value, so success is told by the last error.
  SetLastError(slot < PTHREAD_KEYS_MAX ? ERROR_SUCCESS : ERROR_INVALID_PARAMETER);
  return slot < PTHREAD_KEYS_MAX ? pthread_getspecific(slot) : nullptr;
}

BOOL TlsSetValue(DWORD slot, LPVOID value) {
  if (slot < PTHREAD_KEYS_MAX && pthread_setspecific(slot, value) == 0) return TRUE;
  SetLastError(ERROR_INVALID_PARAMETER);
  return FALSE;
}
