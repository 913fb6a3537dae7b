/*
 * Runs count-register branches, indirect calls and traps on a fresh context and looks at what they
 * leave behind. The two runtime functions they need are defined here and note each call in a
 * global, which the loops reset before each row. An indirect call ends in one of two small
 * functions, and r3 tells which one ran.
 */
#include <gtest/gtest.h>
#include <orvane/ppc/branch.h>

#include <array>
#include <optional>

namespace {

// Empty while no trap has been raised, since 0 is itself a type that rows expect.
std::optional<uint16_t> g_trap;
int g_resolved = 0;

void Registered(PPCContext& ctx, uint8_t*) {
  ctx.r3 = 1;
}
void FromResolver(PPCContext& ctx, uint8_t*) {
  ctx.r3 = 2;
}

}  // namespace

// The runtime's side, as far as translated code sees it.
void ppc_trap(PPCContext&, uint8_t*, uint16_t type) {
  g_trap = type;
}
PPCFunc* orvane::runtime::ResolveIndirectCall(uint32_t) {
  ++g_resolved;
  return FromResolver;
}

namespace orvane::ppc {
namespace {

TEST(Branches, CountOnTheLowWord) {
  PPCContext ctx{};
  ctx.ctr = 2;
  EXPECT_TRUE(bdnz(ctx));
  EXPECT_FALSE(bdnz(ctx));
  EXPECT_EQ(ctx.ctr, 0u);
  EXPECT_TRUE(bdnz(ctx)) << "round to the largest";
  // The low word goes from 1 to 0 and ends the loop, although the upper word is not zero.
  ctx.ctr = 0x0000000100000001;
  EXPECT_FALSE(bdnz(ctx));
}

TEST(IndirectCalls, AskTheResolverOnlyWithoutASlot) {
  // Four instructions and two addresses for host functions; the second and the last are functions.
  std::array<PPCFunc*, 6> slots = {nullptr, Registered, nullptr, nullptr, nullptr, Registered};
  const FunctionTable table = {0x82180000, 6 * 4, 0x82D20000};
  // Shifted so that base + table.address lands on slots.
  auto* const base =
      reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(slots.data()) - table.address);
  // A slot stands for four bytes of code, so 0x82180014 is slot 5, the last, and 0x82180018 lies
  // just past the end. 0x82180008 is inside, but its slot is null. The target is recorded on the
  // way to the resolver, with the low two bits cleared.
  struct {
    int line;
    uint64_t ctr;
    bool in_table;
    uint32_t indirect_target;
  } const rows[] = {
      {__LINE__, 0x82180004, true, 0},
      {__LINE__, 0xFFFFFFFF82180004, true, 0},
      {__LINE__, 0x82180007, true, 0},  // the processor ignores the low two bits
      {__LINE__, 0x82180014, true, 0},
      {__LINE__, 0x82180008, false, 0x82180008},
      {__LINE__, 0x82180018, false, 0x82180018},
      {__LINE__, 0x8217FFFF, false, 0x8217FFFC},
      {__LINE__, 0, false, 0},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    PPCContext ctx{};
    ctx.ctr = row.ctr;
    g_resolved = 0;
    CtrTarget(ctx, base, table)(ctx, base);
    EXPECT_EQ(ctx.r3, row.in_table ? 1u : 2u);
    EXPECT_EQ(g_resolved, row.in_table ? 0 : 1);
    EXPECT_EQ(ctx.indirect_target, row.indirect_target);
    EXPECT_EQ(ctx.ctr, row.ctr);
  }
}

TEST(Traps, HoldByTheirConditions) {
  constexpr std::nullopt_t kNone = std::nullopt;
  constexpr uint64_t kSignBit = 0x80000000;
  // The conditions add up 16 for signed less, 8 for signed greater, 4 for equal, 2 for unsigned
  // less and 1 for unsigned greater. So 6 against 0 catches only zero. tw compares low words,
  // where kSignBit is negative; td sees the same value as positive.
  struct {
    int line;
    void (*trap)(PPCContext&, uint8_t*, int, uint64_t, uint64_t);
    int conditions;
    uint64_t a, b;
    std::optional<uint16_t> expected;
  } const rows[] = {
      {__LINE__, twi, 6, 0, 0, 0},  // the guard of a division
      {__LINE__, twi, 6, 5, 0, kNone},
      {__LINE__, twi, 5, ~uint64_t{0}, uint64_t(-1), 0},
      {__LINE__, twi, 5, 7, uint64_t(-1), kNone},
      {__LINE__, twi, 31, 1, 22, 22},
      {__LINE__, tdi, 31, 1, 20, 20},
      {__LINE__, tw, 31, 9, 22, 0},  // only an immediate is a type
      {__LINE__, tw, 16, kSignBit, 1, 0},
      {__LINE__, td, 16, kSignBit, 1, kNone},
      {__LINE__, tw, 8, kSignBit, 1, kNone},
      {__LINE__, td, 8, kSignBit, 1, 0},
      {__LINE__, tw, 2, kSignBit, 1, kNone},
      {__LINE__, tw, 1, kSignBit, 1, 0},
      {__LINE__, tw, 4, 0x100000001, 1, 0},
      {__LINE__, td, 4, 0x100000001, 1, kNone},
      {__LINE__, td, 2, 1, uint64_t(-1), 0},
      {__LINE__, td, 1, 1, uint64_t(-1), kNone},
  };
  for (const auto& row : rows) {
    PPCContext ctx{};
    g_trap.reset();
    row.trap(ctx, nullptr, row.conditions, row.a, row.b);
    EXPECT_EQ(g_trap, row.expected) << "row at line " << row.line;
  }
}

}  // namespace
}  // namespace orvane::ppc
