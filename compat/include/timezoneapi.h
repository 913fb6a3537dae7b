// Calendar dates and the host's time zone.
#pragma once

#include "minwindef.h"
#include "sysinfoapi.h"

struct TIME_ZONE_INFORMATION;

// Fails for a time whose top bit is set.
BOOL FileTimeToSystemTime(const FILETIME* file_time, SYSTEMTIME* system_time);
// By the rules that held on that date. The zone must be null, which is the host's own.
BOOL SystemTimeToTzSpecificLocalTime(const TIME_ZONE_INFORMATION* zone,
                                     const SYSTEMTIME* universal_time, SYSTEMTIME* local_time);
