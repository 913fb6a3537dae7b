/*
 * Turns shader instructions into text and compares that text with what was asked of the assembler
 * helpers. The helpers encode an instruction into words, Print parses the words into a record, and
 * the record writes itself into a StringBuffer, so encoder, parser and printer are checked in one
 * go. One test uses a handwritten table, another compares random instructions with text spelled by
 * Write. A third prints a whole AssembledShader with labels and addresses. The last fills records
 * by hand, with no words behind them.
 */
#include <gtest/gtest.h>
#include <orvane/platform/string_buffer.h>

#include <random>
#include <stdexcept>

#include "graphics/pipeline/shader/testing/microcode_assembler.h"

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;
using S = AluScalarOpcode;
using Lines = std::string;

// Picks the record from the instruction itself: is_fetch first, then the low five bits of word 0,
// where zero means a vertex fetch and any other value goes to the texture parser. The shader type
// reaches only the ALU parser, so it makes no difference to the rows with fetches.
Lines Print(const Instruction& instruction, ShaderType type) {
  StringBuffer text;
  const auto& words = instruction.words;
  if (!instruction.is_fetch) {
    AluRecord record;
    ParseAluInstruction(words, type, record);
    record.Disassemble(text);
  } else if (!(words[0] & 0x1F)) {
    VertexFetchRecord record;
    ParseVertexFetchInstruction(words, {}, record);
    record.Disassemble(text);
  } else {
    TextureFetchRecord record;
    ParseTextureFetchInstruction(words, record);
    record.Disassemble(text);
  }
  return text.to_string();
}

// Each row pairs an instruction with its exact text, so spaces, order of attributes and the final
// newline all count. The nine leading spaces are the place of the predicate: "(p0)" and "(!p0)"
// are set into them, and the opcode stays in its column.
TEST(MicrocodeText, Instructions) {
  constexpr auto kVertex = ShaderType::kVertex;
  constexpr auto kPixel = ShaderType::kPixel;
  // The text is not always a copy of the arguments. A destination mask is filled up to four
  // places, so "_y" prints as _y__. Fetch constant 95 prints as vf0 and 0 as vf95, that is 95
  // minus the number, and a prefetch_count of 7 prints as 8. A constant 1 asked for by the scalar
  // half moves to the vector half: "xy" with "__z1" reads back as xy_1 and __z_. Operands without
  // a use are dropped, as offset_y is for a 1D fetch.
  const struct {
    // Taken from __LINE__ in the row itself, because a failure would otherwise point at the shared
    // loop below and not tell which row it was.
    int line;
    // Has to suit the exports in the row: oPos, oPts and o15 are expected from vertex shaders, oC3
    // and oDepth from pixel shaders.
    ShaderType type;
    Instruction instruction;
    // An instruction with both halves takes two lines, the scalar one starting with a plus sign,
    // and a predicate is repeated on each of them.
    Lines text;
  } kCases[] = {
      // Operands
      {__LINE__, kVertex, Alu(Vector(V::kAdd, R(3), R(1), R(2))), "         add r3, r1, r2\n"},
      {__LINE__, kVertex, Alu(Vector(V::kMul, R(3, "x__w"), -Abs(R(5, "w")), C(255, "yxwz"))),
       "         mul r3.x__w, -r_abs[5].wwww, c255.yxwz\n"},
      {__LINE__, kVertex, Alu(Vector(V::kMad, R(63).aL(), R(4).aL(), -C(9).aL(), C(7, "x").aL())),
       "         mad r[63+aL], r[4+aL], -c[9+aL], c[7+aL].xxxx\n"},
      {__LINE__, kVertex, Alu(Vector(V::kMad, R(1), C(1).a0(), C(2), C(3, "zzzz"))),
       "         mad r1, c[1+a0], c2, c3.zzzz\n"},
      {__LINE__, kVertex, Alu(Vector(V::kMad, R(1), R(1), C(2), C(3).a0())),
       "         mad r1, r1, c2, c[3+a0]\n"},
      {__LINE__, kVertex, Alu(Vector(V::kFloor, R(1, "_y"), Abs(C(2).a0()))),
       "         floor r1._y__, c_abs[2+a0]\n"},
      // Both halves
      {__LINE__, kVertex,
       Alu(Vector(V::kDot4, R(1, "x"), R(2), C(0)).Saturate(),
           Scalar(S::kMul, R(4, "___w"), -R(5, "zy")).Saturate())
           .IfPredicate(true),
       "    (p0) dp4_sat r1.x___, r2, c0\n"
       "              +  (p0) muls_sat r4.___w, -r5.zy\n"},
      {__LINE__, kVertex,
       Alu(Vector(V::kMad, R(1), R(2), R(3), C(4, "yyyx")),
           Scalar(S::kReciprocal, R(2, "x"), C(4, "x"))),
       "         mad r1, r2, r3, c4.yyyx\n"
       "              +       rcp r2.x___, c4.x\n"},
      {__LINE__, kVertex,
       Alu(Scalar(S::kMulConstant1, R(4, "x"), -C(200, "w").a0(), -R(47, "z"))).IfPredicate(false),
       "   (!p0) mulsc r4.x___, -c[200+a0].w, -r47.z\n"},
      {__LINE__, kVertex, Alu(Scalar(S::kSubConstant0, R(0, "x"), Abs(C(7, "x")), Abs(R(12, "x")))),
       "         subsc r0.x___, c_abs[7].x, r_abs[12].x\n"},
      {__LINE__, kVertex, Alu(Vector(V::kMaxAddress, R(0, ""), R(1), R(1))),
       "         maxa r0._, r1, r1\n"},
      {__LINE__, kVertex, Alu(VectorHalf()), "         nop\n"},
      {__LINE__, kVertex, Alu(Scalar(S::kRetainPrevious, R(1, "x"))),
       "         retain_prev r1.x___\n"},
      // Exports
      {__LINE__, kVertex, Alu(Vector(V::kMax, Position("xy01"), R(1), R(1))),
       "         max oPos.xy01, r1, r1\n"},
      {__LINE__, kVertex,
       Alu(Vector(V::kMax, Interpolator(15, "xy"), R(1), R(1)),
           Scalar(S::kAdd, Interpolator(15, "__z1"), R(2, "xy"))),
       "         max o15.xy_1, r1, r1\n"
       "              +       adds o15.__z_, r2.xy\n"},
      {__LINE__, kVertex, Alu(Scalar(S::kMax, PointOutputs("x"), R(2, "x"))),
       "         maxs oPts.x___, r2.xx\n"},
      {__LINE__, kPixel, Alu(Vector(V::kMax, Color(3), R(1), R(1))), "         max oC3, r1, r1\n"},
      {__LINE__, kPixel, Alu(Scalar(S::kMax, Depth(), R(2, "x"))),
       "         maxs oDepth.x___, r2.xx\n"},
      {__LINE__, kPixel, Alu(Vector(V::kMad, ExportAddress(), R(1), R(2), C(9))),
       "         mad eA, r1, r2, c9\n"},
      {__LINE__, kPixel, Alu(Vector(V::kMax, ExportData(4), R(1), R(1))),
       "         max eM4, r1, r1\n"},
      // Vertex fetches
      {__LINE__, kVertex, VertexFetch(R(1, "xyz1"), R(0, "x"), 95, {.stride = 0}),
       "         vfetch_full r1.xyz1, r0.x, vf0, DataFormat=FMT_32_32_32_32_FLOAT\n"},
      {__LINE__, kVertex,
       VertexFetch(R(1, "wz0").aL(), R(62, "w").aL(), 0,
                   {.format = VertexFormat::k_16_16,
                    .stride = 255,
                    .offset = -4194304,
                    .exp_adjust = -32,
                    .prefetch_count = 7,
                    .is_signed = true,
                    .is_integer = true,
                    .is_index_rounded = true})
           .IfPredicate(false),
       "   (!p0) vfetch_full r[1+aL].wz0_, r[62+aL].w, vf95, RoundIndex=true, ExpAdjust=-32, "
       "Offset=-4194304, DataFormat=FMT_16_16, Stride=255, Signed=true, NumFormat=integer, "
       "PrefetchCount=8\n"},
      {__LINE__, kVertex,
       MiniVertexFetch(R(1), 3, {.format = static_cast<VertexFormat>(5), .offset = 9}),
       "         vfetch_mini r1, Offset=9, DataFormat=FMT_5\n"},
      // Texture fetches
      {__LINE__, kPixel, TextureFetch(R(1), R(0, "xy"), 31), "         tfetch2D r1, r0.xy, tf31\n"},
      {__LINE__, kPixel,
       TextureFetch(R(1, "_x"), R(0, "zyx"), 2,
                    {.dimension = TextureDimension::k3D,
                     .fetch_valid_only = false,
                     .unnormalized_coordinates = true,
                     .mag_filter = TextureFilter::kPoint,
                     .min_filter = TextureFilter::kLinear,
                     .mip_filter = TextureFilter::kBaseMap,
                     .aniso_filter = AnisoFilter::kMax16To1,
                     .vol_mag_filter = TextureFilter::kLinear,
                     .vol_min_filter = TextureFilter::kPoint,
                     .use_computed_lod = false,
                     .use_register_lod = true,
                     .use_register_gradients = true,
                     .lod_bias = -3.9375f,
                     .offset_x = 7.5f,
                     .offset_y = -8.0f,
                     .offset_z = 0.5f}),
       "         tfetch3D r1._x__, r0.zyx, tf2, FetchValidOnly=false, "
       "UnnormalizedTextureCoords=true, MagFilter=point, MinFilter=linear, MipFilter=basemap, "
       "AnisoFilter=max16to1, VolMagFilter=linear, VolMinFilter=point, UseComputedLOD=false, "
       "UseRegisterLOD=true, UseRegisterGradients=true, LODBias=-3.9375, OffsetX=7.5, OffsetY=-8, "
       "OffsetZ=0.5\n"},
      {__LINE__, kPixel,
       TextureFetch(FetchOpcode::kGetWeights, R(1), R(0, "x"), 2,
                    {.dimension = TextureDimension::k1D, .offset_x = 1, .offset_y = 1}),
       "         getWeights1D r1, r0.x, tf2, OffsetX=1\n"},
      {__LINE__, kPixel, SetTextureState(FetchOpcode::kSetLod, R(3, "w")).IfPredicate(true),
       "    (p0) setTexLOD r3.w\n"},
      {__LINE__, kPixel, SetTextureState(static_cast<FetchOpcode>(7), R(3)), "         fetch_7\n"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    // An EXPECT and not an ASSERT, so one wrong row does not hide the results of the rows after
    // it.
    EXPECT_EQ(Print(test.instruction, test.type), test.text);
  }
}

// How a source reads, from what was asked for.
std::string Write(const Register& source, uint32_t component_count) {
  // Spells the operand from the fields of the Register alone, without the parser or the records,
  // so that a mistake there cannot cancel itself out. For example, -Abs(C(7, "xxyz").a0()) read
  // with four components gives "-c_abs[7+a0].xxyz".
  const std::string index = std::to_string(source.index);
  std::string text = source.is_negated ? "-" : "";
  text += source.kind == Register::Kind::kConstant ? "c" : "r";
  if (source.is_absolute_value) text += "_abs";
  if (source.addressing == AddressingMode::kAddressRegister) {
    text += "[" + index + "+a0]";
  } else if (source.addressing == AddressingMode::kLoopIndex) {
    text += "[" + index + "+aL]";
  } else {
    // Brackets are needed once anything stands between the letter and the index or is added to the
    // index: r5 but r_abs[5], c2 but c[2+a0].
    text += source.is_absolute_value ? "[" + index + "]" : index;
  }
  // Sources carry four components even when the opcode reads fewer, and only those it reads are
  // printed: "zyxw" cut to two becomes "zy".
  const std::string components = source.components.substr(0, component_count);
  // Only the full "xyzw" is left out. A scalar operand that reads one component keeps its suffix,
  // since "x" alone is not equal to "xyzw".
  return components == "xyzw" ? text : text + "." + components;
}

// Builds the expected text from the same sources that go to the assembler, then checks that
// encoding and printing give it back. Many random combinations cannot be encoded; those end in the
// catch and are skipped, and the count at the end makes sure enough remain.
TEST(MicrocodeText, RandomArithmeticReadsBackAsWritten) {
  // The seed is fixed and the standard defines the sequence of mt19937, so a failing round comes
  // back on the next run. Adding or moving a draw changes every case after it.
  std::mt19937 random(1);
  // The result lies in 0 to end - 1, so end must not be 0.
  const auto below = [&](uint32_t end) { return static_cast<uint32_t>(random() % end); };
  const auto make_source = [&] {
    std::string components(4, ' ');
    for (char& component : components) component = "xyzw"[below(4)];
    Register source = below(2) ? R(below(64), components) : C(below(256), components);
    const bool is_constant = source.kind == Register::Kind::kConstant;
    if (below(4) == 0) source = source.aL();
    // Only constants can draw a0. It is tried after aL and a source has a single addressing field,
    // so when both are drawn a0 is the one that stays.
    if (is_constant && below(4) == 0) source = source.a0();
    if (below(4) == 0) source = Abs(source);
    return below(2) ? source : -source;
  };

  // Counts the rounds that were encoded and compared, as a round that throws proves nothing about
  // the text.
  int accepted = 0;
  for (int round = 0; round < 20000; ++round) {
    const auto vector_opcode = static_cast<V>(below(30));
    const auto scalar_opcode = static_cast<S>(below(50));
    const AluVectorOpcodeInfo& vector_info = GetAluOpcodeInfo(vector_opcode);
    const AluScalarOpcodeInfo& scalar_info = GetAluOpcodeInfo(scalar_opcode);
    std::vector<Register> vector_sources;
    // A zero entry means that the opcode has no such operand, so the number of sources follows the
    // opcode table.
    for (const uint8_t components : vector_info.operand_components) {
      if (components) vector_sources.push_back(make_source());
    }
    std::vector<Register> scalar_sources;
    // Stays 1 for the constant and register pair, where each operand reads one component. For an
    // opcode without scalar operands the value is not used, as the loop over the sources is empty.
    uint32_t scalar_components = 1;
    if (scalar_info.operands == AluScalarOperands::kOne) {
      scalar_components = scalar_info.component_count;
      scalar_sources = {make_source()};
    } else if (scalar_info.operands == AluScalarOperands::kConstantAndRegister) {
      // Both are drawn freely, without regard to which should be the constant. A pair that does
      // not fit is left to the catch below.
      scalar_sources = {make_source(), make_source()};
    }

    // The two halves write different registers and different components, x and w of r1 against y
    // of r2, so neither result can get in the way of the other.
    std::string text = std::string("         ") + vector_info.name + " r1.x__w";
    for (const Register& source : vector_sources) text += ", " + Write(source, 4);
    text += std::string("\n              +       ") + scalar_info.name + " r2._y__";
    for (const Register& source : scalar_sources) text += ", " + Write(source, scalar_components);
    text += "\n";
    try {
      // Encoding reports a combination it cannot hold by throwing std::logic_error or a type
      // derived from it. Other exceptions are not caught here and fail the test.
      const Instruction instruction = Alu(Vector(vector_opcode, R(1, "x__w"), vector_sources),
                                          Scalar(scalar_opcode, R(2, "_y"), scalar_sources));
      // An ASSERT, so the first mismatch ends the test instead of repeating what may be the same
      // fault for thousands of rounds.
      ASSERT_EQ(Print(instruction, ShaderType::kVertex), text);
      ++accepted;
    } catch (const std::logic_error&) {
      // The instruction has no room for this combination.
    }
  }
  // At least a quarter of the 20000 rounds must get through. Without this the test would pass even
  // if the assembler refused everything.
  EXPECT_GT(accepted, 5000);
}

TEST(MicrocodeText, Program) {
  // Covers jumps both ways: "after", "subroutine" and "end" are used before their labels stand,
  // while "body" is already known when LoopEnd names it.
  const AssembledShader shader(ShaderType::kVertex,
                               {
                                   Alloc(AllocKind::kPosition),
                                   LoopStart(7, "after"),
                                   Label("body"),
                                   Exec({VertexFetch(R(1), R(0, "x"), 95),
                                         Alu(Vector(V::kAdd, R(1), R(1), R(1))).Serialize()}),
                                   LoopEnd(7, "body").IfPredicate(false),
                                   Label("after"),
                                   Exec({Alu(VectorHalf())}).IfBool(130, false),
                                   Jump("end").IfBool(3, true),
                                   Call("subroutine").IfPredicate(true),
                                   Jump("end"),
                                   Label("subroutine"),
                                   Return(),
                                   Alloc(AllocKind::kMemExport, 3),
                                   Alloc(AllocKind::kInterpolators),
                                   Label("end"),
                                   ExecEnd().IfPredicate(true),
                               });
  // Control flow is numbered by pair and place, so label L11 stands before 5.1, as 2 * 5 + 1 = 11.
  // The twelve control flow instructions fill slots 0 to 5, which is why the first fetch sits at
  // 6. Labels take no slot. Adding a control flow instruction therefore shifts the addresses and
  // label numbers after it, and can move the fetch and ALU addresses too. Stride=4 comes from the
  // default of VertexFetch, which the table above overrides with 0.
  EXPECT_EQ(shader.ucode_disassembly(),
            "/*    0.0 */       alloc position\n"
            "/*    0.1 */       loop i7, L4\n"
            "                label L2\n"
            "/*    1.0 */       exec\n"
            "/*    6   */          vfetch_full r1, r0.x, vf0, DataFormat=FMT_32_32_32_32_FLOAT, "
            "Stride=4\n"
            "/*    7   */          serialize\n"
            "                      add r1, r1, r1\n"
            "/*    1.1 */ (!p0) endloop i7, L2\n"
            "                label L4\n"
            "/*    2.0 */       cexec !b130\n"
            "/*    8   */          nop\n"
            "/*    2.1 */       cjmp b3, L11\n"
            "/*    3.0 */  (p0) call L8\n"
            "/*    3.1 */       jmp L11\n"
            "                label L8\n"
            "/*    4.0 */       ret\n"
            "/*    4.1 */       alloc export = 3\n"
            "/*    5.0 */       alloc interpolators\n"
            "                label L11\n"
            "/*    5.1 */  (p0) exece\n");
}

TEST(MicrocodeText, UncommonFlags) {
  // Generic, so that it takes each record type that has a Disassemble method.
  const auto print = [](const auto& record) {
    StringBuffer text;
    record.Disassemble(text);
    return text.to_string();
  };
  ExecRecord exec;
  // The name is printed as given and not derived from kind, so it still reads "cexec" after kind
  // becomes unconditional below.
  exec.opcode_name = "cexec";
  exec.kind = ExecKind::kConditional;
  exec.bool_constant_index = 7;
  exec.is_yield = true;
  // The wanted value of the bool constant is left at its default, which prints as "!b7".
  EXPECT_EQ(print(exec), "      cexec !b7, Yield=true    // PredicateClean=false\n");
  exec.kind = ExecKind::kUnconditional;
  exec.is_predicate_clean = true;
  EXPECT_EQ(print(exec), "      cexec Yield=true\n");
  EXPECT_EQ(print(LoopStartRecord{0, 1, true, 9}), "      loop i1, L9, Repeat=true\n");
  // The same kind prints as "interpolators" in the vertex shader of Program. Here only the first
  // two fields are given and the rest keep their defaults.
  EXPECT_EQ(print(AllocRecord{0, AllocKind::kInterpolators}), "      alloc colors\n");
  // A default record has no name for its kind, but the space after "alloc" is still written and
  // belongs to the expected text.
  EXPECT_EQ(print(AllocRecord{}), "      alloc \n");
}

}  // namespace
}  // namespace orvane::graphics
