// Pictures drawn from patches.
#include <gtest/gtest.h>

#include <cstring>

#include "test_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace dxbc;  // NOLINT

// Both pictures fill this size evenly: five cells of 20 pixels with a border of 10 on each side,
// or 15 by 10 squares spaced 8 by 12 pixels.
constexpr uint32_t kSize = 120;
constexpr uint32_t kXy = 0b0011;
constexpr uint32_t kX = 0b0001;

class TessellationTest : public testing::TestWithParam<int> {
 protected:
  // The size goes into the first two constants, by which WritePosition divides. A test that sets
  // constants of its own has to repeat it.
  TessellationTest() { device_.SetConstants(Floats({kSize, kSize})); }

  TestDevice device_{GetParam()};
  const Shader vertex_shader_ = VertexShader();
  const Shader color_shader_ = ColorShader();
};

// Shaders that need exact instructions, with the chunks that matter.
struct Signatures {
  std::vector<SignatureElement> inputs;
  std::vector<SignatureElement> outputs;
  // Values that belong to a whole patch. A hull shader writes them and a domain shader reads them,
  // so both must give the same name and register.
  std::vector<SignatureElement> constants;
};

// Builds a whole shader container around the instructions that write_code emits. All parts append
// to the same words, so each chunk has to be ended before the next begins. An empty signature
// still gets its chunk.
template <typename WriteCode>
Shader Assemble(ProgramType type, const Signatures& signatures, WriteCode write_code) {
  std::vector<uint32_t> words;
  // The count has to match the chunks begun below: three signatures and the code.
  ContainerWriter container(words, 4);
  const auto signature = [&](uint32_t four_cc, const std::vector<SignatureElement>& elements) {
    container.BeginChunk(four_cc);
    WriteSignature(words, elements);
    container.EndChunk();
  };
  signature(kChunkInputSignature, signatures.inputs);
  signature(kChunkOutputSignature, signatures.outputs);
  signature(kChunkPatchConstantSignature, signatures.constants);
  container.BeginChunk(kChunkCode);
  const size_t start = BeginCode(words, type);
  Statistics statistics{};
  Assembler assembler(words, statistics);
  write_code(assembler);
  // Needs the start returned by BeginCode and comes after the last instruction, while the chunk is
  // still open.
  EndCode(words, start);
  container.EndChunk();
  container.Finish();
  // The words are counted in bytes from here on, as the pipeline description takes the size of a
  // shader in bytes.
  Shader shader(words.size() * sizeof(uint32_t));
  std::memcpy(shader.data(), words.data(), shader.size());
  return shader;
}

// Declarations that stand before the first phase of a hull shader. The number of points taken has
// to agree with the patch topology of the draw, and new_points with the count the domain shader
// declares.
void DeclarePatches(Assembler& a, ::dxbc::TessDomain domain, uint32_t points, uint32_t new_points,
                    ::dxbc::TessPartitioning partitioning) {
  a.OpHsDecls();
  a.OpDclInputControlPointCount(points);
  a.OpDclOutputControlPointCount(new_points);
  a.OpDclTessDomain(domain);
  a.OpDclTessPartitioning(partitioning);
  a.OpDclTessOutputPrimitive(::dxbc::TessOutputPrimitive::kTriangleClockwise);
}

const SignatureElement kValue = {.name = "VALUE", .register_index = 0};
const SignatureElement kPosition = {
    .name = "SV_Position", .system_value = SystemValue::kPosition, .register_index = 1};

// Position in pixels in the first register to the place on the screen, as VertexShader has it.
void WritePosition(Assembler& a) {
  a.OpDiv(Dest::R(0, kXy), Src::R(0), Src::CB(0, 0, 0));
  a.OpMad(Dest::O(1, kXy), Src::R(0), Src::L(2.0f, -2.0f), Src::L(-1.0f, 1.0f));
  // The mask takes only the last two literals, a depth of 0.5 and a w of 1, and leaves the x and y
  // just written.
  a.OpMov(Dest::O(1, 0b1100), Src::L(0.0f, 0.0f, 0.5f, 1.0f));
}

// The edge opposite to a control point has the factor in that point's z.
Shader TriangleHullShader() {
  const std::vector<SignatureElement> constants = {
      {.name = "SV_TessFactor", .semantic_index = 0, .register_index = 0, .mask = kX},
      {.name = "SV_TessFactor", .semantic_index = 1, .register_index = 1, .mask = kX},
      {.name = "SV_TessFactor", .semantic_index = 2, .register_index = 2, .mask = kX},
      {.name = "SV_InsideTessFactor", .register_index = 3, .mask = kX}};
  // There is no control point phase, so the three points pass through unchanged. That requires
  // equal input and output signatures.
  return Assemble(ProgramType::kHull, {{kValue}, {kValue}, constants}, [](Assembler& a) {
    DeclarePatches(a, ::dxbc::TessDomain::kTriangle, 3, 3,
                   ::dxbc::TessPartitioning::kFractionalEven);
    a.OpHsForkPhase();
    a.OpDclInput(Dest::ControlPoint(3, 0, 0b0100));
    for (uint32_t i = 0; i < 4; ++i) {
      // The system values for the three edges and the inside follow one another, so i = 3 names
      // the inside factor.
      const auto name = static_cast<uint32_t>(SystemValue::kFinalTriUEq0EdgeTessFactor) + i;
      a.OpDclOutputSIV(Dest::O(i, kX), static_cast<SystemValue>(name));
    }
    for (uint32_t i = 0; i < 3; ++i) a.OpMov(Dest::O(i, kX), Src::ControlPoint(i, 0, "zzzz"));
    // The inside is the same for all patches; only the edges differ. Fractional even partitioning
    // rounds 5 up to 6 segments, two of them shorter.
    a.OpMov(Dest::O(3, kX), Src::L(5.0f));
    a.OpRet();
  });
}

Shader TriangleDomainShader() {
  return Assemble(ProgramType::kDomain, {{kValue}, {kValue, kPosition}, {}}, [](Assembler& a) {
    a.OpDclInputControlPointCount(3);
    a.OpDclTessDomain(::dxbc::TessDomain::kTriangle);
    a.OpDclConstantBuffer(Src::Range(OperandType::kConstantBuffer, 0, 0, 0), 1);
    a.OpDclInput(Dest::Of(OperandType::kInputDomainPoint, 0b0111));
    a.OpDclInput(Dest::ControlPoint(3, 0, kXy));
    a.OpDclOutput(Dest::O(0));
    a.OpDclOutputSIV(Dest::O(1), SystemValue::kPosition);
    a.OpDclTemps(1);
    // Component i of the domain point is 1 at control point i and 0 along the opposite edge. This
    // is why factor i, which divides the edge where that component is 0, comes from point i.
    const auto weight = [](uint32_t i) {
      return Src::Of(OperandType::kInputDomainPoint).Select(i);
    };
    a.OpMul(Dest::R(0, kXy), Src::ControlPoint(0, 0, "xyzw"), weight(0));
    a.OpMad(Dest::R(0, kXy), Src::ControlPoint(1, 0, "xyzw"), weight(1), Src::R(0));
    a.OpMad(Dest::R(0, kXy), Src::ControlPoint(2, 0, "xyzw"), weight(2), Src::R(0));
    WritePosition(a);
    // One step of an 8-bit channel, so that with additive blending the value of a pixel is the
    // number of times it was drawn.
    a.OpMov(Dest::O(0), Src::L(1.0f / 255));
    a.OpRet();
  });
}

// A mesh whose triangles are divided differently, though alike where they meet: every pixel of it
// is drawn exactly once.
TEST_P(TessellationTest, NeighboursFitEachOther) {
  constexpr int kCells = 5;
  constexpr int kWidth = 20;
  const auto corner = [](int x, int y) {
    // In whole pixels, so that all sums are exact.
    const bool is_inside = x > 0 && x < kCells && y > 0 && y < kCells;
    // Moves inner corners by -6 to 6 pixels across and at most 3 up or down, so the triangles
    // differ in shape. Corner (2, 1) has 25 % 13 - 6 = 6 and lands on (56, 27) instead of (50,
    // 30). Outer corners stay, which keeps the outline an exact square.
    const int shift = is_inside ? (x * 7 + y * 11) % 13 - 6 : 0;
    return std::pair(10 + x * kWidth + shift, 10 + y * kWidth - shift / 2);
  };
  // By the middle between the ends.
  const auto factor = [&](std::pair<int, int> a, std::pair<int, int> b) {
    // The sum is made in integers and doesn't depend on the order of the ends, so two patches that
    // list a shared edge in opposite directions get the very same factor. The edge from (10, 10)
    // to (10, 30) gives 0.5 + 220 / 97, about 2.8.
    return 0.5f + static_cast<float>((a.first + b.first) * 5 + (a.second + b.second) * 3) / 97;
  };
  std::vector<TestVertex> vertices;
  const auto add_patch = [&](std::array<std::pair<int, int>, 3> corners) {
    for (int i = 0; i < 3; ++i) {
      // The two other corners are the ends of the edge opposite to corner i. The result travels in
      // z, where the hull shader looks for it.
      const float opposite = factor(corners[(i + 1) % 3], corners[(i + 2) % 3]);
      vertices.push_back({.value = {static_cast<float>(corners[i].first),
                                    static_cast<float>(corners[i].second), opposite, 0}});
    }
  };
  for (int y = 0; y < kCells; ++y) {
    for (int x = 0; x < kCells; ++x) {
      add_patch({corner(x, y), corner(x + 1, y), corner(x, y + 1)});
      // Starts at the far corner so that this half of the cell runs clockwise on the screen like
      // the first one. Both halves share the diagonal.
      add_patch({corner(x + 1, y + 1), corner(x, y + 1), corner(x + 1, y)});
    }
  }
  const Resource buffer = CreateVertices(device_, vertices);
  const Shader hull_shader = TriangleHullShader();
  const Shader domain_shader = TriangleDomainShader();
  Canvas canvas(device_, kSize, kSize);
  canvas.Draw({.vertex = vertex_shader_,
               .pixel = color_shader_,
               .topology = D3D_PRIMITIVE_TOPOLOGY_3_CONTROL_POINT_PATCHLIST,
               .vertex_count = static_cast<uint32_t>(vertices.size()),
               .change = [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                 description.HS = {hull_shader.data(), hull_shader.size()};
                 description.DS = {domain_shader.data(), domain_shader.size()};
                 // Has to agree with the patch list topology of the draw, as a pipeline with hull
                 // and domain shaders accepts only patches.
                 description.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH;
                 // Triangles that come out with the wrong winding are dropped and leave pixels at
                 // 0.
                 description.RasterizerState.CullMode = D3D12_CULL_MODE_BACK;
                 // Adds up all that is drawn, alpha included. A crack leaves 0x00000000 and an
                 // overlap gives 0x02020202, where exactly one triangle gives 0x01010101.
                 description.BlendState.RenderTarget[0] = {
                     .BlendEnable = TRUE,
                     .SrcBlend = D3D12_BLEND_ONE,
                     .DestBlend = D3D12_BLEND_ONE,
                     .BlendOp = D3D12_BLEND_OP_ADD,
                     .SrcBlendAlpha = D3D12_BLEND_ONE,
                     .DestBlendAlpha = D3D12_BLEND_ONE,
                     .BlendOpAlpha = D3D12_BLEND_OP_ADD,
                     .RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL};
               }});
  std::vector<uint32_t> expected(kSize * kSize);
  for (uint32_t y = 10; y < 10 + kCells * kWidth; ++y) {
    for (uint32_t x = 10; x < 10 + kCells * kWidth; ++x) expected[y * kSize + x] = 0x01010101;
  }
  EXPECT_EQ(expected, canvas.Pixels());
}

// One point becomes a square whose colour counts the patches. Its factor is in the constants.
Shader SquareHullShader() {
  std::vector<SignatureElement> constants;
  for (uint32_t i = 0; i < 4; ++i) {
    constants.push_back(
        {.name = "SV_TessFactor", .semantic_index = i, .register_index = i, .mask = kX});
  }
  for (uint32_t i = 0; i < 2; ++i) {
    // Registers 4 and 5 follow the four edges, so the loops in the shader can treat all six
    // factors alike.
    constants.push_back(
        {.name = "SV_InsideTessFactor", .semantic_index = i, .register_index = 4 + i, .mask = kX});
  }
  constants.push_back({.name = "COLOR", .register_index = 6, .mask = kX});
  return Assemble(ProgramType::kHull, {{kValue}, {kValue}, constants}, [](Assembler& a) {
    DeclarePatches(a, ::dxbc::TessDomain::kQuad, 1, 1, ::dxbc::TessPartitioning::kInteger);
    a.OpDclConstantBuffer(Src::Range(OperandType::kConstantBuffer, 0, 0, 0), 1);
    a.OpHsControlPointPhase();
    a.OpDclInput(Dest::V(1, 0, kXy));
    a.OpDclOutput(Dest::O(0, kXy));
    // Moves the point by one pixel each way. The expected squares start at left + 1 and top + 1,
    // so they match only if this phase has run.
    a.OpAdd(Dest::O(0, kXy), Src::V(0, 0, "xyzw"), Src::L(1.0f));
    a.OpRet();
    a.OpHsForkPhase();
    for (uint32_t i = 0; i < 6; ++i) {
      const auto name = static_cast<uint32_t>(SystemValue::kFinalQuadUEq0EdgeTessFactor) + i;
      a.OpDclOutputSIV(Dest::O(i, kX), static_cast<SystemValue>(name));
    }
    for (uint32_t i = 0; i < 6; ++i) a.OpMov(Dest::O(i, kX), Src::CB(0, 0, 0, "zzzz"));
    a.OpRet();
    // A second fork phase adds its own patch constant to those of the first. It has to declare its
    // inputs and temporaries itself.
    a.OpHsForkPhase();
    a.OpDclInput(Dest::Of(OperandType::kInputPrimitiveId));
    a.OpDclOutput(Dest::O(6, kX));
    a.OpDclTemps(1);
    // The patch number is an integer and must become a float before the division. Divided by 255
    // it reaches the target as the number itself: patch 149 becomes 0x95 in each channel.
    a.OpUToF(Dest::R(0, kX), Src::Of(OperandType::kInputPrimitiveId));
    a.OpDiv(Dest::O(6, kX), Src::R(0), Src::L(255.0f));
    a.OpRet();
  });
}

Shader SquareDomainShader() {
  const SignatureElement color = {.name = "COLOR", .register_index = 6, .mask = kX};
  return Assemble(ProgramType::kDomain, {{kValue}, {kValue, kPosition}, {color}}, [](Assembler& a) {
    // Patch constants have a register file of their own, so the operands are built like plain
    // inputs and then given the other type. Register 6 is where the hull shader puts COLOR.
    Dest constant = Dest::V(6, kX);
    constant.type = OperandType::kInputPatchConstant;
    Src constant_value = Src::V(6, "xxxx");
    constant_value.type = OperandType::kInputPatchConstant;
    a.OpDclInputControlPointCount(1);
    a.OpDclTessDomain(::dxbc::TessDomain::kQuad);
    a.OpDclConstantBuffer(Src::Range(OperandType::kConstantBuffer, 0, 0, 0), 1);
    a.OpDclInput(Dest::Of(OperandType::kInputDomainPoint, kXy));
    a.OpDclInput(Dest::ControlPoint(1, 0, kXy));
    a.OpDclInput(constant);
    a.OpDclOutput(Dest::O(0));
    a.OpDclOutputSIV(Dest::O(1), SystemValue::kPosition);
    a.OpDclTemps(1);
    // The domain point runs from 0 to 1 both ways, so the square spans 6 by 4 pixels from its
    // control point.
    a.OpMad(Dest::R(0, kXy), Src::Of(OperandType::kInputDomainPoint), Src::L(6.0f, 4.0f),
            Src::ControlPoint(0, 0, "xyzw"));
    WritePosition(a);
    a.OpMov(Dest::O(0), constant_value);
    a.OpRet();
  });
}

TEST_P(TessellationTest, SquaresFromPoints) {
  const Shader hull_shader = SquareHullShader();
  const Shader domain_shader = SquareDomainShader();
  // More than the lanes of one run.
  std::vector<TestVertex> vertices;
  std::vector<uint32_t> expected(kSize * kSize);
  for (uint32_t i = 0; i < 150; ++i) {
    // Fifteen squares to a row. Point 16 has left 8 and top 12, and covers x from 9 to 14 and y
    // from 13 to 16.
    const uint32_t left = i % 15 * 8;
    const uint32_t top = i / 15 * 12;
    vertices.push_back({.value = {static_cast<float>(left), static_cast<float>(top), 0, 0}});
    for (uint32_t y = top + 1; y < top + 5; ++y) {
      for (uint32_t x = left + 1; x < left + 7; ++x) expected[y * kSize + x] = i * 0x01010101;
    }
  }
  const Resource buffer = CreateVertices(device_, vertices);
  // Dividing a square more finely must not change the picture, so the first three factors share
  // one expectation. Zero has to come last because it clears that expectation for good.
  for (const float factor : {1.0f, 4.0f, 5.0f, 0.0f}) {
    SCOPED_TRACE(factor);
    // Replaces the constants of the fixture, hence the size again. The hull shader reads the third
    // value for all edges and the inside.
    device_.SetConstants(Floats({kSize, kSize, factor}));
    Canvas canvas(device_, kSize, kSize);
    canvas.Draw({.vertex = vertex_shader_,
                 .pixel = color_shader_,
                 .topology = D3D_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST,
                 .vertex_count = static_cast<uint32_t>(vertices.size()),
                 .change = [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                   description.HS = {hull_shader.data(), hull_shader.size()};
                   description.DS = {domain_shader.data(), domain_shader.size()};
                   description.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH;
                 }});
    // An edge factor of zero discards the whole patch, so nothing is drawn.
    if (factor == 0) expected.assign(kSize * kSize, 0);
    EXPECT_EQ(expected, canvas.Pixels());
  }
}

// Runs each test twice, with the value handed to the device of the fixture.
INSTANTIATE_TEST_SUITE_P(Workers, TessellationTest, testing::Values(1, 0));

}  // namespace
}  // namespace orvane::graphics::d3d12
