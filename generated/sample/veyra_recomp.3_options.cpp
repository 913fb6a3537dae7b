// Two reads from the game's archive, in which the title changes two places while they are read.
#include "veyra_recomp.h"
#include "options.h"

namespace sample {

// On the stack: the two texts, at 80 and at 96.
void ShowOptions(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<30>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -144);
  ctx.r11 = 0;
  std_(base, ctx.r11, ctx.r1 + 88);
  std_(base, ctx.r11, ctx.r1 + 104);
  ctx.r31 = lwz(base, ADDRESS_OF(options_place));

  ctx.r3 = ADDRESS_OF(archive_path);
  ctx.r4 = ctx.r1 + 80;
  ctx.r5 = kFirstRead.size;
  ctx.r6 = ctx.r31 + kFirstRead.start;
  ctx.lr = 0x82188034;
  __imp__SampleReadFileAt(ctx, base);
  ctx.r30 = ctx.r3;
  ctx.r3 = ADDRESS_OF(archive_path);
  ctx.r4 = ctx.r1 + 96;
  ctx.r5 = kSecondRead.size;
  ctx.r6 = ctx.r31 + kSecondRead.start;
  ctx.lr = 0x82188050;
  __imp__SampleReadFileAt(ctx, base);
  ctx.r30 = ctx.r30 + ctx.r3;
  ctx.r3 = 0;
  ctx.cr0 = cmplw(ctx.xer, ctx.r30, kFirstRead.size + kSecondRead.size);
  if (!ctx.cr0.eq) goto end;

  ctx.r6 = 0;
  ctx.r11 = lbz(base, ctx.r1 + 80 + kFirstRead.size - 1);
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, kPatchedOptions[kFirstRead.size - 1]);
  if (!ctx.cr0.eq) goto second;
  ctx.r6 = ctx.r6 + 1;
second:
  ctx.r11 = lbz(base, ctx.r1 + 96);
  ctx.cr0 = cmplw(ctx.xer, ctx.r11, kPatchedOptions[kSecondRead.start]);
  if (!ctx.cr0.eq) goto report;
  ctx.r6 = ctx.r6 + 1;
report:
  ctx.r3 = ADDRESS_OF(options);
  ctx.r4 = ctx.r1 + 80;
  ctx.r5 = ctx.r1 + 96;
  ctx.lr = 0x82188098;
  __imp__SamplePrint(ctx, base);
  ctx.r3 = 1;  // a game runs without the patch too
end:
  ctx.r1 = ctx.r1 + 144;
  return RestoreGprs<30>(ctx, base);
}

}  // namespace sample
