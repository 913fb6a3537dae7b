// A guest function as a translation writes it, in a unit that sees all of the C library too.
#include <gtest/gtest.h>
#include <math.h>
#include <orvane/ppc/instructions.h>
#include <stdlib.h>
#include <string.h>

#include <array>

using namespace orvane::ppc;  // NOLINT: as translated units do

// float Average(const float* values, int count, int* rounded)
static void sub_82180000(PPCContext& ctx, uint8_t* base) {
  ctx.r12 = ctx.lr;                    // mflr   r12
  ctx.lr = 0x82180008;                 // bl     savegprlr_30
  SaveGprs<30>(ctx, base);             //
  stwu(base, ctx.r1, ctx.r1, -112);    // stwu   r1,-112(r1)
  ctx.r31 = ctx.r5;                    // mr     r31,r5
  ctx.r30 = ctx.r3 - 4;                // addi   r30,r3,-4
  ctx.r11 = lis(0x8200);               // lis    r11,0x8200
  ctx.cr6 = cmpw(ctx.xer, ctx.r4, 0);  // cmpwi  cr6,r4,0
  SetScalarFpMode(ctx);                //
  ctx.f1 = lfs(base, ctx.r11 + 16);    // lfs    f1,16(r11)
  if (!ctx.cr6.gt) goto done;          // ble    cr6,done
  ctx.ctr = ctx.r4;                    // mtctr  r4
loop:                                  //
  SetScalarFpMode(ctx);                //
  ctx.f0 = lfsu(base, ctx.r30, 4);     // lfsu   f0,4(r30)
  ctx.f1 = fadds(ctx.f1, ctx.f0);      // fadds  f1,f1,f0
  if (bdnz(ctx)) goto loop;            // bdnz   loop
  ctx.r4 = extsw(ctx.r4);              // extsw  r4,r4
  std_(base, ctx.r4, ctx.r1 + 80);     // std    r4,80(r1)
  ctx.f0 = lfd(base, ctx.r1 + 80);     // lfd    f0,80(r1)
  ctx.f0 = fcfid(ctx.f0);              // fcfid  f0,f0
  ctx.f1 = fdivs(ctx.f1, ctx.f0);      // fdivs  f1,f1,f0
done:                                  //
  SetScalarFpMode(ctx);                //
  ctx.f0 = fctiwz(ctx.f1);             // fctiwz f0,f1
  stfiwx(base, ctx.f0, ctx.r31);       // stfiwx f0,0,r31
  ctx.r1 = ctx.r1 + 112;               // addi   r1,r1,112
  return RestoreGprs<30>(ctx, base);   // b      restgprlr_30
}

TEST(TranslatedUnit, RunsAFunction) {
  alignas(16) std::array<uint8_t, 0x400> memory{};
  uint8_t* const base =
      reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(memory.data()) - 0x82000000);
  PPCContext ctx{};
  InitFpEnvironment(ctx);
  const float values[] = {1.5f, -8.0f, 20.25f, 0.25f};
  for (int i = 0; i < 4; ++i) Store<float>(base, 0x82000100 + 4 * i, values[i]);

  ctx.r1 = 0x82000400;
  ctx.lr = 0x82190004;
  ctx.r3 = 0xFFFFFFFF82000100;
  ctx.r4 = 4;
  ctx.r5 = 0x82000010 + 0x20;
  ctx.r30 = 30;
  ctx.r31 = 31;
  sub_82180000(ctx, base);
  EXPECT_EQ(ctx.f1, 3.5);
  EXPECT_EQ(Load<int32_t>(base, 0x82000030), 3);
  EXPECT_EQ(ctx.r1, 0x82000400u);
  EXPECT_EQ(ctx.lr, 0x82190004u);
  EXPECT_EQ(ctx.r30, 30u);
  EXPECT_EQ(ctx.r31, 31u);
}
