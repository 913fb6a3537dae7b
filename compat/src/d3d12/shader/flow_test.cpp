/*
 * Runs shaders through the executor, many lanes at once, and through a reference that takes one
 * lane at a time, and demands outputs equal to the bit. One shader is written by hand; the others
 * are drawn by ProgramWriter from a seed. Both kinds start from NewShader, whose registers
 * CompareWithReference counts on when it fills inputs, runs and compares for each available
 * instruction set. A last test checks that the budget stops loops without an end.
 */
#include "d3d12/shader/engine/executor.h"
#include "d3d12/shader/testing/reference.h"
#include "d3d12/shader/testing/test_resources.h"

#include <gtest/gtest.h>

#include <random>

namespace compat::shader::testing {
namespace {

std::shared_ptr<const Program> Decode(const TestShader& shader) {
  std::string error;
  auto program = DecodeProgram(shader.Container(), error);
  EXPECT_TRUE(program) << error;
  return program;
}

uint32_t Input(int lane, int register_index, int component) {
  // Values differ between lanes so that lanes part at branches. Lane 3, register 1, component 2
  // gives 3 * 2 + 2 * 5 + 1 = 17.
  return static_cast<uint32_t>(lane * (register_index + 1) + component * 5 + register_index);
}

// Runs the shader for all lanes at once and one by one, with two inputs and two outputs.
void CompareWithReference(const TestShader& shader, LaneMask occupied = kAllLanes) {
  const auto program = Decode(shader);
  ASSERT_TRUE(program);
  for (const InstructionSet set : AvailableInstructionSets()) {
    TestResources resources;
    for (uint32_t i = 0; i < 64; ++i) resources.constants[1].push_back(i * i + 1);
    Executor executor(set);
    executor.Bind(program, resources);
    // Components change fastest, then lanes, then registers: with 64 lanes, i = 261 is register 1,
    // lane 1, component 1.
    for (int i = 0; i < 8 * kLaneCount; ++i) {
      const Place place = program->FindInput(OperandType::kInput, i / (4 * kLaneCount), i % 4);
      const int lane = i / 4 % kLaneCount;
      executor.lanes(place).words[lane] = Input(lane, i / (4 * kLaneCount), i % 4);
    }
    // Nothing of earlier runs may show, nor that they had fewer lanes.
    executor.Run(1, 1);
    executor.Run(occupied, occupied);
    // Only this third run is compared. The inputs were written once, before the first, so the
    // comparison also fails if a run damages them.
    const Executor::Result result = executor.Run(occupied, occupied);
    EXPECT_FALSE(result.is_over_budget);
    for (int lane = 0; lane < kLaneCount; ++lane) {
      if (!(occupied >> lane & 1)) continue;
      ReferenceLane reference(shader);
      reference.constants[1] = resources.constants[1];
      for (int i = 0; i < 8; ++i) reference.inputs[i / 4][i % 4] = Input(lane, i / 4, i % 4);
      reference.Run();
      for (int i = 0; i < 8; ++i) {
        const Place place = program->FindOutput(OperandType::kOutput, i / 4, i % 4);
        ASSERT_EQ(reference.outputs[i / 4][i % 4], executor.lanes(place).words[lane])
            << "lane " << lane << ", output " << i << ", instruction set " << static_cast<int>(set);
      }
    }
  }
}

// ProgramWriter divides the eight temporaries: 0 to 3 hold data, 4 conditions and remainders, 5
// indices, 6 and 7 the loops' counters and tests.
TestShader NewShader() {
  TestShader shader(dxbc::ProgramType::kVertex);
  shader.ConstantBuffer(1).Input(0).Input(1).Output(0).Output(1).Temps(8).ArrayOf(0, 8);
  return shader;
}

// The form that translated shaders have: a program counter, a switch in a loop, jumps by both.
TEST(Flow, RunsAProgramCounterLoop) {
  // State 0 halves the input and goes to state 5, which adds x to y and counts x down until it is
  // no longer positive. Then the counter becomes -1, which matches no case, so the kBreak behind
  // the switch leaves the loop. Lane 6 starts with x = 3 and ends with y = 3 + 2 + 1 = 6, while
  // lane 0 leaves after one round.
  TestShader shader = NewShader();
  const TestOperand counter = Temp(0, "y");
  shader.Add(Opcode::kLoop)
      .Add(Opcode::kSwitch, {counter})
      .Add(Opcode::kCase, {Value(0u)})
      .Add(Opcode::kUShr, {Temp(1, "x"), In(0, "x"), Value(1u)})
      .Add(Opcode::kMov, {counter, Value(5u)})
      .Add(Opcode::kContinue)
      .Add(Opcode::kBreak)
      .Add(Opcode::kCase, {Value(5u)})
      .Add(Opcode::kIAdd, {Temp(1, "y"), Temp(1, "y"), Temp(1, "x")})
      .Add(Opcode::kIAdd, {Temp(1, "x"), Temp(1, "x"), Value(-1)})
      .Add(Opcode::kILt, {Temp(1, "z"), Value(0), Temp(1, "x")})
      .Add(Opcode::kIf, {Temp(1, "z")})
      .Add(Opcode::kMov, {counter, Value(5u)})
      .Add(Opcode::kContinue)
      .Add(Opcode::kEndIf)
      .Add(Opcode::kMov, {counter, Value(-1)})
      .Add(Opcode::kContinue)
      .Add(Opcode::kBreak)
      .Add(Opcode::kEndSwitch)
      .Add(Opcode::kBreak)
      .Add(Opcode::kEndLoop)
      .Add(Opcode::kMov, {Out(0), Temp(1, "yxyx")})
      .Add(Opcode::kRet);
  CompareWithReference(shader);
  CompareWithReference(shader, 0x0FF0);
}

// Random programs whose loops end by a counter of their own.
class ProgramWriter {
 public:
  // The seed decides every choice, so a failing seed can be run again. Some calls of Pick are
  // arguments of one call, whose order is the compiler's, so another compiler may write another
  // program.
  explicit ProgramWriter(uint32_t seed) : random_(seed), shader_(NewShader()) {}

  TestShader Write() {
    Block(0);
    for (uint32_t i = 0; i < 2; ++i) shader_.Add(Opcode::kMov, {Out(i), Temp(i)});
    shader_.Add(Opcode::kRet);
    return shader_;
  }

 private:
  uint32_t Pick(uint32_t count) { return random_() % count; }

  TestOperand Source(bool one) {
    static constexpr std::string_view kSwizzles[] = {"xyzw", "wzyx", "xxyz", "yzwx"};
    const std::string_view components =
        one ? std::string_view("xyzw").substr(Pick(4), 1) : kSwizzles[Pick(4)];
    // Registers 5 to 7 belong to the loops and to indices.
    const TestIndex element = {Pick(10), Pick(2) ? 5 : -1, static_cast<int>(Pick(4))};
    switch (Pick(8)) {
      case 0:
        return one ? Value(Pick(9)) : Values(Pick(9), Pick(9), Pick(9), Pick(9));
      case 1:
        return In(Pick(2), components);
      case 2:
        // The offset goes up to 9 and an index in register 5 up to 7, so reads can fall behind the
        // array's 8 elements and the 16 constant registers; the results must agree there too.
        return Constant(1, element, components);
      case 3:
        return Array(0, element, components);
      default:
        return Temp(Pick(4), components);
    }
  }

  void Statement() {
    static constexpr std::string_view kMasks[] = {"x", "y", "zw", "xyz", "xyzw"};
    static constexpr Opcode kOpcodes[] = {Opcode::kIAdd, Opcode::kIMad, Opcode::kXor,
                                          Opcode::kAnd,  Opcode::kILt,  Opcode::kUMin,
                                          Opcode::kMovC, Opcode::kMov,  Opcode::kUShr};
    const std::string_view mask = kMasks[Pick(5)];
    if (Pick(6) == 0) {
      // Both results from sources that they overwrite.
      shader_.Add(Opcode::kUDiv,
                  {Temp(Pick(4), "xy"), Temp(4, "zw"), Source(false), Source(false)});
      return;
    }
    const Opcode opcode = kOpcodes[Pick(std::size(kOpcodes))];
    const TestOperand target =
        Pick(5) ? Temp(Pick(4), mask) : Array(0, {Pick(8), Pick(2) ? 5 : -1, 0}, mask);
    TestInstruction instruction{opcode, {target}};
    while (static_cast<int>(instruction.operands.size()) < 1 + GetOpcodeInfo(opcode).source_count) {
      instruction.operands.push_back(Source(false));
    }
    if (opcode == Opcode::kIAdd && Pick(2)) instruction.operands[2].negate = true;
    // With kMov's two operands, 2 % 2 picks the target, which is never an immediate. With three or
    // more it is the second source.
    if (instruction.operands[2 % instruction.operands.size()].type == OperandType::kImmediate32) {
      instruction.operands[2 % instruction.operands.size()].negate = false;
    }
    shader_.Add(std::move(instruction));
    if (Pick(4) == 0) shader_.Add(Opcode::kAnd, {Temp(5), Source(false), Value(7u)});
  }

  void Block(int depth) {
    const uint32_t count = 1 + Pick(4);
    for (uint32_t i = 0; i < count; ++i) {
      // From depth 5 on only plain statements are written, which ends the recursion.
      switch (depth < 5 ? Pick(12) : 11) {
        case 0:
        case 1:
        case 2: {
          TestInstruction condition{Opcode::kIf, {Source(true)}};
          condition.test_nonzero = Pick(2);
          // Keeping a few bits makes both outcomes likely: a mask of 1 on the lane number parts
          // even lanes from odd ones. A mask of 0 sends all lanes the same way.
          shader_.Add(Opcode::kAnd, {Temp(4, "x"), condition.operands[0], Value(Pick(8))});
          condition.operands[0] = Temp(4, "x");
          shader_.Add(condition);
          Block(depth + 1);
          if (Pick(2)) {
            shader_.Add(Opcode::kElse);
            Block(depth + 1);
          }
          shader_.Add(Opcode::kEndIf);
          break;
        }
        case 3:
          Loop(depth);
          break;
        case 4:
        case 5:
          Switch(depth);
          break;
        case 6:
          if (breakable_) shader_.Add(Opcode::kBreak);
          break;
        case 7:
          // Tests loops_, not breakable_, because a switch alone can be left by kBreak but has
          // nothing to continue.
          if (loops_) shader_.Add(Opcode::kContinue);
          break;
        case 8: {
          TestInstruction leave{Opcode::kRetC, {Source(true)}};
          leave.test_nonzero = Pick(4) == 0;
          if (depth > 1) shader_.Add(leave);
          break;
        }
        default:
          Statement();
      }
    }
  }

  void Loop(int depth) {
    // Each nested loop needs a register of its own, and only 6 and 7 are set aside.
    if (loops_ == 2) return Statement();
    const TestOperand counter = Temp(6 + loops_, "x");
    const TestOperand test = Temp(6 + loops_, "y");
    // Counting comes first in the body, so no kContinue can skip it and the loop must end. With a
    // limit of 2 the counter passes at 1 and 2 and breaks at 3, so the block runs at most twice.
    shader_.Add(Opcode::kMov, {counter, Value(0u)})
        .Add(Opcode::kLoop)
        .Add(Opcode::kIAdd, {counter, counter, Value(1u)})
        .Add(Opcode::kULt, {test, Value(2 + Pick(4)), counter})
        .Add(Opcode::kIf, {test})
        .Add(Opcode::kBreak)
        .Add(Opcode::kEndIf);
    ++loops_;
    ++breakable_;
    Block(depth + 1);
    --breakable_;
    --loops_;
    shader_.Add(Opcode::kEndLoop);
  }

  void Switch(int depth) {
    shader_.Add(Opcode::kAnd, {Temp(4, "y"), Source(true), Value(7u)})
        .Add(Opcode::kSwitch, {Temp(4, "y")});
    ++breakable_;
    // Position 4 is never reached and means no default. The cases are 1, 6, 3 and 0, so selectors
    // 2, 4, 5 and 7 match none. Cases without a block share the next one's, and a block without
    // kBreak falls through.
    const uint32_t default_position = Pick(5);
    for (uint32_t i = 0; i < 4; ++i) {
      if (i == default_position) shader_.Add(Opcode::kDefault);
      shader_.Add(Opcode::kCase, {Value((i * 5 + 1) % 8)});
      if (Pick(3) == 0) continue;
      Block(depth + 1);
      if (Pick(3)) shader_.Add(Opcode::kBreak);
    }
    --breakable_;
    shader_.Add(Opcode::kEndSwitch);
  }

  std::mt19937 random_;
  TestShader shader_;
  int loops_ = 0;
  int breakable_ = 0;
};

TEST(Flow, RandomProgramsAgreeWithTheReference) {
  const char* wanted = std::getenv("SHADER_PROGRAMS");
  constexpr LaneMask kOccupied[] = {kAllLanes, 0x0F0F, FirstLanes(21), 0x0FF0'0000'F000'0000};
  const uint32_t count = wanted ? std::atoi(wanted) : 2000;
  // An ASSERT in CompareWithReference only leaves that function, so the loop has to look for the
  // failure itself.
  for (uint32_t seed = 0; seed < count && !HasFatalFailure(); ++seed) {
    SCOPED_TRACE(::testing::Message() << "seed " << seed);
    CompareWithReference(ProgramWriter(seed).Write(), kOccupied[seed % std::size(kOccupied)]);
  }
}

TEST(Flow, EndlessLoopsEnd) {
  TestShader shader = NewShader();
  shader.Add(Opcode::kLoop).Add(Opcode::kEndLoop).Add(Opcode::kRet);
  TestShader jumping = NewShader();
  jumping.Add(Opcode::kLoop).Add(Opcode::kContinue).Add(Opcode::kEndLoop).Add(Opcode::kRet);
  for (const TestShader* endless : {&shader, &jumping}) {
    TestResources resources;
    Executor executor;
    executor.set_budget(10000);
    executor.Bind(Decode(*endless), resources);
    EXPECT_TRUE(executor.Run(kAllLanes, kAllLanes).is_over_budget);
  }
}

}  // namespace
}  // namespace compat::shader::testing
