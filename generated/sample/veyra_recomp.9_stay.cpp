// The last stop. With a file "stay" in its folder the game does not end before its window is
// closed.
#include "veyra_recomp.h"

namespace sample {

void Stay(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -112);

  ctx.r3 = ADDRESS_OF(stay_path);
  ctx.lr = 0x82181F18;
  __imp__SampleHasFile(ctx, base);
  ctx.cr0 = cmplw(ctx.xer, ctx.r3, 0);
  if (ctx.cr0.eq) goto end;

  ctx.r3 = ADDRESS_OF(staying);
  ctx.lr = 0x82181F2C;
  __imp__SamplePrint(ctx, base);

  // Nobody sets this event. Closing the window ends all of the game's threads.
  ctx.lr = 0x82181F30;
  __imp__SampleCreateEvent(ctx, base);
  stw(base, ctx.r3, ctx.r1 + 80);
  ctx.r3 = 1;
  ctx.r4 = ctx.r1 + 80;
  ctx.r5 = 1;
  ctx.r6 = 1;
  ctx.r7 = 0;
  ctx.r8 = 0;
  ctx.lr = 0x82181F50;
  __imp__NtWaitForMultipleObjectsEx(ctx, base);
end:
  ctx.r3 = 1;
  ctx.r1 = ctx.r1 + 112;
  return RestoreGprs<31>(ctx, base);
}

}  // namespace sample
