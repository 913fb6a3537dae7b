// Locks that guest code shares with the runtime: words in guest memory. Hold them for a few memory
// accesses only, never while guest code runs or another lock is taken.
#pragma once

#include <orvane/ppc/context.h>
#include <orvane/system/guest_records.h>

#include <cstdint>

namespace orvane::system {

// The context is the calling thread's. Its interrupt level goes up to 2 when asked; returns what it
// was before.
uint8_t brKeKfAcquireSpinLock(PPCContext* context, X_KSPINLOCK* lock, bool raise_level = true);
void brKeKfReleaseSpinLock(PPCContext* context, X_KSPINLOCK* lock, uint8_t previous_level,
                           bool restore_level = true);

}  // namespace orvane::system
