/*
 * Runs integer instructions on random registers and compares the outcome with a reference that
 * works on big-endian byte arrays. Each row of kCases pairs the function under test with a model.
 * The loop copies the starting context twice: the model's value, carry, overflow and order go into
 * one copy, the function runs on the other, and the two must agree. Two short tests at the end
 * check how the condition register and XER move as whole words.
 */
#include "ppc/testing/instruction_test.h"
#include "ppc/testing/reference_integer.h"

#include <orvane/ppc/condition.h>
#include <orvane/ppc/integer.h>
#include <orvane/ppc/overflow.h>
#include <orvane/ppc/rotate.h>

#include <optional>

namespace orvane::ppc {
namespace {

using namespace reference;  // NOLINT

// The constants that are part of the instruction itself.
struct Fields {
  // Drawn from 0 to 63; rows for word instructions reduce them modulo 32.
  int shift, begin, end;
  int16_t immediate;
};

// What a model reads and changes. The registers and the carry start with the values of the
// context, so a carry that the model leaves alone is expected to stay as it was.
struct Machine {
  Register d, a, b;  // r3, r4, r5
  bool carry;
  // Stays at 9 when the model makes no comparison, and cr0 is then expected unchanged.
  int order;  // what cr0 says about a compare
  Fields fields;
  // Empty for an instruction that leaves OV and SO alone; false, by contrast, clears OV.
  std::optional<bool> overflow = {};
};

struct Case {
  int line;
  const char* name;
  void (*run)(PPCContext& c, const Fields& i);
  Register (*model)(Machine& m);
};

// The register's sum and the low word's carry.
Register AddCarrying(Machine& m, const Register& a, const Register& b, int carry) {
  // For example, 0xFFFFFFFF + 1 sets the carry, since the low word wraps to 0, while the
  // register's sum is 0x100000000.
  m.carry = Add(Low(a), Low(b), carry).carry;
  return Add(a, b, carry).value;
}
// The half that is left of an exact result, which overflows when that says less.
template <size_t kSize>
auto Fit(Machine& m, const Bytes<kSize>& exact) {
  // The low half is widened again with its sign and compared. 0x7FFFFFFF + 1 gives
  // 0x0000000080000000; its half widens to 0xFFFFFFFF80000000, which differs, so it overflows.
  const auto half = Resize<kSize / 2>(exact, true);
  m.overflow = Resize<kSize>(half, true) != exact;
  return half;
}
// Overflow is judged on the low words alone: widened to 64 bits, their sum is exact, and Fit sees
// whether it still fits a word. The value returned is the sum of the whole registers.
Register AddOverflowing(Machine& m, const Register& a, const Register& b, int carry) {
  Fit(m, Add(SignExtend(Low(a)), SignExtend(Low(b)), carry).value);
  return Add(a, b, carry).value;
}
// Both calls give the same sum; the first is made for its overflow, the second for its carry.
// carry is a copy, so AddCarrying may overwrite m.carry.
Register AddBoth(Machine& m, const Register& a, const Register& b, int carry) {
  AddOverflowing(m, a, b, carry);
  return AddCarrying(m, a, b, carry);
}
// Overflow means a division by zero or, for signed operands, the smallest number by -1, such as
// 0x80000000 / 0xFFFFFFFF. The highest byte comes first, so smallest is 0x80 followed by zeros,
// and Not(b) is zero just when b is -1.
template <size_t kSize>
Register DivideOverflowing(Machine& m, const Bytes<kSize>& a, const Bytes<kSize>& b,
                           bool is_signed) {
  Bytes<kSize> smallest{0x80};
  m.overflow = b == Bytes<kSize>{} || (is_signed && a == smallest && Not(b) == Bytes<kSize>{});
  return ZeroExtend(reference::Divide(a, b, is_signed));
}
Register Immediate(const Machine& m) {
  return FromInteger(int64_t{m.fields.immediate});
}
constexpr Register kZero{};
const Register kMinusOne = Not(kZero);

// The word stands in both halves because a mask whose begin lies past its end wraps round through
// the upper word. With begin 30 and end 1, Choose gets 62 and 33 and takes bits 62 to 63 and 0 to
// 33.
Register RotatedWord(const Machine& m, int amount) {
  const Word word = RotateLeft(Low(m.a), amount);
  Register both;
  for (int i = 0; i < 8; ++i) both[i] = word[i % 4];
  return both;
}

// The carry tells that a negative value lost a 1 bit. The word 0xFFFFFFFD, which is -3, shifted by
// 1 loses a 1, so the carry is set beside the result of -2. Bits count from the top, so bit 0 is
// the sign, which also fills the free places.
template <size_t kSize>
Bytes<kSize> ShiftRightSigned(Machine& m, const Bytes<kSize>& value, int amount) {
  m.carry = false;
  // An amount above the width makes the difference wrap as unsigned; as an int it is negative, and
  // the limit of 0 makes every bit count as lost. With an amount of 0 the loop does not run.
  for (int lost = std::max<int>(0, kSize * 8 - amount); lost < int(kSize) * 8; ++lost) {
    m.carry |= Bit(value, 0) && Bit(value, lost);
  }
  return Shift(value, -amount, Bit(value, 0));
}

template <size_t kSize>
Register SetOrder(Machine& m, const Bytes<kSize>& a, const Bytes<kSize>& b, bool is_signed) {
  m.order = reference::Compare(a, b, is_signed);
  // The old r3, since a comparison writes only cr0.
  return m.d;
}

// The record form compares the low word of the result with zero, signed, whatever the upper word
// holds.
Register Record(Machine& m, const Register& result) {
  SetOrder(m, Low(result), Word{}, true);
  return result;
}

// Variadic, so that commas in the body survive. The lambdas capture nothing and so convert to the
// function pointers of Case.
#define RUN(...) \
  []([[maybe_unused]] PPCContext& c, [[maybe_unused]] const Fields& i) { __VA_ARGS__; }
#define MODEL(...) [](Machine& m) { return __VA_ARGS__; }
// Subtraction is modelled as Not(a) + b + 1, or with the old carry in place of the 1. m.b[7] is
// the lowest byte of r5. Register shifts take amounts up to twice the width, so slw by 32 to 63
// clears the word. mullwo calls Fit for the overflow only and returns the full product.
const Case kCases[] = {
    {__LINE__, "lis", RUN(c.r3 = lis(i.immediate)), MODEL(Shift(Immediate(m), 16, false))},
    {__LINE__, "addis", RUN(c.r3 = addis(c.r4, i.immediate)),
     MODEL(Add(m.a, Shift(Immediate(m), 16, false), 0).value)},
    {__LINE__, "extsb", RUN(c.r3 = extsb(c.r4)), MODEL(SignExtend(Resize<1>(m.a, false)))},
    {__LINE__, "extsh", RUN(c.r3 = extsh(c.r4)), MODEL(SignExtend(Resize<2>(m.a, false)))},
    {__LINE__, "extsw", RUN(c.r3 = extsw(c.r4)), MODEL(SignExtend(Low(m.a)))},
    {__LINE__, "cntlzw", RUN(c.r3 = cntlzw(c.r4)), MODEL(FromInteger(LeadingZeros(Low(m.a))))},
    {__LINE__, "cntlzd", RUN(c.r3 = cntlzd(c.r4)), MODEL(FromInteger(LeadingZeros(m.a)))},
    {__LINE__, "mullw", RUN(c.r3 = mullw(c.r4, c.r5)),
     MODEL(Multiply(SignExtend(Low(m.a)), SignExtend(Low(m.b))))},
    // The upper words of these two are undefined.
    {__LINE__, "mulhw", RUN(c.r3 = mulhw(c.r4, c.r5) << 32),
     MODEL(Shift(ZeroExtend(HighProduct(Low(m.a), Low(m.b), true)), 32, false))},
    {__LINE__, "mulhwu", RUN(c.r3 = mulhwu(c.r4, c.r5) << 32),
     MODEL(Shift(ZeroExtend(HighProduct(Low(m.a), Low(m.b), false)), 32, false))},
    {__LINE__, "mulhd", RUN(c.r3 = mulhd(c.r4, c.r5)), MODEL(HighProduct(m.a, m.b, true))},
    {__LINE__, "mulhdu", RUN(c.r3 = mulhdu(c.r4, c.r5)), MODEL(HighProduct(m.a, m.b, false))},
    {__LINE__, "divw", RUN(c.r3 = divw(c.r4, c.r5)),
     MODEL(ZeroExtend(reference::Divide(Low(m.a), Low(m.b), true)))},
    {__LINE__, "divwu", RUN(c.r3 = divwu(c.r4, c.r5)),
     MODEL(ZeroExtend(reference::Divide(Low(m.a), Low(m.b), false)))},
    {__LINE__, "divd", RUN(c.r3 = divd(c.r4, c.r5)), MODEL(reference::Divide(m.a, m.b, true))},
    {__LINE__, "divdu", RUN(c.r3 = divdu(c.r4, c.r5)), MODEL(reference::Divide(m.a, m.b, false))},
    {__LINE__, "addic", RUN(c.r3 = addc(c.xer, c.r4, i.immediate)),
     MODEL(AddCarrying(m, m.a, Immediate(m), 0))},
    {__LINE__, "addc", RUN(c.r3 = addc(c.xer, c.r4, c.r5)), MODEL(AddCarrying(m, m.a, m.b, 0))},
    {__LINE__, "adde", RUN(c.r3 = adde(c.xer, c.r4, c.r5)),
     MODEL(AddCarrying(m, m.a, m.b, m.carry))},
    {__LINE__, "addze", RUN(c.r3 = addze(c.xer, c.r4)), MODEL(AddCarrying(m, m.a, kZero, m.carry))},
    {__LINE__, "addme", RUN(c.r3 = addme(c.xer, c.r4)),
     MODEL(AddCarrying(m, m.a, kMinusOne, m.carry))},
    {__LINE__, "subfic", RUN(c.r3 = subfc(c.xer, c.r4, i.immediate)),
     MODEL(AddCarrying(m, Not(m.a), Immediate(m), 1))},
    {__LINE__, "subfc", RUN(c.r3 = subfc(c.xer, c.r4, c.r5)),
     MODEL(AddCarrying(m, Not(m.a), m.b, 1))},
    {__LINE__, "subfe", RUN(c.r3 = subfe(c.xer, c.r4, c.r5)),
     MODEL(AddCarrying(m, Not(m.a), m.b, m.carry))},
    {__LINE__, "subfze", RUN(c.r3 = subfze(c.xer, c.r4)),
     MODEL(AddCarrying(m, Not(m.a), kZero, m.carry))},
    {__LINE__, "subfme", RUN(c.r3 = subfme(c.xer, c.r4)),
     MODEL(AddCarrying(m, Not(m.a), kMinusOne, m.carry))},
    {__LINE__, "addo", RUN(c.r3 = addo(c.xer, c.r4, c.r5)), MODEL(AddOverflowing(m, m.a, m.b, 0))},
    {__LINE__, "subfo", RUN(c.r3 = subfo(c.xer, c.r4, c.r5)),
     MODEL(AddOverflowing(m, Not(m.a), m.b, 1))},
    {__LINE__, "nego", RUN(c.r3 = nego(c.xer, c.r4)), MODEL(AddOverflowing(m, Not(m.a), kZero, 1))},
    {__LINE__, "addco", RUN(c.r3 = addco(c.xer, c.r4, c.r5)), MODEL(AddBoth(m, m.a, m.b, 0))},
    {__LINE__, "addeo", RUN(c.r3 = addeo(c.xer, c.r4, c.r5)), MODEL(AddBoth(m, m.a, m.b, m.carry))},
    {__LINE__, "addzeo", RUN(c.r3 = addzeo(c.xer, c.r4)), MODEL(AddBoth(m, m.a, kZero, m.carry))},
    {__LINE__, "addmeo", RUN(c.r3 = addmeo(c.xer, c.r4)),
     MODEL(AddBoth(m, m.a, kMinusOne, m.carry))},
    {__LINE__, "subfco", RUN(c.r3 = subfco(c.xer, c.r4, c.r5)),
     MODEL(AddBoth(m, Not(m.a), m.b, 1))},
    {__LINE__, "subfeo", RUN(c.r3 = subfeo(c.xer, c.r4, c.r5)),
     MODEL(AddBoth(m, Not(m.a), m.b, m.carry))},
    {__LINE__, "subfzeo", RUN(c.r3 = subfzeo(c.xer, c.r4)),
     MODEL(AddBoth(m, Not(m.a), kZero, m.carry))},
    {__LINE__, "subfmeo", RUN(c.r3 = subfmeo(c.xer, c.r4)),
     MODEL(AddBoth(m, Not(m.a), kMinusOne, m.carry))},
    {__LINE__, "mullwo", RUN(c.r3 = mullwo(c.xer, c.r4, c.r5)),
     MODEL(Fit(m, Multiply(SignExtend(Low(m.a)), SignExtend(Low(m.b)))),
           Multiply(SignExtend(Low(m.a)), SignExtend(Low(m.b))))},
    {__LINE__, "mulldo", RUN(c.r3 = mulldo(c.xer, c.r4, c.r5)),
     MODEL(Fit(m, Multiply(Resize<16>(m.a, true), Resize<16>(m.b, true))))},
    {__LINE__, "divwo", RUN(c.r3 = divwo(c.xer, c.r4, c.r5)),
     MODEL(DivideOverflowing(m, Low(m.a), Low(m.b), true))},
    {__LINE__, "divwuo", RUN(c.r3 = divwuo(c.xer, c.r4, c.r5)),
     MODEL(DivideOverflowing(m, Low(m.a), Low(m.b), false))},
    {__LINE__, "divdo", RUN(c.r3 = divdo(c.xer, c.r4, c.r5)),
     MODEL(DivideOverflowing(m, m.a, m.b, true))},
    {__LINE__, "divduo", RUN(c.r3 = divduo(c.xer, c.r4, c.r5)),
     MODEL(DivideOverflowing(m, m.a, m.b, false))},
    {__LINE__, "rlwinm", RUN(c.r3 = rlwinm(c.r4, i.shift % 32, i.begin % 32, i.end % 32)),
     MODEL(Choose(RotatedWord(m, m.fields.shift % 32), kZero, 32 + m.fields.begin % 32,
                  32 + m.fields.end % 32))},
    {__LINE__, "rlwnm", RUN(c.r3 = rlwnm(c.r4, c.r5, i.begin % 32, i.end % 32)),
     MODEL(Choose(RotatedWord(m, m.b[7] % 32), kZero, 32 + m.fields.begin % 32,
                  32 + m.fields.end % 32))},
    {__LINE__, "rlwimi", RUN(c.r3 = rlwimi(c.r3, c.r4, i.shift % 32, i.begin % 32, i.end % 32)),
     MODEL(Choose(RotatedWord(m, m.fields.shift % 32), m.d, 32 + m.fields.begin % 32,
                  32 + m.fields.end % 32))},
    {__LINE__, "rldicl", RUN(c.r3 = rldicl(c.r4, i.shift, i.begin)),
     MODEL(Choose(RotateLeft(m.a, m.fields.shift), kZero, m.fields.begin, 63))},
    {__LINE__, "rldicr", RUN(c.r3 = rldicr(c.r4, i.shift, i.end)),
     MODEL(Choose(RotateLeft(m.a, m.fields.shift), kZero, 0, m.fields.end))},
    {__LINE__, "rldic", RUN(c.r3 = rldic(c.r4, i.shift, i.begin)),
     MODEL(Choose(RotateLeft(m.a, m.fields.shift), kZero, m.fields.begin, 63 - m.fields.shift))},
    {__LINE__, "rldimi", RUN(c.r3 = rldimi(c.r3, c.r4, i.shift, i.begin)),
     MODEL(Choose(RotateLeft(m.a, m.fields.shift), m.d, m.fields.begin, 63 - m.fields.shift))},
    {__LINE__, "rldcl", RUN(c.r3 = rldcl(c.r4, c.r5, i.begin)),
     MODEL(Choose(RotateLeft(m.a, m.b[7] % 64), kZero, m.fields.begin, 63))},
    {__LINE__, "rldcr", RUN(c.r3 = rldcr(c.r4, c.r5, i.end)),
     MODEL(Choose(RotateLeft(m.a, m.b[7] % 64), kZero, 0, m.fields.end))},
    {__LINE__, "slw", RUN(c.r3 = slw(c.r4, c.r5)),
     MODEL(ZeroExtend(Shift(Low(m.a), m.b[7] % 64, false)))},
    {__LINE__, "srw", RUN(c.r3 = srw(c.r4, c.r5)),
     MODEL(ZeroExtend(Shift(Low(m.a), -(m.b[7] % 64), false)))},
    {__LINE__, "sld", RUN(c.r3 = sld(c.r4, c.r5)), MODEL(Shift(m.a, m.b[7] % 128, false))},
    {__LINE__, "srd", RUN(c.r3 = srd(c.r4, c.r5)), MODEL(Shift(m.a, -(m.b[7] % 128), false))},
    {__LINE__, "sraw", RUN(c.r3 = sraw(c.xer, c.r4, c.r5)),
     MODEL(SignExtend(ShiftRightSigned(m, Low(m.a), m.b[7] % 64)))},
    {__LINE__, "srawi", RUN(c.r3 = sraw(c.xer, c.r4, i.shift % 32)),
     MODEL(SignExtend(ShiftRightSigned(m, Low(m.a), m.fields.shift % 32)))},
    {__LINE__, "srad", RUN(c.r3 = srad(c.xer, c.r4, c.r5)),
     MODEL(ShiftRightSigned(m, m.a, m.b[7] % 128))},
    {__LINE__, "sradi", RUN(c.r3 = srad(c.xer, c.r4, i.shift)),
     MODEL(ShiftRightSigned(m, m.a, m.fields.shift))},
    {__LINE__, "cmpw", RUN(c.cr0 = cmpw(c.xer, c.r4, c.r5)),
     MODEL(SetOrder(m, Low(m.a), Low(m.b), true))},
    {__LINE__, "cmpwi", RUN(c.cr0 = cmpw(c.xer, c.r4, i.immediate)),
     MODEL(SetOrder(m, Low(m.a), Low(Immediate(m)), true))},
    {__LINE__, "cmplw", RUN(c.cr0 = cmplw(c.xer, c.r4, c.r5)),
     MODEL(SetOrder(m, Low(m.a), Low(m.b), false))},
    {__LINE__, "cmpd", RUN(c.cr0 = cmpd(c.xer, c.r4, c.r5)), MODEL(SetOrder(m, m.a, m.b, true))},
    {__LINE__, "cmpld", RUN(c.cr0 = cmpld(c.xer, c.r4, c.r5)), MODEL(SetOrder(m, m.a, m.b, false))},
    {__LINE__, "add.", RUN(c.r3 = c.r4 + c.r5, c.cr0 = cmpw(c.xer, c.r3, 0)),
     MODEL(Record(m, Add(m.a, m.b, 0).value))},
};
#undef RUN
#undef MODEL

TEST(IntegerInstructions, EqualTheReference) {
  for (const Case& row : kCases) {
    RandomInputs random;
    const int count = InputCount();
    for (int i = 0; i < count; ++i) {
      PPCContext before{};
      before.r3 = random.Integer();
      before.r4 = random.Integer();
      before.r5 = random.Integer();
      // Even inputs walk through the amounts: i = 130 puts 65 into the low seven bits, and 256
      // inputs cover them all.
      if (i % 2 == 0) before.r5 = (before.r5 & ~uint64_t{127}) | (i / 2 % 128);  // every amount
      // Equal operands would hardly come up by chance; these inputs are odd and leave the amounts
      // above alone.
      if (i % 16 == 1) before.r5 = before.r4;
      before.xer.ca = random.Below(2);
      before.xer.so = random.Below(2);
      before.xer.ov = random.Below(2);
      // No comparison has this result, so it shows whether there was one.
      before.cr0 = {9, 9, 9, 9};
      const Fields fields = {i % 64, random.Below(64), random.Below(64), int16_t(random.Integer())};

      Machine machine = {FromInteger(before.r3),
                         FromInteger(before.r4),
                         FromInteger(before.r5),
                         before.xer.ca != 0,
                         9,
                         fields};
      // A full copy, so that a register the function changes without need shows as a difference.
      PPCContext expected = before;
      expected.r3 = reference::ToInteger(row.model(machine));
      expected.xer.ca = machine.carry;
      if (machine.overflow) {
        expected.xer.ov = *machine.overflow;
        // SO is sticky: an overflow sets it, and a result without one leaves it.
        expected.xer.so |= *machine.overflow;
      }
      if (machine.order != 9) {
        expected.cr0 = {machine.order<0, machine.order> 0, machine.order == 0, before.xer.so};
      }
      PPCContext actual = before;
      row.run(actual, fields);
      if (!ExpectEqual(__FILE__, row.line, row.name, before, actual, expected)) break;
    }
  }
}

TEST(ConditionRegister, MovesAsOneWord) {
  PPCContext ctx{};
  ctx.cr0 = {1, 0, 0, 0};
  ctx.cr1 = {0, 1, 0, 1};
  ctx.cr7 = {0, 0, 1, 0};
  // Each field is four bits with lt on top: cr0 gives 8, cr1 gives 4 + 1 = 5 and cr7 gives 2.
  EXPECT_EQ(mfcr(ctx), 0x85000002u);

  // Mask bits count down from cr0 at 0x80. cr1 takes A and cr6 takes F, while cr7 keeps its 2
  // although the value holds a 7 there.
  mtcrf(ctx, 0x42, 0xFFFFFFFF'0A0000F7);  // cr1 and cr6
  EXPECT_EQ(mfcr(ctx), 0x8A0000F2u);
  mtcrf(ctx, 0xFF, 0x12345678);
  EXPECT_EQ(mfcr(ctx), 0x12345678u);
}

TEST(Xer, MovesAsOneWord) {
  PPCContext ctx{};
  // 0xA0000000 is SO and CA; the low bits 0x7F and the upper word do not come back.
  mtxer(ctx.xer, 0xFFFFFFFF'A000007F);
  EXPECT_EQ(ctx.xer.so, 1);
  EXPECT_EQ(ctx.xer.ov, 0);
  EXPECT_EQ(ctx.xer.ca, 1);
  EXPECT_EQ(mfxer(ctx.xer), 0xA0000000u);
  // Moves SO, OV and CA into the field, 1010 or A, and clears them in XER.
  ctx.cr1 = mcrxr(ctx.xer);
  EXPECT_EQ(mfcr(ctx), 0x0A000000u);
  EXPECT_EQ(mfxer(ctx.xer), 0u);
  mtxer(ctx.xer, 0x40000000);
  EXPECT_EQ(ctx.xer.ov, 1);
}

}  // namespace
}  // namespace orvane::ppc
