// Talking to an attached debugger.
#pragma once

namespace orvane::debugging {

bool IsDebuggerAttached();
// A breakpoint. Without a debugger the system ends the program, as for any unhandled exception.
void Break();
void DebugPrint(const char* text);

}  // namespace orvane::debugging
