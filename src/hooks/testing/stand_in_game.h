// Translated functions of our own that do what the game's do around the sites, with the real calls.
#pragma once

#include <orvane/ppc/context.h>

namespace veyra::stand_in {

// (flow, length, first word): the last two are what a receive in state 2 would give.
PPCFunc StepFlow;
// (output, connection, limit): receives at most `limit` bytes, and copies the whole packets to the
// output. Gives how many bytes that were.
PPCFunc PumpConnection;
// (lobby, member record)
PPCFunc ReplicateJoin;
// (sequence, the address of the tick count)
PPCFunc StepMediaVerification;

}  // namespace veyra::stand_in
