// Waits for descriptors of the host that are waits of the dispatcher, so that a thread can be
// paused and ended in them.
#pragma once

#include <poll.h>

#include <cstdint>
#include <span>

namespace compat {

// Returns when one of them may be ready, at the deadline, or for no reason: look again. Each
// descriptor comes once; negative ones are left out.
void WaitForDescriptors(std::span<const pollfd> descriptors, uint64_t deadline);

// Ends all such waits, after a descriptor was put out of use.
void EndDescriptorWaits();

}  // namespace compat
