/*
 * Checks that registers can be reached by number and that vector elements count from the highest
 * byte in host memory down.
 */
#include <gtest/gtest.h>
#include <orvane/ppc/context.h>

namespace {

TEST(PPCContext, FindsRegistersByNumber) {
  PPCContext ctx{};
  EXPECT_EQ(&ctx.r(0), &ctx.r0);
  EXPECT_EQ(&ctx.r(2), &ctx.r2);
  EXPECT_EQ(&ctx.r(3), &ctx.r3);
  EXPECT_EQ(&ctx.r(4), &ctx.r4);
  EXPECT_EQ(&ctx.r(31), &ctx.r31);
  EXPECT_EQ(&ctx.f(31), &ctx.f31);
  EXPECT_EQ(&ctx.v(127), &ctx.v127);
}

TEST(PPCContext, HoldsVectorsReversed) {
  PPCContext ctx{};
  ctx.v5.Set<uint32_t>(0, 0x11223344);
  const auto* const bytes = reinterpret_cast<const uint8_t*>(&ctx.v5);
  EXPECT_EQ(bytes[15], 0x11);
  EXPECT_EQ(bytes[12], 0x44);
  // Halfword 1 is the second from the top, bytes 13 and 12.
  EXPECT_EQ(ctx.v5.Get<uint16_t>(1), 0x3344);
  EXPECT_EQ(ctx.v5.Get<uint8_t>(0), 0x11);
}

}  // namespace
