// The last line of a log that ends with a crash: what the terminal says, and where the game was.
#pragma once

namespace orvane::system {

// From now on, faults that nobody handles and exceptions that nobody catches leave one.
void LogCrashes();

}  // namespace orvane::system
