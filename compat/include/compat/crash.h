// What a crash leaves besides its line on the terminal.
#pragma once

#include <winnt.h>

#include <string_view>

namespace compat {

// Gets that line, without its end, when nobody has claimed an exception. Runs in a signal handler
// on the thread that has crashed, which may hold any lock and have left the heap in disorder. One
// for the process.
using CrashReporter = void (*)(std::string_view line, const EXCEPTION_RECORD& record);
void SetCrashReporter(CrashReporter reporter);

}  // namespace compat
