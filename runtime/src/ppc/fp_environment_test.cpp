/*
 * Checks that the host's MXCSR follows the guest's floating-point modes and rounding. Each test
 * starts from InitFpEnvironment, and most of the checks read the register back through Mxcsr(),
 * which also demands that the copy in the context agrees. The last test looks at results instead,
 * where an operation that slips across a switch shows in the bits.
 */
#include <gtest/gtest.h>
#include <orvane/ppc/fp_environment.h>
#include <orvane/ppc/scalar_float.h>
#include <orvane/ppc/vector_float.h>

namespace orvane::ppc {
namespace {

// Arithmetic sets these sticky bits as it goes, so comparisons leave them out.
constexpr uint32_t kExceptionFlags = 0x3F;

double Bits(uint64_t bits) {
  return std::bit_cast<double>(bits);
}

class FpEnvironment : public testing::Test {
 protected:
  void SetUp() override { InitFpEnvironment(ctx_); }
  // The register belongs to the thread, so later tests would inherit the last mode.
  void TearDown() override { LoadMxcsr(ctx_, kMxcsrExceptionMasks); }

  // What both the image and the host say.
  uint32_t Mxcsr() {
    const uint32_t host = ReadMxcsr() & ~kExceptionFlags;
    EXPECT_EQ(ctx_.mxcsr_image & ~kExceptionFlags, host);
    return host;
  }

  PPCContext ctx_{};
};

TEST_F(FpEnvironment, SwitchesOnlyWhatTheModeNeeds) {
  // The modes differ in 0x8040, flush-to-zero and denormals-are-zero; 0x6000 holds the rounding.
  struct {
    int line;
    uint32_t before;
    uint32_t scalar, vector;
  } const rows[] = {
      {__LINE__, 0x1F80, 0x1F80, 0x9FC0}, {__LINE__, 0x9FC0, 0x1F80, 0x9FC0},
      {__LINE__, 0x9F80, 0x1F80, 0x9FC0},                                      // neither mode
      {__LINE__, 0x1FC0, 0x1F80, 0x9FC0}, {__LINE__, 0x7F80, 0x7F80, 0xFFC0},  // the rounding stays
  };
  for (const auto& row : rows) {
    LoadMxcsr(ctx_, row.before);
    SetScalarFpMode(ctx_);
    EXPECT_EQ(Mxcsr(), row.scalar) << "row at line " << row.line;
    LoadMxcsr(ctx_, row.before);
    SetVectorFpMode(ctx_);
    EXPECT_EQ(Mxcsr(), row.vector) << "row at line " << row.line;
  }
}

TEST_F(FpEnvironment, MasksAllExceptionsAtTheStart) {
  const uint32_t unmasked = 0;
  asm volatile("ldmxcsr %0" : : "m"(unmasked) : "memory");
  InitFpEnvironment(ctx_);
  EXPECT_EQ(Mxcsr(), 0x1F80u);
}

TEST_F(FpEnvironment, KeepsOnlyTheRoundingOfTheGuestsRegister) {
  // Guest and host number the directions differently: 1, toward zero, is 0x6000 on the host, 2,
  // up, is 0x4000, and 3, down, is 0x2000.
  constexpr uint32_t kScalar[] = {0x1F80, 0x7F80, 0x5F80, 0x3F80};
  constexpr uint32_t kVector[] = {0x9FC0, 0xFFC0, 0xDFC0, 0xBFC0};
  for (uint64_t rounding = 0; rounding < 4; ++rounding) {
    SetScalarFpMode(ctx_);
    mtfsf(ctx_, Bits(0xFC | rounding));
    EXPECT_EQ(Mxcsr(), kScalar[rounding]);
    // With the image spoilt, the Mxcsr() below agrees only if mffs has also restored it.
    ctx_.mxcsr_image = 0;
    EXPECT_EQ(std::bit_cast<uint64_t>(mffs(ctx_)), rounding);
    EXPECT_EQ(Mxcsr(), kScalar[rounding]) << "mffs reads the host's register";
    SetVectorFpMode(ctx_);
    EXPECT_EQ(Mxcsr(), kVector[rounding]);
  }
}

// As translated code mixes both units. Noinline, so that it is compiled as it would be there.
[[gnu::noinline]] void MixUnits(PPCContext& ctx) {
  SetScalarFpMode(ctx);
  ctx.f3 = fmuls(ctx.f1, ctx.f2);
  SetVectorFpMode(ctx);
  ctx.v3 = vmulfp128(ctx.v1, ctx.v2);
  SetScalarFpMode(ctx);
  ctx.f4 = fmuls(ctx.f1, ctx.f2);
  mtfsf(ctx, ctx.f5);
  // The same division as for f9; only the rounding differs, so the two must not be merged.
  ctx.f6 = ctx.f1 / ctx.f7;
  mtfsf(ctx, ctx.f8);
  ctx.f9 = ctx.f1 / ctx.f7;
}

TEST_F(FpEnvironment, NoOperationMovesAcrossASwitch) {
  const float tiny = 0x1p-70f;  // its square is a denormal
  ctx_.f1 = ctx_.f2 = tiny;
  for (int i = 0; i < 4; ++i) {
    ctx_.v1.Set(i, -tiny);
    ctx_.v2.Set(i, tiny);
  }
  ctx_.f5 = Bits(2);  // up
  ctx_.f7 = 3.0;
  ctx_.f8 = Bits(3);  // down
  MixUnits(ctx_);
  EXPECT_EQ(ctx_.f3, 0x1p-140);
  EXPECT_EQ(ctx_.f4, 0x1p-140);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(ctx_.v3.Get<uint32_t>(i), 0x80000000u);
  // A third has no exact form, so rounding up and down gives neighbours.
  EXPECT_EQ(std::bit_cast<uint64_t>(ctx_.f6), std::bit_cast<uint64_t>(ctx_.f9) + 1);
}

}  // namespace
}  // namespace orvane::ppc
