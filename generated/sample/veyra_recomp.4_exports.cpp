// Functions of libraries: one that the system leaves out, one that the game brings itself, and one
// found by its number at run time.
#include "veyra_recomp.h"

namespace sample {

void ShowExports(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;
  SaveGprs<30>(ctx, base);
  stwu(base, ctx.r1, ctx.r1, -112);

  ctx.r3 = ADDRESS_OF(stub);
  ctx.lr = 0x82180518;
  __imp__SamplePrint(ctx, base);
  ctx.r3 = ADDRESS_OF(stub);
  ctx.lr = 0x82180524;
  __imp__RtlDebugPrint(ctx, base);

  ctx.r3 = 'x';
  ctx.lr = 0x8218052C;
  __imp__RtlUpperChar(ctx, base);
  ctx.r30 = ctx.r3;
  ctx.r3 = ADDRESS_OF(own_export);
  ctx.r4 = ctx.r30;
  ctx.lr = 0x82180540;
  __imp__SamplePrint(ctx, base);

  // The import is the address of the console's variable.
  ctx.r11 = lwz(base, ADDRESS_OF(executable_module_handle));
  ctx.r3 = lwz(base, ctx.r11);
  ctx.r4 = kAddOrdinal;
  ctx.r5 = ctx.r1 + 80;
  ctx.lr = 0x82180558;
  __imp__XexGetProcedureAddress(ctx, base);
  ctx.r31 = 0;
  ctx.cr0 = cmpw(ctx.xer, ctx.r3, 0);
  if (!ctx.cr0.eq) goto end;
  ctx.r11 = lwz(base, ctx.r1 + 80);
  ctx.ctr = ctx.r11;
  ctx.r3 = 40;
  ctx.r4 = 2;
  ctx.lr = 0x82180578;
  CtrTarget(ctx, base, kFunctionTable)(ctx, base);
  ctx.r31 = ctx.r3;
end:
  ctx.r3 = ADDRESS_OF(lookup);
  ctx.r4 = ctx.r31;
  ctx.lr = 0x8218058C;
  __imp__SamplePrint(ctx, base);

  // 1 when it was 42, and the letter was X.
  ctx.r11 = ctx.r31 ^ 42;
  ctx.r10 = ctx.r30 ^ 'X';
  ctx.r11 = ctx.r11 | ctx.r10;
  ctx.r11 = cntlzw(ctx.r11);
  ctx.r3 = rlwinm(ctx.r11, 27, 31, 31);
  ctx.r1 = ctx.r1 + 112;
  return RestoreGprs<30>(ctx, base);
}

void Add(PPCContext& ctx, uint8_t*) {
  ctx.r3 = ctx.r3 + ctx.r4;
}

}  // namespace sample
