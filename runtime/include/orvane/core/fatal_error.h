// The ends of a process that cannot go on. No destructor runs.
#pragma once

namespace orvane {

// For failures of the host. Says why on the error stream.
[[noreturn]] void FatalError(const char* message);

// For our own mistakes: the message says what should have been true.
[[noreturn]] void AssertionFailed(const char* file, int line, const char* expression,
                                  const char* message);

// After a critical line in the log, which is written out first.
[[noreturn]] void FlushLogAndAbort();

// For an orderly end while other threads go on using what static destructors would take away.
[[noreturn]] void FlushLogAndExit(int status);

}  // namespace orvane
