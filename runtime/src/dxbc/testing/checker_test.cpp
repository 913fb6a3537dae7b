/*
 * Tests the reader and the checker against shaders that the assembler and the container writer
 * have just built. The first test turns assembled code into text and compares it line by line,
 * then cuts the code short. The second puts small bodies into an otherwise valid shader from
 * MakeShader, runs CheckContainer on the bytes, and looks for the expected fault or for none. It
 * ends with a wrong statistic and a changed byte, which only the chunk and checksum checks can
 * notice.
 */
#include "checker.h"
#include "reader.h"

#include <orvane/dxbc/assembler.h>
#include <orvane/dxbc/container.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

namespace orvane::graphics::dxbc {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::HasSubstr;
using testing::IsEmpty;

TEST(Reader, Text) {
  std::vector<uint32_t> code;
  Statistics statistics{};
  Assembler a(code, statistics);
  a.OpDclConstantBuffer(Src::Range(OperandType::kConstantBuffer, 2, 1, 1), 9, 0, true);
  a.OpDclInputPS(InterpolationMode::kLinear, Dest::V(1, "xy"));
  a.Comment("text");
  a.OpMad(Dest::R(2, "xy"), Src::V(0), Src::L(2.0f, 0.5f), -Src::R(1, "zwww"), Saturate::kYes);
  // The relative index is temp 5, component 3 (w), plus 7, hence r5.w + 7 in the text. The
  // destination yw picks positions 1 and 3 of the source, so the text shows .yw.
  a.OpMov(Dest::O(0, "yw"), Src::CB(2, 1, Index::Relative(5, 3, 7)));
  a.OpIAdd(Dest::R(0, "x"), Src::R(1).w(), Src::L(-3));
  // A source is printed with just the positions that the destination asks for: yyzz under a
  // destination of xyz becomes yyz.
  a.OpAnd(Dest::R(0, "xyz"), Src::R(0, "yyzz"), Src::L(0x00FF00FF));
  a.OpMov(Dest::X(0, Index::Relative(3, 2)), Src::L(1.0f, 0.0f));
  // The destination is w alone, yet the text has to show xyz for both sources, since a dp3 reads
  // three components whatever it writes.
  a.OpDP3(Dest::R(0, "w"), Src::R(1), Src::R(2).Abs());
  a.OpDiscard(When::kNonZero, Src::R(0));
  a.OpUDiv(Dest::Null(), Dest::R(0, "x"), Src::R(0), Src::L(5));
  a.OpStoreRaw(Dest::U(0, 0, "xy"), Src::R(1).y(), Src::R(2, "zwzw"));
  EXPECT_THAT(CodeToText(code),
              ElementsAreArray({"dcl_constantbuffer 1 cb2[1:1] 9 0", "dcl_input_ps linear v1.xy",
                                "// text", "mad_sat r2.xy, v0.xy, l(2.0, 0.5), -r1.zw",
                                "mov o0.yw, cb2[1][r5.w + 7].yw", "iadd r0.x, r1.w, l(-3)",
                                "and r0.xyz, r0.yyz, l(0xFF00FF)", "mov x0[r3.z], l(1.0, 0, 0, 0)",
                                "dp3 r0.w, r1.xyz, |r2.xyz|", "discard_nz r0.x",
                                "udiv null, r0.x, r0.x, l(5)", "store_raw u0[0].xy, r1.y, r2.zw"}));

  std::string error;
  code.back() = 0;
  // With its last word gone, store_raw claims more words than are left. The reader must report
  // that and still hand back the 11 whole instructions before it.
  code.resize(code.size() - 1);
  EXPECT_EQ(ReadInstructions(code, error).size(), 11u);
  EXPECT_THAT(error, HasSubstr("impossible length"));
}

// A small pixel shader around a body, with everything that it declares.
std::vector<uint8_t> MakeShader(const std::function<void(Assembler&)>& body,
                                ProgramType type = ProgramType::kPixel, uint32_t extra_count = 0) {
  std::vector<uint32_t> words;
  Statistics statistics{};
  // The number of chunks is given up front and has to match the chunks written below: definitions,
  // two signatures, code and statistics make five.
  ContainerWriter container(words, 5);
  container.BeginChunk(kChunkResourceDefinitions);
  ResourceDefinitionWriter definitions(words, type, 0);
  // The 32 bytes are two vectors of 16 bytes, the size that the code declares below. The checker
  // compares the two.
  const ConstantBufferDescription buffers[] = {{"constants", 0, 0, 32}};
  definitions.ConstantBuffers(buffers);
  const BindingDescription bindings[] = {{.name = "constants"}};
  definitions.Bindings(bindings);
  container.EndChunk();
  container.BeginChunk(kChunkInputSignature);
  // The second mask says that x and y are read, so the code has to declare at least v0.xy.
  const SignatureElement input[] = {{.name = "TEXCOORD", .second_mask = 0b0011}};
  WriteSignature(words, input);
  container.EndChunk();
  container.BeginChunk(kChunkOutputSignature);
  const SignatureElement output[] = {{.name = "SV_Target"}};
  WriteSignature(words, output);
  container.EndChunk();
  container.BeginChunk(kChunkCode);
  const size_t start = BeginCode(words, type);
  Assembler a(words, statistics);
  a.OpDclConstantBuffer(Src::Range(OperandType::kConstantBuffer, 0, 0, 0), 2);
  a.OpDclInputPS(InterpolationMode::kLinear, Dest::V(0, "xy"));
  a.OpDclOutput(Dest::O(0));
  a.OpDclTemps(2);
  // Fills all of r0 so that a body can read it. r1 is declared but left unwritten, which the
  // "written nowhere" case relies on.
  a.OpMov(Dest::R(0), Src::L(0));
  body(a);
  a.OpRet();
  EndCode(words, start);
  container.EndChunk();
  // Spoils the instruction count on purpose when extra_count is not 0.
  statistics.instruction_count += extra_count;
  // The statistics come last because the assembler goes on counting until the final ret.
  container.Chunk(kChunkStatistics, statistics.words());
  container.Finish();
  const auto* bytes = reinterpret_cast<const uint8_t*>(words.data());
  // Copies the bytes out, since the words die with this function.
  return {bytes, bytes + words.size() * 4};
}

TEST(Checker, FindsFaults) {
  const struct {
    // The cases share one loop, so a failure is traced to its row by this line number.
    int line;
    std::function<void(Assembler&)> body;
    const char* fault;  // Null: none.
  } kCases[] = {
      {__LINE__, [](auto& a) { a.OpMov(Dest::O(0), Src::V(0, "xyxy")); }, nullptr},
      {__LINE__, [](auto& a) { a.OpMov(Dest::O(0), Src::V(0)); }, "not declared"},
      {__LINE__, [](auto& a) { a.OpMov(Dest::O(1), Src::R(0)); }, "not declared"},
      {__LINE__, [](auto& a) { a.OpMov(Dest::R(2), Src::R(0)); }, "r2 is not declared"},
      {__LINE__, [](auto& a) { a.OpMov(Dest::R(0), Src::R(1)); }, "written nowhere"},
      {__LINE__, [](auto& a) { a.OpMov(Dest::R(0), Src::CB(0, 0, 2)); }, "vector 2 of 2"},
      {__LINE__, [](auto& a) { a.OpMov(Dest::R(0), Src::CB(1, 1, 0)); }, "id 1 is not declared"},
      {__LINE__, [](auto& a) { a.OpMov(Dest::R(0), Src::CB(0, 0, Index::Relative(0, 0))); },
       "indexed by numbers alone"},
      {__LINE__, [](auto& a) { a.OpAnd(Dest::R(0), Src::R(0), -Src::R(0)); }, "modifier"},
      {__LINE__, [](auto& a) { a.OpIAdd(Dest::R(0), Src::R(0), -Src::R(0)); }, nullptr},
      {__LINE__, [](auto& a) { a.OpMov(Dest::R(0, 0), Src::R(0)); }, "writes nothing"},
      {__LINE__, [](auto& a) { a.OpIf(When::kZero, Src::R(0)); }, "not closed"},
      {__LINE__, [](auto& a) { a.OpElse(); }, "has no if"},
      {__LINE__, [](auto& a) { a.OpBreak(); }, "leaves nothing"},
      {__LINE__,
       [](auto& a) {
         // Case 1 has code but no break before case 2, which is the fault wanted here.
         a.OpSwitch(Src::R(0));
         a.OpCase(Src::L(1));
         a.OpMov(Dest::R(0), Src::L(0));
         a.OpCase(Src::L(2));
         a.OpBreak();
         a.OpEndSwitch();
       },
       "the case before runs into it"},
      {__LINE__,
       [](auto& a) {
         // Two labels in a row may share code. The first break leaves just the loop, so the switch
         // needs the second one.
         a.OpSwitch(Src::R(0));
         a.OpCase(Src::L(1));
         a.OpCase(Src::L(2));
         a.OpLoop();
         a.OpBreak();
         a.OpEndLoop();
         a.OpBreak();
         a.OpEndSwitch();
       },
       nullptr},
      {__LINE__, [](auto& a) { a.OpEmitStream(Dest::Stream(0)); }, "only geometry shaders"},
      {__LINE__, [](auto& a) { a.OpDclTemps(3); }, "after the first instruction"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    const std::vector<std::string> faults = CheckContainer(MakeShader(test.body));
    if (test.fault) {
      // One faulty line may bring further faults with it, so the expected one only has to be among
      // them. Cases without a fault must give an empty list.
      EXPECT_THAT(faults, Contains(HasSubstr(test.fault)));
    } else {
      EXPECT_THAT(faults, IsEmpty());
    }
  }

  const auto body = [](Assembler& a) { a.OpMov(Dest::O(0), Src::R(0)); };
  // The two movs and the ret make 3 instructions, and the extra one makes the chunk say 4.
  // ElementsAre also demands that nothing else is wrong with the shader.
  EXPECT_THAT(CheckContainer(MakeShader(body, ProgramType::kPixel, 1)),
              ElementsAre("statistic 0 is 4 instead of 3"));
  std::vector<uint8_t> damaged = MakeShader(body);
  EXPECT_THAT(ContainerToText(damaged), ElementsAre("mov r0, l(0)", "mov o0, r0", "ret"));
  // Changes a byte without renewing the checksum. Other checks may complain about the same byte,
  // hence Contains.
  ++damaged[100];
  EXPECT_THAT(CheckContainer(damaged), Contains("the checksum is wrong"));
}

}  // namespace
}  // namespace orvane::graphics::dxbc
