// The console shows its physical memory at three places.
#include "veyra_recomp.h"

namespace sample {

void ShowMemory(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<28>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -128);

  ctx.r3 = 0x10000;
  ctx.lr = 0x82180114;
  __imp__SampleAllocate(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (ctx.cr0.eq) goto end;
  ctx.r30 = addis(ctx.r31, 0x2000);  // the same, for pages of another size
  ctx.r29 = addis(ctx.r31, 0x4000);  // and once more, beginning one small page later
  ctx.r29 = ctx.r29 - 0x1000;

  // 64 words: the first is 1, and each is three times the one before it.
  ctx.r11 = 64;
  ctx.ctr = ctx.r11;
  ctx.r10 = 1;
  ctx.r9 = ctx.r31 - 4;
write:
  stwu(base, ctx.r10, ctx.r9, 4);
  ctx.r10 = mullw(ctx.r10, 3);
  if (bdnz(ctx)) goto write;

  // Read them at the two other places: 1 when all are there.
  ctx.r28 = 1;
  ctx.r11 = 64;
  ctx.ctr = ctx.r11;
  ctx.r10 = 1;
  ctx.r9 = 0;
read:
  ctx.r8 = lwz(base, ctx.r30 + ctx.r9);
  ctx.r7 = lwz(base, ctx.r29 + ctx.r9);
  ctx.cr0 = cmplw(ctx.xer, ctx.r8, ctx.r10);
  ctx.cr6 = cmplw(ctx.xer, ctx.r7, ctx.r10);
  ctx.cr0.eq = ctx.cr0.eq & ctx.cr6.eq;
  if (ctx.cr0.eq) goto next;
  ctx.r28 = 0;
next:
  ctx.r9 = ctx.r9 + 4;
  ctx.r10 = mullw(ctx.r10, 3);
  if (bdnz(ctx)) goto read;

  ctx.r3 = ADDRESS_OF(memory);
  ctx.r4 = ctx.r31;
  ctx.r5 = ctx.r30;
  ctx.r6 = ctx.r29;
  ctx.lr = 0x821801A0;
  __imp__SamplePrint(ctx, base);
  ctx.r3 = ctx.r31;
  ctx.lr = 0x821801A8;
  __imp__SampleFree(ctx, base);
  ctx.r3 = ctx.r28;
end:
  ctx.r1 = ctx.r1 + 128;
  return RestoreGprs<28>(ctx, base);
}

}  // namespace sample
