/*
 * Checks where the register save and restore helpers place registers on the guest stack, and that
 * they bring them back. Set-up gives registers distinct values and keeps a copy of the context.
 * Each test then saves, looks at the stack slots by guest address, clears the registers and one
 * below the range, restores, and compares with the copy.
 */
#include <gtest/gtest.h>
#include <orvane/ppc/save_restore.h>

#include <array>

namespace orvane::ppc {
namespace {

// A guest stack whose pointer is at its end, and registers that all differ.
class SaveAndRestore : public testing::Test {
 protected:
  static constexpr uint32_t kStackPointer = 0x70001000;

  void SetUp() override {
    // A slot that still reads 0xCC was not written.
    stack_.fill(0xCC);
    base_ = reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(&*stack_.end()) - kStackPointer);
    for (int i = 0; i < 32; ++i) {
      ctx_.r(i) = 0x0111'0000'0000'0001 * (i + 1);
      // Arithmetic or a conversion on the way would quiet these, so only a plain copy of the bits
      // passes.
      ctx_.f(i) = std::bit_cast<double>(0x7FF0'0000'0000'0001 + i);  // signalling NaNs
    }
    for (int i = 0; i < 128; ++i) ctx_.v(i) = _mm_set1_epi32(i);
    // Must follow the loop, which fills r1 and r12 too.
    ctx_.r1 = kStackPointer;
    ctx_.r12 = 0xFFFFFFFF'82180014;
    InitFpEnvironment(ctx_);
    before_ = ctx_;
  }

  alignas(16) std::array<uint8_t, 2048> stack_;
  uint8_t* base_;
  PPCContext ctx_{};
  PPCContext before_;
};

TEST_F(SaveAndRestore, GprsWithTheReturnAddressOnTop) {
  SaveGprs<20>(ctx_, base_);
  EXPECT_EQ(std::memcmp(&ctx_, &before_, sizeof ctx_), 0) << "saving changes no register";
  EXPECT_EQ(ld(base_, kStackPointer - 112), 0xCCCCCCCC'CCCCCCCC);
  // r20 to r31 take 12 slots of 8 bytes below the return address: 16 + 11 * 8 = 104.
  EXPECT_EQ(ld(base_, kStackPointer - 104), before_.r20);
  EXPECT_EQ(ld(base_, kStackPointer - 16), before_.r31);
  // The return address is stored as a word, so the high half of r12 is lost and four bytes stay
  // unwritten.
  EXPECT_EQ(ld(base_, kStackPointer - 8), 0x82180014'CCCCCCCC);

  for (int i = 14; i < 32; ++i) ctx_.r(i) = 0;
  ctx_.r12 = 0;
  RestoreGprs<20>(ctx_, base_);
  EXPECT_EQ(ctx_.r19, 0u);
  for (int i = 20; i < 32; ++i) EXPECT_EQ(ctx_.r(i), before_.r(i));
  EXPECT_EQ(ctx_.r12, 0x82180014u);
  EXPECT_EQ(ctx_.lr, 0x82180014u);
}

TEST_F(SaveAndRestore, FprsBitForBit) {
  ctx_.r12 = ctx_.r1 - 32;
  SetVectorFpMode(ctx_);
  SaveFprs<28>(ctx_, base_);
  // Saving has to leave the vector mode set above.
  EXPECT_EQ(ctx_.mxcsr_image & kMxcsrFlushMode, 0u);
  EXPECT_EQ(ld(base_, kStackPointer - 64), std::bit_cast<uint64_t>(before_.f28));
  EXPECT_EQ(ld(base_, kStackPointer - 40), std::bit_cast<uint64_t>(before_.f31));
  for (int i = 27; i < 32; ++i) ctx_.f(i) = 0;
  RestoreFprs<28>(ctx_, base_);
  EXPECT_EQ(ctx_.f27, 0);
  // Compares bytes, since a NaN is unequal even to itself.
  EXPECT_EQ(std::memcmp(&ctx_.f28, &before_.f28, 4 * sizeof(double)), 0);
}

TEST_F(SaveAndRestore, VectorsOfBothBanksOnAlignedAddresses) {
  // Eight bytes off alignment on purpose: r12 - 16 is top - 8, which rounds down to top - 16, the
  // slot of v127.
  ctx_.r12 = ctx_.r1 - 0x80 + 8;
  const uint32_t top = kStackPointer - 0x80;
  SaveVectors<124>(ctx_, base_);
  EXPECT_EQ(ctx_.r11, uint64_t(-16));
  EXPECT_EQ(lwz(base_, top - 64), 124u);
  EXPECT_EQ(lwz(base_, top - 16), 127u);
  EXPECT_EQ(lwz(base_, top - 80), 0xCCCCCCCCu);
  EXPECT_EQ(lwz(base_, top), 0xCCCCCCCCu);
  for (int i = 123; i < 128; ++i) ctx_.v(i) = _mm_setzero_si128();
  RestoreVectors<124>(ctx_, base_);
  EXPECT_EQ(ctx_.v123.Get<uint32_t>(0), 0u);
  for (int i = 124; i < 128; ++i) EXPECT_EQ(ctx_.v(i).Get<int>(0), i);

  // The lower bank ends at v31, so one slot is overwritten and v126 stays below it.
  SaveVectors<31>(ctx_, base_);
  EXPECT_EQ(lwz(base_, top - 16), 31u);
  EXPECT_EQ(lwz(base_, top - 32), 126u);
}

}  // namespace
}  // namespace orvane::ppc
