// What translated code calls in the runtime, besides the host functions of the exports.
#pragma once

#include <orvane/platform/clock.h>
#include <orvane/ppc/context.h>

#include <cstdint>

// A trap instruction whose condition holds. Returns, and the guest goes on after the trap.
void ppc_trap(PPCContext& ctx, uint8_t* base, uint16_t type);

namespace orvane::runtime {

// The host function for an indirect call that found none in the guest function table. Never null:
// a target that nobody registered gives InvalidFunctionTrap, which ends the process.
PPCFunc* ResolveIndirectCall(uint32_t target);
PPCFunc InvalidFunctionTrap;

// Accesses that are known to address a device. False when none has the address.
bool TryLoadDevice(uint32_t address, uint32_t* out_value);
bool TryStoreDevice(uint32_t address, uint32_t value);

}  // namespace orvane::runtime
