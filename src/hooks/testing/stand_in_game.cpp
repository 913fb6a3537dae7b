/*
 * Runs small PowerPC routines, one C++ statement per instruction, that reach the hook sites with
 * registers and guest memory set up for a hook to work on. Arguments come in from r3 upwards, and
 * what must last between calls lies in guest memory behind the base pointer. Hooks get the same
 * context, so a register they change is changed for the code after the site too.
 */
#include "stand_in_game.h"

#include <orvane/kernel/imports.h>
#include <orvane/ppc/instructions.h>
#include <veyra/hook_sites.h>

using namespace orvane::ppc;  // NOLINT: every statement below is an instruction

namespace veyra::stand_in {

void StepFlow(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -160);
  ctx.r31 = ctx.r3;
  ctx.r3 = lwz(base, ctx.r31 + 0x110);
  ctx.lr = 0x8222FF04;
  veyra::site::TransportPollEntry(ctx, base);
  veyra::site::FlowStepAfterPoll(ctx, base);
  // The state is read after both poll hooks have run, so a change they make to it already counts
  // in this step.
  ctx.r11 = lwz(base, ctx.r31 + 0x30);
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, 2);
  if (!ctx.cr0.eq) goto end;
  stw(base, ctx.r4, ctx.r1 + 0x50);
  stw(base, ctx.r5, ctx.r1 + 0x60);
  veyra::site::FlowStepAfterReceive(ctx, base);
end:
  ctx.r1 = ctx.r1 + 160;
  return RestoreGprs<31>(ctx, base);
}

void PumpConnection(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<27>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -144);
  ctx.r27 = ctx.r3;
  ctx.r28 = 0;
  ctx.r30 = ctx.r4;
  ctx.r31 = ctx.r30 + 0x18;

  // The buffer spans 0x18 to 0x418, which is 1024 bytes, and the halfword behind it counts those
  // filled. With 1000 filled and a limit of 100, the receive asks for 24.
  ctx.r11 = lhz(base, ctx.r30 + 0x418);
  ctx.r6 = 1024 - ctx.r11;
  ctx.cr0 = cmplw(ctx.xer, ctx.r6, ctx.r5);
  if (ctx.cr0.lt) goto receive;
  ctx.r6 = ctx.r5;
receive:
  ctx.r3 = 1;
  ctx.r4 = lwz(base, ctx.r30 + 4);
  ctx.r5 = ctx.r31 + ctx.r11;
  ctx.r7 = 0;
  __imp__NetDll_recv(ctx, base);
  ctx.r11 = lhz(base, ctx.r30 + 0x418);
  ctx.r11 = ctx.r11 + ctx.r3;
  sth(base, ctx.r11, ctx.r30 + 0x418);
  veyra::site::PumpBeforeParse(ctx, base);

next_packet:
  ctx.r11 = lhz(base, ctx.r30 + 0x418);
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, 4);
  if (ctx.cr0.lt) goto end;
  // A packet starts with its whole length, this word included. One that has not fully arrived
  // stays for a later call.
  ctx.r29 = lwz(base, ctx.r31);
  ctx.cr0 = cmplw(ctx.xer, ctx.r29, ctx.r11);
  if (ctx.cr0.gt) goto end;
  veyra::site::PumpBeforeDispatch(ctx, base);
  ctx.ctr = ctx.r29;
  ctx.r10 = ctx.r31 - 1;
dispatch:
  ctx.r9 = lbzu(base, ctx.r10, 1);
  stb(base, ctx.r9, ctx.r27 + ctx.r28);
  ctx.r28 = ctx.r28 + 1;
  if (bdnz(ctx)) goto dispatch;
  ctx.r11 = ctx.r11 - ctx.r29;
  sth(base, ctx.r11, ctx.r30 + 0x418);
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, 0);
  if (ctx.cr0.eq) goto end;
  // r10 still points at the packet's last byte, so the move goes on right behind it. Of 10 bytes
  // with a packet of 6, the last 4 go to the front.
  ctx.ctr = ctx.r11;
  ctx.r8 = ctx.r31 - 1;
move_rest:
  ctx.r9 = lbzu(base, ctx.r10, 1);
  stbu(base, ctx.r9, ctx.r8, 1);
  if (bdnz(ctx)) goto move_rest;
  goto next_packet;
end:
  ctx.r3 = ctx.r28;
  ctx.r1 = ctx.r1 + 144;
  return RestoreGprs<27>(ctx, base);
}

void ReplicateJoin(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<29>(ctx, base);
  ctx.r30 = ctx.r3;
  ctx.r29 = ctx.r4;
  ctx.r31 = ctx.r30 + 0x1708;
find_free_slot:
  // The step comes before the test, so the first slot is at 0x1808. Only a zero at 0x78 ends the
  // search, so the lobby must have a free slot.
  ctx.r31 = ctx.r31 + 0x100;
  ctx.r11 = ld(base, ctx.r31 + 0x78);
  ctx.cr0 = cmpld(ctx.xer, ctx.r11, 0);
  if (!ctx.cr0.eq) goto find_free_slot;
  // A hook that returns true skips both the copy and the count.
  if (veyra::site::JoinBeforeMemberCopy(ctx, base)) goto end;
  ctx.r11 = ld(base, ctx.r29);
  std_(base, ctx.r11, ctx.r31 + 0x78);
  ctx.r11 = lwz(base, ctx.r30 + 0x174C);
  ctx.r11 = ctx.r11 + 1;
  stw(base, ctx.r11, ctx.r30 + 0x174C);
end:
  return RestoreGprs<29>(ctx, base);
}

void StepMediaVerification(PPCContext& ctx, uint8_t* base) {
  ctx.r11 = lwz(base, ctx.r3 + 8);
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, 4);
  if (ctx.cr0.gt) return;
  if (ctx.cr0.eq) goto wait;
  // States below 4 each store the tick count, so the wait is measured from the step that left
  // state 3.
  ctx.r10 = lwz(base, ctx.r4);
  stw(base, ctx.r10, ctx.r3 + 12);
  goto next_state;
wait:
  if (veyra::site::MediaVerificationBeforeWait(ctx, base)) goto next_state;
  ctx.r10 = lwz(base, ctx.r4);
  ctx.r9 = lwz(base, ctx.r3 + 12);
  // The unsigned difference holds across a wrap: from 0xFFFFFF00 to 0x100 is 512 ticks.
  ctx.r10 = ctx.r10 - ctx.r9;
  ctx.cr0 = cmplw(ctx.xer, ctx.r10, 2000);
  if (ctx.cr0.lt) return;
next_state:
  ctx.r11 = ctx.r11 + 1;
  stw(base, ctx.r11, ctx.r3 + 8);
}

}  // namespace veyra::stand_in
