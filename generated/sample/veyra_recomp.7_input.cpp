// A look at the first player's pad, which is there even when nobody has one, and a short rumble.
#include "veyra_recomp.h"

namespace sample {

// On the stack: the state at 80, a keystroke at 96, the user at 104, the vibration at 108.
void ShowInput(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<31>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -144);

  ctx.r3 = 0;
  ctx.r4 = 0;
  ctx.r5 = ctx.r1 + 80;
  ctx.lr = 0x8218301C;
  __imp__XamInputGetState(ctx, base);
  ctx.r31 = ctx.r3;

  ctx.r11 = 0;
  stw(base, ctx.r11, ctx.r1 + 96);
  ctx.r11 = 0xFF;  // any user
  stw(base, ctx.r11, ctx.r1 + 104);
  ctx.r3 = ctx.r1 + 104;
  ctx.r4 = 0;
  ctx.r5 = ctx.r1 + 96;
  ctx.lr = 0x82183040;
  __imp__XamInputGetKeystrokeEx(ctx, base);

  ctx.r3 = ADDRESS_OF(pad);
  ctx.r4 = lhz(base, ctx.r1 + 84);
  ctx.r5 = lhz(base, ctx.r1 + 88);
  ctx.r6 = lhz(base, ctx.r1 + 96);
  ctx.lr = 0x82183058;
  __imp__SamplePrint(ctx, base);

  // Both motors on, and off again.
  ctx.r11 = 0x40008000;
rumble:
  stw(base, ctx.r11, ctx.r1 + 108);
  ctx.r3 = 0;
  ctx.r5 = ctx.r1 + 108;
  ctx.lr = 0x82183070;
  __imp__XamInputSetState(ctx, base);
  ctx.r31 = ctx.r31 | ctx.r3;
  ctx.r11 = lwz(base, ctx.r1 + 108);
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, 0);
  ctx.r11 = 0;
  if (!ctx.cr0.eq) goto rumble;

  // 1 when every result was 0.
  ctx.r11 = cntlzw(ctx.r31);
  ctx.r3 = rlwinm(ctx.r11, 27, 31, 31);
  ctx.r1 = ctx.r1 + 144;
  return RestoreGprs<31>(ctx, base);
}

}  // namespace sample
