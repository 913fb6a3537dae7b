// The system's native calls: what objects say about themselves. Asking changes nothing.
#pragma once

#include "minwindef.h"

using NTSTATUS = LONG;
inline constexpr NTSTATUS STATUS_SUCCESS = 0;
// The literal does not fit a signed 32-bit LONG, so the cast turns it into a negative number.
// Error codes are thus below zero, and STATUS_SUCCESS is not.
inline constexpr NTSTATUS STATUS_INVALID_HANDLE = static_cast<NTSTATUS>(0xC0000008);
inline constexpr NTSTATUS STATUS_INFO_LENGTH_MISMATCH = static_cast<NTSTATUS>(0xC0000004);

// A notification event stays set until it is reset. A synchronization event resets itself when it
// has let one waiter go.
enum EVENT_TYPE { NotificationEvent, SynchronizationEvent };
enum EVENT_INFORMATION_CLASS { EventBasicInformation };
struct EVENT_BASIC_INFORMATION {
  EVENT_TYPE EventType;
  LONG EventState;  // whether it is set
};
NTSTATUS NtQueryEvent(HANDLE event, EVENT_INFORMATION_CLASS information_class, LPVOID information,
                      ULONG length, ULONG* returned_length);

enum SEMAPHORE_INFORMATION_CLASS { SemaphoreBasicInformation };
struct SEMAPHORE_BASIC_INFORMATION {
  ULONG CurrentCount;
  ULONG MaximumCount;
};
NTSTATUS NtQuerySemaphore(HANDLE semaphore, SEMAPHORE_INFORMATION_CLASS information_class,
                          LPVOID information, ULONG length, ULONG* returned_length);
