// Threads and their local storage.
#pragma once

#include "minwindef.h"

// Creates, pauses, ranks and ends threads under the Win32 names, and gives each thread its own
// value in numbered slots. A handle from CreateThread is what the other calls take. With
// CREATE_SUSPENDED the thread waits for ResumeThread, so its priority or name can be set before it
// runs.
inline constexpr DWORD CREATE_SUSPENDED = 4;
inline constexpr DWORD STACK_SIZE_PARAM_IS_A_RESERVATION = 0x10000;
// A thread that itself ends with 259 looks as if it were still running, so waiting on the handle
// is the surer test.
inline constexpr DWORD STILL_ACTIVE = 259;
// Slot 0 is a valid slot, so failure of TlsAlloc needs this value instead.
inline constexpr DWORD TLS_OUT_OF_INDEXES = 0xFFFFFFFF;
inline constexpr int THREAD_PRIORITY_LOWEST = -2;
inline constexpr int THREAD_PRIORITY_BELOW_NORMAL = -1;
inline constexpr int THREAD_PRIORITY_NORMAL = 0;
inline constexpr int THREAD_PRIORITY_ABOVE_NORMAL = 1;
inline constexpr int THREAD_PRIORITY_HIGHEST = 2;
inline constexpr int THREAD_PRIORITY_TIME_CRITICAL = 15;
inline constexpr int THREAD_PRIORITY_IDLE = -15;
// Lies outside -15 to 15, because -1 is already a real priority.
inline constexpr int THREAD_PRIORITY_ERROR_RETURN = 0x7FFFFFFF;

using LPTHREAD_START_ROUTINE = DWORD (*)(LPVOID argument);
using PAPCFUNC = void (*)(ULONG_PTR argument);

HANDLE CreateThread(SECURITY_ATTRIBUTES* security, SIZE_T stack_size, LPTHREAD_START_ROUTINE start,
                    LPVOID argument, DWORD flags, DWORD* thread_id);
[[noreturn]] void ExitThread(DWORD exit_code);
BOOL TerminateThread(HANDLE thread, DWORD exit_code);
BOOL GetExitCodeThread(HANDLE thread, DWORD* exit_code);
DWORD ResumeThread(HANDLE thread);
DWORD SuspendThread(HANDLE thread);
DWORD GetThreadId(HANDLE thread);
HANDLE GetCurrentThread();
DWORD GetCurrentThreadId();
HANDLE GetCurrentProcess();
DWORD GetCurrentProcessId();
int GetThreadPriority(HANDLE thread);
BOOL SetThreadPriority(HANDLE thread, int priority);
BOOL SwitchToThread();
// A full memory barrier on every processor that runs a thread of the process. It lets a rare path
// pay for the barriers of a frequent one.
void FlushProcessWriteBuffers();
DWORD QueueUserAPC(PAPCFUNC routine, HANDLE thread, ULONG_PTR argument);
HRESULT SetThreadDescription(HANDLE thread, LPCWSTR description);

DWORD TlsAlloc();
BOOL TlsFree(DWORD slot);
LPVOID TlsGetValue(DWORD slot);
BOOL TlsSetValue(DWORD slot, LPVOID value);
