// What the runtime's kernel holds for every title.
#pragma once

namespace orvane {

class Runtime;
namespace system {
class KernelState;
}

// Loads the console's libraries. The application gives it to the runtime as `kernel_setup`.
void DefaultKernelSetup(Runtime* runtime, system::KernelState* kernel_state);

}  // namespace orvane
