/*
 * Checks how ExportShim carries a guest call to a host function and back. The fixture sets up
 * registers and a small guest stack, a shim is run on them, and the host function's view of its
 * arguments or the new r3 is compared. Arguments one to eight come from r3 to r10, later ones from
 * the stack.
 */
#include <gtest/gtest.h>
#include <orvane/kernel/export.h>

#include <cstring>

namespace orvane::kernel {
namespace {

// A different weight for each parameter makes swapped or wrongly narrowed arguments change the
// sum.
u32 Weigh(u32 a, int32_t b, uint8_t c, bool d, u64 e, uint16_t f, u32 g, u32 h, u32 i, u32 j) {
  return a + b * 2 + c * 3 + d * 4 + static_cast<u32>(e >> 32) * 5 + f * 6 + g * 7 + h * 8 + i * 9 +
         j * 10;
}

// export_tables_test.cpp calls it, as a translated unit would.
u32 DumpWriteDump_entry(u32 value) {
  return value + 1;
}
ORVANE_EXPORT_TO_IMPORTERS(DumpWriteDump);

class ExportShimTest : public ::testing::Test {
 protected:
  static constexpr uint32_t kStack = 0x82000000;
  ExportShimTest() {
    // The upper half is set because the shim must use just the low 32 bits as the stack address.
    ctx_.r1 = 0xFFFFFFFF'00000000 | kStack;
    ctx_.r3 = 0x1234567800000007;
  }

  alignas(8) uint8_t stack_[0x100] = {};
  // Shifted so that base_ plus the guest address kStack is the first byte of stack_.
  uint8_t* const base_ = stack_ - kStack;
  PPCContext ctx_{};
};

TEST_F(ExportShimTest, PassesArguments) {
  for (int i = 0; i < 8; ++i) ctx_.r(3 + i) = 0xAAAAAA00'00000000 | (i + 1);
  ctx_.r4 = 0xFFFFFFFF;  // -1
  // Narrowed to its low byte, 3.
  ctx_.r5 = 0x7FFFFF03;
  ctx_.r7 = 5ull << 32;
  ctx_.r8 = 0xFFFF0006;
  // The ninth argument is the big-endian word at r1 + 0x54, so its lowest byte is at 0x57; the
  // tenth follows 8 bytes later.
  stack_[0x57] = 9;
  stack_[0x5F] = 10;
  ExportShim<&Weigh>(ctx_, base_);
  EXPECT_EQ(ctx_.r3, 1u - 1 * 2 + 3 * 3 + 1 * 4 + 5 * 5 + 6 * 6 + 7 * 7 + 8 * 8 + 9 * 9 + 10 * 10);
}

mapped_void seen_in_register, seen_on_stack;
void NotePointers(mapped_void a, u32, u32, u32, u32, u32, u32, u32, mapped_void i) {
  seen_in_register = a;
  seen_on_stack = i;
}

TEST_F(ExportShimTest, MapsPointers) {
  constexpr uint64_t kAbove = 0xFFFFFFFF'00000000;  // counts for nothing
  const struct {
    int line;
    uint64_t address;
    uint64_t host_offset;
  } kCases[] = {
      {__LINE__, 0x82000010, 0x82000010},
      {__LINE__, kAbove | 0x82000010, 0x82000010},
      {__LINE__, 0xDFFFFFFF, 0xDFFFFFFF},
      {__LINE__, 0xE0000000, 0xE0001000},
      {__LINE__, 0xFFFFFFFF, 0x100000FFF},
      {__LINE__, 0, 0},
      {__LINE__, kAbove, 0},
  };
  // Addresses from 0xE0000000 up lie 0x1000 further on in the host's memory: 0xFFFFFFFF becomes
  // 0x100000FFF. Address 0 becomes a null pointer, whatever the upper half holds.
  for (const auto& c : kCases) {
    ctx_.r3 = c.address;
    StoreBigEndian<uint32_t>(stack_ + 0x54, static_cast<uint32_t>(c.address));
    ExportShim<&NotePointers>(ctx_, base_);
    for (const mapped_void& pointer : {seen_in_register, seen_on_stack}) {
      EXPECT_EQ(pointer.guest_address, static_cast<uint32_t>(c.address)) << "line " << c.line;
      EXPECT_EQ(pointer.host, c.host_offset ? base_ + c.host_offset : nullptr) << "line " << c.line;
    }
    EXPECT_EQ(ctx_.r3, c.address) << "no result; line " << c.line;
  }
}

template <typename Result, int64_t kValue>
Result Give() {
  return static_cast<Result>(kValue);
}

TEST_F(ExportShimTest, WidensResults) {
  const struct {
    int line;
    PPCFunc* function;
    uint64_t r3;
  } kCases[] = {
      {__LINE__, &ExportShim<&Give<u32, 0xC0000008>>, 0xC0000008},
      {__LINE__, &ExportShim<&Give<int32_t, -1>>, 0xFFFFFFFF'FFFFFFFF},
      {__LINE__, &ExportShim<&Give<uint8_t, 0xFF>>, 0xFF},
      {__LINE__, &ExportShim<&Give<bool, 1>>, 1},
  };
  for (const auto& c : kCases) {
    // Leftovers in the upper half show whether the shim writes all 64 bits: unsigned results are
    // filled up with zeros, and -1 with its sign.
    ctx_.r3 = 0xAAAAAAAA'AAAAAAAA;
    c.function(ctx_, base_);
    EXPECT_EQ(ctx_.r3, c.r3) << "line " << c.line;
  }
}

}  // namespace
}  // namespace orvane::kernel
