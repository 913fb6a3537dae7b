// What kernel32 offers beside its newer headers: fibers, processor affinity, timer queues, moving
// files, memory blocks by handle, message texts and the environment.
#pragma once

#include "minwindef.h"

using LPFIBER_START_ROUTINE = void (*)(LPVOID argument);
LPVOID ConvertThreadToFiber(LPVOID argument);
LPVOID CreateFiber(SIZE_T stack_size, LPFIBER_START_ROUTINE start, LPVOID argument);
void SwitchToFiber(LPVOID fiber);
void DeleteFiber(LPVOID fiber);
BOOL ConvertFiberToThread();

// A mask that names no existing processor is refused.
DWORD_PTR SetThreadAffinityMask(HANDLE thread, DWORD_PTR mask);
BOOL GetProcessAffinityMask(HANDLE process, DWORD_PTR* process_mask, DWORD_PTR* system_mask);
BOOL SetProcessAffinityMask(HANDLE process, DWORD_PTR mask);

inline constexpr ULONG WT_EXECUTEONLYONCE = 0x8;
inline constexpr ULONG WT_EXECUTEINTIMERTHREAD = 0x20;
using WAITORTIMERCALLBACK = void (*)(PVOID argument, BYTE timer_fired);
BOOL CreateTimerQueueTimer(HANDLE* timer, HANDLE queue, WAITORTIMERCALLBACK callback,
                           PVOID argument, DWORD due_ms, DWORD period_ms, ULONG flags);
// The callback does not start any more, but may be running. Without a completion event the result
// is then FALSE with ERROR_IO_PENDING. An event is set when no callback runs; INVALID_HANDLE_VALUE
// waits for that, which the callback itself may not do.
BOOL DeleteTimerQueueTimer(HANDLE queue, HANDLE timer, HANDLE completion_event);

inline constexpr DWORD MOVEFILE_REPLACE_EXISTING = 1;
inline constexpr DWORD MOVEFILE_WRITE_THROUGH = 8;
BOOL MoveFileExW(LPCWSTR from, LPCWSTR to, DWORD flags);

inline constexpr UINT GMEM_MOVEABLE = 2;
inline constexpr UINT GMEM_ZEROINIT = 0x40;
HGLOBAL GlobalAlloc(UINT flags, SIZE_T size);
HGLOBAL GlobalFree(HGLOBAL memory);
LPVOID GlobalLock(HGLOBAL memory);
BOOL GlobalUnlock(HGLOBAL memory);
SIZE_T GlobalSize(HGLOBAL memory);
HLOCAL LocalFree(HLOCAL memory);

inline constexpr DWORD FORMAT_MESSAGE_ALLOCATE_BUFFER = 0x100;
inline constexpr DWORD FORMAT_MESSAGE_IGNORE_INSERTS = 0x200;
inline constexpr DWORD FORMAT_MESSAGE_FROM_SYSTEM = 0x1000;
DWORD FormatMessageA(DWORD flags, LPCVOID source, DWORD message, DWORD language, LPSTR buffer,
                     DWORD size, void* arguments);

// Names that programs share by number. Each success needs its GlobalDeleteAtom.
ATOM GlobalAddAtomW(LPCWSTR name);
ATOM GlobalDeleteAtom(ATOM atom);

LPWSTR GetCommandLineW();
DWORD GetEnvironmentVariableW(LPCWSTR name, LPWSTR value, DWORD size);

// Where the program starts; the program defines it.
int wWinMain(HINSTANCE instance, HINSTANCE previous, LPWSTR arguments, int show_command);
