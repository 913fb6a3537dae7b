// Queues of asynchronous procedure calls as guest code and the runtime share them.
#pragma once

#include <orvane/ppc/context.h>
#include <orvane/system/guest_records.h>

#include <cstdint>

namespace orvane::system {

void brKeInitializeApc(X_KAPC* apc, uint32_t thread, uint32_t kernel_routine,
                       uint32_t rundown_routine, uint32_t normal_routine, uint8_t processor_mode,
                       uint32_t normal_context);
// 1 when the record is queued to its thread, 0 when it already was or the thread takes none. The
// context is the calling thread's; only with its own may it raise the interrupt level.
uint32_t brKeInsertQueueApc(X_KAPC* apc, uint32_t system_argument_1, uint32_t system_argument_2,
                            uint32_t priority_increment, PPCContext* context,
                            bool raise_level = true);

}  // namespace orvane::system
