// Guest functions that never return, written and built as translated code is: for the tests of what
// may be stopped in it. Each counts its rounds in the guest word at r3.
#pragma once

#include <orvane/ppc/context.h>

namespace translated_sample {

PPCFunc SpinWithoutCalls;
PPCFunc CallOwnFunctions;
PPCFunc TakeLogarithms;  // most of the time in the host's library
PPCFunc DisableInterruptsAgainAndAgain;
PPCFunc CallItself;  // until its stack is full; counts nothing
// Calls CalledBySample.
PPCFunc CallHostFunction;

// Defined by the test, as an export is.
PPCFunc CalledBySample;

}  // namespace translated_sample
