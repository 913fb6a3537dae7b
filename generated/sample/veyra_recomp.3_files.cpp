// A file of the game's folder: the scene that the picture will show.
#include "veyra_recomp.h"

namespace sample {

void ShowFiles(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<30>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -112);

  ctx.r3 = sizeof(Scene);
  ctx.lr = 0x82180414;
  __imp__SampleAllocate(ctx, base);
  ctx.r31 = ctx.r3;
  ctx.r11 = kData;
  stw(base, ctx.r31, ctx.r11 + offsetof(Data, scene));
  ctx.r3 = ADDRESS_OF(scene_path);
  ctx.r4 = ctx.r31;
  ctx.r5 = sizeof(Scene);
  ctx.lr = 0x82180434;
  __imp__SampleReadFile(ctx, base);
  ctx.r30 = ctx.r3;

  ctx.r3 = ADDRESS_OF(files);
  ctx.r4 = ADDRESS_OF(scene_path);
  ctx.r5 = ctx.r30;
  ctx.r6 = lwz(base, ctx.r31 + offsetof(Scene, sphere_count));
  ctx.lr = 0x82180454;
  __imp__SamplePrint(ctx, base);

  // 1 when all of it was read.
  ctx.r11 = ctx.r30 ^ sizeof(Scene);
  ctx.r11 = cntlzw(ctx.r11);
  ctx.r3 = rlwinm(ctx.r11, 27, 31, 31);
  ctx.r1 = ctx.r1 + 112;
  return RestoreGprs<30>(ctx, base);
}

}  // namespace sample
