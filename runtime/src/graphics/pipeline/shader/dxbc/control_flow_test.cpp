/*
 * Assembles small guest programs, translates them and checks the outcome in two ways: by what they
 * compute in each lane, and by the code that the translator emits. The computing programs add
 * amounts to r1.x and export it, so the sum tells which blocks have run and how often. They run
 * under two vendors, because control flow is translated in two forms and leaving a program works
 * differently in each. The other tests look at shared conditionals, at the comments of the source
 * map and at the error that a subroutine call leaves.
 */
#include "dxbc/testing/checker.h"
#include "dxbc/testing/reader.h"
#include "graphics/pipeline/shader/testing/guest_shader_runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"

#include <orvane/dxbc/container.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;
using S = AluScalarOpcode;

// Bool 200 lies in the second vector of bool constants: 200 / 128 is 1, 200 / 32 % 4 selects the
// third component and 200 % 32 is bit 8. A translation that looked just at the first vector would
// fail with it.
constexpr uint32_t kTrueBool = 3, kFalseBool = 4, kOtherTrueBool = 200;
// Loops by how often they run, their first index and its step.
constexpr uint32_t kTwice = 0, kThrice = 1, kFourTimes = 2, kFiveTimes = 3, kDownFrom10 = 4,
                   kNever = 5, kThriceFrom20 = 6;

// The programs count in r1.x. Constant i is i, and r0.x the number of the lane.
Instruction Add(const Register& amount) {
  // The sum builds on the old r1.x, so a block that runs twice counts twice. No program sets the
  // register first, so it has to start at 0.
  return Alu(Vector(V::kAdd, R(1, "x"), R(1), amount));
}
// One block with one instruction, so that a condition on the block decides about this addition
// alone.
ControlFlow AddAll(uint32_t amount) {
  return Exec({Add(C(amount))});
}
// A later export replaces an earlier one. That shows when a program runs on past its end: the jump
// out of the program expects 5, and would give 12 if the block behind it ran.
Instruction Export() {
  return Move(Interpolator(0), R(1));
}
// The predicate tells whether the lane's number is as high as that, or as the count.
std::vector<Instruction> TestLane(const Register& least) {
  // r2.x becomes the lane less the bound, and the predicate holds where that is not negative: with
  // C(4), lane 3 gives -1 and fails, lane 4 gives 0 and passes. With R(1), the bound is the count
  // at the time of the test. Both r2.x and r3.x are overwritten.
  return {Alu(Vector(V::kAdd, R(2, "x"), R(0), -least)),
          Alu(Scalar(S::kPredicateGreaterEqual, R(3, "x"), R(2, "x")))};
}

// Nothing is run for this: the runner has the code once it is constructed.
std::vector<std::string> GetCode(DxbcShader& shader) {
  return VertexShaderRunner(shader, {.interpolator_mask = 1}).code();
}

TEST(ShaderControlFlow, Programs) {
  // Amounts differ within a program where blocks may be skipped, so a wrong sum points to the
  // block. With jumps under bool constants, 110 is 10 + 100: the first jump skips 1, the last
  // skips 200, and the two between are not taken. In the nested conditions, lane 9 fails the inner
  // test, gets 10 from its inversion and 100 from the outer one after the pop.
  const struct {
    // Tells in a failure which program it was, as they have no names.
    int line;
    std::vector<ControlFlow> program;
    // The sum by lane. In the loop that breaks on its count, lane 2 goes on after rounds 1 and 2
    // and stops after the third, where the count exceeds it, hence lane + 1 up to the five rounds.
    std::function<float(float lane)> expected;
  } kCases[] = {
      // Loops, as deep as they go.
      {__LINE__,
       {LoopStart(kTwice, "end 0"), Label("0"), LoopStart(kThrice, "end 1"), Label("1"),
        LoopStart(kFourTimes, "end 2"), Label("2"), LoopStart(kFiveTimes, "end 3"), Label("3"),
        AddAll(1), LoopEnd(kFiveTimes, "3"), Label("end 3"), LoopEnd(kFourTimes, "2"),
        Label("end 2"), LoopEnd(kThrice, "1"), Label("end 1"), LoopEnd(kTwice, "0"), Label("end 0"),
        ExecEnd({Export()})},
       [](float) { return 2 * 3 * 4 * 5; }},
      // The outer index comes back after the inner loop.
      {__LINE__,
       {LoopStart(kThrice, "end"), Label("outer"), LoopStart(kDownFrom10, "behind"), Label("inner"),
        Exec({Add(C(0).aL())}), LoopEnd(kDownFrom10, "inner"), Label("behind"),
        Exec({Add(C(0).aL())}), LoopEnd(kThrice, "outer"), Label("end"), ExecEnd({Export()})},
       [](float) { return 3 * (10 + 8 + 6 + 4) + (0 + 1 + 2); }},
      {__LINE__,
       {LoopStart(kThrice, "end"), Label("outer"), LoopStart(kNever, "behind"), Label("inner"),
        AddAll(100), LoopEnd(kNever, "inner"), Label("behind"), Exec({Add(C(0).aL())}),
        LoopEnd(kThrice, "outer"), Label("end"), ExecEnd({Export()})},
       [](float) { return 0 + 1 + 2; }},
      // A repeated loop goes on with the outer index.
      {__LINE__,
       {LoopStart(kThrice, "end"), Label("outer"), LoopStart(kThriceFrom20, "behind", true),
        Label("inner"), Exec({Add(C(0).aL())}), LoopEnd(kThriceFrom20, "inner"), Label("behind"),
        LoopEnd(kThrice, "outer"), Label("end"), ExecEnd({Export()})},
       [](float) { return (0 + 1 + 2) + (1 + 2 + 3) + (2 + 3 + 4); }},
      // Registers by the loop's index: r20, r21 and r22.
      {__LINE__,
       {LoopStart(kThrice, "read"), Label("write"),
        Exec({Alu(Vector(V::kAdd, R(20, "x").aL(), R(0, "x"), C(30).aL()))}),
        LoopEnd(kThrice, "write"), Label("read"), LoopStart(kThriceFrom20, "end"), Label("body"),
        Exec({Add(R(0, "x").aL())}), LoopEnd(kThriceFrom20, "body"), Label("end"),
        ExecEnd({Export()})},
       [](float lane) { return 3 * lane + 30 + 31 + 32; }},
      {__LINE__,
       {LoopStart(kFiveTimes, "end"), Label("body"), AddAll(1), Exec(TestLane(R(1))),
        LoopEnd(kFiveTimes, "body").IfPredicate(false), Label("end"), ExecEnd({Export()})},
       [](float lane) { return std::min(lane + 1, 5.0f); }},
      {__LINE__,
       {LoopStart(kFiveTimes, "end"), Label("body"), Exec(TestLane(C(4))), AddAll(1),
        LoopEnd(kFiveTimes, "body").IfPredicate(true), Label("end"), ExecEnd({Export()})},
       [](float lane) { return lane >= 4 ? 1 : 5; }},
      // An end without its start is the end of the last round.
      {__LINE__,
       {Jump("body"), LoopStart(kThrice, "end"), Label("body"), AddAll(1), LoopEnd(kThrice, "body"),
        Label("end"), ExecEnd({Export()})},
       [](float) { return 1; }},

      // Jumps back, forward and out of the program.
      {__LINE__,
       {Label("again"), AddAll(1), Exec(TestLane(R(1))), Jump("again").IfPredicate(true),
        ExecEnd({Export()})},
       [](float lane) { return lane + 1; }},
      {__LINE__,
       {Jump("1").IfBool(kTrueBool, true), AddAll(1), Label("1"),
        Jump("2").IfBool(kFalseBool, true), AddAll(10), Label("2"),
        Jump("3").IfBool(kOtherTrueBool, false), AddAll(100), Label("3"),
        Jump("4").IfBool(kFalseBool, false), AddAll(200), Label("4"), ExecEnd({Export()})},
       [](float) { return 110; }},
      {__LINE__,
       {Exec({Add(C(5)), Export()}), Jump("nowhere"), Exec({Add(C(7)), Export()}),
        ExecEnd({Export()}), Label("nowhere")},
       [](float) { return 5; }},

      // An end under a condition ends nothing where that does not hold.
      {__LINE__,
       {AddAll(1), ExecEnd({Add(C(10)), Export()}).IfBool(kFalseBool, true), AddAll(100),
        ExecEnd({Export()}).IfBool(kTrueBool, true), ExecEnd({Add(C(200)), Export()})},
       [](float) { return 101; }},
      {__LINE__,
       {Exec(TestLane(C(8))), ExecEnd({Add(C(1)), Export()}).IfPredicate(true), AddAll(10),
        ExecEnd({Export()})},
       [](float lane) { return lane >= 8 ? 1 : 10; }},

      // The predicate changes in the middle of what it guards.
      {__LINE__,
       {Exec(TestLane(C(4))),
        Exec({Add(C(1)), TestLane(C(8))[0], TestLane(C(8))[1], Add(C(10)).IfPredicate(true),
              Add(C(100)).IfPredicate(false)})
            .IfPredicate(true),
        Exec({Add(C(200))}).IfPredicate(true), ExecEnd({Export()})},
       [](float lane) { return lane < 4   ? 0
                               : lane < 8 ? 101
                                          : 211; }},
      // Conditions in each other, counted as the console's compiler does it.
      {__LINE__,
       {Exec(TestLane(C(8))),
        Exec({Alu(Vector(V::kAdd, R(2), R(0, "x"), -C(12))),
              Alu(Vector(V::kPredicateGreaterEqualPush, R(3, "x"), R(3, "x"), R(2, "x")))}),
        Exec({Add(C(1))}).IfPredicate(true),
        Exec({Alu(Scalar(S::kPredicateInvert, R(3, "x"), R(3, "x"))), Add(C(10)).IfPredicate(true),
              Alu(Scalar(S::kPredicatePop, R(3, "x"), R(3, "x"))), Add(C(100)).IfPredicate(true),
              Alu(Scalar(S::kPredicateInvert, R(3, "x"), R(3, "x")))}),
        Exec({Add(C(200))}).IfPredicate(true), ExecEnd({Export()})},
       [](float lane) { return lane >= 12  ? 101
                               : lane >= 8 ? 110
                                           : 200; }},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // The second vendor gets conditionals in place of the switch. An end then breaks out of the
    // loop directly, where the switch form jumps to a number that no block has.
    for (const uint32_t vendor : {0u, GuestShaderRunner::kVendorWithoutSwitch}) {
      SCOPED_TRACE(vendor);
      AssembledShader shader(ShaderType::kVertex, Program(test.program));
      // The loop that writes registers by its index reaches r22, so the few that the other
      // programs use would not be enough.
      VertexShaderRunner runner(shader, {.interpolator_mask = 1, .register_count = 32},
                                {.vendor_id = vendor});
      // With these values C(0).aL() reads as the loop's index and C(30).aL() as 30 plus the index,
      // which makes the index visible in the sum.
      for (uint32_t i = 0; i < runner.floats.size(); ++i) {
        runner.floats[i].fill(static_cast<float>(i));
      }
      // Bit 3 of the first word. kFalseBool is in the same word and stays clear, so a test of the
      // whole word in place of one bit would be noticed.
      runner.bools[kTrueBool / 32] |= 1u << kTrueBool % 32;
      runner.bools[kOtherTrueBool / 32] |= 1u << kOtherTrueBool % 32;
      runner.loops[kTwice] = runner.Loop(2);
      runner.loops[kThrice] = runner.Loop(3);
      runner.loops[kFourTimes] = runner.Loop(4);
      runner.loops[kFiveTimes] = runner.Loop(5);
      // Four rounds with the indices 10, 8, 6 and 4. The step has to be read as a signed byte for
      // that.
      runner.loops[kDownFrom10] = runner.Loop(4, 10, -2);
      // A count of zero jumps to the skip address before the loop start shifts the stacks, so the
      // outer index has to be unchanged behind the loop.
      runner.loops[kNever] = runner.Loop(0);
      // As a repeated loop it ignores the 20 and takes the outer index; as a plain one it goes
      // through 20, 21 and 22.
      runner.loops[kThriceFrom20] = runner.Loop(3, 20);
      runner.Run();
      for (uint32_t lane = 0; lane < runner.kLaneCount; ++lane) {
        // Exact equality is fine, as the sums are small whole numbers, which a float holds without
        // rounding.
        EXPECT_EQ(runner.Interpolator(0, lane)[0], test.expected(static_cast<float>(lane))) << lane;
      }
    }
  }
}

// Blocks and instructions under the same condition share one conditional.
TEST(ShaderControlFlow, SharedConditionals) {
  // The conditions are the expected opcodes in program order. The first program needs three for
  // five blocks: two under bool 40 share one, the opposite condition and bool 41 open their own,
  // and the last block needs none.
  const struct {
    int line;
    std::vector<ControlFlow> program;
    std::vector<std::string> conditions;
  } kCases[] = {
      {__LINE__,
       {AddAll(1).IfBool(40, true), AddAll(2).IfBool(40, true), AddAll(3).IfBool(40, false),
        AddAll(4).IfBool(41, false), AddAll(5)},
       {"if_nz", "if_z", "if_z"}},
      {__LINE__,
       {AddAll(1).IfPredicate(false), Exec({Add(C(1)).IfPredicate(false)}).IfPredicate(false),
        Exec({Add(C(1)).IfPredicate(true), Add(C(1)).IfPredicate(true)}).IfPredicate(false)},
       {"if_z", "if_nz"}},
      // Whoever writes the predicate ends what depends on it.
      {__LINE__,
       {Exec({TestLane(C(1))[1]}).IfPredicate(true), AddAll(1).IfPredicate(true)},
       {"if_nz", "if_nz"}},
      {__LINE__,
       {Exec({Add(C(1)).IfPredicate(true), TestLane(C(1))[1].IfPredicate(true),
              Add(C(1)).IfPredicate(true), Add(C(1)).IfPredicate(false), Add(C(1))})},
       {"if_nz", "if_nz", "if_z"}},
  };
  // Its conditionals do not come from guest code, but from parts such as the tests for the forms
  // of the position.
  AssembledShader empty(ShaderType::kVertex, {ExecEnd()});
  const auto conditions = [](DxbcShader& shader) {
    std::vector<std::string> result;
    for (const std::string& line : GetCode(shader)) {
      const size_t start = line.find_first_not_of(' ');
      if (line.compare(start, 3, "if_") == 0) {
        // Keeps the opcode without its operand, so that the register numbers do not matter.
        result.push_back(line.substr(start, line.find(' ', start) - start));
      }
    }
    return result;
  };
  const size_t in_epilogue = conditions(empty).size();
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    AssembledShader shader(ShaderType::kVertex, Program(test.program));
    std::vector<std::string> found = conditions(shader);
    // The common conditionals are emitted when the program is complete, so they are last, and
    // cutting the tail leaves those of the program.
    found.resize(found.size() - in_epilogue);
    EXPECT_EQ(found, test.conditions);
  }
}

// Six control flow instructions and two additions make eight comments; the three labels have none.
// Their order shows that a block's own comment precedes those of its instructions.
TEST(ShaderControlFlow, SourceMap) {
  AssembledShader shader(
      ShaderType::kVertex,
      {LoopStart(0, "end"), Label("body"), Exec({Add(C(0)), Add(C(1))}).IfPredicate(true),
       LoopEnd(0, "body"), Label("end"), Alloc(AllocKind::kPosition), Jump("last"), Label("last"),
       ExecEnd()});
  const auto get_comments = [&](bool source_map) {
    VertexShaderRunner runner(shader, {.interpolator_mask = 1}, {.source_map = source_map});
    std::vector<std::string> comments;
    std::string error;
    // The chunk opens with its version and its length, two words that are not instructions, so
    // reading starts behind them.
    for (const dxbc::ReadInstruction& instruction : dxbc::ReadInstructions(
             dxbc::FindChunk(runner.container(), dxbc::kChunkCode).subspan(2), error)) {
      // Comments are stored as custom data. That none is found without a source map also shows
      // that nothing else in this shader is of that kind.
      if (instruction.opcode != dxbc::Opcode::kCustomData) continue;
      // The string ends at the first zero byte, so what pads the text to whole words is not
      // compared.
      const auto* text = reinterpret_cast<const char*>(instruction.words.data());
      comments.emplace_back(text);
    }
    return comments;
  };
  EXPECT_THAT(get_comments(false), testing::IsEmpty());
  // One for each instruction of the guest.
  EXPECT_THAT(get_comments(true),
              testing::ElementsAre(testing::StartsWith("loop"), testing::StartsWith("(p0) exec"),
                                   testing::HasSubstr("add"), testing::HasSubstr("add"),
                                   testing::StartsWith("endloop"), testing::StartsWith("alloc"),
                                   testing::StartsWith("jmp"), testing::StartsWith("exece")));
}

TEST(ShaderControlFlow, CallsAreReported) {
  AssembledShader shader(ShaderType::kVertex,
                         {Call("subroutine"), ExecEnd(), Label("subroutine"), Return()});
  // Constructing the runner is enough to translate the shader; the program is not run.
  VertexShaderRunner runner(shader, {});
  // An assertion, because the next line dereferences the first entry.
  ASSERT_EQ(shader.translations().size(), 1u);
  const Shader::Translation& translation = *shader.translations().begin()->second;
  // The call reports one error; the return adds none.
  ASSERT_EQ(translation.errors().size(), 1u);
  EXPECT_FALSE(translation.errors()[0].is_fatal);
}

}  // namespace
}  // namespace orvane::graphics
