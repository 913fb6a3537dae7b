// The host decides how a translation looks: with switches or without them, textures by registers or
// by descriptor indices. Small programs of every kind do the same in each of these forms, and every
// translation gives the same bytes each time.
#include "dxbc/testing/checker.h"
#include "graphics/pipeline/shader/testing/guest_shader_runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "graphics/pipeline/shader/testing/pixel_output_model.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>
#include <limits>
#include <optional>
#include <variant>

namespace orvane::graphics {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using dxbc::OperandType;
using ::testing::IsEmpty;
using TextureRead = dxbc::ShaderRunner::TextureRead;
using V = AluVectorOpcode;
using S = AluScalarOpcode;
using Words = std::vector<uint32_t>;

constexpr uint32_t kLaneCount = GuestShaderRunner::kLaneCount;

// Constants from here on are different for each lane: three values that mean something special.
constexpr uint32_t kLaneConstants = 208;
// Constants 100 to 105 hold the six streams and 106 the step between vertices. Some other programs
// borrow constant 100 as a plain number: FillInputs gives its x the bits 1 << 30, which is 2.0.
constexpr uint32_t kStreams = 100;      // Of memory exports.
// A texture constant takes six words and a vertex constant two, so textures from 16 on start at
// word 96, right behind the 48 vertex constants that FillInputs writes. A vertex fetch from
// constant 48 or above would read texture words.
constexpr uint32_t kFirstTexture = 16;  // Fetch constants below are vertex buffers.
// The number is the index of the constant and also what FillInputs builds it from. Constant 5 is
// not filled there and stays as the runner made it.
constexpr uint32_t kTwice = 2, kThrice = 3, kFourTimes = 4, kNever = 5;  // Loop constants.
// Bits in the pattern 0xAAAAAAAA that FillInputs puts into the boolean constants: odd bits are
// set, even ones clear.
constexpr uint32_t kTrueBool = 1, kFalseBool = 2;

// A fixed hash instead of a random generator, so that each form and each run sees the same data.
// Both steps can be undone, as the factor is odd, so different numbers give different results;
// zero gives zero.
uint32_t Mix(uint32_t number) {
  number = (number ^ number >> 16) * 0x9E3779B1;
  return number ^ number >> 15;
}

// From -4 to 4.
float Value(uint32_t number) {
  // The remainder is 0 to 256, so the result moves in steps of 1/32, which floats hold exactly: 0
  // gives -4, 144 gives 0.5 and 256 gives 4.
  return static_cast<float>(Mix(number) % 257) / 32 - 4;
}

// Makes a write mask in which the place of the letter is the component written and an underscore
// leaves one alone. Component 5 wraps to 1 and gives "_y".
std::string_view OneComponent(uint32_t component) {
  constexpr std::string_view kMasks[] = {"x", "_y", "__z", "___w"};
  return kMasks[component % 4];
}

// Components of consecutive registers for the results, and exports for all of them.
template <typename MakeInstruction>
std::vector<ControlFlow> ForEachComponent(uint32_t count, MakeInstruction&& make) {
  // Registers 1 to 3 hold the operands and 7 takes the unwanted result of the address instruction,
  // so results start behind them.
  constexpr uint32_t kFirstResult = 8;
  // The address register must be set first: it takes the vertex index from r0.x, and the three
  // moves then read another constant in each lane.
  std::vector<Instruction> block = {
      Alu(Scalar(S::kMaxAddress, R(7, "___w"), R(0, "x"))),
      Move(R(1), C(kLaneConstants).a0()),
      Move(R(2), C(kLaneConstants + kLaneCount).a0()),
      Move(R(3), C(kLaneConstants + 2 * kLaneCount).a0()),
  };
  // Each result takes one component, so 30 results fit into eight registers: result 29 goes to
  // r15.y.
  for (uint32_t i = 0; i < count; ++i) {
    block.push_back(make(i, R(kFirstResult + i / 4, OneComponent(i))));
  }
  // Rounds up, so that a register filled in part is exported too: 30 results give i from 0 to 7
  // and 50 give 0 to 12, within the sixteen interpolators.
  for (uint32_t i = 0; i <= (count - 1) / 4; ++i) {
    block.push_back(Move(Interpolator(i), R(kFirstResult + i)));
  }
  return {ExecEnd(block)};
}

// Gives an opcode as many operands as its table entry has, in order from r1, r2 and r3, which
// ForEachComponent has loaded from the lane constants. An entry with zero components is an absent
// operand.
Instruction VectorOperation(uint32_t opcode, const Register& destination) {
  std::vector<Register> sources;
  for (const uint8_t components : GetAluOpcodeInfo(static_cast<V>(opcode)).operand_components) {
    if (components) sources.push_back(R(1 + static_cast<uint32_t>(sources.size())));
  }
  return Alu(Vector(static_cast<V>(opcode), destination, sources));
}

Instruction ScalarOperation(uint32_t opcode, const Register& destination) {
  // Number 41 is replaced by 42, which is thus tried twice, and the results behind it keep their
  // places.
  constexpr uint32_t kUndefined = 41;
  const auto scalar = static_cast<S>(opcode == kUndefined ? opcode + 1 : opcode);
  const AluScalarOpcodeInfo& info = GetAluOpcodeInfo(scalar);
  switch (info.operands) {
    case AluScalarOperands::kNone:
      return Alu(Scalar(scalar, destination));
    case AluScalarOperands::kOne:
      // Operations on two components take y and z of one register, the others x alone.
      return Alu(Scalar(scalar, destination, R(1, info.component_count == 2 ? "yz" : "x")));
    default:
      // The lowest bit of the opcode picks the register: an even opcode reads r2.w and an odd one
      // r3.w.
      return Alu(
          Scalar(scalar, destination, C(7, "z"), R(2 + static_cast<uint32_t>(scalar) % 2, "w")));
  }
}

std::vector<ControlFlow> VertexFormats() {
  std::vector<Instruction> block;
  // Format i goes to register i + 1, because r0.x must survive as the index for the fetches that
  // follow.
  for (uint32_t i = 0; i < std::size(kVertexFormats); ++i) {
    // The remainders have different periods, so neighbouring formats get different mixes of
    // options. Index 3 is signed with an exponent of -1 and signed_rf_mode; index 5 is a signed
    // integer with an exponent of 1. The mode falls on odd indices, which are signed.
    block.push_back(VertexFetch(R(1 + i), R(0, "x"), i,
                                {.format = kVertexFormats[i],
                                 .exp_adjust = static_cast<int32_t>(i % 3) - 1,
                                 .is_signed = i % 2 != 0,
                                 .is_integer = i % 5 == 0,
                                 .signed_rf_mode = i % 4 == 3}));
  }
  // One interpolator for each format, so the list of formats has to stay within the sixteen in
  // kAllInterpolators.
  for (uint32_t i = 0; i < std::size(kVertexFormats); ++i) {
    block.push_back(Move(Interpolator(i), R(1 + i)));
  }
  return {ExecEnd(block)};
}

// Writes through six streams, one after the other. Each has its own allocation and two elements:
// element 0, and another from 1 to 4 by i % 4 + 1, so i = 5 writes elements 0 and 2.
std::vector<ControlFlow> MemoryExports() {
  // Constant i is the stream of format i, and the one after all of them the step.
  constexpr uint32_t kCount = 6;
  std::vector<ControlFlow> program;
  for (uint32_t i = 0; i < kCount; ++i) {
    program.push_back(Alloc(AllocKind::kMemExport));
    // The address is index * step + stream. The step is 5 in y and zero elsewhere, so vertex 3
    // moves the stream's y by 15 and leaves the rest as it was. Elements go up to 4, so five for
    // each vertex keep the vertices apart.
    program.push_back(Exec(
        {Alu(Vector(V::kMad, ExportAddress(), R(0, "x"), C(kStreams + kCount), C(kStreams + i))),
         Move(ExportData(0), C(i)), Alu(Vector(V::kMul, ExportData(i % 4 + 1), R(0), C(i)))}));
  }
  program.push_back(ExecEnd());
  return program;
}

// A guest's program with the variant that is translated and what it runs on.
struct GuestProgram {
  // The place of the entry in MakePrograms. The tests put it into the failure trace, as programs
  // have no names.
  int line;
  std::vector<ControlFlow> code;
  // The alternative held also decides the stage: by it the tests assemble a vertex shader or a
  // pixel shader.
  std::variant<VertexShaderModification, PixelShaderModification> modification;
  std::optional<PixelOutputState> framebuffer = {};  // Written by the shader itself.
};

const VertexShaderModification kAllInterpolators = {.interpolator_mask = 0xFFFF};

// Vertex programs come first, then pixel programs. In the one with jumps, boolean 1 is true, so
// control goes to "forward" and from there to "back". Each round there takes 2.0, the x of
// constant 100, from r0.x and repeats while the result is above zero. An index of 5 gives 3, 1 and
// -1 in three rounds, so lanes can leave the loop at different times.
std::vector<GuestProgram> MakePrograms() {
  // Entries rely on the constants, loops and fetch constants that FillInputs sets up, so a change
  // on one side needs a look at the other. A framebuffer belongs with a pixel modification,
  // because SameResults sets up its constants and memory on the pixel path.
  return {
      {__LINE__,
       {Exec({VertexFetch(R(1, "xyz1"), R(0, "x"), 4,
                          {.format = VertexFormat::k_32_32_32_FLOAT, .stride = 3})}),
        Alloc(AllocKind::kPosition), ExecEnd({Move(Position(), R(1))})},
       VertexShaderModification{}},
      {__LINE__,
       {Alloc(AllocKind::kPosition),
        Exec({Alu(Vector(V::kMad, R(1), R(0, "x"), C(8), C(9))),
              Alu(Vector(V::kDot4, Position("x"), R(1), C(0))),
              Alu(Vector(V::kDot4, Position("_y"), R(1), C(1))),
              Alu(Vector(V::kDot4, Position("__z"), R(1), C(2))),
              Alu(Vector(V::kDot4, Position("___w"), R(1), C(3)))}),
        Alloc(AllocKind::kInterpolators),
        ExecEnd({Move(Interpolator(2, "xyz1"), R(1)), Move(Interpolator(5, "x01w"), R(1))})},
       VertexShaderModification{.interpolator_mask = 0b100100}},
      {__LINE__, VertexFormats(), kAllInterpolators},
      {__LINE__,
       {Exec({VertexFetch(R(1), R(0, "x"), 1, {.stride = 0}),
              VertexFetch(R(2), R(0, "x"), 2, {.stride = 5, .offset = 3, .is_index_rounded = true}),
              MiniVertexFetch(R(3, "x_01"), 2, {.offset = -2}),
              MiniVertexFetch(R(4), 2, {.format = VertexFormat::k_16_16, .offset = 1})}),
        ExecEnd({Move(Interpolator(0), R(1)), Move(Interpolator(1), R(2)),
                 Move(Interpolator(2), R(3)), Move(Interpolator(3), R(4))})},
       kAllInterpolators},
      {__LINE__, ForEachComponent(30, VectorOperation), kAllInterpolators},
      {__LINE__, ForEachComponent(50, ScalarOperation), kAllInterpolators},
      // Both halves of an instruction.
      {__LINE__,
       {ExecEnd({Alu(Vector(V::kMul, R(1, "xyz"), -R(0, "x"), Abs(C(3, "wzyx"))),
                     Scalar(S::kAdd, R(1, "__zw"), R(0, "xy"))),
                 Alu(Vector(V::kAdd, R(2, "xy"), R(1, "zw"), C(4)).Saturate(),
                     Scalar(S::kRetainPrevious, R(2, "__zw"))),
                 Alu(Vector(V::kMad, Interpolator(0, "xyz"), R(1), C(5), R(2)),
                     Scalar(S::kMulPrevious, Interpolator(0, "___w"), R(2, "w")).Saturate()),
                 Move(Interpolator(1), R(2))})},
       kAllInterpolators},
      // Constants and registers by the address register.
      {__LINE__,
       {ExecEnd({Alu(Vector(V::kMaxAddress, R(1), R(0, "x"), R(0, "x"))),
                 Alu(Vector(V::kMad, R(2).aL(), C(3).a0(), R(0, "x"), C(40).a0())),
                 Move(Interpolator(0), R(2)), Move(Interpolator(1), C(9).a0())})},
       VertexShaderModification{.interpolator_mask = 0b11, .register_count = 12}},
      {__LINE__,
       {LoopStart(kTwice, "end 0"),
        Label("0"),
        LoopStart(kThrice, "end 1"),
        Label("1"),
        LoopStart(kFourTimes, "end 2"),
        Label("2"),
        LoopStart(kTwice, "end 3"),
        Label("3"),
        Exec({Alu(Vector(V::kAdd, R(1), R(1), C(20).aL())),
              Alu(Scalar(S::kPredicateGreater, R(2, "x"), R(1, "x")))}),
        LoopEnd(kTwice, "3"),
        Label("end 3"),
        LoopStart(kNever, "behind"),
        Label("never"),
        Exec({Move(R(1), C(0))}),
        LoopEnd(kNever, "never"),
        Label("behind"),
        LoopEnd(kFourTimes, "2").IfPredicate(true),
        Label("end 2"),
        LoopEnd(kThrice, "1"),
        Label("end 1"),
        LoopEnd(kTwice, "0"),
        Label("end 0"),
        ExecEnd({Move(Interpolator(0), R(1))})},
       VertexShaderModification{.interpolator_mask = 1, .register_count = 3}},
      {__LINE__,
       {Jump("forward").IfBool(kTrueBool, true), Exec({Move(R(1), C(0))}), Label("back"),
        Exec({Alu(Vector(V::kAdd, R(1), R(1), C(1))),
              Alu(Vector(V::kAdd, R(0, "x"), R(0), -C(kStreams))),
              Alu(Scalar(S::kPredicateGreater, R(2, "x"), R(0, "x")))}),
        Jump("back").IfPredicate(true), Jump("end"), Label("forward"),
        Exec({Move(R(1), C(2))}).IfBool(kFalseBool, false), Jump("back"), Label("end"),
        ExecEnd({Move(Interpolator(0), R(1))})},
       kAllInterpolators},
      {__LINE__,
       {Exec({Alu(Vector(V::kAdd, R(1), R(0, "x"), -C(kStreams))),
              Alu(Vector(V::kPredicateGreaterEqualPush, R(2, "x"), R(3, "x"), R(1, "x")))}),
        Exec({Move(R(4), C(1)), Move(R(5), C(2)).IfPredicate(false)}).IfPredicate(true),
        Exec({Alu(Scalar(S::kPredicateInvert, R(2, "x"), R(2, "x"))),
              Move(R(5), C(3)).IfPredicate(true)}),
        ExecEnd({Move(Interpolator(0), R(4))}).IfPredicate(true),
        Exec({Alu(Scalar(S::kPredicatePop, R(2, "x"), R(2, "x"))),
              Move(R(4), C(4)).IfPredicate(true)}),
        ExecEnd({Move(Interpolator(0), R(4)), Move(Interpolator(1), R(5))})},
       kAllInterpolators},
      {__LINE__,
       {Alloc(AllocKind::kPosition),
        ExecEnd({Alu(Vector(V::kAdd, Position(), R(0, "x"), C(1))),
                 Alu(Vector(V::kAdd, PointOutputs("xyz"), R(0, "x"), C(2)))})},
       VertexShaderModification{
           .user_clip_plane_count = 6, .output_vertex_kill_as_cull = 1, .output_point_size = 1}},
      {__LINE__, MemoryExports(), VertexShaderModification{}},

      // Pixels.
      {__LINE__,
       {ExecEnd({Alu(Vector(V::kMad, Color(0), R(0), R(1), R(4)))})},
       PixelShaderModification{
           .interpolator_mask = 0b10001, .param_gen_enable = 1, .param_gen_interpolator = 1}},
      {__LINE__,
       {ExecEnd({SetTextureState(FetchOpcode::kSetLod, R(1, "x")),
                 TextureFetch(R(2), R(0, "xy"), kFirstTexture, {.offset_x = 1.5f, .offset_y = -2}),
                 TextureFetch(R(3), R(0, "xy"), kFirstTexture + 1,
                              {.unnormalized_coordinates = true,
                               .mag_filter = TextureFilter::kPoint,
                               .use_computed_lod = false,
                               .use_register_lod = true,
                               .lod_bias = 0.5f}),
                 TextureFetch(R(4, "w1y0"), R(1, "xy"), kFirstTexture,
                              {.mip_filter = TextureFilter::kBaseMap}),
                 Move(Color(0), R(2)), Move(Color(1), R(3)), Move(Color(2), R(4))})},
       PixelShaderModification{.interpolator_mask = 0b11}},
      {__LINE__,
       {ExecEnd(
           {SetTextureState(FetchOpcode::kSetGradientsHorizontal, R(1, "xyz")),
            SetTextureState(FetchOpcode::kSetGradientsVertical, R(0, "xyz")),
            TextureFetch(R(2), R(0, "x"), kFirstTexture, {.dimension = TextureDimension::k1D}),
            // An odd constant is a 3D texture, an even one has layers.
            TextureFetch(R(3), R(0, "xyz"), kFirstTexture + 2,
                         {.dimension = TextureDimension::k3D, .use_register_gradients = true}),
            TextureFetch(R(4), R(0, "xyz"), kFirstTexture + 3,
                         {.dimension = TextureDimension::k3D}),
            TextureFetch(R(5), R(1, "xyz"), kFirstTexture + 2,
                         {.dimension = TextureDimension::kCube, .offset_z = 1}),
            TextureFetch(FetchOpcode::kGetWeights, R(6, "xyz_"), R(0, "xyz"), kFirstTexture + 2,
                         {.dimension = TextureDimension::k3D}),
            TextureFetch(FetchOpcode::kGetComputedLod, R(6, "___x"), R(0, "xy"), kFirstTexture + 1),
            Alu(Vector(V::kAdd, Color(0), R(2), R(3))), Alu(Vector(V::kAdd, Color(1), R(4), R(5))),
            Move(Color(2), R(6))})},
       PixelShaderModification{.interpolator_mask = 0b11}},
      // A killed pixel still helps its neighbours.
      {__LINE__,
       {Exec({Alu(Vector(V::kKillGreater, R(2, "x"), R(0), C(kStreams))),
              TextureFetch(FetchOpcode::kGetGradients, R(3), R(1, "xy"), 0)}),
        ExecEnd({Move(Color(0), R(3)), Move(Color(1), R(2))})},
       PixelShaderModification{.interpolator_mask = 0b11}},
      {__LINE__,
       {ExecEnd({Move(Color(0), R(0)), Alu(Vector(V::kFraction, Depth(), R(1, "x")))})},
       PixelShaderModification{.interpolator_mask = 0b11},
       PixelOutputState{.sample_count = 4,
                        .has_depth_stencil = true,
                        .depth_base_tile = 8,
                        .depth_function = kLess | kEqual,
                        .writes_depth = true,
                        .has_stencil = true,
                        .stencil = {{{.on_pass = 6}, {.on_depth_fail = 3}}}}},
      {__LINE__,
       {ExecEnd({Move(Color(0), R(0)), Move(Color(1), R(1)), Move(Color(2), R(0)),
                 Move(Color(3), R(1))})},
       PixelShaderModification{.interpolator_mask = 0b11},
       PixelOutputState{
           .sample_count = 4,
           .alpha_function = kGreater,
           .alpha_reference = 0.1f,
           .alpha_to_mask = 0b11100100,
           .targets = {{{.color = {6, 0, 7}, .alpha = {1, 0, 0}},
                        {.format = ColorRenderTargetFormat::k_2_10_10_10_FLOAT,
                         .base_tile = 4,
                         .write_mask = 0b0101,
                         .color = {1, 3, 1}},
                        {.format = ColorRenderTargetFormat::k_16_16_16_16, .base_tile = 8},
                        {.format = ColorRenderTargetFormat::k_8_8_8_8_GAMMA, .base_tile = 12}}}}},
  };
}

// The same for every form.
void FillInputs(GuestShaderRunner& runner) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  constexpr float kSpecial[] = {0.0f,  -0.0f,   1.0f,      -1.0f,      0x1p-130f,
                                1e30f, FLT_MAX, kInfinity, -kInfinity, NAN};
  for (uint32_t i = 0; i < 4 * runner.floats.size(); ++i) {
    runner.floats[i / 4][i % 4] = Value(i);
    // Component numbers run on across registers, and 3 and 4 share no factor, so the special
    // values wander through the components: c208.z, c209.y, then c210.x and c210.w. The others
    // stay ordinary, so both kinds meet in one operand.
    if (i / 4 >= kLaneConstants && i % 3 == 0) {
      runner.floats[i / 4][i % 4] = kSpecial[Mix(i) % std::size(kSpecial)];
    }
  }
  runner.bools.fill(0xAAAAAAAA);
  for (const uint32_t count : {kTwice, kThrice, kFourTimes}) {
    // The last argument is 2 for constants 2 and 4 and -1 for 3, so that loops going up and down
    // are nested in each other.
    runner.loops[count] = runner.Loop(count, count, count % 2 ? -1 : 2);
  }
  // Two words each. Starts lie 256 apart, and the low bits of the second word go through 0 to 3
  // with the index.
  for (uint32_t i = 0; i < 3 * kFirstTexture; ++i) {
    runner.fetches[2 * i] = i * 256 | 0b11;
    runner.fetches[2 * i + 1] = 0xFFF << 2 | i % 4;
  }
  // Six words each. The size word is packed in two ways: a 3D texture has its second and third
  // fields at bits 11 and 22, another texture at bits 13 and 26. The last word has to agree with
  // that choice.
  for (uint32_t i = kFirstTexture; i < 32; ++i) {
    const bool is_3d = i % 2;
    runner.fetches[6 * i + 2] = is_3d ? 7 | 3 << 11 | 7 << 22 : 7 | 3 << 13 | 7 << 26;
    runner.fetches[6 * i + 3] = 1 << 13;
    runner.fetches[6 * i + 4] = i % 4;
    runner.fetches[6 * i + 5] = is_3d ? 2 << 9 : 1 << 9;
  }
  for (auto& signs : runner.system.br_texture_swizzled_signs) signs.fill(0b11100100'00000000);
  // Six planes of four components, enough for the program that turns on six.
  for (uint32_t i = 0; i < 24; ++i) runner.system.br_user_clip_planes[i / 4][i % 4] = Value(i);

  constexpr uint32_t kStreamFormats[] = {2, 7, 25, 30, 32, 38};
  for (uint32_t i = 0; i < std::size(kStreamFormats); ++i) {
    // This is 0x4B000000, or 2^23 as a float, where one unit in the last place is worth exactly 1.
    // Adding a whole number in the shader's mad therefore adds it to the low bits: 15 on top gives
    // 0x4B00000F.
    constexpr uint32_t kMarker = 0x96u << 23;
    // The fields are bit patterns, so they are cast and not converted. Streams start 0x400 apart,
    // the last at 0x1400.
    runner.floats[kStreams + i] = std::bit_cast<GuestShaderRunner::Vector>(std::array<uint32_t, 4>{
        1u << 30 | 0x400 * i, kMarker, kMarker | kStreamFormats[i] << 8 | i, kMarker | 90});
  }
  // The step lies behind the last stream, where MemoryExports looks for it with kCount. Another
  // format has to change both places.
  runner.floats[kStreams + std::size(kStreamFormats)] = {0, 5, 0, 0};

  Words memory(0x2000);
  for (uint32_t i = 0; i < memory.size(); ++i) memory[i] = Mix(i);
  // Memory can be reached through a resource or a view, so both start with the same words.
  // RunToEnd looks for writes in the views.
  runner.host().resources[0].words = memory;
  runner.host().views[0].words = memory;
  runner.system.br_flags |= kSharedMemoryIsUav;

  // Whatever the shader asks for is in the answer.
  runner.host().textures = [&runner](const TextureRead& read) {
    // These turn what the read names, registers or descriptor indices, back into guest bindings.
    // Hashing the bindings and not those numbers is what lets forms with and without bindless
    // agree.
    const HostTextureBinding view = runner.FindView(read);
    const HostSamplerBinding sampler = runner.FindSampler(read);
    uint32_t hash = 0;
    // Each value is mixed into the running hash, so the order of the calls matters as well. The
    // cast takes the exact bits and needs a type of four bytes.
    const auto add = [&](auto value) { hash = Mix(hash ^ std::bit_cast<uint32_t>(value)); };
    for (const uint32_t word : {view.fetch_constant, view.is_signed, sampler.fetch_constant}) {
      add(word);
    }
    add(view.dimension);
    add(sampler.mag_filter);
    add(sampler.mip_filter);
    add(sampler.aniso_filter);
    add(read.kind);
    add(read.level);
    // Bits are hashed, so coordinates that differ in the last place, or as 0.0 and -0.0, lead to
    // another hash.
    for (const auto* bits : {&read.coordinates, &read.x_gradient, &read.y_gradient}) {
      for (const uint32_t word : *bits) add(word);
    }
    std::array<uint32_t, 4> texel;
    // A raw hash could be a NaN or an infinity, which would hide differences in later arithmetic.
    // Value keeps the texel from -4 to 4.
    for (uint32_t i = 0; i < 4; ++i) texel[i] = std::bit_cast<uint32_t>(Value(hash + i));
    return texel;
  };
}

void FillPixelInputs(PixelShaderRunner& runner) {
  for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
    // Four lanes are a quad, and quads stand side by side in a strip two pixels high: lanes 4 to 7
    // are (2, 0), (3, 0), (2, 1) and (3, 1).
    const uint32_t x = lane / 4 * 2 + lane % 2, y = lane / 2 % 2;
    runner.SetPosition(lane, x, y, static_cast<float>(x + y) / 16);
    runner.SetFace(lane, lane < kLaneCount / 2);
    // Four samples are covered, to match the sample count of the programs with a framebuffer.
    runner.host().Input(OperandType::kInputCoverageMask, 0, 0, lane) = 0b1111;
    for (uint32_t input = 0; input < runner.position_input(); ++input) {
      for (uint32_t i = 0; i < 4; ++i) {
        // Inputs rise by 1/16 for each pixel in x and in y, so a gradient is the same whichever
        // lanes of a quad it is taken from. The fixed part is from -0.5 to 0.5.
        runner.SetInput(lane, input, i, Value(4 * input + i) / 8 + static_cast<float>(x + y) / 16);
      }
    }
  }
}

// All that comes out of a shader. Some of it must be there.
Words RunToEnd(GuestShaderRunner& runner) {
  dxbc::ShaderRunner& host = runner.host();
  // A copy from before the run, to tell afterwards whether the shader has written anything.
  const auto views = host.views;
  Words result;
  const uint32_t discarded = runner.Run();
  for (uint32_t lane = 0; lane < kLaneCount; ++lane) {
    // Twenty registers for each lane, used or not, so that every form has its words in the same
    // places.
    for (uint32_t i = 0; i < 20 * 4; ++i) {
      result.push_back(host.Output(OperandType::kOutput, i / 4, i % 4, lane));
    }
    result.push_back(host.Output(OperandType::kOutputCoverageMask, 0, 0, lane));
    result.push_back(host.Output(OperandType::kOutputDepth, 0, 0, lane));
  }
  // Looked at before the views are added: their words are mostly nonzero from the start and would
  // let a shader pass that does nothing.
  const bool has_output = std::ranges::any_of(result, [](uint32_t word) { return word != 0; });
  bool has_written = false;
  for (const auto& [register_index, view] : host.views) {
    has_written |= view.words != views.at(register_index).words;
    result.insert(result.end(), view.words.begin(), view.words.end());
  }
  // Forms that produce nothing would agree with each other, so an empty result is a failure of its
  // own.
  EXPECT_TRUE(has_output || has_written);
  result.push_back(discarded);
  return result;
}

// Both kinds of vendor are combined with both kinds of binding. SameResults takes the first form
// as the reference and sets edram_rov for each program itself.
constexpr GuestShaderRunner::Options kForms[] = {
    {.bindless = true},
    {.bindless = false},
    {.vendor_id = GuestShaderRunner::kVendorWithoutSwitch, .bindless = true},
    {.vendor_id = GuestShaderRunner::kVendorWithoutSwitch, .bindless = false},
};

// Runs every program in every form on equal inputs and compares the words from RunToEnd. Shader
// and runner are made anew for each form, so nothing carries over between them.
TEST(TranslationForms, SameResults) {
  for (const GuestProgram& program : MakePrograms()) {
    SCOPED_TRACE(program.line);
    std::optional<Words> expected;
    // By value, because edram_rov is changed below for the program at hand.
    for (GuestShaderRunner::Options form : kForms) {
      SCOPED_TRACE(::testing::Message()
                   << "vendor " << form.vendor_id << " bindless " << form.bindless);
      form.edram_rov = program.framebuffer.has_value();
      Words result;
      if (const auto* vertex = std::get_if<VertexShaderModification>(&program.modification)) {
        AssembledShader shader(ShaderType::kVertex, Program(program.code));
        VertexShaderRunner runner(shader, *vertex, form);
        FillInputs(runner);
        result = RunToEnd(runner);
      } else {
        AssembledShader shader(ShaderType::kPixel, Program(program.code));
        PixelShaderRunner runner(shader, std::get<PixelShaderModification>(program.modification),
                                 form);
        FillInputs(runner);
        FillPixelInputs(runner);
        if (program.framebuffer) {
          // Replaces the system constants as a whole, including the flags and clip planes from
          // FillInputs. In the other order, FillInputs would add its own to these.
          runner.system = program.framebuffer->MakeConstants();
          Words& edram = runner.host().views[1].words;
          // The highest target starts at tile 12, so sixteen tiles leave it four.
          edram.resize(16 * EdramLayout().tile_size());
          // Blending, write masks and the depth test need old contents to work on. They must be
          // there before RunToEnd, which compares with its copy.
          for (uint32_t i = 0; i < edram.size(); ++i) edram[i] = Mix(i);
        }
        result = RunToEnd(runner);
      }
      if (!expected) expected = result;
      // The first form is compared with itself. A plain bool keeps a failure from printing
      // thousands of words.
      EXPECT_TRUE(result == *expected);
    }
  }
}

TEST(TranslationForms, DepthOnlyShader) {
  std::vector<std::string> expected;
  for (const GuestShaderRunner::Options& form : kForms) {
    DxbcShaderTranslator translator(form.vendor_id, form.bindless, true, false, true, 1, 1);
    const std::vector<uint8_t> container = translator.CreateDepthOnlyPixelShader();
    EXPECT_THAT(dxbc::CheckContainer(container), IsEmpty());
    // The first form sets the text, and neither vendor nor binding may change it. Comparing text
    // shows a difference as instructions, not bytes.
    if (expected.empty()) expected = dxbc::ContainerToText(container);
    EXPECT_EQ(dxbc::ContainerToText(container), expected);
  }
}

// Whatever the translator has translated before.
TEST(TranslationForms, SameBytes) {
  for (const GuestShaderRunner::Options& form : kForms) {
    // Programs are translated here but not run, so each goes through both modes whether it has a
    // framebuffer or not.
    for (const bool edram_rov : {false, true}) {
      // Lives through the whole list, so each program meets whatever the ones before it have left
      // in the translator.
      DxbcShaderTranslator used(form.vendor_id, form.bindless, edram_rov, false, true, 1, 1);
      const auto translate = [](DxbcShaderTranslator& translator, const GuestProgram& program) {
        const auto* vertex = std::get_if<VertexShaderModification>(&program.modification);
        AssembledShader shader(vertex ? ShaderType::kVertex : ShaderType::kPixel,
                               Program(program.code));
        // The shader is made in this call, so its translation cannot be one kept from an earlier
        // call.
        Shader::Translation& translation = *shader.GetOrCreateTranslation(
            vertex ? vertex->bits()
                   : std::get<PixelShaderModification>(program.modification).bits());
        EXPECT_TRUE(translator.TranslateAnalyzedShader(translation));
        EXPECT_THAT(dxbc::CheckContainer(translation.translated_binary()), IsEmpty());
        // Returned by value as a copy, because the translation belongs to the shader, which ends
        // with this call.
        return translation.translated_binary();
      };
      for (const GuestProgram& program : MakePrograms()) {
        SCOPED_TRACE(program.line);
        DxbcShaderTranslator fresh(form.vendor_id, form.bindless, edram_rov, false, true, 1, 1);
        const std::vector<uint8_t> binary = translate(fresh, program);
        // The first call follows the previous program, the second follows this same one. Both must
        // match a translator without a past.
        EXPECT_TRUE(translate(used, program) == binary);
        EXPECT_TRUE(translate(used, program) == binary);
      }
    }
  }
}

}  // namespace
}  // namespace orvane::graphics
