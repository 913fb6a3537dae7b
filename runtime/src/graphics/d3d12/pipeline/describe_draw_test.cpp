// From registers to the stored bits, and from those to the device's description. The expected words
// are the file format.
#include "describe_draw.h"

#include <gmock/gmock.h>

#include "pipeline_state.h"
#include "testing/cache_fixture.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace reg;
using namespace ucode;
using xenos::PrimitiveType;
using Registers = std::vector<std::pair<uint32_t, uint32_t>>;

class DescribeDrawTest : public ::testing::Test, protected CacheFixture {
 protected:
  // Starts again from plain_, so no change of one table row reaches the next. The triangle list
  // goes in first, which lets a row put its own VGT_DRAW_INITIATOR over it.
  void SetRegisters(const Registers& changes) {
    registers = plain_;
    registers.Set(DrawInitiator{.primitive_type = PrimitiveType::kTriangleList});
    for (const auto& [index, value] : changes) registers.Set(index, value);
  }

  // Copied after the CacheFixture base is built, so it holds registers that no test has changed
  // yet.
  const RegisterFile plain_ = registers;
};

TEST_F(DescribeDrawTest, VertexModifications) {
  const Microcode plain = TestVertexShader();
  const Microcode points = GuestProgram({ExecEnd({Move(PointOutputs("x_z"), R(0))})});
  const Microcode relative =
      GuestProgram({ExecEnd({Move(Position(), R(9)), Move(R(1), R(2).aL())})});
  // The line number tells failing rows apart. Relative addressing stores a register count from bit
  // 22 on, the larger of the control's low byte plus one and the shader's own need: 20 gives 21,
  // while 0x3F02 gives 3 and loses to the 10 that reading R(9) takes. The plain shader stores no
  // count.
  const struct {
    int line;
    const Microcode& shader;
    Registers registers;
    uint64_t expected;
  } kCases[] = {
      {__LINE__, plain, {{SQ_PROGRAM_CNTL, 20}}, 1},
      {__LINE__, plain, {{PA_CL_CLIP_CNTL, 0x2802D}}, 0x800C0001},
      {__LINE__, plain, {{PA_CL_CLIP_CNTL, 0x3403F}}, 0x40000001},
      {__LINE__, points, {}, 0x100001},
      {__LINE__, points, {{PA_CL_CLIP_CNTL, 1 << 21}, {VGT_DRAW_INITIATOR, 1}}, 0x200001},
      {__LINE__, relative, {{SQ_PROGRAM_CNTL, 20}}, 21 << 22 | 1},
      {__LINE__, relative, {{SQ_PROGRAM_CNTL, 0x3F02}}, 10 << 22 | 1},
  };
  for (const auto& test : kCases) {
    SetRegisters(test.registers);
    EXPECT_EQ(VertexTranslation(test.shader)->modification(), test.expected) << test.line;
  }
  // The host type starts at bit 32. The registers are still those of the last row, but the plain
  // shader addresses nothing relatively, so no count shows.
  EXPECT_EQ(VertexTranslation(plain, HostVertexShaderType::kQuadDomainCPIndexed)->modification(),
            0x5'0000'0001u);
}

TEST_F(DescribeDrawTest, PixelModifications) {
  // Value 1 of a field that starts at bit 46. The rows with converted float depth expect 2, or 3
  // with rounding, hence the multiples of this constant.
  constexpr uint64_t kEarly = uint64_t{1} << 46;
  constexpr uint32_t kSamples = 2 << 16 | 64;
  const Microcode plain = TestPixelShader();
  const Microcode depth = GuestProgram({ExecEnd({Move(Depth(), R(0))})});
  const auto float24 = [](PipelineHost& h) {
    h.targets.depth_float24_convert_in_pixel_shader = true;
  };
  // With several samples, interpolators 0xF0 show again 16 bits higher, as 0xF00000. The upper
  // half of 0x330000 names 0, 1, 4 and 5, which leaves 6 and 7: 0xC00000. A parameter of 16 means
  // none. From bit 32 on, parameter 15 is stored as 1 | 15 << 1, which is 0x1F, and parameter 1 in
  // a point draw as 1 | 1 << 1 | 1 << 5, which is 0x23.
  const struct {
    int line;
    const Microcode& shader;
    Registers registers;
    uint64_t expected;  // beside the interpolators
    uint32_t parameter = 16;
    std::function<void(PipelineHost&)> change = {};
  } kCases[] = {
      {__LINE__, plain, {}, kEarly},
      {__LINE__, depth, {}, 0},
      {__LINE__, plain, {{RB_COLORCONTROL, 0x10}}, 0},
      {__LINE__, plain, {{RB_COLORCONTROL, 0x0C}}, 0},
      {__LINE__, plain, {{RB_COLORCONTROL, 0x0F}}, kEarly},
      {__LINE__, plain, {{RB_SURFACE_INFO, kSamples}}, kEarly | 0xF00000},
      {__LINE__, plain, {{RB_SURFACE_INFO, kSamples}, {SQ_CONTEXT_MISC, 4}}, kEarly},
      {__LINE__,
       plain,
       {{RB_SURFACE_INFO, kSamples}, {SQ_CONTEXT_MISC, 12}, {SQ_INTERPOLATOR_CNTL, 0x330000}},
       kEarly | 0xC00000},
      {__LINE__, depth, {}, 0x1F'0000'0000, 15},
      {__LINE__, depth, {{VGT_DRAW_INITIATOR, 1}}, 0x23'0000'0000, 1},
      {__LINE__, depth, {{VGT_DRAW_INITIATOR, 1}}, 0},
      {__LINE__, plain, {}, kEarly, 16, float24},
      {__LINE__, plain, {{RB_DEPTH_INFO, 1 << 16}}, 2 * kEarly, 16, float24},
      {__LINE__,
       plain,
       {{RB_DEPTH_INFO, 1 << 16}},
       3 * kEarly,
       16,
       [](PipelineHost& h) {
         h.targets.depth_float24_convert_in_pixel_shader = h.targets.depth_float24_round = true;
       }},
      {__LINE__, plain, {}, 0, 16, [](PipelineHost& h) { h.uses_interlock = true; }},
  };
  // Kept to undo a row's change to the host. The cache is started again after that change, so that
  // it works with the new settings.
  const PipelineHost usual = host;
  for (const auto& test : kCases) {
    host = usual;
    if (test.change) test.change(host);
    StartCache();
    SetRegisters(test.registers);
    EXPECT_EQ(
        cache->GetCurrentPixelShaderModification(PixelTranslation(test.shader)->shader(), 0xF0,
                                                 test.parameter, {.depth_enable = true}),
        test.expected | 0xF0)
        << test.line;
  }
}

TEST_F(DescribeDrawTest, StoredWords) {
  // Triangles, counter-clockwise, clipped by depth, which is never tested.
  constexpr uint32_t kLines = 1 << 2 | 1 << 10 | 7 << 14;
  // Fields of this word by their first bit: strip cut 0, topology 2, geometry shader 4, wireframe
  // 6, culling 7, counter-clockwise 9, depth clip 10, samples 11, depth format 13, depth function
  // 14, depth write 17, stencil 18, read mask 19.
  constexpr uint32_t kPlain = 2 << 2 | 1 << 9 | 1 << 10 | 7 << 14;
  // A target in use with both source factors one, the other factors zero, and a write mask of 15
  // from bit 27 on.
  constexpr uint32_t kTarget = 1 | 0x10020 | 15 << 27;
  constexpr uint32_t kOffset = 1 << 11;
  const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
  const auto depth = [](uint32_t control) {
    return [=](PipelineRequest& r) {
      r.depth_control = FromWord<DepthControl>(control);
      r.bound_targets = 1;
      r.bound_formats[0] = 1;
    };
  };
  // The offsets by hand: -1e-7 * 16777215 is -1.68, which goes away from zero to -2, or ~1u. 1e-6
  // * 2097152 is 2.1, so 3 steps of the guest and 24 of the host. 500 would be over eight billion
  // and stops at INT32_MAX.
  const struct {
    int line;
    Registers registers;
    // A face's stencil packs fail, depth fail, pass and function in three bits each: 2 | 4 << 3 |
    // 3 << 6 | 1 << 9 is 0x2E2. It appears twice when the back face has no settings of its own.
    std::array<uint32_t, 8> expected;  // from the depth bias on
    std::function<void(PipelineRequest&)> change = {};
    bool uses_interlock = false;
  } kCases[] = {
      {__LINE__, {}, {0, 0, kPlain, 0, kTarget}},
      {__LINE__,
       {{VGT_DRAW_INITIATOR, 3}, {PA_SU_SC_MODE_CNTL, 3}},
       {0, 0, kLines | 2, 0, kTarget},
       [](PipelineRequest& r) {
         r.host_primitive = PrimitiveType::kLineStrip;
         r.primitive_restart = true;
         r.index_format = xenos::IndexFormat::kInt32;
       }},
      {__LINE__,
       {{VGT_DRAW_INITIATOR, 13}},
       {0, 0, kLines | 3 << 4 | 1 << 9, 0, kTarget},
       [](PipelineRequest& r) { r.host_primitive = PrimitiveType::kQuadList; }},
      // Wireframe counts only for a face that is drawn.
      {__LINE__, {{PA_SU_SC_MODE_CNTL, 0x20D}}, {0, 0, (kPlain ^ 1 << 9) | 1 << 7, 0, kTarget}},
      {__LINE__, {{PA_SU_SC_MODE_CNTL, 0x20A}}, {0, 0, kPlain | 2 << 7 | 1 << 6, 0, kTarget}},
      {__LINE__,
       {{PA_SU_SC_MODE_CNTL, 3}},
       {0, 0, 2 << 2 | 3 << 7},
       [](PipelineRequest& r) { r.pixel = nullptr; }},
      {__LINE__, {{PA_CL_CLIP_CNTL, 1 << 16}}, {0, 0, kPlain ^ 1 << 10, 0, kTarget}},
      {__LINE__,
       {{PA_SU_SC_MODE_CNTL, kOffset},
        {PA_SU_POLY_OFFSET_FRONT_SCALE, bits(32)},
        {PA_SU_POLY_OFFSET_FRONT_OFFSET, bits(-1e-7f)}},
       {~1u, bits(2), kPlain, 0, kTarget}},
      {__LINE__,
       {{PA_SU_SC_MODE_CNTL, kOffset},
        {RB_DEPTH_INFO, 1 << 16},
        {PA_SU_POLY_OFFSET_FRONT_OFFSET, bits(1e-6f)}},
       {24, 0, kPlain, 0, kTarget}},
      {__LINE__,
       {{PA_SU_SC_MODE_CNTL, kOffset},
        {RB_DEPTH_INFO, 1 << 16},
        {PA_SU_POLY_OFFSET_FRONT_OFFSET, bits(500)}},
       {INT32_MAX, 0, kPlain, 0, kTarget}},
      {__LINE__,
       {{PA_SU_SC_MODE_CNTL, kOffset}, {PA_SU_POLY_OFFSET_FRONT_OFFSET, bits(NAN)}},
       {0, 0, kPlain, 0, kTarget}},
      // A depth target that is not used leaves neither its format nor its samples.
      {__LINE__, {{RB_SURFACE_INFO, 0x10040}}, {0, 0, kPlain}, depth(0)},
      {__LINE__,
       {{RB_SURFACE_INFO, 0x10040}},
       {0, 0, (kPlain ^ 4 << 14) | 1 << 11 | 1 << 13 | 1 << 17},
       depth(0x36)},
      // Function 1, fail 2, pass 3, depth fail 4; at the back 5, 6, 7, 0.
      {__LINE__,
       {{RB_STENCILREFMASK, 0xAABB00}},
       {0, 0, kPlain | 1 << 13 | 1 << 18 | 0xBB << 19, 0xAA | 0x2E2 << 8 | 0x2E2 << 20},
       depth(0x1F58D101)},
      {__LINE__,
       {{RB_STENCILREFMASK_BF, 0xCCDD00}, {PA_SU_SC_MODE_CNTL, 1}},
       {0, 0, kPlain | 1 << 7 | 1 << 13 | 1 << 18 | 0xDD << 19, 0xCC | 0x2E2 << 8 | 0xBC6u << 20},
       depth(0x1F58D181)},
      {__LINE__,
       {{RB_BLENDCONTROL1, 0x0984'0E48}, {RB_BLENDCONTROL3, 0x0984'0E48}},
       {0, 0, kPlain, 0, 0,
        1 | 7 << 1 | 6 << 5 | 13 << 9 | 2 << 13 | 4 << 16 | 9 << 20 | 4 << 24 | 5 << 27, 0,
        1 | 0x10020},
       [](PipelineRequest& r) {
         // Bit 0 is depth, so these are colour targets 1 and 3. Their masks are digits of 0x0F5F:
         // 5 for target 1, and 0 for target 3, whose blend register therefore has no effect.
         r.bound_targets = 0b10100;
         r.bound_formats[2] = 7;
         r.color_mask = 0x0F5F;
       }},
      {__LINE__, {{RB_SURFACE_INFO, 0x10040}}, {0, 0, (kPlain ^ 7 << 14) | 1 << 11}, {}, true},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    PipelineRequest request = Request(TestVertexShader(), TestPixelShader());
    SetRegisters(test.registers);
    if (test.change) test.change(request);
    host.uses_interlock = test.uses_interlock;
    const auto description = DescribePipeline(registers, host, request);
    ASSERT_TRUE(description);
    // The cast needs a description of exactly 64 bytes. The first eight words identify the shaders
    // and their modifications, and are not compared here.
    const auto words = std::bit_cast<std::array<uint32_t, 16>>(*description);
    EXPECT_THAT(std::span(words).subspan(8), ::testing::ElementsAreArray(test.expected));
    EXPECT_TRUE(CouldComeFromDraw(*description));
  }
  const PipelineRequest request = Request(TestVertexShader(), TestPixelShader());
  // With this register at 0 nothing is rasterized, and the request has a pixel shader, so there is
  // nothing to describe.
  SetRegisters({{RB_MODECONTROL, 0}});
  EXPECT_FALSE(DescribePipeline(registers, host, request));
}

class PipelineStateTest : public DescribeDrawTest {
 protected:
  // Describes the request through the cache's pipeline and requires that the cache holds a state
  // exactly when a description is possible. Gives nothing when it is not. Registers and host have
  // to be set before, as the built-in shaders are made anew for the host of the moment.
  std::optional<D3D12_GRAPHICS_PIPELINE_STATE_DESC> Describe(const PipelineRequest& request) {
    built_in_.emplace(host);
    const Pipeline& pipeline = *cache->ConfigurePipeline(request);
    D3D12_GRAPHICS_PIPELINE_STATE_DESC state;
    const bool is_possible = DescribePipelineState(pipeline, host, *built_in_, state);
    EXPECT_EQ(pipeline.state != nullptr, is_possible);
    return is_possible ? std::optional(state) : std::nullopt;
  }

  // Has neither a pixel shader nor a colour target. In control, 6 is the depth test with writes,
  // and 1 is the stencil alone; format 1 is the float one.
  PipelineRequest DepthOnly(uint32_t control, uint32_t format) {
    PipelineRequest request = Request(TestVertexShader(), {});
    request.depth_control = FromWord<DepthControl>(control);
    request.bound_targets = 1;
    request.bound_formats[0] = format;
    return request;
  }

  std::optional<BuiltInShaders> built_in_;
};

TEST_F(PipelineStateTest, TestsAndBlendingGetTheHostsNumbers) {
  host.targets.edram.scale_y = 3;
  StartCache();
  SetRegisters({{RB_BLENDCONTROL1, 0x1084'0D48},
                {PA_SU_SC_MODE_CNTL, 1 << 11},
                {PA_SU_POLY_OFFSET_FRONT_SCALE, std::bit_cast<uint32_t>(32.0f)}});
  PipelineRequest request = Request(TestVertexShader(), TestPixelShader());
  // The low byte, 0xB3, turns on stencil, depth test and a separate back face, leaves depth writes
  // off and picks function 3.
  request.depth_control = FromWord<DepthControl>(0x1F58D1B3);
  request.bound_targets = 0b101;
  request.color_mask = 0x70;
  const auto state = Describe(request).value();
  // A scale of 32 is 2 after the division by 16, and the vertical scale of 3 makes it 6.
  EXPECT_EQ(state.RasterizerState.SlopeScaledDepthBias, 6);
  EXPECT_EQ(state.DepthStencilState.DepthFunc, D3D12_COMPARISON_FUNC_LESS_EQUAL);
  EXPECT_EQ(state.DepthStencilState.DepthWriteMask, D3D12_DEPTH_WRITE_MASK_ZERO);
  const D3D12_DEPTH_STENCILOP_DESC& front = state.DepthStencilState.FrontFace;
  EXPECT_EQ(std::tie(front.StencilFunc, front.StencilFailOp, front.StencilPassOp,
                     front.StencilDepthFailOp),
            std::tuple(D3D12_COMPARISON_FUNC_LESS, D3D12_STENCIL_OP_REPLACE,
                       D3D12_STENCIL_OP_INCR_SAT, D3D12_STENCIL_OP_DECR_SAT));
  EXPECT_EQ(state.DepthStencilState.BackFace.StencilPassOp, D3D12_STENCIL_OP_DECR);
  // Only colour target 1 is bound, but the count has to reach its slot, so slot 0 stays in as an
  // unknown format.
  EXPECT_EQ(state.NumRenderTargets, 2u);
  EXPECT_EQ(state.RTVFormats[0], DXGI_FORMAT_UNKNOWN);
  const D3D12_RENDER_TARGET_BLEND_DESC& b = state.BlendState.RenderTarget[1];
  EXPECT_EQ(
      std::tie(b.SrcBlend, b.DestBlend, b.BlendOp, b.SrcBlendAlpha, b.DestBlendAlpha,
               b.BlendOpAlpha, b.RenderTargetWriteMask),
      std::tuple(D3D12_BLEND_DEST_COLOR, D3D12_BLEND_INV_BLEND_FACTOR, D3D12_BLEND_OP_MIN,
                 D3D12_BLEND_SRC_ALPHA, D3D12_BLEND_SRC_ALPHA_SAT, D3D12_BLEND_OP_REV_SUBTRACT, 7));

  request.bound_formats[2] = 9;
  EXPECT_FALSE(Describe(request));
}

TEST_F(PipelineStateTest, SamplesFollowTheHost) {
  host.targets.msaa_2x_supported = false;
  StartCache();
  SetRegisters({{RB_SURFACE_INFO, 0x10040}});
  auto state = Describe(Request(TestVertexShader(), TestPixelShader())).value();
  // The guest asks for 2 samples and gets 4, of which samples 0 and 3 stand for its two.
  EXPECT_EQ(std::pair(state.SampleDesc.Count, state.SampleMask), std::pair(4u, 0b1001u));

  host.uses_interlock = true;
  StartCache();
  state = Describe(DepthOnly(6, 0)).value();
  // With interlock the pipeline has no targets to take a sample count from, so the rasterizer's is
  // forced. The depth test is off in the device's state, and a draw without a pixel shader gets
  // one.
  EXPECT_EQ(
      std::tie(state.SampleDesc.Count, state.RasterizerState.ForcedSampleCount, state.SampleMask),
      std::tuple(1u, 4u, 0b1001u));
  EXPECT_TRUE(state.PS.pShaderBytecode);
  EXPECT_FALSE(state.DepthStencilState.DepthEnable);

  SetRegisters({{RB_SURFACE_INFO, 0x30040}});
  EXPECT_FALSE(Describe(DepthOnly(6, 0)));
  SetRegisters({{RB_MODECONTROL, 0}});
  EXPECT_FALSE(Describe(DepthOnly(6, 0)).value().PS.pShaderBytecode);
}

TEST_F(PipelineStateTest, OnlyTestedFloatDepthGetsAPixelShader) {
  EXPECT_FALSE(Describe(DepthOnly(6, 1)).value().PS.pShaderBytecode);
  host.targets.depth_float24_convert_in_pixel_shader = true;
  // Of the three requests, the second changes only the format and the third only the control:
  // float depth has to be both present and tested to need the shader.
  for (const bool rounds : {false, true}) {
    host.targets.depth_float24_round = rounds;
    StartCache();
    EXPECT_TRUE(Describe(DepthOnly(6, 1)).value().PS.pShaderBytecode);
    EXPECT_FALSE(Describe(DepthOnly(6, 0)).value().PS.pShaderBytecode);
    EXPECT_FALSE(Describe(DepthOnly(1, 1)).value().PS.pShaderBytecode);
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
