// Render targets with several samples, depth and stencil buffers, and every way to blend.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>
#include <string>

#include "coverage_model.h"
#include "test_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

constexpr uint32_t kSize = 64;
constexpr uint32_t kSamples = 4;
// In sixteenths of a pixel from its center.
constexpr Point kSamplePlaces[kSamples] = {{-2, -6}, {6, -2}, {-6, 2}, {2, 6}};
constexpr Point kTwoSamplePlaces[kSamples] = {{4, 4}, {-4, -4}};

class TargetsTest : public testing::TestWithParam<int> {
 protected:
  TargetsTest() { device_.SetConstants(Floats({kSize, kSize})); }

  // A square over everything.
  std::vector<TestVertex> Square(float depth, std::array<float, 4> value) const {
    // One triangle with legs twice as long as the canvas: its long side passes through the far
    // corner, and no inner edge cuts the picture. Its corners share depth and value, so both are
    // constant over it.
    return {
        {0, 0, depth, 1, value}, {2 * kSize, 0, depth, 1, value}, {0, 2 * kSize, depth, 1, value}};
  }

  TestDevice device_{GetParam()};
  const Shader vertex_shader_ = VertexShader();
  const Shader color_shader_ = ColorShader();
};

// The red of every sample as a byte, four to a pixel.
Shader SampleReader() {
  ShaderWriter shader(ProgramType::kCompute);
  // Groups of 8 by 8, so the callers dispatch kSize / 8 of them in each direction; another size
  // here needs another count there.
  shader.SetThreadGroup(8, 8, 1);
  const Texture<float> texture =
      shader.Resource<float>("texture", dxbc::ResourceDimension::kTexture2DMs, 0);
  const TypedBuffer<uint32_t> result = shader.WritableBuffer<uint32_t>("result", 0);
  const UInt thread = shader.ThreadId();
  Variable<uint32_t> bytes = shader.Var(UInt(0));
  for (uint32_t i = 0; i < kSamples; ++i) {
    // Four samples are read even from a texture with two; the tests expect 0 in the bytes of those
    // it does not have.
    const Float red = texture.LoadSample(thread("xy"), i).x();
    // The half makes the conversion round instead of cutting off, so a red of 18 / 255 comes back
    // as 18. Sample 0 goes into the lowest byte, the first in memory, and so the words can be
    // compared with an array of one byte per sample.
    bytes |= ToUInt(red * 255.0f + 0.5f) << (8 * i);
  }
  result.Store(thread.y() * kSize + thread.x(), bytes);
  return shader.Finish();
}

TEST_P(TargetsTest, SamplesAreTestedByDepth) {
  const Shader reader = SampleReader();
  for (const auto& [depth_format, samples] : {std::pair(DXGI_FORMAT_D24_UNORM_S8_UINT, 4u),
                                              {DXGI_FORMAT_D32_FLOAT_S8X24_UINT, 4u},
                                              {DXGI_FORMAT_D24_UNORM_S8_UINT, 2u},
                                              {DXGI_FORMAT_D32_FLOAT_S8X24_UINT, 2u}}) {
    SCOPED_TRACE(testing::Message() << "format " << depth_format << ", samples " << samples);
    const Point* const places = samples == 2 ? kTwoSamplePlaces : kSamplePlaces;
    std::mt19937 random(9);
    std::vector<TestVertex> vertices;
    // The red that each sample should end with, four slots to a pixel even with two samples; the
    // slots left over stay 0, as in the reader's result.
    std::vector<uint8_t> expected(kSize * kSize * kSamples);
    // Starts at 1, the value to which the depth buffer is cleared below.
    std::vector<float> nearest(expected.size(), 1.0f);
    // The number of a triangle becomes its red, from 1 to 100, which leaves 0 for samples that
    // none covers.
    for (int i = 1; i <= 100; ++i) {
      Point corners[3];
      const float depth = static_cast<float>(random() % 256) / 256;
      for (Point& corner : corners) {
        // Corners are in 1/256 of a pixel, which floats hold exactly here, so model and device see
        // the same triangle.
        corner = {Random(random, kSize * 256), Random(random, kSize * 256)};
        vertices.push_back({static_cast<float>(corner.x) / 256,
                            static_cast<float>(corner.y) / 256,
                            depth,
                            1,
                            {static_cast<float>(i) / 255, 0, 0, 1}});
      }
      for (uint32_t j = 0; j < expected.size(); ++j) {
        // j counts samples, then pixels, then rows: 258 is sample 2 of pixel 0 in row 1.
        const Point center = CenterOf(j / kSamples % kSize, j / kSamples / kSize);
        if (j % kSamples >= samples) continue;
        const Point& offset = places[j % kSamples];
        // Strictly less, as in the pipeline: of two triangles at the same depth the earlier one
        // stays. Offsets are in sixteenths of a pixel and centers in 1/256, hence the factor 16:
        // -6 becomes -96.
        if (depth < nearest[j] &&
            Covers(corners, {center.x + offset.x * 16, center.y + offset.y * 16})) {
          nearest[j] = depth;
          expected[j] = static_cast<uint8_t>(i);
        }
      }
    }
    const Resource buffer = CreateVertices(device_, vertices);
    Canvas canvas(device_, kSize, kSize, DXGI_FORMAT_R8G8B8A8_UNORM, samples);
    canvas.AddDepthBuffer(depth_format);
    device_.Run([&](ID3D12GraphicsCommandList& list) {
      list.ClearDepthStencilView(canvas.depth_view(), D3D12_CLEAR_FLAG_DEPTH, 1.0f, 0, 0, nullptr);
    });
    // A single draw for all the triangles; the order of the vertices is the order in which the
    // model went through them.
    canvas.Draw({.vertex = vertex_shader_,
                 .pixel = color_shader_,
                 .vertex_count = static_cast<uint32_t>(vertices.size()),
                 .change = [](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                   description.DepthStencilState.DepthEnable = TRUE;
                   // Without writes each triangle would be compared with the cleared depth, and a
                   // later one would cover a nearer one.
                   description.DepthStencilState.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ALL;
                   description.DepthStencilState.DepthFunc = D3D12_COMPARISON_FUNC_LESS;
                 }});
    const Resource result = device_.CreateBuffer(std::vector<uint32_t>(kSize * kSize));
    device_.SetTexture(0, canvas.texture());
    device_.SetWritableWords(0, result.Get());
    device_.Dispatch(reader, kSize / 8, kSize / 8);
    EXPECT_EQ(device_.Download(result.Get()), expected);
  }
}

TEST_P(TargetsTest, TwoSamplesAreInterpolatedAtTheirPlaces) {
  using enum dxbc::InterpolationMode;
  // The red counts quarters of a pixel from the left. The triangle ends in the middle of pixel 8.
  const auto vertex = [](float x, float y) { return TestVertex{x, y, 0, 1, {x * 4 / 255}}; };
  // The right edge stands at x = 8.5. In pixel 8 that leaves out the sample at 8.75 and keeps the
  // one at 8.25, while pixel 4 is covered whole.
  const Resource buffer =
      CreateVertices(device_, {vertex(8.5f, -64.0f), vertex(8.5f, 64.0f), vertex(-100.0f, 0.0f)});
  // Sample 0 lies a quarter of a pixel to the right of the center, sample 1 as far to the left. In
  // pixel 4 the center at 4.5 gives 18 and the samples give 19 and 17, so reading at the samples
  // makes 17 << 8 | 19. In pixel 8 the center gives 34, while the centroid and the sample are at
  // 8.25 and give 33; byte 0 stays empty, as sample 0 is outside.
  const struct {
    int line;
    const char* input;
    dxbc::InterpolationMode mode;
    // Bit i lets sample i be written. It does not move the centroid of a pixel that is covered
    // whole: with 0b10 pixel 4 still gives 18.
    uint32_t sample_mask;
    uint32_t inside;  // The samples of pixel 4, the first in the lowest byte.
    uint32_t at_edge;
    bool reads_sample = false;  // so that it runs for each, whatever its other inputs are
  } cases[] = {
      {__LINE__, "VALUE", kLinear, ~0u, 18 << 8 | 18, 34 << 8},
      {__LINE__, "VALUE", kLinearCentroid, ~0u, 18 << 8 | 18, 33 << 8},
      {__LINE__, "VALUE", kLinearSample, ~0u, 17 << 8 | 19, 33 << 8},
      {__LINE__, "SV_Position", kLinearNoPerspective, ~0u, 18 << 8 | 18, 34 << 8},
      {__LINE__, "SV_Position", kLinearNoPerspectiveSample, ~0u, 17 << 8 | 19, 33 << 8},
      {__LINE__, "VALUE", kLinearSample, 0b01, 19, 0},
      {__LINE__, "VALUE", kLinearCentroid, 0b10, 18 << 8, 33 << 8},
      {__LINE__, "VALUE", kLinear, ~0u, 118 << 8 | 18, 134 << 8, true},
      {__LINE__, "VALUE", kLinearCentroid, ~0u, 118 << 8 | 18, 133 << 8, true},
      {__LINE__, "VALUE", kLinearSample, ~0u, 117 << 8 | 19, 133 << 8, true},
      {__LINE__, "SV_Position", kLinearNoPerspective, ~0u, 118 << 8 | 18, 134 << 8, true},
      {__LINE__, "SV_Position", kLinearNoPerspectiveSample, ~0u, 117 << 8 | 19, 133 << 8, true}};
  for (const auto& c : cases) {
    ShaderWriter shader(ProgramType::kPixel);
    const Float value = shader.Input<float>({.name = c.input, .interpolation = c.mode});
    const bool is_position = c.input == std::string("SV_Position");
    // SV_Position is in pixels, so times 4 / 255 it counts quarters of a pixel as VALUE does.
    Variable<float> color = shader.Var(is_position ? value * (4.0f / 255) : value);
    if (c.reads_sample) {
      // Adds 100 for sample 1, which shows that the shader ran for each sample: 18 becomes 118.
      // The greatest sum, 134, still fits into a byte.
      color +=
          ToFloat(shader.Input<uint32_t>({.name = "SV_SampleIndex", .size = 1})) * (100.0f / 255);
    }
    shader.Output<float>({"SV_Target"}) = color;
    const Shader pixel_shader = shader.Finish();
    Canvas canvas(device_, kSize, kSize, DXGI_FORMAT_R8G8B8A8_UNORM, 2);
    canvas.Draw({.vertex = vertex_shader_,
                 .pixel = pixel_shader,
                 .vertex_count = 3,
                 .change = [&](auto& description) { description.SampleMask = c.sample_mask; }});
    const Resource result = device_.CreateBuffer(std::vector<uint32_t>(kSize * kSize));
    device_.SetTexture(0, canvas.texture());
    device_.SetWritableWords(0, result.Get());
    device_.Dispatch(SampleReader(), kSize / 8, kSize / 8);
    uint32_t row[9];
    // The first nine words are pixels 0 to 8 of the top row. The downloaded bytes are a temporary
    // that lives to the end of this statement, long enough for the copy.
    std::memcpy(row, device_.Download(result.Get()).data(), sizeof row);
    EXPECT_EQ(row[4], c.inside) << "line " << c.line;
    EXPECT_EQ(row[8], c.at_edge) << "line " << c.line;
  }
}

TEST_P(TargetsTest, StencilOperations) {
  // Stencil values are in the second component.
  ShaderWriter shader(ProgramType::kCompute);
  const Texture<uint32_t> texture = shader.Texture2D<uint32_t>("stencil", 0);
  const TypedBuffer<uint32_t> words = shader.WritableBuffer<uint32_t>("result", 0);
  words.Store(0, texture.Load(shader.ThreadId()("xy"))("y"));
  const Shader reader = shader.Finish();

  // The stencil buffer is cleared to old and should hold expected after the draw; is_drawn tells
  // whether both tests let the square through. Operations that a case should not reach are ZERO,
  // so a wrong turn shows wherever another value is expected. With a write mask of 0x0F, 0x55
  // keeps its upper half and takes the lower from 0xFF: 0x5F. INCR turns 255 into 0 and DECR turns
  // 0 into 255, while the saturating ones stay put. Under a read mask of 0x0F, 0x15 and 0x25 are
  // equal.
  const struct {
    int line;
    D3D12_COMPARISON_FUNC stencil, depth;
    D3D12_STENCIL_OP fail, depth_fail, pass;
    uint8_t old, reference, read_mask, write_mask;
    uint8_t expected;
    bool is_drawn;
  } kCases[] = {
      {__LINE__, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_STENCIL_OP_ZERO,
       D3D12_STENCIL_OP_ZERO, D3D12_STENCIL_OP_REPLACE, 5, 9, 255, 255, 9, true},
      {__LINE__, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_STENCIL_OP_ZERO,
       D3D12_STENCIL_OP_ZERO, D3D12_STENCIL_OP_REPLACE, 0x55, 0xFF, 255, 0x0F, 0x5F, true},
      {__LINE__, D3D12_COMPARISON_FUNC_NEVER, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_STENCIL_OP_INVERT,
       D3D12_STENCIL_OP_ZERO, D3D12_STENCIL_OP_ZERO, 0x55, 0, 255, 255, 0xAA, false},
      {__LINE__, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_COMPARISON_FUNC_NEVER, D3D12_STENCIL_OP_ZERO,
       D3D12_STENCIL_OP_INCR, D3D12_STENCIL_OP_ZERO, 255, 0, 255, 255, 0, false},
      {__LINE__, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_STENCIL_OP_ZERO,
       D3D12_STENCIL_OP_ZERO, D3D12_STENCIL_OP_INCR_SAT, 255, 0, 255, 255, 255, true},
      {__LINE__, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_STENCIL_OP_ZERO,
       D3D12_STENCIL_OP_ZERO, D3D12_STENCIL_OP_DECR, 0, 0, 255, 255, 255, true},
      {__LINE__, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_STENCIL_OP_ZERO,
       D3D12_STENCIL_OP_ZERO, D3D12_STENCIL_OP_DECR_SAT, 0, 0, 255, 255, 0, true},
      // The reference is compared with the buffer, not the other way round.
      {__LINE__, D3D12_COMPARISON_FUNC_LESS, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_STENCIL_OP_ZERO,
       D3D12_STENCIL_OP_ZERO, D3D12_STENCIL_OP_KEEP, 5, 4, 255, 255, 5, true},
      {__LINE__, D3D12_COMPARISON_FUNC_EQUAL, D3D12_COMPARISON_FUNC_ALWAYS, D3D12_STENCIL_OP_ZERO,
       D3D12_STENCIL_OP_ZERO, D3D12_STENCIL_OP_KEEP, 0x15, 0x25, 0x0F, 255, 0x15, true},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    Canvas canvas(device_, kSize, kSize);
    canvas.AddDepthBuffer(DXGI_FORMAT_D24_UNORM_S8_UINT);
    device_.Run([&](ID3D12GraphicsCommandList& list) {
      // Depth is left as it is: the cases compare it with ALWAYS or NEVER, so its value does not
      // matter.
      list.ClearDepthStencilView(canvas.depth_view(), D3D12_CLEAR_FLAG_STENCIL, 0, test.old, 0,
                                 nullptr);
    });
    const Resource buffer = CreateVertices(device_, Square(0.5f, {1, 1, 1, 1}));
    canvas.Draw(
        {.vertex = vertex_shader_,
         .pixel = color_shader_,
         .vertex_count = 3,
         .change =
             [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
               D3D12_DEPTH_STENCIL_DESC& state = description.DepthStencilState;
               state.DepthEnable = TRUE;
               state.DepthFunc = test.depth;
               state.StencilEnable = TRUE;
               state.StencilReadMask = test.read_mask;
               state.StencilWriteMask = test.write_mask;
               state.FrontFace = {test.fail, test.depth_fail, test.pass, test.stencil};
               // The square runs clockwise on the screen and so shows its front. The back face
               // fails its test and writes zero, so using it instead would spoil each case that
               // should be drawn.
               state.BackFace = {D3D12_STENCIL_OP_ZERO, D3D12_STENCIL_OP_ZERO,
                                 D3D12_STENCIL_OP_ZERO, D3D12_COMPARISON_FUNC_NEVER};
             },
         .before = [&](ID3D12GraphicsCommandList& list) { list.OMSetStencilRef(test.reference); }});
    EXPECT_EQ(canvas.Pixels()[0], test.is_drawn ? 0xFFFFFFFF : 0);

    D3D12_SHADER_RESOURCE_VIEW_DESC view{};
    // The format that shows shaders the stencil of a D24S8 buffer. Stencil is a plane of its own,
    // number 1, which the third field of Texture2D below picks.
    view.Format = DXGI_FORMAT_X24_TYPELESS_G8_UINT;
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
    view.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    view.Texture2D = {0, 1, 1, 0};
    // Fills slot 0 directly, as SetTexture takes a resource alone and could not be told the format
    // and the plane.
    device_->CreateShaderResourceView(canvas.depth_buffer(), &view, device_.ShaderView(0));
    const Resource result = device_.CreateBuffer(std::vector<uint32_t>(1));
    device_.SetWritableWords(0, result.Get());
    device_.Dispatch(reader, 1);
    EXPECT_EQ(device_.Download(result.Get())[0], test.expected);
  }
}

// A shader that gives the depth itself is tested by it.
TEST_P(TargetsTest, ShadersWriteDepth) {
  ShaderWriter shader(ProgramType::kPixel);
  const Float position = shader.Input<float>({"SV_Position"});
  const Float value = shader.Input<float>({"VALUE"});
  Variable<float> color = shader.Output<float>({"SV_Target"});
  Variable<float> depth = shader.Output<float>({"SV_Depth", 0, 1});
  color = value;
  // Pixel 31 gives 31.5 / 64, just under the cleared 0.5, and pixel 32 gives 32.5 / 64, just above
  // it, so GREATER draws the right half. With the square's own depth of 0.25 nothing would be
  // drawn.
  depth = position.x() / float{kSize};
  const Shader pixel_shader = shader.Finish();
  Canvas canvas(device_, kSize, kSize);
  canvas.AddDepthBuffer(DXGI_FORMAT_D32_FLOAT);
  device_.Run([&](ID3D12GraphicsCommandList& list) {
    list.ClearDepthStencilView(canvas.depth_view(), D3D12_CLEAR_FLAG_DEPTH, 0.5f, 0, 0, nullptr);
  });
  const Resource buffer = CreateVertices(device_, Square(0.25f, {1, 1, 1, 1}));
  canvas.Draw({.vertex = vertex_shader_,
               .pixel = pixel_shader,
               .vertex_count = 3,
               .change = [](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                 description.DepthStencilState.DepthEnable = TRUE;
                 description.DepthStencilState.DepthFunc = D3D12_COMPARISON_FUNC_GREATER;
               }});
  const std::vector<uint32_t> pixels = canvas.Pixels();
  for (uint32_t x = 0; x < kSize; ++x) EXPECT_EQ(pixels[x] != 0, x >= kSize / 2) << x;
}

// It is a part of the depth that shaders see, and only triangles have it.
TEST_P(TargetsTest, DepthBias) {
  ShaderWriter writer(ProgramType::kPixel);
  const Float position = writer.Input<float>({"SV_Position"});
  writer.Output<float>({"SV_Target"}) = position("zzzz");
  const Shader pixel_shader = writer.Finish();

  // The depth grows by 1/1024 with each pixel to the right, and half of that with each one down.
  const auto vertex = [](float x, float y) {
    // The half pixel in y moves the vertices but not their depth: at the centers of the top row
    // the term in y is 0. The line, which runs along y = 0.5, passes through those centers as
    // well.
    return TestVertex{x, y + 0.5f, 0.25f + x / 1024 + y / 2048};
  };
  const Resource buffer =
      CreateVertices(device_, {vertex(0, 0), vertex(2 * kSize, 0), vertex(0, 2 * kSize)});
  constexpr D3D12_FILL_MODE kSolid = D3D12_FILL_MODE_SOLID;
  constexpr D3D12_FILL_MODE kWireframe = D3D12_FILL_MODE_WIREFRAME;
  constexpr DXGI_FORMAT kFloat = DXGI_FORMAT_D32_FLOAT;
  constexpr DXGI_FORMAT kUnorm = DXGI_FORMAT_D24_UNORM_S8_UINT;
  // expected is the bias alone. In a D24 buffer one unit of DepthBias is 2^-24, so 1 << 14 gives
  // 2^-10. In a float buffer the unit depends on the deepest corner: 3/8 lies between 2^-2 and
  // 2^-1, so the unit is 2^-2 * 2^-23 = 2^-25 and the result 2^-11. The slope factor multiplies
  // the steeper of the two slopes, 2^-10 per pixel, so a factor of 3 gives 0x1.8p-9.
  const struct {
    int line;
    uint32_t vertex_count;
    D3D12_FILL_MODE fill;
    DXGI_FORMAT format;
    INT bias;
    // A positive clamp is an upper limit for the whole bias, a negative one a lower limit, and 0
    // means none. A slope factor of 3 alone would give 3 * 2^-10, which the clamp cuts to 2^-10.
    float clamp;
    float slope;
    float expected;
  } cases[] = {
      {__LINE__, 3, kSolid, kUnorm, 1 << 14, 0, 0, 0x1p-10f},
      // The deepest corner is at 3/8.
      {__LINE__, 3, kSolid, kFloat, 1 << 14, 0, 0, 0x1p-11f},
      {__LINE__, 3, kSolid, kFloat, -(1 << 14), 0, 3, 0x1.8p-9f - 0x1p-11f},
      {__LINE__, 3, kSolid, kFloat, 0, 0x1p-10f, 3, 0x1p-10f},
      {__LINE__, 3, kSolid, kFloat, 0, -0x1p-10f, -3, -0x1p-10f},
      {__LINE__, 3, kWireframe, kFloat, 1 << 14, 0, 0, 0x1p-11f},
      {__LINE__, 2, kSolid, kFloat, 1 << 14, 0, 3, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    Canvas canvas(device_, kSize, kSize, DXGI_FORMAT_R32G32B32A32_FLOAT);
    canvas.AddDepthBuffer(c.format);
    canvas.Draw({.vertex = vertex_shader_,
                 .pixel = pixel_shader,
                 .topology = c.vertex_count == 2 ? D3D_PRIMITIVE_TOPOLOGY_LINELIST
                                                 : D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST,
                 .vertex_count = c.vertex_count,
                 .change = [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                   if (c.vertex_count == 2)
                     description.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE;
                   description.RasterizerState.FillMode = c.fill;
                   description.RasterizerState.DepthBias = c.bias;
                   description.RasterizerState.DepthBiasClamp = c.clamp;
                   description.RasterizerState.SlopeScaledDepthBias = c.slope;
                   description.DepthStencilState.DepthEnable = TRUE;
                   description.DepthStencilState.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ALL;
                   // Lets each pixel through whatever the buffer holds, so no clear is needed
                   // before the draw.
                   description.DepthStencilState.DepthFunc = D3D12_COMPARISON_FUNC_ALWAYS;
                 }});
    const std::vector<uint32_t> colors = canvas.Pixels();
    std::vector<uint32_t> depths(kSize * kSize);
    std::memcpy(depths.data(), device_.Download(canvas.depth_buffer()).data(),
                depths.size() * sizeof(uint32_t));
    for (const uint32_t x : {1u, 40u}) {
      const float expected = 0.25f + (static_cast<float>(x) + 0.5f) / 1024 + c.expected;
      EXPECT_NEAR(std::bit_cast<float>(colors[x * 4]), expected, 1e-7) << x;
      // The lower 24 bits hold the depth as a fraction of 0xFFFFFF; the stencil lies above them.
      const float depth = c.format == kFloat ? std::bit_cast<float>(depths[x])
                                             : static_cast<float>(depths[x] & 0xFFFFFF) / 0xFFFFFF;
      EXPECT_NEAR(depth, expected, 1e-7) << x;
    }
  }
}

// Normalised targets know no numbers beyond their own, so neither do their blend factors.
TEST_P(TargetsTest, BlendFactorsAreLimited) {
  const Resource buffer = CreateVertices(device_, Square(0, {0.2f, 0.4f, 0.6f, 0.8f}));
  Canvas canvas(device_, kSize, kSize);
  canvas.Draw({.vertex = vertex_shader_,
               .pixel = color_shader_,
               .vertex_count = 3,
               .change =
                   [](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                     D3D12_RENDER_TARGET_BLEND_DESC& blend = description.BlendState.RenderTarget[0];
                     blend.BlendEnable = TRUE;
                     blend.SrcBlend = blend.SrcBlendAlpha = D3D12_BLEND_BLEND_FACTOR;
                     blend.DestBlend = blend.DestBlendAlpha = D3D12_BLEND_ZERO;
                     blend.BlendOp = blend.BlendOpAlpha = D3D12_BLEND_OP_ADD;
                   },
               .before =
                   [](ID3D12GraphicsCommandList& list) {
                     // 2 counts as 1 and -3 as 0. Without the limit red would be 0.4 and come out
                     // as 0x66 instead of 0x33.
                     constexpr float kFactor[4] = {2, -3, 0.5f, 1};
                     list.OMSetBlendFactor(kFactor);
                   }});
  // 0.2, 0, 0.3 and 0.8.
  EXPECT_EQ(canvas.Pixels()[0], 0xCC4D0033);
}

// So a transparent picture whose alpha went wrong leaves no black spots.
TEST_P(TargetsTest, NansAreBlendedAsTheLowestNumber) {
  constexpr float kNan = std::numeric_limits<float>::quiet_NaN();
  constexpr float kOld[4] = {0.2f, 0.4f, 0.6f, 0.8f};
  // NaN counts as 0, the lowest number of a normalised target. In the first case the source's
  // factor becomes 0 and that of the old colour 1, so kOld stays, which is 0xCC996633 in bytes. In
  // the second red adds nothing to 0x33, and blue stops at 1, which is 0xFF. In the third the
  // blend factor itself is NaN and takes the white away.
  const struct {
    int line;
    std::array<float, 4> color;
    D3D12_BLEND source;
    D3D12_BLEND old;
    uint32_t expected;
  } cases[] = {
      {__LINE__, {1, 1, 1, kNan}, D3D12_BLEND_SRC_ALPHA, D3D12_BLEND_INV_SRC_ALPHA, 0xCC996633},
      {__LINE__, {kNan, 0, 1, 0}, D3D12_BLEND_ONE, D3D12_BLEND_ONE, 0xCCFF6633},
      {__LINE__, {1, 1, 1, 1}, D3D12_BLEND_BLEND_FACTOR, D3D12_BLEND_ONE, 0xCC996633},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.line);
    const Resource buffer = CreateVertices(device_, Square(0, c.color));
    Canvas canvas(device_, kSize, kSize);
    canvas.Draw({.vertex = vertex_shader_,
                 .pixel = color_shader_,
                 .vertex_count = 3,
                 .change =
                     [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                       D3D12_RENDER_TARGET_BLEND_DESC& blend =
                           description.BlendState.RenderTarget[0];
                       blend.BlendEnable = TRUE;
                       blend.SrcBlend = blend.SrcBlendAlpha = c.source;
                       blend.DestBlend = blend.DestBlendAlpha = c.old;
                       blend.BlendOp = blend.BlendOpAlpha = D3D12_BLEND_OP_ADD;
                     },
                 .before =
                     [&](ID3D12GraphicsCommandList& list) {
                       constexpr float kFactor[4] = {kNan, kNan, kNan, kNan};
                       list.OMSetBlendFactor(kFactor);
                       list.ClearRenderTargetView(canvas.view(), kOld, 0, nullptr);
                     }});
    EXPECT_EQ(canvas.Pixels()[0], c.expected);
  }
}

TEST_P(TargetsTest, BlendFactorsAndOperations) {
  constexpr std::array<float, 4> kSource = {0.8f, 0.3f, 0.6f, 0.4f};
  constexpr std::array<float, 4> kOld = {0.1f, 0.7f, 0.5f, 0.9f};
  constexpr std::array<float, 4> kFactor = {0.2f, 0.4f, 0.6f, 0.7f};
  const auto all = [](float value) { return std::array{value, value, value, value}; };
  const auto inverse = [](const std::array<float, 4>& values) {
    return std::array{1 - values[0], 1 - values[1], 1 - values[2], 1 - values[3]};
  };
  const float saturated = std::min(kSource[3], 1 - kOld[3]);
  const struct {
    D3D12_BLEND blend;
    std::array<float, 4> factor;
  } kFactors[] = {
      {D3D12_BLEND_ZERO, all(0)},
      {D3D12_BLEND_ONE, all(1)},
      {D3D12_BLEND_SRC_COLOR, kSource},
      {D3D12_BLEND_INV_SRC_COLOR, inverse(kSource)},
      {D3D12_BLEND_SRC_ALPHA, all(kSource[3])},
      {D3D12_BLEND_INV_SRC_ALPHA, all(1 - kSource[3])},
      {D3D12_BLEND_DEST_ALPHA, all(kOld[3])},
      {D3D12_BLEND_INV_DEST_ALPHA, all(1 - kOld[3])},
      {D3D12_BLEND_DEST_COLOR, kOld},
      {D3D12_BLEND_INV_DEST_COLOR, inverse(kOld)},
      {D3D12_BLEND_SRC_ALPHA_SAT, {saturated, saturated, saturated, 1}},
      {D3D12_BLEND_BLEND_FACTOR, kFactor},
      {D3D12_BLEND_INV_BLEND_FACTOR, inverse(kFactor)},
      {D3D12_BLEND_ALPHA_FACTOR, all(kFactor[3])},
      {D3D12_BLEND_INV_ALPHA_FACTOR, all(1 - kFactor[3])},
  };
  const Resource buffer = CreateVertices(device_, Square(0, kSource));
  // Floats are not limited to 0 and 1, so a difference below zero can be compared as it is.
  Canvas canvas(device_, kSize, kSize, DXGI_FORMAT_R32G32B32A32_FLOAT);
  for (size_t i = 0; i < std::size(kFactors) * 5; ++i) {
    const auto& source = kFactors[i % std::size(kFactors)];
    // 7 and 15 share no divisor, so while source passes through the 15 factors old does so too, in
    // another order. Round 1 pairs ONE with SRC_ALPHA_SAT.
    const auto& old = kFactors[(i * 7 + 3) % std::size(kFactors)];
    // The operations are numbered from 1 to 5: add, subtract, reversed subtract, minimum and
    // maximum. The results below are in that order.
    const auto operation = static_cast<D3D12_BLEND_OP>(1 + i % 5);
    SCOPED_TRACE(testing::Message() << source.blend << " " << old.blend << " " << operation);
    device_.Run([&](ID3D12GraphicsCommandList& list) {
      list.ClearRenderTargetView(canvas.view(), kOld.data(), 0, nullptr);
    });
    canvas.Draw(
        {.vertex = vertex_shader_,
         .pixel = color_shader_,
         .vertex_count = 3,
         .change =
             [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
               description.BlendState.RenderTarget[0] = {.BlendEnable = TRUE,
                                                         .SrcBlend = source.blend,
                                                         .DestBlend = old.blend,
                                                         .BlendOp = operation,
                                                         .SrcBlendAlpha = source.blend,
                                                         .DestBlendAlpha = old.blend,
                                                         .BlendOpAlpha = operation,
                                                         .RenderTargetWriteMask = 0b1011};
             },
         .before =
             [&](ID3D12GraphicsCommandList& list) { list.OMSetBlendFactor(kFactor.data()); }});
    const std::vector<uint32_t> pixels = canvas.Pixels();
    for (int j = 0; j < 4; ++j) {
      const float a = kSource[j] * source.factor[j];
      const float b = kOld[j] * old.factor[j];
      const float results[] = {a + b, a - b, b - a, std::min(kSource[j], kOld[j]),
                               std::max(kSource[j], kOld[j])};
      // The write mask 0b1011 leaves out blue, which keeps its old 0.5. Minimum and maximum take
      // no factors. In round 1 red is 0.8 * 1 - 0.1 * 0.1 = 0.79.
      const float expected = j == 2 ? kOld[j] : results[operation - 1];
      EXPECT_NEAR(std::bit_cast<float>(pixels[j]), expected, 1e-6) << "component " << j;
    }
  }
}

// Each with a format, a write mask and a way to blend of its own, and one place without a target.
TEST_P(TargetsTest, SeveralTargetsAtOnce) {
  constexpr std::array<float, 4> kColor = {0.25f, 0.5f, 0.75f, 1.0f};
  ShaderWriter writer(ProgramType::kPixel);
  const Float value = writer.Input<float>({"VALUE"});
  const Float position = writer.Input<float>({"SV_Position"});
  Variable<float> first = writer.Output<float>({"SV_Target", 0});
  Variable<float> second = writer.Output<float>({"SV_Target", 1});
  Variable<float> third = writer.Output<float>({"SV_Target", 2});
  Variable<uint32_t> fourth = writer.Output<uint32_t>({"SV_Target", 3});
  first = value;
  second = value;
  // Reversed, so that the second component, the one that the write mask of this target lets
  // through, is the 0.75 of blue.
  third = value("wzyx");
  // Pixel x has its center at x + 0.5, and the conversion cuts off the half: 1000 + x.
  fourth = ToUInt(position.x())("xxxx") + 1000u;
  const Shader pixel_shader = writer.Finish();

  // The shader writes to place 1 all the same; that has to go nowhere and leave the other targets
  // alone.
  constexpr DXGI_FORMAT kFormats[] = {DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_UNKNOWN,
                                      DXGI_FORMAT_R32G32_FLOAT, DXGI_FORMAT_R32_UINT};
  const D3D12_DESCRIPTOR_HEAP_DESC heap = {.Type = D3D12_DESCRIPTOR_HEAP_TYPE_RTV,
                                           .NumDescriptors = 4};
  ComPtr<ID3D12DescriptorHeap> views;
  ASSERT_EQ(device_->CreateDescriptorHeap(&heap, IID_PPV_ARGS(&views)), S_OK);
  Resource targets[4];
  D3D12_CPU_DESCRIPTOR_HANDLE places[4];
  for (uint32_t i = 0; i < 4; ++i) {
    // The views lie one after another in the heap, which the round with a single range relies on.
    places[i].ptr = views->GetCPUDescriptorHandleForHeapStart().ptr +
                    i * device_->GetDescriptorHandleIncrementSize(heap.Type);
    D3D12_RENDER_TARGET_VIEW_DESC view{};
    // A view without a resource still needs a real format, so place 1 gets one though the pipeline
    // calls it unknown.
    view.Format = i == 1 ? DXGI_FORMAT_R8G8B8A8_UNORM : kFormats[i];
    view.ViewDimension = D3D12_RTV_DIMENSION_TEXTURE2D;
    if (i != 1) {
      targets[i] = device_.Create(
          TextureDescription(kSize, kSize, kFormats[i], D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
    }
    device_->CreateRenderTargetView(targets[i].Get(), &view, places[i]);
  }

  const Resource buffer = CreateVertices(device_, Square(0, kColor));
  Canvas canvas(device_, kSize, kSize);
  // OMSetRenderTargets takes either a handle for each target or just the first one, with the
  // others following it in the heap. Both ways must give the same picture.
  for (const bool is_one_range : {false, true}) {
    canvas.Draw({.vertex = vertex_shader_,
                 .pixel = pixel_shader,
                 .vertex_count = 3,
                 .change =
                     [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                       description.NumRenderTargets = 4;
                       std::copy_n(kFormats, 4, description.RTVFormats);
                       D3D12_BLEND_DESC& blend = description.BlendState;
                       // Without it the settings of target 0 would hold for all.
                       blend.IndependentBlendEnable = TRUE;
                       blend.RenderTarget[0] = {.BlendEnable = TRUE,
                                                .SrcBlend = D3D12_BLEND_ONE,
                                                .DestBlend = D3D12_BLEND_ONE,
                                                .BlendOp = D3D12_BLEND_OP_ADD,
                                                .SrcBlendAlpha = D3D12_BLEND_ONE,
                                                .DestBlendAlpha = D3D12_BLEND_ZERO,
                                                .BlendOpAlpha = D3D12_BLEND_OP_ADD,
                                                .RenderTargetWriteMask = 0b1101};
                       // Blending is not switched on here or for target 3, so the value simply
                       // replaces the old one. Red is not written and keeps its 0.5.
                       blend.RenderTarget[2].RenderTargetWriteMask = 0b0010;
                       blend.RenderTarget[3].RenderTargetWriteMask = 0b1111;
                     },
                 .before =
                     [&](ID3D12GraphicsCommandList& list) {
                       // The 7 is limited to 1 in the normalised target, and as the mask leaves
                       // out green it stays at 255.
                       const float old[4] = {0.5f, 7, 0, 0};
                       for (const int i : {0, 2, 3})
                         list.ClearRenderTargetView(places[i], old, 0, nullptr);
                       list.OMSetRenderTargets(4, places, is_one_range, nullptr);
                     }});
    const std::vector<uint8_t> colors = device_.Download(targets[0].Get());
    const std::vector<uint8_t> floats = device_.Download(targets[2].Get());
    const std::vector<uint8_t> numbers = device_.Download(targets[3].Get());
    // The old red was rounded to 128 / 255 when it was stored, so 0.25 more makes 191.75 / 255 and
    // ends as 192. Blue is 0.75 * 255 = 191.25 and ends as 191. Alpha takes the source alone.
    for (uint32_t i = 0; i < kSize * kSize; ++i) {
      // Green keeps what it had, blue starts from nothing.
      const uint8_t expected_color[] = {192, 255, 191, 255};
      const float expected_floats[] = {0.5f, 0.75f};
      const uint32_t expected_number = 1000 + i % kSize;
      ASSERT_EQ(std::memcmp(&colors[i * 4], expected_color, 4), 0) << i;
      ASSERT_EQ(std::memcmp(&floats[i * 8], expected_floats, 8), 0) << i;
      ASSERT_EQ(std::memcmp(&numbers[i * 4], &expected_number, 4), 0) << i;
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Workers, TargetsTest, testing::Values(1, 0));

}  // namespace
}  // namespace orvane::graphics::d3d12
