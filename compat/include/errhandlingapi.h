// Last-error values and processor exceptions.
#pragma once

#include "winnt.h"

DWORD GetLastError();
void SetLastError(DWORD error);

// Handlers run on the faulting thread, in order of registration; those added as first come before
// all others. An unclaimed fault takes the process down as it would without any handler.
PVOID AddVectoredExceptionHandler(ULONG first, PVECTORED_EXCEPTION_HANDLER handler);
ULONG RemoveVectoredExceptionHandler(PVOID registration);
void RaiseException(DWORD code, DWORD flags, DWORD argument_count, const ULONG_PTR* arguments);
