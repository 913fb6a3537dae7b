/*
 * Tests reading containers, from the checksum up to running what was decoded. Specimen builds one
 * valid shader, and the tests alter its bytes. Where a check after the checksum is the target,
 * they call Sign first, or the checksum would end the reading too early. Table rows carry their
 * __LINE__, so that a failure names its row.
 */
#include "container.h"
#include "d3d12/shader/engine/executor.h"
#include "d3d12/shader/testing/test_resources.h"
#include "d3d12/shader/testing/test_shader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <random>

namespace compat::shader::testing {
namespace {

using ::testing::HasSubstr;

TEST(Container, HasAChecksumOfItsOwn) {
  struct Case {
    int line;
    size_t size;
    std::array<uint32_t, 4> expected;
  };
  // The first 20 bytes do not count, so these sizes probe the padding: 0 bytes remain, then 55,
  // the longest tail that shares a block with the length, then 56, the shortest that does not,
  // then 64, one full block with an empty tail, and last 180, two blocks and 52 bytes.
  const Case cases[] = {
      {__LINE__, 20, {0xF6600D14, 0xBAE275B7, 0xD4BE4A4E, 0xA1E9B201}},
      {__LINE__, 75, {0x7DBF24A4, 0xA40B13B2, 0x6E779FDC, 0x7E7C83E6}},
      {__LINE__, 76, {0x4A44EBA8, 0xDD22E24F, 0xF9870471, 0x5D4961A4}},
      {__LINE__, 84, {0xDD86C7B5, 0xAB1212DC, 0x88E8696B, 0x2510167B}},
      {__LINE__, 200, {0x50E400A0, 0xBAD06009, 0x686533DD, 0x50EC9AEB}},
  };
  for (const Case& row : cases) {
    std::vector<uint8_t> bytes(row.size);
    for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(i * 7 + 1);
    EXPECT_EQ(row.expected, ContainerChecksum(bytes)) << "line " << row.line;
  }
}

// A shader with something of everything.
TestShader Specimen() {
  // SaysWhatIsWrong changes this container at fixed byte positions, so another number or order of
  // chunks here would shift its targets.
  constexpr OperandType kResource = OperandType::kResource;
  constexpr OperandType kView = OperandType::kUnorderedAccessView;
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.ConstantBuffer(1).Resource(kResource, 0).Resource(kView, 1);
  shader.Resource(kView, 2, dxbc::ResourceDimension::kBuffer)
      .Resource(kResource, 3, dxbc::ResourceDimension::kTexture2DArray)
      .Resource(OperandType::kSampler, 0)
      .Input(0)
      .Output(0)
      .Temps(4)
      .ArrayOf(0, 4);
  // The loop ends through its counter in temp 2. Counting up from 0, the values 1 and 2 reach the
  // continue, as case 1 falls into case 2. At 3 the default's break leaves only the switch, and
  // the break after it leaves the loop.
  shader.Add(Opcode::kMov, {Temp(0), In(0)})
      .Add(Opcode::kIAdd, {Temp(1), Temp(0, "yzwx"), -Constant(1, {3}, "wzyx")})
      .Add(Opcode::kMad, {Array(0, {1, 1, 2}, "xy"), Temp(1), Value(2.0f), Absolute(Temp(0))})
      .Add(Opcode::kLoop)
      .Add(Opcode::kIAdd, {Temp(2, "x"), Temp(2, "x"), Value(1u)})
      .Add(Opcode::kSwitch, {Temp(2, "x")})
      .Add(Opcode::kCase, {Value(1u)})
      .Add(Opcode::kCase, {Value(2u)})
      .Add(Opcode::kContinue)
      .Add(Opcode::kDefault)
      .Add(Opcode::kBreak)
      .Add(Opcode::kEndSwitch)
      .Add(Opcode::kBreak)
      .Add(Opcode::kEndLoop)
      .Add(Opcode::kIf, {Temp(0, "x")})
      .Add(Opcode::kLdRaw, {Temp(3), Temp(0, "y"), View(kResource, 0)})
      .Add(Opcode::kStoreRaw, {View(kView, 1, "xy"), Temp(1, "x"), Temp(3)})
      .Add(Opcode::kElse)
      .Add(Opcode::kLdUavTyped, {Temp(3, "x"), Temp(1, "x"), View(kView, 2)})
      .Add(Opcode::kUDiv, {Null(), Temp(3, "yz"), Temp(3, "xxxx"), Values(1, 2, 3, 4)})
      .Add(Opcode::kAtomicAnd, {View(kView, 1, ""), Temp(3, "y"), Temp(3, "z")})
      .Add(Opcode::kEndIf)
      .Add(Opcode::kSampleL, {Temp(2), Temp(0), View(kResource, 3),
                              View(OperandType::kSampler, 0, ""), Constant(1, {0, 3, 0}, "x")})
      .Add(Opcode::kDerivRtxFine, {Temp(2), Temp(2)})
      .Add(Opcode::kDiscard, {Temp(2, "x")})
      .Add(Opcode::kMovC, {Out(0), Temp(2), Array(0, {2}), Temp(3)})
      .Add(Opcode::kRet);
  return shader;
}

TEST(Container, SaysWhatIsWrong) {
  // One temporary register is declared before `write` runs, so rows need to declare only what they
  // add.
  const auto code_of = [](const std::function<void(TestShader&)>& write) {
    TestShader shader(dxbc::ProgramType::kPixel);
    shader.Temps(1);
    write(shader);
    return shader.Container();
  };
  // Without `sign` the old checksum stays. That is the point of the row about the checksum, and
  // makes no difference to the stated size, which is checked earlier.
  const auto changed = [](size_t byte, uint8_t value, bool sign = true) {
    auto container = Specimen().Container();
    container[byte] = value;
    if (sign) Sign(container);
    return container;
  };
  struct Case {
    int line;
    std::vector<uint8_t> container;
    const char* error;
  };
  // Words are little-endian: byte 26 belongs to the stated size, where a 1 means 65536 bytes.
  // Bytes 31 and 35 are the top bytes of the chunk count and of the first chunk's offset, where a
  // 1 means 16777216. Byte 44 starts the name of the code chunk, which is skipped as unknown once
  // changed, and its data start 8 bytes later, at 52.
  const Case cases[] = {
      {__LINE__, {}, "not a shader container"},
      {__LINE__, changed(0, 'E'), "not a shader container"},
      {__LINE__, changed(60, 0x77, false), "checksum"},
      {__LINE__, changed(26, 1, false), "cut short"},
      {__LINE__, changed(35, 1), "outside the container"},
      {__LINE__, changed(31, 1), "more chunks"},
      {__LINE__, changed(44, 'X'), "without code"},
      {__LINE__, changed(52, 0x50), "not shader model 5.1"},
      {__LINE__, changed(54, 6), "unsupported type"},
      {__LINE__, code_of([](TestShader& s) { s.AddWords({0x010000FB}); }), "opcode 251"},
      {__LINE__, code_of([](TestShader& s) { s.AddWords({0x00000000}); }), "sound length"},
      {__LINE__, code_of([](TestShader& s) { s.AddWords({0x01000000}); }), "longer than"},
      {__LINE__, code_of([](TestShader& s) {
         // The top byte gives the length in words and the low byte the opcode. The rows above have
         // opcode 251, then length 0, then a length of 1 that leaves no room for operands. This
         // one claims a word more than its operands use.
         s.AddWords({0x0200003E, 0});
       }),
       "shorter than"},
      {__LINE__, code_of([](TestShader& s) {
         // Only register 0 is declared. The message has to name the place and the opcode too.
         s.Add(Opcode::kMov, {Temp(1), Temp(0)});
       }),
       "not declared in instruction 0, mov"},
      {__LINE__, code_of([](TestShader& s) { s.Add(Opcode::kDiscard, {Constant(1, {0}, "x")}); }),
       "not declared"},
      {__LINE__, code_of([](TestShader& s) { s.Add(Opcode::kEndIf); }), "end of another block"},
      {__LINE__, code_of([](TestShader& s) { s.Add(Opcode::kLoop); }), "without an end"},
      {__LINE__, code_of([](TestShader& s) { s.Add(Opcode::kBreak); }), "outside of any loop"},
      {__LINE__, code_of([](TestShader& s) { s.Add(Opcode::kElse); }), "no if"},
      {__LINE__, code_of([](TestShader& s) { s.Temps(5000); }), "too many temporary registers"},
  };
  for (const Case& row : cases) {
    // A new string for each row, so that none passes on the message of the row before.
    std::string error;
    EXPECT_FALSE(DecodeProgram(row.container, error)) << "line " << row.line;
    EXPECT_THAT(error, HasSubstr(row.error)) << "line " << row.line;
  }
}

TEST(Container, EqualShadersShareAProgram) {
  const auto container = Specimen().Container();
  std::string error;
  const auto program = ShareProgram(container, error);
  ASSERT_TRUE(program) << error;
  // The copy has the same bytes at another address, so sharing has to go by content.
  EXPECT_EQ(program, ShareProgram(std::vector(container), error));
  auto damaged = container;
  // Byte 5 lies in the stored checksum, so the code is still the same, yet the program already
  // shared must not be returned.
  damaged[5] ^= 1;
  EXPECT_FALSE(ShareProgram(damaged, error));
}

// Whatever is left of a damaged shader ends, and touches no memory but its own.
TEST(Container, SurvivesDamage) {
  // The variable sets another number of rounds. Text that is not a number gives 0 rounds, and then
  // the last expectation fails.
  const char* wanted = std::getenv("SHADER_MUTATIONS");
  const int count = wanted ? std::atoi(wanted) : 10000;
  const auto specimen = Specimen().Container();
  // A fixed seed repeats the same damage in every run, so a failure can be reproduced.
  std::mt19937 random(1);
  int decoded = 0;
  for (int i = 0; i < count; ++i) {
    auto container = specimen;
    for (uint32_t changes = 1 + random() % 3; changes > 0; --changes) {
      // Words 0 to 6, up to the stated size, stay whole, since damage there would mostly end in
      // the first checks. Word 7 is the chunk count.
      const size_t word = 7 + random() % (container.size() / 4 - 7);
      uint32_t value;
      std::memcpy(&value, &container[word * 4], 4);
      switch (random() % 4) {
        case 0:
          value ^= 1u << random() % 32;
          break;
        case 1:
          value = random();
          break;
        case 2:
          // Adds -2 to 2: the unsigned difference wraps, and so does the sum. A step of 0 leaves
          // the word as it was.
          value += random() % 5 - 2;
          break;
        default:
          // Copies four bytes from anywhere after the stated size, at any alignment, so plausible
          // values turn up in wrong places.
          std::memcpy(&value, &container[28 + random() % (container.size() - 32)], 4);
      }
      std::memcpy(&container[word * 4], &value, 4);
    }
    // Without a new checksum, nearly every round would stop there and never reach the decoder.
    Sign(container);
    std::string error;
    const auto program = DecodeProgram(container, error);
    if (!program) {
      EXPECT_FALSE(error.empty());
      continue;
    }
    ++decoded;
    TestResources resources;
    resources.memory.assign(16, 3);
    resources.constants[1].assign(16, 2);
    // Odd rounds take the best instruction set of the machine and even ones SSE4.1, so both kinds
    // of code meet damaged programs.
    Executor executor(i % 2 ? BestInstructionSet() : InstructionSet::kSse41);
    // Damage can remove the way out of a loop, so the run needs a limit.
    executor.set_budget(2000);
    executor.Bind(program, resources);
    executor.Run(kAllLanes, 0x7777);
  }
  // Guards against a test that passes because nearly everything is refused: of 10000 rounds, more
  // than 500 must decode and run.
  EXPECT_GT(decoded, count / 20);
}

}  // namespace
}  // namespace compat::shader::testing
