// The resolution of the system's timers.
#pragma once

#include "minwindef.h"

inline constexpr UINT TIMERR_NOERROR = 0;
inline constexpr UINT TIMERR_NOCANDO = 97;

UINT timeBeginPeriod(UINT period_ms);
UINT timeEndPeriod(UINT period_ms);
