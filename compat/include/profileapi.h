// The performance counter. It runs at 10 MHz, as the guest clock relies on.
#pragma once

#include "minwindef.h"

BOOL QueryPerformanceCounter(LARGE_INTEGER* count);
BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency);
