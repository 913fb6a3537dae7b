/*
 * Runs vector float instructions on the host and compares their results with independently
 * computed ones. Most rows of the case table pair an instruction on whole vectors with a model of
 * one element built on FloatFormat, and one loop drives them through random inputs, rounding modes
 * and immediates. Dot products, logarithms and packing to halves have tests of their own. The
 * floating-point mode outlives a test's context, so tests that enter vector mode go back to scalar
 * mode before they end.
 */
#include "ppc/testing/instruction_test.h"
#include "ppc/testing/reference_float.h"
#include "ppc/testing/reference_vector.h"

#include <orvane/ppc/fp_environment.h>
#include <orvane/ppc/vector_float.h>
#include <orvane/ppc/vector_graphics.h>

namespace orvane::ppc {
namespace {

using reference::FloatFormat;
using reference::Quad;
using reference::Rounding;

// The bits of 1.0f, since the models take and return encodings.
constexpr uint32_t kOne = 0x3F800000;

// One element of each operand: those of v4, v5 and v6.
struct Machine {
  FloatFormat format;
  uint32_t a, b, c;
  int immediate;  // 0 to 31

  // A zero exponent field means zero or denormal, of which only the sign survives. Minimum and
  // maximum need this because they hand back an operand without passing through Encode.
  uint32_t Flushed(uint32_t x) const { return x & 0x7F800000 ? x : x & 0x80000000; }
  // The encoding of 2^exponent, for exponents from -126 to 127: Scale(3) is 130 << 23, or
  // 0x41000000, which is 8.0f.
  uint32_t Scale(int exponent) const { return (127 + exponent) << 23; }
  int Order() const { return format.Compare(a, b); }
  uint32_t ToIntegral(Rounding rounding) const { return format.RoundToIntegral(b, rounding); }
};

// `run` works on whole vectors and `model` on one element at a time. `line` lets a failure point
// at its row in the table.
struct Case {
  int line;
  const char* name;
  Vector (*run)(Vector a, Vector b, Vector c, int immediate);
  uint32_t (*model)(const Machine& m);
};

// Splits the operand into a whole part and a fraction, approximates the power of the fraction with
// a polynomial and scales by the whole part. For 2.5 these are 2 and 0.5: the polynomial gives
// about 1.41421, and times 4 that is about 5.65685.
uint32_t Exponential(const Machine& m) {
  if (m.format.IsNan(m.b)) return m.b;
  const uint32_t integral = m.ToIntegral(Rounding::kDown);
  // The clamp brings infinities and huge operands to 1000 or -1000, which the next two tests turn
  // into infinity and 0. Scale then sees only exponents that it can encode.
  const int64_t exponent = m.format.ToInteger(integral, Rounding::kZero, -1000, 1000, 0);
  if (exponent > 127) return 0x7F800000;
  if (exponent < -126) return 0;
  const uint32_t fraction = m.format.Subtract(m.b, integral);
  uint32_t power = std::bit_cast<uint32_t>(0.0018775767f);
  // Evaluates the polynomial from its highest term down. Each product and each sum rounds
  // separately in the current mode, and the comparison is exact, so the order of the steps is part
  // of the result.
  for (const float term : {0.00898934f, 0.055826318f, 0.24015361f, 0.6931531f, 1.0f}) {
    power = m.format.Add(std::bit_cast<uint32_t>(term), m.format.Multiply(fraction, power));
  }
  return m.format.Multiply(m.Scale(exponent), power);
}

// Large ones always round to the nearest.
uint32_t FromUnsigned(const Machine& m) {
  // Large means 2^31 and above, where the top bit is set. Only the conversion can round: the
  // multiplication by a power of two that follows is exact.
  const FloatFormat format = m.b >> 31 ? FloatFormat::Single(Rounding::kNearest, true) : m.format;
  return m.format.Multiply(format.FromInteger(m.b), m.Scale(-m.immediate));
}

// Takes variable arguments so that commas in the expression need no care. The lambdas capture
// nothing and therefore convert to the function pointers in Case.
#define RUN(...)                                                                      \
  []([[maybe_unused]] Vector a, [[maybe_unused]] Vector b, [[maybe_unused]] Vector c, \
     [[maybe_unused]] int n) { return __VA_ARGS__; }
#define MODEL(...) [](const Machine& m) -> uint32_t { return __VA_ARGS__; }
// Models that combine several operations round after each one: vmaddfp is a Multiply and then an
// Add, not the fused MultiplyAdd. In vmaxfp and vminfp, equal or unordered operands select b, so a
// NaN in a alone does not show in the result.
const Case kCases[] = {
    {__LINE__, "vaddfp", RUN(vaddfp(a, b)), MODEL(m.format.Add(m.a, m.b))},
    {__LINE__, "vsubfp", RUN(vsubfp(a, b)), MODEL(m.format.Subtract(m.a, m.b))},
    {__LINE__, "vmulfp128", RUN(vmulfp128(a, b)), MODEL(m.format.Multiply(m.a, m.b))},
    {__LINE__, "vmaddfp", RUN(vmaddfp(a, c, b)),
     MODEL(m.format.Add(m.format.Multiply(m.a, m.c), m.b))},
    {__LINE__, "vnmsubfp", RUN(vnmsubfp(a, c, b)),
     MODEL(m.format.Subtract(m.format.Multiply(m.a, m.c), m.b) ^ 0x80000000)},
    {__LINE__, "vrefp", RUN(vrefp(b)), MODEL(m.format.Divide(kOne, m.b))},
    {__LINE__, "vrsqrtefp", RUN(vrsqrtefp(b)),
     MODEL(m.format.Divide(kOne, m.format.SquareRoot(m.b)))},
    {__LINE__, "vexptefp", RUN(vexptefp(b)), Exponential},
    {__LINE__, "vrfin", RUN(vrfin(b)), MODEL(m.ToIntegral(Rounding::kNearest))},
    {__LINE__, "vrfiz", RUN(vrfiz(b)), MODEL(m.ToIntegral(Rounding::kZero))},
    {__LINE__, "vrfim", RUN(vrfim(b)), MODEL(m.ToIntegral(Rounding::kDown))},
    {__LINE__, "vrfip", RUN(vrfip(b)), MODEL(m.ToIntegral(Rounding::kUp))},
    {__LINE__, "vcfsx", RUN(vcfsx(b, n)),
     MODEL(m.format.Multiply(m.format.FromInteger(int32_t(m.b)), m.Scale(-m.immediate)))},
    {__LINE__, "vcfux", RUN(vcfux(b, n)), FromUnsigned},
    {__LINE__, "vctsxs", RUN(vctsxs(b, n)),
     MODEL(m.format.ToInteger(m.format.Multiply(m.b, m.Scale(m.immediate)), Rounding::kZero,
                              INT32_MIN, INT32_MAX, 0))},
    {__LINE__, "vctuxs", RUN(vctuxs(b, n)),
     MODEL(m.format.ToInteger(m.format.Multiply(m.b, m.Scale(m.immediate)), Rounding::kZero, 0,
                              UINT32_MAX, 0))},
    {__LINE__, "vmaxfp", RUN(vmaxfp(a, b)), MODEL(m.Flushed(m.Order() == 1 ? m.a : m.b))},
    {__LINE__, "vminfp", RUN(vminfp(a, b)), MODEL(m.Flushed(m.Order() == -1 ? m.a : m.b))},
    {__LINE__, "vcmpeqfp", RUN(vcmpeqfp(a, b)), MODEL(m.Order() == 0 ? ~0u : 0)},
    {__LINE__, "vcmpgtfp", RUN(vcmpgtfp(a, b)), MODEL(m.Order() == 1 ? ~0u : 0)},
    {__LINE__, "vcmpgefp", RUN(vcmpgefp(a, b)), MODEL(m.Order() == 0 || m.Order() == 1 ? ~0u : 0)},
};
#undef RUN
#undef MODEL

// Indexed by the two rounding bits that the test passes to mtfsf. The order differs from that of
// the enum, so the number cannot simply be cast.
constexpr Rounding kGuestRoundings[] = {Rounding::kNearest, Rounding::kZero, Rounding::kUp,
                                        Rounding::kDown};

// Numbers, and sometimes integers or operands that cancel.
void Randomize(PPCContext& ctx, RandomInputs& random) {
  for (int element = 0; element < 4; ++element) {
    ctx.v4.Set(element, random.Single());
    ctx.v5.Set(element, random.Below(4) ? random.Single() : uint32_t(random.Integer()));
    ctx.v6.Set(element, random.Single());
    // Makes b the exact opposite of a, so that vaddfp meets sums that cancel and the sign of their
    // zero is tested. It has to follow the other writes to v5, which would overwrite it.
    if (random.Below(8) == 0) ctx.v5.Set(element, ctx.v4.Get<uint32_t>(element) ^ 0x80000000);
  }
}

TEST(VectorFloat, EqualsTheReferenceInEveryRoundingMode) {
  PPCContext ctx{};
  InitFpEnvironment(ctx);
  for (const Case& row : kCases) {
    RandomInputs random;
    const int count = InputCount();
    for (int i = 0; i < count; ++i) {
      SetVectorFpMode(ctx);
      // mtfsf takes the bits of a floating-point register, so the mode number is placed in the
      // bits of the double and not converted to its value.
      mtfsf(ctx, std::bit_cast<double>(uint64_t(i % 4)));
      // Changes after every four inputs, so each immediate meets the four rounding modes, and 128
      // inputs cover all pairs. Input 9, for example, rounds towards zero with immediate 2.
      const int immediate = i / 4 % 32;
      PPCContext before = ctx;
      Randomize(before, random);

      // Both start from the same input and afterwards only their v3 is written, one by the
      // instruction and the other by the model.
      PPCContext expected = before, actual = before;
      actual.v3 = row.run(before.v4, before.v5, before.v6, immediate);
      for (int element = 0; element < 4; ++element) {
        const FloatFormat format = FloatFormat::Single(kGuestRoundings[i % 4], true);
        const uint32_t value =
            row.model({format, before.v4.Get<uint32_t>(element), before.v5.Get<uint32_t>(element),
                       before.v6.Get<uint32_t>(element), immediate});
        expected.v3.Set(element, value);
      }
      // Which NaN it is, is the host's choice. Compares give all ones, which does not count as one.
      for (int element = 0; element < 4; ++element) {
        const uint32_t value = expected.v3.Get<uint32_t>(element);
        // The replacement needs a NaN on both sides, so a NaN against a number still counts as a
        // difference.
        if (value != ~0u && std::isnan(std::bit_cast<float>(value)) &&
            std::isnan(actual.v3.Get<float>(element))) {
          actual.v3.Set(element, value);
        }
      }
      // A mismatch ends the inputs of this instruction only; the next row still runs.
      if (!ExpectEqual(__FILE__, row.line, row.name, before, actual, expected)) break;
    }
  }
  // The last input may have left another rounding mode behind. The bits of 0.0 are all clear,
  // which selects rounding to nearest.
  mtfsf(ctx, 0.0);
  SetScalarFpMode(ctx);
}

TEST(VectorFloat, DotProductsSumInPairs) {
  PPCContext ctx{};
  InitFpEnvironment(ctx);
  SetVectorFpMode(ctx);
  const FloatFormat format = FloatFormat::Single(Rounding::kNearest, true);
  RandomInputs random;
  for (int i = 0; i < InputCount(); ++i) {
    Randomize(ctx, random);
    // With three products the fourth stays +0 and still takes part in the sum.
    for (const int count : {3, 4}) {
      uint32_t products[4] = {};
      for (int k = 0; k < count; ++k) {
        products[k] = format.Multiply(ctx.v4.Get<uint32_t>(k), ctx.v6.Get<uint32_t>(k));
      }
      // Every addition rounds, so the grouping matters: the last two products and the first two
      // are summed apart, then together. The one sum is expected in all four elements.
      const uint32_t expected =
          format.Add(format.Add(products[3], products[2]), format.Add(products[1], products[0]));
      ctx.v3 = count == 3 ? vmsum3fp128(ctx.v4, ctx.v6) : vmsum4fp128(ctx.v4, ctx.v6);
      for (int element = 0; element < 4; ++element) {
        const uint32_t actual = ctx.v3.Get<uint32_t>(element);
        if (format.IsNan(expected) && format.IsNan(actual)) continue;
        ASSERT_EQ(actual, expected) << count << " products, element " << element;
      }
    }
  }
  SetScalarFpMode(ctx);
}

TEST(VectorFloat, LogarithmCountsDenormalsAsZero) {
  PPCContext ctx{};
  InitFpEnvironment(ctx);
  RandomInputs random;
  for (int i = 0; i < InputCount(); ++i) {
    Randomize(ctx, random);
    // Vector mode surrounds the instruction alone. The expected value is computed in scalar mode,
    // so that denormal operands can still be told from zero and log2f runs in its usual
    // environment.
    SetVectorFpMode(ctx);
    ctx.v3 = vlogefp(ctx.v4);
    SetScalarFpMode(ctx);
    for (int element = 0; element < 4; ++element) {
      const float operand = ctx.v4.Get<float>(element), actual = ctx.v3.Get<float>(element);
      // The logarithm of zero is minus infinity. This holds for negative denormals too, for which
      // log2f itself would give NaN.
      const float expected = std::fpclassify(operand) == FP_SUBNORMAL ? -INFINITY : log2f(operand);
      if (std::isnan(expected) && std::isnan(actual)) continue;
      ASSERT_EQ(actual, expected) << operand;
    }
  }
}

// By the value of each code: the largest not above the operand, towards zero.
TEST(VectorFloat, PacksHalves) {
  // The largest finite result is 65504; anything above, infinity and NaN included, becomes 0x7FFF,
  // with the sign bit added for minus infinity. Other values are cut off towards zero: 0x1.FFCp-15
  // is 1023.5 units of 2^-24 and gives 0x03FF.
  struct {
    int line;
    float value;
    uint16_t half;
  } const rows[] = {
      {__LINE__, 1.0f, 0x3C00},         {__LINE__, -2.0f, 0xC000},
      {__LINE__, 65504.0f, 0x7BFF},     {__LINE__, 65504.004f, 0x7FFF},
      {__LINE__, 70000.0f, 0x7FFF},     {__LINE__, INFINITY, 0x7FFF},
      {__LINE__, -INFINITY, 0xFFFF},    {__LINE__, NAN, 0x7FFF},
      {__LINE__, 0x1p-24f, 0x0001},     {__LINE__, 0x1p-30f, 0x0000},
      {__LINE__, -0x1p-30f, 0x8000},    {__LINE__, 0x1p-14f, 0x0400},
      {__LINE__, 0x1.FFCp-15f, 0x03FF}, {__LINE__, 0x1.003FFEp0f, 0x3C00},
      {__LINE__, 0x1.004p0f, 0x3C01},   {__LINE__, -0.0f, 0x8000},
  };
  for (const auto& row : rows) {
    Vector source = _mm_setzero_si128();
    source.Set(1, row.value);
    source.Set(3, row.value);
    // A pattern unlike any expected half, so that halves kept from the old vector can be told from
    // cleared ones.
    const Vector old = _mm_set1_epi16(0x1234);
    const uint16_t half = row.half;
    const Vector two = vpkd3d128_float16_2(old, source), four = vpkd3d128_float16_4(source);
    // The first form replaces two halves and keeps the other six, while the second packs four
    // elements and clears the rest.
    const uint16_t expected_two[] = {0, half, 0x1234, 0x1234, 0x1234, 0x1234, 0x1234, 0x1234};
    const uint16_t expected_four[] = {0, half, 0, half, 0, 0, 0, 0};
    for (int i = 0; i < 8; ++i) {
      EXPECT_EQ(two.Get<uint16_t>(i), expected_two[i]) << "row at line " << row.line;
      EXPECT_EQ(four.Get<uint16_t>(i), expected_four[i]) << "row at line " << row.line;
    }
  }
  // Everything in range, against the value that the code stands for.
  RandomInputs random;
  for (int i = 0; i < InputCount(); ++i) {
    const float value = std::bit_cast<float>(random.Single());
    // Written as a negation so that NaNs, which fail every comparison, are skipped as well.
    if (!(std::fabs(value) <= 65504.0f)) continue;
    Vector source = _mm_setzero_si128();
    source.Set(0, value);
    const uint16_t half = vpkd3d128_float16_4(source).Get<uint16_t>(0);
    const auto value_of = [](int code) {
      // Codes below 1024 count units of 2^-24; above that each block of 1024 codes doubles the
      // step. 0x3C00 is block 15 with remainder 0, so 1024 * 2^-10 = 1.
      return code < 1024 ? std::ldexp(code, -24) : std::ldexp(1024 + code % 1024, code / 1024 - 25);
    };
    ASSERT_EQ(half >> 15, std::signbit(value)) << value;
    ASSERT_LE(value_of(half & 0x7FFF), std::fabs(value)) << value;
    // The next code must already be too large, which proves that the chosen one is the nearest
    // towards zero. For 65504 that next code is 0x7C00, which value_of reads as 65536.
    ASSERT_GT(value_of((half & 0x7FFF) + 1), std::fabs(value)) << value;
  }
}

}  // namespace
}  // namespace orvane::ppc
