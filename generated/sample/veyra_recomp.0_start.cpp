// The game's entry point: visits every stop of the tour by an indirect call. The game's exit code
// is 100 when all of them worked, else the number of the first that did not.
#include "veyra_recomp.h"

namespace sample {

void Start(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<29>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -112);

  // How many are there?
  ctx.r29 = ADDRESS_OF(stops);
  ctx.r30 = 0;
count:
  ctx.r11 = rlwinm(ctx.r30, 2, 0, 29);
  ctx.r11 = lwz(base, ctx.r29 + ctx.r11);
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, 0);
  if (ctx.cr0.eq) goto welcome;
  ctx.r30 = ctx.r30 + 1;
  goto count;
welcome:
  ctx.r3 = ADDRESS_OF(welcome);
  ctx.r4 = ctx.r30;
  ctx.lr = 0x8218003C;
  __imp__SamplePrint(ctx, base);

  ctx.r31 = 0;
visit:
  ctx.cr0 = cmplw(ctx.xer, ctx.r31, ctx.r30);
  if (ctx.cr0.eq) goto farewell;
  ctx.r11 = rlwinm(ctx.r31, 2, 0, 29);
  ctx.r11 = lwz(base, ctx.r29 + ctx.r11);
  ctx.ctr = ctx.r11;
  ctx.lr = 0x82180058;
  CtrTarget(ctx, base, kFunctionTable)(ctx, base);
  ctx.r31 = ctx.r31 + 1;
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 1);
  if (ctx.cr0.eq) goto visit;

  ctx.r3 = ADDRESS_OF(failure);
  ctx.r4 = ctx.r31;
  ctx.lr = 0x82180074;
  __imp__SamplePrintError(ctx, base);
  goto end;
farewell:
  ctx.r3 = ADDRESS_OF(farewell);
  ctx.lr = 0x82180084;
  __imp__SamplePrint(ctx, base);
  ctx.r31 = 100;
end:
  ctx.r3 = ctx.r31;
  ctx.r1 = ctx.r1 + 112;
  return RestoreGprs<29>(ctx, base);
}

}  // namespace sample
