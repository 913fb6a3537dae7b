// What surrounds the guest's program: where its registers begin and where its results go.
#include "dxbc/testing/checker.h"
#include "graphics/pipeline/shader/testing/guest_shader_runner.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>
#include <utility>

namespace orvane::graphics {
namespace {

using namespace ucode;
using dxbc::OperandType;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using Vector = GuestShaderRunner::Vector;

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// The program exports nothing, yet the host needs every output written: each has to come out as 0,
// with and without the switch instruction.
TEST(ShaderFrame, EmptyVertexShader) {
  for (const uint32_t vendor : {0u, GuestShaderRunner::kVendorWithoutSwitch}) {
    AssembledShader shader(ShaderType::kVertex, {ExecEnd()});
    VertexShaderRunner runner(shader, {.interpolator_mask = 0b11}, {.vendor_id = vendor});
    runner.Run();
    EXPECT_THAT(runner.Position(5), ElementsAre(0, 0, 0, 0));
    EXPECT_THAT(runner.Interpolator(1, 5), ElementsAre(0, 0, 0, 0));
  }
}

// What most vertex shaders do: a matrix for the position, the rest passed on.
TEST(ShaderFrame, TransformingVertexShader) {
  using V = AluVectorOpcode;
  // r1 becomes index * c8 + c9, and the position is its dot products with c0 to c3, one row of the
  // matrix for each component.
  AssembledShader shader(
      ShaderType::kVertex,
      {Exec({Alu(ucode::Vector(V::kMad, R(1), R(0, "x"), C(8), C(9)))}),
       Alloc(AllocKind::kPosition),
       Exec({Alu(ucode::Vector(V::kDot4, ucode::Position("x"), R(1), C(0))),
             Alu(ucode::Vector(V::kDot4, ucode::Position("_y"), R(1), C(1))),
             Alu(ucode::Vector(V::kDot4, ucode::Position("__z"), R(1), C(2))),
             Alu(ucode::Vector(V::kDot4, ucode::Position("___w"), R(1), C(3)))}),
       Alloc(AllocKind::kInterpolators, 1),
       ExecEnd({Move(Interpolator(4, "xyz1"), R(1)), Move(Interpolator(9, "x01w"), R(1)),
                Move(Interpolator(10), R(1))})});
  // The pixel shader has no use for the last one.
  VertexShaderRunner runner(shader, {.interpolator_mask = 1 << 4 | 1 << 9});
  runner.floats[8] = {1, 2, 3, 0};
  runner.floats[9] = {10, 20, 30, 1};
  // The rows give x + 5, 2 * y - 5, x + y + z and w. In lane 3, r1 is (13, 26, 39, 1), so the
  // position is (18, 47, 78, 1).
  runner.floats[0] = {1, 0, 0, 5};
  runner.floats[1] = {0, 2, 0, -5};
  runner.floats[2] = {1, 1, 1, 0};
  runner.floats[3] = {0, 0, 0, 1};
  runner.Run();
  for (uint32_t lane = 0; lane < runner.kLaneCount; ++lane) {
    const auto i = static_cast<float>(lane);
    const float x = 10 + i, y = 20 + 2 * i, z = 30 + 3 * i;
    EXPECT_THAT(runner.Position(lane), ElementsAre(x + 5, 2 * y - 5, x + y + z, 1));
    EXPECT_THAT(runner.Interpolator(4, lane), ElementsAre(x, y, z, 1));
    EXPECT_THAT(runner.Interpolator(9, lane), ElementsAre(x, 0, 1, 1));
  }
}

// Such a shader has no guest code, so a lone return is all there is. The second call must give the
// same bytes, which it would not if the translator kept anything from the first.
TEST(ShaderFrame, DepthOnlyPixelShader) {
  DxbcShaderTranslator translator(0, true, false, false, true, 1, 1);
  const std::vector<uint8_t> container = translator.CreateDepthOnlyPixelShader();
  EXPECT_THAT(dxbc::CheckContainer(container), IsEmpty());
  EXPECT_THAT(dxbc::ContainerToText(container), ElementsAre("ret"));
  EXPECT_EQ(translator.CreateDepthOnlyPixelShader(), container);
}

TEST(ShaderFrame, VertexIndex) {
  const struct {
    int line;
    // The expected index shows the order of the steps: compare with the closing index, swap bytes,
    // add the offset, cut to 24 bits, clamp. If 0x01020304 were clamped before it was cut, it
    // would give 0xFFFFFF instead of 0x020304. An offset of 0xFFFFFFFF wraps around and counts as
    // -1. The closing index replaces the host's by 0 before the offset of 7 is added.
    uint32_t host, endian, offset, min, max, closing, guest;
  } kCases[] = {
      {__LINE__, 0x01020304, 0, 0, 0, 0xFFFFFF, 0xFFFFFFFF, 0x020304},
      {__LINE__, 0x01020304, 1, 0, 0, 0xFFFFFF, 0xFFFFFFFF, 0x010403},
      {__LINE__, 0x01020304, 2, 0, 0, 0xFFFFFF, 0xFFFFFFFF, 0x030201},
      {__LINE__, 0x01020304, 3, 0, 0, 0xFFFFFF, 0xFFFFFFFF, 0x040102},
      {__LINE__, 100, 0, 5, 0, 0xFFFFFF, 0xFFFFFFFF, 105},
      {__LINE__, 100, 0, 0xFFFFFFFF, 0, 0xFFFFFF, 0xFFFFFFFF, 99},
      {__LINE__, 100, 0, 0, 200, 300, 0xFFFFFFFF, 200},
      {__LINE__, 400, 0, 0, 200, 300, 0xFFFFFFFF, 300},
      // The line back to the first vertex.
      {__LINE__, 100, 0, 7, 0, 0xFFFFFF, 100, 7},
  };
  // Also where the guest's registers are an array.
  for (const bool is_array : {false, true}) {
    AssembledShader shader(ShaderType::kVertex,
                           {ExecEnd({Move(Interpolator(0), R(0)), Move(Interpolator(1), R(1)),
                                     Move(Interpolator(2), is_array ? R(1).aL() : R(1))})});
    VertexShaderRunner runner(shader, {.interpolator_mask = 0b111, .register_count = 2});
    for (const auto& test : kCases) {
      SCOPED_TRACE(test.line);
      // The runner is shared by the cases, so each has to set all of these again.
      runner.system.br_vertex_index_endian = test.endian;
      runner.system.br_vertex_index_offset = test.offset;
      runner.system.br_vertex_index_min_max = {test.min, test.max};
      runner.system.br_line_loop_closing_index = test.closing;
      runner.host().Input(OperandType::kInput, 0, 0, 3) = test.host;
      runner.Run();
      // Indices have at most 24 bits, so a float holds them exactly.
      EXPECT_THAT(runner.Interpolator(0, 3), ElementsAre(test.guest, 0, 0, 0));
      EXPECT_THAT(runner.Interpolator(1, 3), ElementsAre(0, 0, 0, 0));
    }
  }
}

TEST(ShaderFrame, Position) {
  const struct {
    int line;
    uint32_t flags;
    // The reciprocal is taken first, and what was divided by w is multiplied by the w that
    // results. With both division flags a w of 4 becomes 0.25, which makes (0.25, 0.5, 0.75) of
    // (1, 2, 3). With kWNotReciprocal it stays 4, so x and y become 4 and 8.
    Vector guest, host;
  } kCases[] = {
      {__LINE__, kWNotReciprocal, {1, 2, 3, 4}, {1, 2, 3, 4}},
      {__LINE__, 0, {1, 2, 3, 4}, {1, 2, 3, 0.25f}},
      {__LINE__, kWNotReciprocal | kXYDividedByW, {1, 2, 3, 4}, {4, 8, 3, 4}},
      {__LINE__, kXYDividedByW | kZDividedByW, {1, 2, 3, 4}, {0.25f, 0.5f, 0.75f, 0.25f}},
  };
  AssembledShader shader(ShaderType::kVertex,
                         {Alloc(AllocKind::kPosition), ExecEnd({Move(ucode::Position(), C(7))})});
  VertexShaderRunner runner(shader, {.user_clip_plane_count = 5, .user_clip_plane_cull = 1});
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    runner.floats[7] = test.guest;
    runner.system.br_flags = test.flags;
    // This scale and offset change nothing, so the first run shows the effect of the flags alone.
    runner.system.br_ndc_scale = {1, 1, 1};
    runner.system.br_ndc_offset = {0, 0, 0};
    runner.Run();
    EXPECT_EQ(runner.Position(0), test.host);

    runner.system.br_ndc_scale = {2, -1, 0.5f};
    // The offset is multiplied by w because the host divides by w afterwards. For (1, 2, 3, 4) x
    // becomes 2 * 1 + 4 = 6, which is 1.5 after the division: 2 * 0.25 + 1.
    runner.system.br_ndc_offset = {1, 0, 0.5f};
    // The fifth plane, whose distance is the first component of the second output with distances.
    // Powers of ten keep the components apart: (1, 2, 3, 4) gives 4321.
    runner.system.br_user_clip_planes[4] = {1, 10, 100, 1000};
    runner.Run();
    const auto [x, y, z, w] = test.host;
    EXPECT_THAT(runner.Position(0), ElementsAre(2 * x + w, -y, 0.5f * z + 0.5f * w, w));
    // Planes are in the space before that.
    EXPECT_EQ(runner.Output(2, 0)[0], x + 10 * y + 100 * z + 1000 * w);
  }
}

TEST(ShaderFrame, PointSizeAndVertexKill) {
  AssembledShader shader(ShaderType::kVertex, {ExecEnd({Move(PointOutputs("xyz"), C(0))})});
  // Two ways to drop a vertex: a NaN in the position's w, or a negative cull distance after those
  // of the planes.
  VertexShaderRunner nan(shader, {.output_point_size = 1});
  VertexShaderRunner cull(shader, {.user_clip_plane_count = 6, .output_vertex_kill_as_cull = 1});
  nan.system.br_point_vertex_diameter_min = cull.system.br_point_vertex_diameter_min = 2.0f;
  nan.system.br_point_vertex_diameter_max = cull.system.br_point_vertex_diameter_max = 16.0f;
  const struct {
    int line;
    // Sizes are clamped to 2 to 16, even an infinite one. A kill value of -0.0 must not kill, so
    // it has to be compared as a number and not by its bits.
    float size, kill, expected_size;
    bool is_killed;
  } kCases[] = {
      {__LINE__, 5.0f, 0.0f, 5.0f, false},
      {__LINE__, 1.0f, -0.0f, 2.0f, false},
      {__LINE__, kInfinity, 1.0f, 16.0f, true},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    nan.floats[0] = cull.floats[0] = {test.size, 0, test.kill, 0};
    nan.Run();
    cull.Run();
    EXPECT_EQ(nan.Output(1, 0)[0], test.expected_size);
    EXPECT_EQ(std::isnan(nan.Position(0)[3]), test.is_killed);
    // After the six distances of the planes.
    EXPECT_EQ(cull.Output(2, 0)[2], test.is_killed ? -1.0f : 0.0f);
    // With a cull distance the position must be left as it is.
    EXPECT_FALSE(std::isnan(cull.Position(0)[3]));
  }

  // A shader without a size of its own leaves one that cannot be.
  AssembledShader silent(ShaderType::kVertex, {ExecEnd()});
  VertexShaderRunner runner(silent, {.output_vertex_kill_as_cull = 1, .output_point_size = 1});
  runner.Run();
  // Distances come before the size here: output 1 has the kill distance, where 0 keeps the vertex,
  // and output 2 has the size of -1.
  EXPECT_EQ(runner.Output(1, 0)[0], 0.0f);
  EXPECT_EQ(runner.Output(2, 0)[0], -1.0f);
}

TEST(ShaderFrame, DomainShaders) {
  const struct {
    int line;
    HostVertexShaderType type;
    // Where the tessellator put the vertex. Triangles get it in reverse order in r0, quads in
    // order. With indexed control points, the x values of three or four of them follow, so a
    // quad's first index still fits in r0 and the rest go to r1. With indexed patches only the
    // first control point counts, and for quads it comes before the location.
    std::array<float, 3> location;
    Vector r0, r1;
  } kCases[] = {
      {__LINE__,
       HostVertexShaderType::kTriangleDomainCPIndexed,
       {1, 2, 3},
       {3, 2, 1, 0},
       {10, 11, 12, 0}},
      {__LINE__,
       HostVertexShaderType::kTriangleDomainPatchIndexed,
       {1, 2, 3},
       {3, 2, 1, 0},
       {10, 0, 0, 0}},
      {__LINE__,
       HostVertexShaderType::kQuadDomainCPIndexed,
       {1, 2},
       {1, 2, 10, 0},
       {11, 12, 13, 0}},
      {__LINE__,
       HostVertexShaderType::kQuadDomainPatchIndexed,
       {1, 2},
       {10, 1, 2, 0},
       {0, 0, 0, 0}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    AssembledShader shader(ShaderType::kVertex,
                           {ExecEnd({Move(Interpolator(0), R(0)), Move(Interpolator(1), R(1))})});
    VertexShaderRunner runner(
        shader,
        {.interpolator_mask = 0b11, .host_vertex_shader_type = static_cast<uint64_t>(test.type)});
    for (uint32_t i = 0; i < 3; ++i) {
      runner.host().Input(OperandType::kInputDomainPoint, 0, i, 2) =
          std::bit_cast<uint32_t>(test.location[i]);
    }
    // Each control point has a number of its own, 10 to 13, so a wrong one or a wrong order shows.
    for (uint32_t i = 0; i < 4; ++i) {
      runner.host().Input(OperandType::kInputControlPoint, 0, 0, 2, i) =
          std::bit_cast<uint32_t>(10.0f + static_cast<float>(i));
    }
    runner.Run();
    EXPECT_EQ(runner.Interpolator(0, 2), test.r0);
    EXPECT_EQ(runner.Interpolator(1, 2), test.r1);
  }
}

// Pixel shaders whose first colors are what their registers begin with.
AssembledShader CopyRegisters(uint32_t count, bool is_array) {
  std::vector<Instruction> block;
  // Reading through aL makes the translator keep the registers in an array, which it has to fill
  // by other instructions but with the same values.
  for (uint32_t i = 0; i < count; ++i) block.push_back(Move(Color(i), is_array ? R(i).aL() : R(i)));
  return {ShaderType::kPixel, Program({ExecEnd(block)})};
}

TEST(ShaderFrame, Interpolators) {
  for (const bool is_array : {false, true}) {
    // The vertex shader passes on 0, 2 and 5, of which this one has no register for the last.
    AssembledShader shader = CopyRegisters(3, is_array);
    PixelShaderRunner runner(shader, {.interpolator_mask = 0b100101, .register_count = 3});
    // Inputs are packed: the second one belongs to interpolator 2, the next in the mask. So r2
    // must get 10 to 13, and r1, which nothing is passed to, must be 0.
    for (uint32_t input = 0; input < 2; ++input) {
      for (uint32_t i = 0; i < 4; ++i) {
        runner.SetInput(7, input, i, static_cast<float>(10 * input + i));
      }
    }
    runner.Run();
    EXPECT_THAT(runner.Output(0, 7), ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(runner.Output(1, 7), ElementsAre(0, 0, 0, 0));
    EXPECT_THAT(runner.Output(2, 7), ElementsAre(10, 11, 12, 13));
  }
}

TEST(ShaderFrame, PixelParameters) {
  const struct {
    int line;
    bool is_point;
    uint32_t flags;
    bool is_front;
    uint32_t scale;
    // The position in guest pixels, then the point coordinates, with flags in the signs. A
    // negative x is a back face, but only for polygons; a negative y is a point; a negative z is a
    // line, even if it is -0. With a scale of 2 the host's (40, 7) is the guest's (20, 3.5).
    Vector expected;
  } kCases[] = {
      {__LINE__, false, kPrimitivePolygonal, true, 1, {40, 7, 0, 0}},
      {__LINE__, false, kPrimitivePolygonal, false, 1, {-40, 7, 0, 0}},
      {__LINE__, false, 0, false, 1, {40, 7, 0, 0}},
      {__LINE__, false, kPrimitiveLine, false, 1, {40, 7, -0.0f, 0}},
      {__LINE__, false, 0, false, 2, {20, 3.5f, 0, 0}},
      {__LINE__, true, 0, false, 1, {40, -7, 0.25f, 1}},
  };
  // By their bits: the sign of a zero says something too.
  using Bits = std::array<uint32_t, 4>;
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    for (const bool is_array : {false, true}) {
      AssembledShader shader = CopyRegisters(3, is_array);
      PixelShaderRunner runner(shader,
                               {.interpolator_mask = 0b1,
                                .param_gen_enable = 1,
                                .param_gen_interpolator = 1,
                                .param_gen_point = test.is_point,
                                .register_count = 3},
                               {.scale = test.scale});
      runner.SetPosition(4, 40, 7);
      runner.SetFace(4, test.is_front);
      if (test.is_point) {
        // The point coordinates come after the one interpolator. The 1.5 is beyond the point and
        // must be clamped to 1.
        runner.SetInput(4, 1, 0, 0.25f);
        runner.SetInput(4, 1, 1, 1.5f);
      }
      runner.system.br_flags |= test.flags;
      runner.Run();
      EXPECT_EQ(std::bit_cast<Bits>(runner.Output(1, 4)), std::bit_cast<Bits>(test.expected));
    }
  }

  // A back face at the left edge.
  AssembledShader one_register = CopyRegisters(1, false);
  PixelShaderRunner edge(one_register, {.param_gen_enable = 1});
  edge.SetPosition(0, 0, 0);
  edge.system.br_flags |= kPrimitivePolygonal;
  edge.Run();
  // With x at 0 only the sign bit can tell the back face, and a comparison with 0 would not see
  // it.
  EXPECT_TRUE(std::signbit(edge.Output(0, 0)[0]));

  // Without a register for them there are none.
  AssembledShader three_registers = CopyRegisters(3, false);
  // The registers are r0 to r2, so the parameters meant for r3 must not land in another.
  PixelShaderRunner beyond(three_registers, {.param_gen_enable = 1, .param_gen_interpolator = 3});
  beyond.SetPosition(0, 40, 7);
  beyond.Run();
  EXPECT_THAT(beyond.Output(2, 0), ElementsAre(0, 0, 0, 0));
}

// Each guest pixel exports once, however many host pixels or samples it has.
TEST(ShaderFrame, MemoryExportPerGuestPixel) {
  // Every lane's element is the one that the interpolator tells.
  constexpr float kWritten = 5;
  AssembledShader shader(
      ShaderType::kPixel,
      {Alloc(AllocKind::kMemExport),
       ExecEnd({Alu(ucode::Vector(AluVectorOpcode::kMad, ExportAddress(), R(0, "x"), C(1), C(0))),
                Move(ExportData(0), C(2))})});
  const auto run = [&](PixelShaderRunner& runner) {
    constexpr uint32_t kMarker = 0x96u << 23, kFormat32Float = 36 << 8;
    // The marker is the exponent of 2^23, where neighboring floats are 1 apart. Adding the lane to
    // the second component therefore adds it to the bits as well: lane 5 makes 0x4B000005, element
    // 5. The last component holds the number of elements in the same way.
    runner.floats[0] = std::bit_cast<Vector>(std::array<uint32_t, 4>{
        1u << 30, kMarker, kMarker | kFormat32Float, kMarker | runner.kLaneCount});
    runner.floats[1] = {0, 1};
    runner.floats[2] = {kWritten};
    for (uint32_t lane = 0; lane < runner.kLaneCount; ++lane) {
      runner.SetInput(lane, 0, 0, static_cast<float>(lane));
    }
    std::vector<uint32_t>& words = runner.host().views[0].words;
    // Cleared for each run, so that a word is 5 only if its own lane has exported.
    words.assign(runner.kLaneCount, 0);
    runner.system.br_flags |= kSharedMemoryIsUav;
    runner.Run();
    uint32_t lanes = 0;
    for (uint32_t lane = 0; lane < runner.kLaneCount; ++lane) {
      lanes |= uint32_t{words[lane] == std::bit_cast<uint32_t>(kWritten)} << lane;
    }
    return lanes;
  };
  const PixelShaderModification modification = {.interpolator_mask = 1};
  PixelShaderRunner plain(shader, modification);
  EXPECT_EQ(run(plain), 0xFFFFu);

  // Of nine host pixels the one in the middle.
  PixelShaderRunner scaled(shader, modification, {.scale = 3});
  // The nine lanes are the 3x3 host pixels of guest pixel (10, 20). Lane 4 is at (31, 61), the
  // middle.
  for (uint32_t lane = 0; lane < 9; ++lane) {
    scaled.SetPosition(lane, 30 + lane % 3, 60 + lane / 3);
  }
  // The other lanes were given no position here, so their exports are ignored.
  EXPECT_EQ(run(scaled) & 0x1FF, 1u << 4);

  // The first of the covered samples.
  PixelShaderRunner samples(shader, {.interpolator_mask = 1, .depth_stencil_mode = 2});
  // Each lane is one sample of the same pixel. The mask covers samples 2 and 3, so lane 2 exports
  // for both, and lanes 0 and 1 are not covered at all.
  for (uint32_t lane = 0; lane < 4; ++lane) {
    samples.host().Input(OperandType::kInputCoverageMask, 0, 0, lane) = 0b1100;
    samples.host().Input(OperandType::kInput, samples.position_input() + 1, 1, lane) = lane;
  }
  EXPECT_EQ(run(samples) & 0b1111, 1u << 2);
}

}  // namespace
}  // namespace orvane::graphics
