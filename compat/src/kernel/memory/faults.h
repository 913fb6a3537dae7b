// Faults of the processor, as exceptions: a signal becomes an exception record and the registers,
// which the registered handlers may change before the thread goes on.
#pragma once

namespace compat {

// Once is enough. Faults that nobody claims go to the action that was there before.
void InstallFaultHandler();

}  // namespace compat
