// What surrounds the guest's program: where its registers begin and where its results go.
#include "../analyzed_shader.h"
#include "../testing/guest_shader_runner.h"
#include "../testing/microcode_assembler.h"
#include "graphics/dxbc/testing/checker.h"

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

// Passes a register on unchanged.
Instruction Copy(const Register& destination, const Register& source) {
  return Alu(ucode::Vector(AluVectorOpcode::kMax, destination, source, source));
}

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
  AssembledShader shader(
      ShaderType::kVertex,
      {Exec({Alu(ucode::Vector(V::kMad, R(1), R(0, "x"), C(8), C(9)))}),
       Alloc(AllocKind::kPosition),
       Exec({Alu(ucode::Vector(V::kDot4, ucode::Position("x"), R(1), C(0))),
             Alu(ucode::Vector(V::kDot4, ucode::Position("_y"), R(1), C(1))),
             Alu(ucode::Vector(V::kDot4, ucode::Position("__z"), R(1), C(2))),
             Alu(ucode::Vector(V::kDot4, ucode::Position("___w"), R(1), C(3)))}),
       Alloc(AllocKind::kInterpolators, 1),
       ExecEnd({Copy(Interpolator(4, "xyz1"), R(1)), Copy(Interpolator(9, "x01w"), R(1)),
                Copy(Interpolator(10), R(1))})});
  // The pixel shader has no use for the last one.
  VertexShaderRunner runner(shader, {.interpolator_mask = 1 << 4 | 1 << 9});
  runner.floats[8] = {1, 2, 3, 0};
  runner.floats[9] = {10, 20, 30, 1};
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
                           {ExecEnd({Copy(Interpolator(0), R(0)), Copy(Interpolator(1), R(1)),
                                     Copy(Interpolator(2), is_array ? R(1).aL() : R(1))})});
    VertexShaderRunner runner(shader, {.interpolator_mask = 0b111, .register_count = 2});
    for (const auto& test : kCases) {
      SCOPED_TRACE(test.line);
      runner.system.br_vertex_index_endian = test.endian;
      runner.system.br_vertex_index_offset = test.offset;
      runner.system.br_vertex_index_min_max = {test.min, test.max};
      runner.system.br_line_loop_closing_index = test.closing;
      runner.host().Input(OperandType::kInput, 0, 0, 3) = test.host;
      runner.Run();
      EXPECT_THAT(runner.Interpolator(0, 3), ElementsAre(test.guest, 0, 0, 0));
      EXPECT_THAT(runner.Interpolator(1, 3), ElementsAre(0, 0, 0, 0));
    }
  }
}

TEST(ShaderFrame, Position) {
  const struct {
    int line;
    uint32_t flags;
    Vector guest, host;
  } kCases[] = {
      {__LINE__, kWNotReciprocal, {1, 2, 3, 4}, {1, 2, 3, 4}},
      {__LINE__, 0, {1, 2, 3, 4}, {1, 2, 3, 0.25f}},
      {__LINE__, kWNotReciprocal | kXYDividedByW, {1, 2, 3, 4}, {4, 8, 3, 4}},
      {__LINE__, kXYDividedByW | kZDividedByW, {1, 2, 3, 4}, {0.25f, 0.5f, 0.75f, 0.25f}},
  };
  AssembledShader shader(ShaderType::kVertex,
                         {Alloc(AllocKind::kPosition), ExecEnd({Copy(ucode::Position(), C(7))})});
  VertexShaderRunner runner(shader, {.user_clip_plane_count = 5, .user_clip_plane_cull = 1});
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    runner.floats[7] = test.guest;
    runner.system.br_flags = test.flags;
    runner.system.br_ndc_scale = {1, 1, 1};
    runner.system.br_ndc_offset = {0, 0, 0};
    runner.Run();
    EXPECT_EQ(runner.Position(0), test.host);

    runner.system.br_ndc_scale = {2, -1, 0.5f};
    runner.system.br_ndc_offset = {1, 0, 0.5f};
    runner.system.br_user_clip_planes[4] = {1, 10, 100, 1000};
    runner.Run();
    const auto [x, y, z, w] = test.host;
    EXPECT_THAT(runner.Position(0), ElementsAre(2 * x + w, -y, 0.5f * z + 0.5f * w, w));
    // Planes are in the space before that.
    EXPECT_EQ(runner.Output(2, 0)[0], x + 10 * y + 100 * z + 1000 * w);
  }
}

TEST(ShaderFrame, PointSizeAndVertexKill) {
  AssembledShader shader(ShaderType::kVertex, {ExecEnd({Copy(PointOutputs("xyz"), C(0))})});
  VertexShaderRunner nan(shader, {.output_point_size = 1});
  VertexShaderRunner cull(shader, {.user_clip_plane_count = 6, .output_vertex_kill_as_cull = 1});
  nan.system.br_point_vertex_diameter_min = cull.system.br_point_vertex_diameter_min = 2.0f;
  nan.system.br_point_vertex_diameter_max = cull.system.br_point_vertex_diameter_max = 16.0f;
  const struct {
    int line;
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
    // Behind the six distances of the planes.
    EXPECT_EQ(cull.Output(2, 0)[2], test.is_killed ? -1.0f : 0.0f);
    EXPECT_FALSE(std::isnan(cull.Position(0)[3]));
  }

  // A shader without a size of its own leaves one that cannot be.
  AssembledShader silent(ShaderType::kVertex, {ExecEnd()});
  VertexShaderRunner runner(silent, {.output_vertex_kill_as_cull = 1, .output_point_size = 1});
  runner.Run();
  EXPECT_EQ(runner.Output(1, 0)[0], 0.0f);
  EXPECT_EQ(runner.Output(2, 0)[0], -1.0f);
}

TEST(ShaderFrame, DomainShaders) {
  const struct {
    int line;
    HostVertexShaderType type;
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
                           {ExecEnd({Copy(Interpolator(0), R(0)), Copy(Interpolator(1), R(1))})});
    VertexShaderRunner runner(
        shader,
        {.interpolator_mask = 0b11, .host_vertex_shader_type = static_cast<uint64_t>(test.type)});
    for (uint32_t i = 0; i < 3; ++i) {
      runner.host().Input(OperandType::kInputDomainPoint, 0, i, 2) =
          std::bit_cast<uint32_t>(test.location[i]);
    }
    for (uint32_t i = 0; i < 4; ++i) {
      runner.host().Input(OperandType::kInputControlPoint, 0, 0, 2, i) =
          std::bit_cast<uint32_t>(10.0f + static_cast<float>(i));
    }
    runner.Run();
    EXPECT_EQ(runner.Interpolator(0, 2), test.r0);
    EXPECT_EQ(runner.Interpolator(1, 2), test.r1);
  }
}

// Ends the shader with what the prologue left in its registers: r0 to r2 in the first colors, and
// whether it may export memory in the last one.
class PrologueTranslator : public DxbcShaderTranslator {
 public:
  using DxbcShaderTranslator::DxbcShaderTranslator;

 protected:
  std::vector<uint8_t> CompleteTranslation() override {
    dxbc::Assembler& a = code_assembler_;
    a.OpBreak();
    a.OpEndSwitch();
    a.OpBreak();
    a.OpEndLoop();
    for (uint32_t i = 0; i < register_count(); ++i) {
      a.OpMov(dxbc::Dest::O(i),
              usage().register_dynamic_addressing ? dxbc::Src::X(0, i) : dxbc::Src::R(i));
    }
    if (usage().export_data_written) {
      a.OpMov(dxbc::Dest::O(3), dxbc::Src::R(system_temp_memexport_enabled_and_eM_written_, "x"));
    }
    a.OpRet();
    return WriteContainer();
  }
};

class PixelPrologue {
 public:
  PixelPrologue(PixelShaderModification modification, ShaderUsage usage, uint32_t scale = 1)
      : shader_(ShaderType::kPixel, Complete(std::move(usage))),
        host_(Translate(modification, scale)) {}

  // Pixel position with its center, in x and y.
  void SetPosition(uint32_t lane, float x, float y) {
    SetInput(position_, 0, lane, x);
    SetInput(position_, 1, lane, y);
  }
  void SetInput(uint32_t input, uint32_t component, uint32_t lane, float value) {
    host_.Input(OperandType::kInput, input, component, lane) = std::bit_cast<uint32_t>(value);
  }
  dxbc::ShaderRunner& host() { return host_; }
  uint32_t position() const { return position_; }

  void Run(uint32_t flags) {
    host_.constants[0].assign(sizeof(SystemConstants) / 4, 0);
    host_.constants[0][0] = flags;
    host_.Run();
  }
  std::array<uint32_t, 4> Bits(uint32_t color, uint32_t lane) const {
    std::array<uint32_t, 4> bits;
    for (uint32_t i = 0; i < 4; ++i) bits[i] = host_.Output(OperandType::kOutput, color, i, lane);
    return bits;
  }
  Vector Value(uint32_t color, uint32_t lane) const {
    return std::bit_cast<Vector>(Bits(color, lane));
  }

 private:
  static ShaderUsage Complete(ShaderUsage usage) {
    usage.color_targets_written = 0b1111;
    return usage;
  }
  std::vector<uint8_t> Translate(PixelShaderModification modification, uint32_t scale) {
    position_ =
        modification.interpolator_count() + static_cast<uint32_t>(modification.param_gen_point);
    PrologueTranslator translator(0, true, false, false, true, scale, scale);
    Shader::Translation& translation = *shader_.GetOrCreateTranslation(modification.bits());
    EXPECT_TRUE(translator.TranslateAnalyzedShader(translation));
    EXPECT_THAT(dxbc::CheckContainer(translation.translated_binary()), IsEmpty());
    return translation.translated_binary();
  }

  AnalyzedShader shader_;
  uint32_t position_ = 0;
  dxbc::ShaderRunner host_;
};

TEST(ShaderFrame, Interpolators) {
  for (const bool is_array : {false, true}) {
    // The vertex shader passes on 0, 2 and 5, of which this one has no register for the last.
    PixelPrologue prologue(
        {.interpolator_mask = 0b100101, .register_count = 3},
        {.register_static_address_bound = 3, .register_dynamic_addressing = is_array});
    for (uint32_t input = 0; input < 2; ++input) {
      for (uint32_t i = 0; i < 4; ++i) {
        prologue.SetInput(input, i, 7, static_cast<float>(10 * input + i));
      }
    }
    prologue.Run(0);
    EXPECT_THAT(prologue.Value(0, 7), ElementsAre(0, 1, 2, 3));
    EXPECT_THAT(prologue.Value(1, 7), ElementsAre(0, 0, 0, 0));
    EXPECT_THAT(prologue.Value(2, 7), ElementsAre(10, 11, 12, 13));
  }
}

TEST(ShaderFrame, PixelParameters) {
  const struct {
    int line;
    bool is_point;
    uint32_t flags;
    bool is_front;
    uint32_t scale;
    Vector expected;
  } kCases[] = {
      {__LINE__, false, kPrimitivePolygonal, true, 1, {40, 7, 0, 0}},
      {__LINE__, false, kPrimitivePolygonal, false, 1, {-40, 7, 0, 0}},
      {__LINE__, false, 0, false, 1, {40, 7, 0, 0}},
      {__LINE__, false, kPrimitiveLine, false, 1, {40, 7, -0.0f, 0}},
      {__LINE__, false, 0, false, 2, {20, 3.5f, 0, 0}},
      {__LINE__, true, 0, false, 1, {40, -7, 0.25f, 1}},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    for (const bool is_array : {false, true}) {
      PixelPrologue prologue(
          {.interpolator_mask = 0b1,
           .param_gen_enable = 1,
           .param_gen_interpolator = 1,
           .param_gen_point = test.is_point,
           .register_count = 3},
          {.register_static_address_bound = 3, .register_dynamic_addressing = is_array},
          test.scale);
      prologue.SetPosition(4, 40.5f, 7.5f);
      prologue.host().Input(OperandType::kInput, prologue.position() + 1, 0, 4) =
          test.is_front ? 0xFFFFFFFF : 0;
      if (test.is_point) {
        prologue.SetInput(1, 0, 4, 0.25f);
        prologue.SetInput(1, 1, 4, 1.5f);
      }
      prologue.Run(test.flags);
      // By their bits: the sign of a zero says something too.
      EXPECT_EQ(prologue.Bits(1, 4), (std::bit_cast<std::array<uint32_t, 4>>(test.expected)));
    }
  }

  // A back face at the left edge.
  PixelPrologue edge({.param_gen_enable = 1}, {.register_static_address_bound = 1});
  edge.SetPosition(0, 0.5f, 0.5f);
  edge.Run(kPrimitivePolygonal);
  EXPECT_EQ(edge.Bits(0, 0)[0], 0x80000000);

  // Without a register for them there are none.
  PixelPrologue beyond({.param_gen_enable = 1, .param_gen_interpolator = 3},
                       {.register_static_address_bound = 3});
  beyond.Run(0);
  EXPECT_THAT(beyond.Value(2, 0), ElementsAre(0, 0, 0, 0));
}

TEST(ShaderFrame, MemoryExportPerGuestPixel) {
  const ShaderUsage usage = {.register_static_address_bound = 1, .export_data_written = 0b1};
  PixelPrologue plain({}, usage);
  plain.Run(kSharedMemoryIsUav);
  EXPECT_EQ(plain.Bits(3, 0)[0], 0xFFFFFFFF);
  plain.Run(0);
  EXPECT_EQ(plain.Bits(3, 0)[0], 0u);

  // Of nine host pixels the one in the middle.
  PixelPrologue scaled({}, usage, 3);
  for (uint32_t lane = 0; lane < 9; ++lane) {
    scaled.SetPosition(lane, 30.5f + static_cast<float>(lane % 3),
                       60.5f + static_cast<float>(lane / 3));
  }
  scaled.Run(kSharedMemoryIsUav);
  for (uint32_t lane = 0; lane < 9; ++lane) {
    EXPECT_EQ(scaled.Bits(3, lane)[0], lane == 4 ? 0xFFFFFFFF : 0) << lane;
  }

  // The first of the covered samples.
  PixelPrologue samples({.depth_stencil_mode = 2}, usage);
  for (uint32_t lane = 0; lane < 4; ++lane) {
    samples.host().Input(OperandType::kInputCoverageMask, 0, 0, lane) = 0b1100;
    samples.host().Input(OperandType::kInput, samples.position() + 1, 1, lane) = lane;
  }
  samples.Run(kSharedMemoryIsUav);
  for (uint32_t lane = 0; lane < 4; ++lane) {
    EXPECT_EQ(samples.Bits(3, lane)[0], lane == 2 ? 0xFFFFFFFF : 0) << lane;
  }
}

}  // namespace
}  // namespace orvane::graphics
