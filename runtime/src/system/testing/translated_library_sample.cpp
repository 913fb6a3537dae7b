/*
 * Plays the translated code of a small guest library: its functions work on guest registers and
 * memory, and OrvaneModule_Register ties each to its guest address. The entry point leaves
 * counters in guest memory, where a test can read them.
 */
#include "translated_library_sample.h"

#include <orvane/ppc/instructions.h>
#include <orvane/system/function_dispatcher.h>

using namespace orvane::ppc;  // NOLINT: as translated units do

namespace translated_library_sample {
namespace {

// bool DllMain(module, reason, reserved)
void EntryPoint(PPCContext& ctx, uint8_t* base) {
  // r4 is the reason: 0 counts at kDetachCount, 1 at 0x83020000 + 4, which is kAttachCount. A call
  // is counted even when the result refuses the load.
  ctx.r11 = kDetachCount + ctx.r4 * 4;
  ctx.r10 = lwz(base, ctx.r11);
  ctx.r10 = ctx.r10 + 1;
  stw(base, ctx.r10, ctx.r11);
  ctx.r3 = lwz(base, kAccepts);
}

void Twice(PPCContext& ctx, uint8_t*) {
  ctx.r10 = mfmsr();
  DisableInterrupts(ctx);  // those of the whole program
  ctx.r3 = ctx.r3 + ctx.r3;
  RestoreInterrupts(ctx, ctx.r10);
}

void SpinWithoutCalls(PPCContext& ctx, uint8_t* base) {
  for (;;) {
    ctx.r11 = lwz(base, ctx.r3);
    ctx.r11 = ctx.r11 + 1;
    stw(base, ctx.r11, ctx.r3);
  }
}

}  // namespace
}  // namespace translated_library_sample

extern "C" void OrvaneModule_Register(orvane::runtime::IModuleRegistrar* registrar) {
  using namespace translated_library_sample;  // NOLINT
  registrar->SetFunction(kEntryPoint, &EntryPoint);
  registrar->SetFunction(kTwice, &Twice);
  registrar->SetFunction(kSpinWithoutCalls, &SpinWithoutCalls);
}
