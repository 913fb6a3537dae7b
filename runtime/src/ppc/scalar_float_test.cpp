/*
 * Compares scalar floating-point operations with a reference that computes on bit patterns, in
 * each of the guest's four rounding modes. For every input the main test sets the mode, draws
 * three operands, and gives them to the row's host code as doubles and to its model as integers
 * inside a Machine. Both results go into f3 of otherwise equal contexts, which are then compared
 * whole. A second test checks the four bits of a compare against the reference's ordering.
 */
#include "ppc/testing/instruction_test.h"
#include "ppc/testing/reference_float.h"

#include <orvane/ppc/fp_environment.h>
#include <orvane/ppc/scalar_float.h>

namespace orvane::ppc {
namespace {

using reference::FloatFormat;
using reference::Rounding;

// What a model sees: the operands as bits, and both formats set to the rounding mode of the
// current input.
struct Machine {
  FloatFormat format, single;
  Rounding rounding;
  uint64_t a, b, c;  // f4, f5, f6

  // Rounds to single and widens again, because a register holds a single in double format. Applied
  // to a finished double result, as in the row for fadds, it is a second rounding, and the
  // library's form has to agree with that.
  uint64_t ToSingle(uint64_t x) const { return format.From(single, single.From(format, x)); }
  // Flips the sign bit whatever the value is, zeros and NaNs included.
  uint64_t Negate(uint64_t x) const { return x ^ format.sign(); }
  static uint64_t One() { return 0x3FF0000000000000; }
  // Compare returns 2 when an operand is a NaN, so a NaN is not at least zero and fsel then takes
  // b.
  bool IsAtLeastZero() const { return format.Compare(a, 0) == 0 || format.Compare(a, 0) == 1; }
};

// The conversions to integers need the exact comparison as well: fctid of -1.0 gives 64 one bits,
// which read as a double are a NaN, so a wrong integer could otherwise pass for another NaN.
enum Nans { kAnyNan, kExactNan };  // which NaN arithmetic yields is the host's choice

// The multiply-add rows pass a, c, b, in the order of the instruction's operands: a * c + b.
struct Case {
  int line;
  const char* name;
  Nans nans;
  double (*run)(double a, double b, double c);
  uint64_t (*model)(const Machine& m);
};

#define RUN(...) \
  [](double a, [[maybe_unused]] double b, [[maybe_unused]] double c) { return __VA_ARGS__; }
#define MODEL(...) [](const Machine& m) -> uint64_t { return __VA_ARGS__; }
const Case kCases[] = {
    {__LINE__, "fadd", kAnyNan, RUN(a + b), MODEL(m.format.Add(m.a, m.b))},
    {__LINE__, "fsub", kAnyNan, RUN(a - b), MODEL(m.format.Subtract(m.a, m.b))},
    {__LINE__, "fmul", kAnyNan, RUN(a* b), MODEL(m.format.Multiply(m.a, m.b))},
    {__LINE__, "fdiv", kAnyNan, RUN(a / b), MODEL(m.format.Divide(m.a, m.b))},
    {__LINE__, "fsqrt", kAnyNan, RUN(std::sqrt(a)), MODEL(m.format.SquareRoot(m.a))},
    {__LINE__, "fadds", kAnyNan, RUN(fadds(a, b)), MODEL(m.ToSingle(m.format.Add(m.a, m.b)))},
    {__LINE__, "fsubs", kAnyNan, RUN(fsubs(a, b)), MODEL(m.ToSingle(m.format.Subtract(m.a, m.b)))},
    {__LINE__, "fmuls", kAnyNan, RUN(fmuls(a, b)), MODEL(m.ToSingle(m.format.Multiply(m.a, m.b)))},
    {__LINE__, "fdivs", kAnyNan, RUN(fdivs(a, b)), MODEL(m.ToSingle(m.format.Divide(m.a, m.b)))},
    {__LINE__, "fsqrts", kAnyNan, RUN(fsqrts(a)), MODEL(m.ToSingle(m.format.SquareRoot(m.a)))},
    {__LINE__, "fres", kAnyNan, RUN(fres(a)), MODEL(m.ToSingle(m.format.Divide(m.One(), m.a)))},
    {__LINE__, "frsqrte", kAnyNan, RUN(frsqrte(a)),
     MODEL(m.format.Divide(m.One(), m.format.SquareRoot(m.a)))},
    {__LINE__, "frsp", kExactNan, RUN(frsp(a)), MODEL(m.ToSingle(m.a))},
    {__LINE__, "fmadd", kAnyNan, RUN(fmadd(a, c, b)), MODEL(m.format.MultiplyAdd(m.a, m.c, m.b))},
    {__LINE__, "fmsub", kAnyNan, RUN(fmsub(a, c, b)),
     MODEL(m.format.MultiplyAdd(m.a, m.c, m.Negate(m.b)))},
    {__LINE__, "fnmadd", kAnyNan, RUN(fnmadd(a, c, b)),
     MODEL(m.Negate(m.format.MultiplyAdd(m.a, m.c, m.b)))},
    {__LINE__, "fnmsub", kAnyNan, RUN(fnmsub(a, c, b)),
     MODEL(m.Negate(m.format.MultiplyAdd(m.a, m.c, m.Negate(m.b))))},
    {__LINE__, "fmadds", kAnyNan, RUN(fmadds(a, c, b)),
     MODEL(m.ToSingle(m.format.MultiplyAdd(m.a, m.c, m.b)))},
    {__LINE__, "fmsubs", kAnyNan, RUN(fmsubs(a, c, b)),
     MODEL(m.ToSingle(m.format.MultiplyAdd(m.a, m.c, m.Negate(m.b))))},
    {__LINE__, "fnmadds", kAnyNan, RUN(fnmadds(a, c, b)),
     MODEL(m.Negate(m.ToSingle(m.format.MultiplyAdd(m.a, m.c, m.b))))},
    {__LINE__, "fnmsubs", kAnyNan, RUN(fnmsubs(a, c, b)),
     MODEL(m.Negate(m.ToSingle(m.format.MultiplyAdd(m.a, m.c, m.Negate(m.b)))))},
    {__LINE__, "fneg", kExactNan, RUN(-a), MODEL(m.Negate(m.a))},
    {__LINE__, "fabs", kExactNan, RUN(std::fabs(a)), MODEL(m.a & ~m.format.sign())},
    {__LINE__, "fsel", kExactNan, RUN(fsel(a, c, b)), MODEL(m.IsAtLeastZero() ? m.c : m.b)},
    {__LINE__, "fctiwz", kExactNan, RUN(fctiwz(a)),
     MODEL(m.format.ToInteger(m.a, Rounding::kZero, INT32_MIN, INT32_MAX, 0x80000000))},
    {__LINE__, "fctiw", kExactNan, RUN(fctiw(a)),
     MODEL(m.format.ToInteger(m.a, m.rounding, INT32_MIN, INT32_MAX, 0x80000000))},
    {__LINE__, "fctidz", kExactNan, RUN(fctidz(a)),
     MODEL(m.format.ToInteger(m.a, Rounding::kZero, INT64_MIN, INT64_MAX, INT64_MIN))},
    {__LINE__, "fctid", kExactNan, RUN(fctid(a)),
     MODEL(m.format.ToInteger(m.a, m.rounding, INT64_MIN, INT64_MAX, INT64_MIN))},
    {__LINE__, "fcfid", kExactNan, RUN(fcfid(a)), MODEL(m.format.FromInteger(m.a))},
};
#undef RUN
#undef MODEL

// Indexed by the guest's two-bit rounding field, so the order must stay 0 nearest, 1 toward zero,
// 2 up, 3 down.
constexpr Rounding kGuestRoundings[] = {Rounding::kNearest, Rounding::kZero, Rounding::kUp,
                                        Rounding::kDown};

TEST(ScalarFloat, EqualsTheReferenceInEveryRoundingMode) {
  PPCContext ctx{};
  InitFpEnvironment(ctx);
  for (const Case& row : kCases) {
    // Starts the same sequence again for each row, so its inputs do not depend on the other rows.
    RandomInputs random;
    const int count = InputCount();
    for (int i = 0; i < count; ++i) {
      const Rounding rounding = kGuestRoundings[i % 4];
      // The field is passed as the bits of a double, not as a number. This comes before the copy
      // of ctx below, so that both contexts carry the mode.
      mtfsf(ctx, std::bit_cast<double>(uint64_t(i % 4)));
      PPCContext before = ctx;
      before.f4 = std::bit_cast<double>(random.Double());
      before.f5 = std::bit_cast<double>(random.Double());
      before.f6 = std::bit_cast<double>(random.Double());
      // Sums that cancel, up to the last bits.
      if (i % 8 < 2) before.f5 = -before.f4 * before.f6;

      const Machine machine = {FloatFormat::Double(rounding, false),
                               FloatFormat::Single(rounding, false),
                               rounding,
                               std::bit_cast<uint64_t>(before.f4),
                               std::bit_cast<uint64_t>(before.f5),
                               std::bit_cast<uint64_t>(before.f6)};
      PPCContext expected = before, actual = before;
      expected.f3 = std::bit_cast<double>(row.model(machine));
      actual.f3 = row.run(actual.f4, actual.f5, actual.f6);
      // Skips only when both are NaNs. If just one is, the comparison below reports it.
      if (row.nans == kAnyNan && std::isnan(expected.f3) && std::isnan(actual.f3)) continue;
      if (!ExpectEqual(__FILE__, row.line, row.name, before, actual, expected)) break;
    }
  }
  // Back to rounding to nearest, so that code which runs later on this thread does not inherit the
  // last mode.
  mtfsf(ctx, 0.0);
}

TEST(ScalarFloat, ComparesFillOneField) {
  PPCContext ctx{};
  InitFpEnvironment(ctx);
  const FloatFormat format = FloatFormat::Double(Rounding::kNearest, false);
  RandomInputs random;
  for (int i = 0; i < InputCount(); ++i) {
    // Every eighth pair is one pattern twice, since random doubles are rarely equal. When that
    // pattern is a NaN, the pair must still come out unordered.
    const uint64_t a = random.Double(), b = i % 8 ? random.Double() : a;
    const ConditionField field = fcmpu(std::bit_cast<double>(a), std::bit_cast<double>(b));
    const int order = format.Compare(a, b);
    ASSERT_EQ(field.lt, order == -1) << std::hex << a << ' ' << b;
    ASSERT_EQ(field.gt, order == 1) << std::hex << a << ' ' << b;
    ASSERT_EQ(field.eq, order == 0) << std::hex << a << ' ' << b;
    // The fourth bit stands for unordered here, so exactly one of the four is set for each pair.
    ASSERT_EQ(field.so, order == 2) << std::hex << a << ' ' << b;
  }
}

}  // namespace
}  // namespace orvane::ppc
