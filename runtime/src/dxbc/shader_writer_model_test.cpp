// Random expressions, written as a shader and run, against the same expressions in plain C++. Every
// part is made by a function of its own, so values reach their users as temporaries.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/dxbc/shader_writer.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

#include "dxbc/testing/checker.h"
#include "dxbc/testing/runner.h"
#include "testing/long_tests.h"

namespace orvane::graphics::dxbc {
namespace {

using Numbers = std::vector<float>;

// These are both the bits that the runner puts into input register 0 and the numbers that the
// leaves of an expression expect.
constexpr float kInput[] = {1.0f, -2.0f, 3.5f, 0.25f};
constexpr float kTable[] = {0.5f, -7.0f, 11.0f, 13.0f};

// A value of the shader, and what it has to be.
struct Term {
  Float value;
  Numbers expected;
};

// The modulo repeats a single number over the longer side: sizes 3 and 1 pair a[0], a[1] and a[2]
// with b[0]. Neither side may be empty, as the modulo would divide by zero.
Numbers Combine(const Numbers& a, const Numbers& b, const std::function<float(float, float)>& op) {
  Numbers result(std::max(a.size(), b.size()));
  for (size_t i = 0; i < result.size(); ++i) result[i] = op(a[i % a.size()], b[i % b.size()]);
  return result;
}

Numbers Map(Numbers numbers, const std::function<float(float)>& op) {
  std::ranges::transform(numbers, numbers.begin(), op);
  return numbers;
}

// Builds an expression from its root down: each step draws an operation, asks for operands with
// one level less, and applies the operation to the shader value and to the expected numbers alike.
// All draws come from one seeded engine, so their order is part of what a seed means.
class Generator {
 public:
  Generator(ShaderWriter& shader, uint32_t seed)
      : shader_(shader),
        input_(shader.Input<float>({"TEXCOORD"})),
        table_(shader.Table<float>(kTable)),
        random_(seed) {}

  uint32_t Pick(uint32_t count) { return random_() % count; }

  // Components in any order, none twice.
  Components AnyComponents(uint32_t size, uint32_t available) {
    std::array<uint32_t, 4> order = {0, 1, 2, 3};
    // Only the first available entries are mixed, so no component beyond them is chosen as long as
    // size is not above available.
    if (Pick(3)) std::shuffle(order.begin(), order.begin() + available, random_);
    Components components("x");
    // Places past the size repeat the last component: for size 2 and the order 2, 0, 1, 3 the
    // swizzle is 2, 0, 0, 0.
    components.swizzle = Swizzle::Of(order[0], order[std::min(1u, size - 1)],
                                     order[std::min(2u, size - 1)], order[size - 1]);
    components.size = size;
    return components;
  }

  // Never an immediate value, on which alone nothing can be computed.
  Term Computed(uint32_t size, int depth) {
    if (depth == 0) return Selected({input_, {std::begin(kInput), std::end(kInput)}}, size);
    switch (Pick(9)) {
      case 0:
        // Asks for size to 4 components and cuts them back: a size of 3 gives 3 or 4.
        return Selected(Computed(size + Pick(5 - size), depth - 1), size);
      case 1:
        return Modified(Computed(size, depth - 1));
      case 2: {
        Term term = Computed(size, depth - 1);
        return {Saturated(std::move(term.value)),
                Map(term.expected, [](float x) { return std::clamp(x, 0.0f, 1.0f); })};
      }
      case 3:
        // Joined needs at least two components, as it splits them into two parts that are not
        // empty.
        return size == 1 ? Element(depth - 1) : Joined(size, depth - 1);
      case 4:
        return Assigned(size, depth - 1);
      case 5: {
        // Separate declarators fix the order of the draws, which function arguments would not. One
        // side is computed, since Operand may give an immediate value.
        const Term a = Computed(size, depth - 1), b = Operand(size, depth - 1);
        return {Select(a.value < b.value, b.value, a.value),
                Combine(a.expected, b.expected, [](float x, float y) { return x < y ? y : x; })};
      }
      case 6: {
        const Term a = Operand(size, depth - 1), b = Computed(size, depth - 1);
        return {a.value - b.value, Combine(a.expected, b.expected, std::minus())};
      }
      case 7: {
        const Term a = Computed(size, depth - 1), b = Operand(size, depth - 1);
        return {a.value * b.value, Combine(a.expected, b.expected, std::multiplies())};
      }
      default: {
        const Term term = Computed(size, depth - 1);
        // Flipping the top bit negates a float: 1.0 is 0x3F800000 and becomes 0xBF800000, which is
        // -1.0.
        return {AsFloat(AsUInt(term.value) ^ 0x80000000u), Map(term.expected, std::negate())};
      }
    }
  }

 private:
  Term Selected(Term term, uint32_t size) {
    const Components components = AnyComponents(size, term.value.size());
    Numbers expected(size);
    // The same swizzle picks the numbers: zx of the input gives 3.5 and 1.0.
    for (uint32_t i = 0; i < size; ++i) expected[i] = term.expected[components.swizzle[i]];
    return {term.value(components), expected};
  }

  Term Modified(Term term) {
    if (Pick(2)) return {-term.value, Map(term.expected, std::negate())};
    return {Abs(term.value), Map(term.expected, [](float x) { return std::abs(x); })};
  }

  Term Immediate(uint32_t size) {
    // Half the calls go around again, so negations and absolute values can pile up on one
    // immediate value.
    if (Pick(2)) return Modified(Immediate(size));
    return Selected({Float(0.5f, -1.5f, 2.0f, -0.75f), {0.5f, -1.5f, 2.0f, -0.75f}}, size);
  }

  Term Any(uint32_t size, int depth) { return Pick(3) ? Computed(size, depth) : Immediate(size); }
  Term Operand(uint32_t size, int depth) { return Any(Pick(3) ? size : 1, depth); }

  Term Joined(uint32_t size, int depth) {
    const uint32_t first_size = 1 + Pick(size - 1);
    const bool is_first_computed = Pick(2);
    Term a = is_first_computed ? Computed(first_size, depth) : Immediate(first_size);
    const Term b =
        is_first_computed ? Any(size - first_size, depth) : Computed(size - first_size, depth);
    a.expected.insert(a.expected.end(), b.expected.begin(), b.expected.end());
    return {Join(a.value, b.value), a.expected};
  }

  Term Element(int depth) {
    if (!Pick(3)) {
      const Components component = AnyComponents(1, 4);
      // Component n of the index holds 3 - n, so z reads entry 1, which is -7.0.
      return {table_[UInt(3u, 2u, 1u, 0u)(component)], {kTable[3 - component.swizzle[0]]}};
    }
    const uint32_t size = 1 + Pick(4);
    const Components component = AnyComponents(1, size);
    const Term index = Computed(size, depth);
    // The magnitude is limited to 100 before the conversion, since C++ leaves a float outside the
    // range of the integer undefined. 3.5 becomes entry 3, and 250 becomes 100, then entry 0.
    const float wanted = std::abs(index.expected[component.swizzle[0]]);
    return {table_[(ToUInt(Min(Abs(index.value), 100.0f)) & 3u)(component)],
            {kTable[static_cast<uint32_t>(std::min(wanted, 100.0f)) & 3]}};
  }

  // A variable of which some components get another value.
  Term Assigned(uint32_t size, int depth) {
    Term first = Any(size, depth);
    Variable<float> variable = shader_.Var(std::move(first.value));
    const Components components = AnyComponents(1 + Pick(size), size);
    Term second = Operand(components.size, depth);
    variable(components) = std::move(second.value);
    for (uint32_t i = 0; i < components.size; ++i) {
      // A single number goes to each chosen component. None is chosen twice, so the order of the
      // writes does not matter.
      first.expected[components.swizzle[i]] = second.expected[i % second.expected.size()];
    }
    return {variable, first.expected};
  }

  ShaderWriter& shader_;
  const Float input_;
  const Array<float> table_;
  std::mt19937 random_;
};

TEST(ShaderWriterModel, RandomExpressionsEqualPlainCode) {
  for (int seed = 0; seed < orvane::testing::Rounds(5000, 500'000); ++seed) {
    SCOPED_TRACE(seed);
    ShaderWriter shader(ProgramType::kPixel);
    Generator generator(shader, seed);
    Variable<float> out = shader.Output<float>({"SV_Target"});
    // Gives all four components a value, as the expression may write fewer.
    out = 0.0f;
    const Components components = generator.AnyComponents(1 + generator.Pick(4), 4);
    Term term = generator.Computed(components.size, 1 + seed % 4);
    out(components) = std::move(term.value);
    const std::vector<uint8_t> container = shader.Finish();
    ASSERT_THAT(CheckContainer(container), ::testing::IsEmpty());

    ShaderRunner runner(container);
    for (uint32_t i = 0; i < 4; ++i) {
      runner.Input(OperandType::kInput, 0, i, 0) = std::bit_cast<uint32_t>(kInput[i]);
    }
    runner.Run();
    for (uint32_t i = 0; i < components.size; ++i) {
      // Number i was written to component swizzle[i], so it is read back from there.
      const uint32_t result = runner.Output(OperandType::kOutput, 0, components.swizzle[i], 0);
      // Compared as floats, so 0.0 and -0.0 count as equal.
      ASSERT_EQ(std::bit_cast<float>(result), term.expected[i])
          << ::testing::PrintToString(ContainerToText(container));
    }
  }
}

}  // namespace
}  // namespace orvane::graphics::dxbc
