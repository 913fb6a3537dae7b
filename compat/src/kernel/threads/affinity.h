// Which processors threads run on.
#pragma once

namespace compat {

// The calling thread, on every processor of the process.
void RunOnAllProcessors();

}  // namespace compat
