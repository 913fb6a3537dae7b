/*
 * Keeps guest threads busy in different ways: in plain loops, nested calls, host library code,
 * with interrupts disabled or in a host function. The loops move the counter's address from r3 to
 * r31, where Count looks for it, so whatever they call has to leave r31 as it was.
 */
#include "translated_sample.h"

#include <orvane/ppc/instructions.h>

using namespace orvane::ppc;  // NOLINT: as translated units do

namespace translated_sample {
namespace {

void Count(PPCContext& ctx, uint8_t* base) {
  ctx.r11 = lwz(base, ctx.r31);
  ctx.r11 = ctx.r11 + 1;
  stw(base, ctx.r11, ctx.r31);
}

// uint32_t Sum(uint32_t n), which calls itself
[[gnu::noinline]] void Sum(PPCContext& ctx, uint8_t* base) {
  // Lowers r1 by 96 and stores the old r1 there. The frame keeps the caller's r30, since each
  // level holds its own n in that register across the inner call. For 7 this makes 8 frames and
  // the result 28.
  stwu(base, ctx.r1, ctx.r1, -96);
  std_(base, ctx.r30, ctx.r1 + 80);
  ctx.r30 = ctx.r3;
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (!ctx.cr0.eq) {
    ctx.r3 = ctx.r3 - 1;
    Sum(ctx, base);
    ctx.r3 = ctx.r3 + ctx.r30;
  }
  ctx.r30 = ld(base, ctx.r1 + 80);
  ctx.r1 = ctx.r1 + 96;
}

}  // namespace

void SpinWithoutCalls(PPCContext& ctx, uint8_t* base) {
  ctx.r31 = ctx.r3;
  for (;;) Count(ctx, base);
}

void CallOwnFunctions(PPCContext& ctx, uint8_t* base) {
  ctx.r31 = ctx.r3;
  for (;;) {
    ctx.r3 = 7;
    Sum(ctx, base);
    Count(ctx, base);
  }
}

void TakeLogarithms(PPCContext& ctx, uint8_t* base) {
  ctx.r31 = ctx.r3;
  for (;;) {
    ctx.v1 = vlogefp(ctx.v2);
    Count(ctx, base);
  }
}

void DisableInterruptsAgainAndAgain(PPCContext& ctx, uint8_t* base) {
  ctx.r31 = ctx.r3;
  for (;;) {
    ctx.r10 = mfmsr();
    DisableInterrupts(ctx);
    for (int i = 0; i < 100; ++i) Count(ctx, base);
    RestoreInterrupts(ctx, ctx.r10);
  }
}

void CallItself(PPCContext& ctx, uint8_t* base) {
  stwu(base, ctx.r1, ctx.r1, -96);
  CallItself(ctx, base);
  ctx.r1 = ctx.r1 + 96;
}

void CallHostFunction(PPCContext& ctx, uint8_t* base) {
  ctx.r31 = ctx.r3;
  for (;;) {
    // Set anew in each round, as the call may have changed r3.
    ctx.r3 = ctx.r31;
    CalledBySample(ctx, base);
    Count(ctx, base);
  }
}

}  // namespace translated_sample
