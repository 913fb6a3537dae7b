/*
 * Assembles small shader programs, lets the analysis run over them and compares the recorded usage
 * with values worked out by hand. An AssembledShader is already analyzed once it is constructed,
 * so the tests go straight to usage(). Tables of cases carry the source line of each case, and
 * SCOPED_TRACE adds it to a failure, since the checks are shared by the whole table.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/platform/string_buffer.h>

#include "graphics/pipeline/shader/testing/microcode_assembler.h"

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using testing::ElementsAre;
using testing::IsEmpty;
using V = AluVectorOpcode;
using S = AluScalarOpcode;

constexpr auto kVertex = ShaderType::kVertex;
constexpr auto kPixel = ShaderType::kPixel;

// A source r9 makes the bound 10, while a register reached through aL sets the flag and leaves the
// bound alone. Exports such as the position are not registers. A result with no component written
// does not count either: the fetch to r5 with an empty mask leaves only r0, which gives 1.
TEST(ShaderAnalysis, Registers) {
  const struct {
    int line;
    Instruction instruction;
    uint32_t static_bound;
    bool is_dynamic;
  } kCases[] = {
      {__LINE__, Move(R(3), C(0)), 4, false},
      {__LINE__, Move(R(3), R(9)), 10, false},
      {__LINE__, Move(R(3), R(9).aL()), 4, true},
      {__LINE__, Move(R(3).aL(), C(0)), 0, true},
      {__LINE__, Move(Position(), C(0)), 0, false},
      {__LINE__, Alu(Scalar(S::kMulConstant0, R(2, "x"), C(0), R(58, "x"))), 59, false},
      {__LINE__, VertexFetch(R(5), R(7, "x"), 0), 8, false},
      {__LINE__, VertexFetch(R(5, "____"), R(0, "x"), 0), 1, false},
      {__LINE__, MiniVertexFetch(R(5), 0), 6, false},
      {__LINE__, TextureFetch(R(5), R(7).aL(), 0), 6, true},
      {__LINE__, SetTextureState(FetchOpcode::kSetLod, R(20)), 21, false},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    const AssembledShader shader(kVertex, {ExecEnd({test.instruction})});
    EXPECT_TRUE(shader.is_ucode_analyzed());
    EXPECT_EQ(shader.usage().register_static_address_bound, test.static_bound);
    EXPECT_EQ(shader.usage().register_dynamic_addressing, test.is_dynamic);
  }
}

TEST(ShaderAnalysis, Constants) {
  // Labels take no place of their own: the loop start is 0, the block 1, and the end is 6, the one
  // target of the jumps, the call and the loop here.
  const AssembledShader shader(kVertex, {
                                            LoopStart(31, "end"),
                                            Exec({Alu(Vector(V::kAdd, R(0), C(0), C(255))),
                                                  Move(R(0), C(64)), VertexFetch(R(1), R(0), 95)})
                                                .IfBool(33, true),
                                            Jump("end").IfBool(255, false),
                                            Call("end").IfBool(0, false),
                                            Jump("end"),
                                            LoopEnd(4, "end"),
                                            Label("end"),
                                            ExecEnd(),
                                        });
  const ConstantUsage& constants = shader.usage().constant_usage;
  // Words of 64 bits: C0 is bit 0 of the first word, C64 bit 0 of the second and C255 bit 63 of
  // the fourth.
  EXPECT_THAT(constants.float_bitmap, ElementsAre(1, 1, 0, uint64_t{1} << 63));
  EXPECT_EQ(constants.float_count, 3u);
  EXPECT_FALSE(constants.float_dynamic_addressing);
  EXPECT_THAT(constants.bool_bitmap, ElementsAre(1, 2, 0, 0, 0, 0, 0, 1u << 31));
  EXPECT_EQ(constants.loop_bitmap, 1u << 31 | 1u << 4);
  EXPECT_THAT(constants.vertex_fetch_bitmap, ElementsAre(0, 0, 1u << 31));
  EXPECT_THAT(shader.usage().labels, ElementsAre(6));

  // One relative access is enough to mark all 256 constants, and C7 beside it is not counted
  // twice.
  const AssembledShader relative(kVertex, {ExecEnd({Move(R(0), C(7).a0()), Move(R(0), C(7))})});
  EXPECT_EQ(relative.usage().constant_usage.float_count, 256u);
  EXPECT_TRUE(relative.usage().constant_usage.UsesFloat(200));
}

TEST(ShaderAnalysis, VertexBindings) {
  // Group 31 has room for a constant that does not exist.
  Instruction missing = VertexFetch(R(1), R(0), 93);
  // Constant 93 is position 0 of group 31. Position 3 makes it 31 * 3 + 3 = 96, one past the last.
  missing.words[0] |= 3 << 25;
  const AssembledShader shader(kVertex, {ExecEnd({
                                            VertexFetch(R(1), R(0), 5, {.stride = 9}),
                                            VertexFetch(R(1, "01__"), R(0), 6),
                                            VertexFetch(R(2), R(0), 7),
                                            MiniVertexFetch(R(3, "z"), 5),
                                            MiniVertexFetch(R(3, "z"), 8),
                                            missing,
                                        })});
  const auto& bindings = shader.usage().vertex_bindings;
  // Constant 6 has no binding because its fetch writes just the constants 0 and 1, and 96 is out
  // of range. The mini fetch of 5 joins the existing binding.
  ASSERT_EQ(bindings.size(), 3u);
  EXPECT_EQ(bindings[0].fetch_constant, 5u);
  EXPECT_EQ(bindings[0].stride_words, 9u);
  ASSERT_EQ(bindings[0].attributes.size(), 2u);
  EXPECT_EQ(bindings[0].attributes[1].result.index, 3u);
  EXPECT_EQ(bindings[1].fetch_constant, 7u);
  EXPECT_EQ(bindings[2].fetch_constant, 8u);
  EXPECT_EQ(bindings[2].binding_index, 2u);
  EXPECT_EQ(bindings[2].stride_words, 4u);  // The last full fetch's.
  // A full fetch marks its constant even when nothing fetched is used, hence bit 6. Constant 8 is
  // named by a mini fetch alone and has no bit.
  EXPECT_THAT(shader.usage().constant_usage.vertex_fetch_bitmap, ElementsAre(0b1110'0000, 0, 0));
}

TEST(ShaderAnalysis, TextureBindings) {
  const AssembledShader shader(kPixel, {ExecEnd({
                                           TextureFetch(R(1), R(0), 5),
                                           SetTextureState(FetchOpcode::kSetLod, R(0)),
                                           TextureFetch(FetchOpcode::kGetGradients, R(1), R(0), 5),
                                           TextureFetch(R(1), R(0), 2),
                                           SetTextureState(static_cast<FetchOpcode>(7), R(0)),
                                       })});
  std::vector<std::pair<size_t, uint32_t>> found;
  for (const TextureBinding& binding : shader.usage().texture_bindings) {
    found.emplace_back(binding.binding_index, binding.fetch_constant);
  }
  // The two fetches with constant 5 share index 0 but keep separate entries. The instructions that
  // set state name no fetch constant and are absent.
  EXPECT_THAT(found, ElementsAre(std::pair(0, 5), std::pair(0, 5), std::pair(1, 2)));
  EXPECT_TRUE(shader.usage().uses_texture_fetch_results);
  const AssembledShader constant(kPixel, {ExecEnd({TextureFetch(R(1, "01"), R(0), 5)})});
  EXPECT_FALSE(constant.usage().uses_texture_fetch_results);
}

TEST(ShaderAnalysis, Outputs) {
  const AssembledShader vertex(
      kVertex, {ExecEnd({Move(Interpolator(0), R(0)), Move(Interpolator(15, "0000"), R(0)),
                         Move(Interpolator(7, ""), R(0)), Move(PointOutputs("x_z"), R(0)),
                         Alu(Vector(V::kMad, ExportAddress(), R(0), R(1), C(9))),
                         Alu(Vector(V::kMul, ExportAddress(), R(0), R(1)))})});
  // A result that writes only constants still counts, which sets bit 15; the empty mask leaves bit
  // 7 clear.
  EXPECT_EQ(vertex.usage().interpolators_written, 0x8001u);
  EXPECT_EQ(vertex.usage().point_outputs_written, 0b101u);
  // The second address write has no constant to name a stream, so it adds nothing.
  EXPECT_THAT(vertex.usage().memexport_stream_constants, ElementsAre(9));
  EXPECT_FALSE(vertex.usage().kills_pixels);

  // The kill instructions write no component, so they have to be found by their opcode. The vector
  // one gets a shader of its own, where no scalar kill could set the flag for it.
  const AssembledShader pixel(
      kPixel, {ExecEnd({Move(Color(2), R(0)), Move(Depth(), R(0)),
                        Alu(Scalar(S::kKillEqual, R(0, ""), R(0, "x"))), Move(R(0), R(1))})});
  EXPECT_EQ(pixel.usage().color_targets_written, 0b100u);
  EXPECT_TRUE(pixel.usage().writes_depth);
  EXPECT_TRUE(pixel.usage().kills_pixels);
  const AssembledShader killer(kPixel,
                               {ExecEnd({Alu(Vector(V::kKillNotEqual, R(0, ""), R(0), R(1)))})});
  EXPECT_TRUE(killer.usage().kills_pixels);
}

// The expected values are bits: ExportData(1) is 0b010 and ExportData(2) is 0b100. A writer's own
// data shows from the next instruction on, and at the writer itself only if control comes back to
// it. The programs have an even number of instructions, because the marks come two to a slot.
TEST(ShaderAnalysis, ExportMarks) {
  const ControlFlow write_1 = Exec({Move(ExportData(1), R(0))});
  const ControlFlow write_2 = Exec({Move(ExportData(2), R(0))});
  const auto alloc = Alloc(AllocKind::kMemExport, 1);
  const struct {
    int line;
    std::vector<ControlFlow> program;
    std::vector<uint32_t> before;  // Of each control-flow instruction.
    uint32_t before_end;
  } kCases[] = {
      {__LINE__, {Nop(), write_1, Nop(), ExecEnd()}, {0, 0, 0b010, 0b010}, 0b010},
      {__LINE__, {write_1, alloc, Nop(), ExecEnd()}, {0, 0b010, 0, 0}, 0},
      // A loop comes back to what wrote.
      {__LINE__,
       {LoopStart(0, "end"), Label("body"), write_1, LoopEnd(0, "body"), Label("end"), ExecEnd()},
       {0, 0b010, 0b010, 0b010},
       0b010},
      // An end with a condition may go on.
      {__LINE__,
       {write_1, ExecEnd().IfBool(0, true), write_2, ExecEnd()},
       {0, 0b010, 0b010, 0b110},
       0b110},
      // Ways that meet again do not hide those still to be followed.
      {__LINE__,
       {write_1, Jump("outer").IfBool(0, true), Jump("inner").IfBool(1, true), Nop(),
        Label("inner"), ExecEnd(), Label("outer"), alloc},
       {0, 0b010, 0b010, 0b010, 0b010, 0b010},
       0b010},
      {__LINE__, {write_1, Jump("end"), Nop(), Label("end"), alloc}, {0, 0b010, 0, 0b010}, 0},
      // What follows a call may find all that the subroutine writes.
      {__LINE__,
       {Call("sub"), ExecEnd(), Label("sub"), write_1, Return()},
       {0, 0b010, 0b010, 0b010},
       0b010},
      // Control flow that runs off its end ends the shader.
      {__LINE__, {Nop(), write_1}, {0, 0}, 0b010},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    const AssembledShader shader(kVertex, Program(test.program));
    std::vector<uint32_t> before;
    for (const CfExportMarks& marks : shader.usage().cf_export_marks) {
      before.push_back(marks.export_data_before);
    }
    EXPECT_EQ(before, test.before);
    EXPECT_EQ(shader.usage().export_data_written_before_end, test.before_end);
  }
  const AssembledShader none(kVertex, {ExecEnd()});
  EXPECT_THAT(none.usage().cf_export_marks, IsEmpty());
}

TEST(ShaderAnalysis, ControlFlowEndsWhereCodeBegins) {
  const struct {
    int line;
    std::vector<uint32_t> words;
    uint32_t slots;
  } kCases[] = {
      {__LINE__, {}, 0},
      {__LINE__, {0, 0}, 0},
      {__LINE__, Program({ExecEnd({Move(R(0), R(1)), Move(R(0), R(1))})}), 1},
      // Where an empty block would lie means nothing.
      {__LINE__, {0, 2u << 12, 0, 0, 0, 0}, 2},
  };
  // Two words are less than a slot and give no control flow. The block of two moves begins at slot
  // 1, which ends the control flow there. The disassembly is empty just where no slot is left.
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    const AssembledShader shader(kVertex, test.words);
    EXPECT_TRUE(shader.is_ucode_analyzed());
    EXPECT_EQ(shader.usage().cf_pair_index_bound, test.slots);
    EXPECT_EQ(shader.ucode_disassembly().empty(), test.slots == 0);
  }

  // Nothing is read past the last whole slot.
  std::vector<uint32_t> words = Program({ExecEnd({Move(R(0), R(1)), Move(R(40), R(1))})});
  // Nine words become eight, which are two whole slots: the control flow and the first move. The
  // cut move to r40 is not counted, and r1 gives the bound of 2.
  words.pop_back();
  words.shrink_to_fit();
  const AssembledShader cut(kVertex, words);
  EXPECT_EQ(cut.usage().register_static_address_bound, 2u);
}

// The register count from bit 8 on is stored less one and matters only with relative addressing:
// 20 is ignored for r2, while 4 gives five registers through aL. Position 3 lies outside three
// registers, and with C2 there are no registers at all, so neither case assigns one to generated
// parameters.
TEST(ShaderAnalysis, InterpolatorInputMask) {
  constexpr uint32_t kNone = 0xFFFFFFFF;
  constexpr uint32_t kGenerate = 1 << 18;
  const struct {
    int line;
    Register source;
    uint32_t sq_program_cntl, sq_context_misc;
    uint32_t mask, param_gen;
  } kCases[] = {
      {__LINE__, R(2), 20 << 8, 0, 0b111, kNone},
      {__LINE__, R(40), 0, 0, 0xFFFF, kNone},
      {__LINE__, R(2).aL(), 4 << 8, 0, 0b11111, kNone},
      {__LINE__, R(2).aL(), 63 << 8, 0, 0xFFFF, kNone},
      {__LINE__, R(2), kGenerate, 1 << 8, 0b101, 1},
      {__LINE__, R(2), kGenerate, 3 << 8, 0b111, kNone},
      {__LINE__, C(2), kGenerate, 0, 0, kNone},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    const AssembledShader shader(kPixel, {ExecEnd({Move(Color(0), test.source)})});
    // No case expects 77, so a way through the function that leaves the output unwritten fails.
    uint32_t param_gen = 77;
    EXPECT_EQ(
        shader.GetInterpolatorInputMask(test.sq_program_cntl, test.sq_context_misc, param_gen),
        test.mask);
    EXPECT_EQ(param_gen, test.param_gen);
  }
}

}  // namespace
}  // namespace orvane::graphics
