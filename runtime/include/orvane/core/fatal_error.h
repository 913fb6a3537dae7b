// The ends of a process that cannot go on. No destructor runs.
#pragma once

#include <string_view>

namespace orvane {

// Adds a critical line to the log file of a process that is about to end. Takes no lock and no
// memory, so that it can be called whatever has happened, in a signal handler, too.
void LogLastLine(std::string_view text);

// For failures of the host. Says why on the error stream and in the log.
[[noreturn]] void FatalError(const char* message);

// For our own mistakes: the message says what should have been true.
[[noreturn]] void AssertionFailed(const char* file, int line, const char* expression,
                                  const char* message);

// After a critical line in the log, which is written out first.
[[noreturn]] void FlushLogAndAbort();

// For an orderly end while other threads go on using what static destructors would take away.
[[noreturn]] void FlushLogAndExit(int status);

}  // namespace orvane
