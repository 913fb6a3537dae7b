// What draws and dispatches leave in textures, each once with one worker and once with all.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>

#include "coverage_model.h"
#include "test_shaders.h"
#include "testing/same_elements.h"

namespace orvane::graphics::d3d12 {
namespace {

// Draws and dispatches on a small scale and compares the textures with what the tests work out on
// the CPU or, for whole blocks, with a second draw that tests depth. DrawingTest holds the device,
// its constants and two shaders. A drawing test makes vertices and a Canvas and describes what
// differs from a plain draw, such as a geometry shader, a topology, indices or a change to the
// pipeline. Pixels or Download then bring the result back. Where a colour is packed in one word,
// red is the lowest byte.
constexpr uint32_t kSize = 100;

class DrawingTest : public ::testing::TestWithParam<int> {
 protected:
  DrawingTest() { device_.SetConstants(Floats({kSize, kSize})); }

  // Built from the test's parameter before the constructor's body sets constants on it: 1 is one
  // worker, 0 is all of them.
  TestDevice device_{GetParam()};
  const Shader vertex_shader_ = VertexShader();
  const Shader color_shader_ = ColorShader();
};

// Three corners of a rectangle become four vertices.
Shader RectangleShader() {
  ShaderWriter shader(ProgramType::kGeometry);
  // Up to four vertices leave as one strip, whose triangles join corners 0, 1, 2 and 1, 2, 3.
  // Corner 0 must therefore be the one with the right angle, opposite the fourth.
  shader.SetPrimitives(
      {::dxbc::GsInputPrimitive::kTriangle, ::dxbc::PrimitiveTopology::kTriangleStrip, 4});
  const std::vector<Float> values = shader.VertexInputs<float>({"VALUE"});
  const std::vector<Float> positions = shader.VertexInputs<float>({"SV_Position"});
  Variable<float> value = shader.Output<float>({"VALUE"});
  Variable<float> position = shader.Output<float>({"SV_Position"});
  for (const int i : {0, 1, 2}) {
    value = values[i];
    position = positions[i];
    shader.EmitVertex();
  }
  // The fourth corner of a parallelogram: (2, 3), (6, 3) and (2, 8) give (6, 8). Positions are in
  // clip space, where this holds as all three have the same w; 1 + 1 - 1 is 1 again.
  value = values[1] + values[2] - values[0];
  position = positions[1] + positions[2] - positions[0];
  shader.EmitVertex();
  shader.CutStrip();
  return shader.Finish();
}

TEST_P(DrawingTest, RectanglesThroughAGeometryShader) {
  const Shader geometry_shader = RectangleShader();
  std::vector<TestVertex> vertices;
  std::vector<uint32_t> expected(kSize * kSize);
  // More than the lanes of one run, some overlapping.
  for (uint32_t i = 0; i < 50; ++i) {
    const uint32_t left = i * 7 % 90;
    const uint32_t top = i * 13 % 80;
    const uint32_t width = 1 + i % 10;
    const uint32_t height = 1 + i % 19;
    // Red is the number of the rectangle, so a wrong pixel tells which one it came from: i = 3
    // gives 0xFF00FF03.
    const std::array<float, 4> color = {static_cast<float>(i) / 255, 1, 0, 1};
    const auto vertex = [&](uint32_t x, uint32_t y) {
      return TestVertex{static_cast<float>(x), static_cast<float>(y), 0, 1, color};
    };
    // The corner with the right angle goes first, as RectangleShader needs it.
    vertices.push_back(vertex(left, top));
    vertices.push_back(vertex(left + width, top));
    vertices.push_back(vertex(left, top + height));
    for (uint32_t y = top; y < std::min(top + height, kSize); ++y) {
      for (uint32_t x = left; x < std::min(left + width, kSize); ++x) {
        expected[y * kSize + x] = 0xFF00FF00 | i;
      }
    }
  }
  const Resource buffer = CreateVertices(device_, vertices);
  Canvas canvas(device_, kSize, kSize);
  canvas.Draw({.vertex = vertex_shader_,
               .pixel = color_shader_,
               .geometry = geometry_shader,
               .vertex_count = static_cast<uint32_t>(vertices.size())});
  EXPECT_TRUE(testing::SameElements(canvas.Pixels(), expected));
}

TEST_P(DrawingTest, BlendedPrimitivesInOrder) {
  std::mt19937 random(5);
  std::vector<TestVertex> vertices;
  std::vector<uint32_t> expected(kSize * kSize);
  for (int i = 0; i < 100; ++i) {
    Point corners[3];
    std::array<float, 4> color;
    for (float& component : color) component = static_cast<float>(random() % 256) / 255;
    for (Point& corner : corners) {
      corner = {Random(random, kSize * 256), Random(random, kSize * 256)};
      vertices.push_back(
          {static_cast<float>(corner.x) / 256, static_cast<float>(corner.y) / 256, 0, 1, color});
    }
    for (uint32_t j = 0; j < kSize * kSize; ++j) {
      if (!Covers(corners, CenterOf(j % kSize, j / kSize))) continue;
      // The four components are collected here first, as the old ones are still read from
      // expected[j].
      uint32_t mixed = 0;
      for (int k = 0; k < 4; ++k) {
        const float old = static_cast<float>(expected[j] >> (8 * k) & 0xFF) / 255;
        const float alpha = color[3];
        // Follows the blend state below: colour is weighted by alpha, while alphas are added. They
        // can pass 1, as with 200 / 255 + 100 / 255, and then stay at 1.
        const float sum = k < 3 ? color[k] * alpha + old * (1 - alpha) : color[k] + old;
        // Rounded to eight bits after each triangle, as the target stores it, so that the next one
        // starts from the same old value.
        mixed |= static_cast<uint32_t>(std::min(sum, 1.0f) * 255.0 + 0.5) << (8 * k);
      }
      expected[j] = mixed;
    }
  }
  const Resource buffer = CreateVertices(device_, vertices);
  Canvas canvas(device_, kSize, kSize);
  canvas.Draw({.vertex = vertex_shader_,
               .pixel = color_shader_,
               .vertex_count = static_cast<uint32_t>(vertices.size()),
               .change = [](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                 // Replaces the whole entry, so the write mask has to be named too: left at zero
                 // it would keep every component from being written.
                 description.BlendState.RenderTarget[0] = {
                     .BlendEnable = TRUE,
                     .SrcBlend = D3D12_BLEND_SRC_ALPHA,
                     .DestBlend = D3D12_BLEND_INV_SRC_ALPHA,
                     .BlendOp = D3D12_BLEND_OP_ADD,
                     .SrcBlendAlpha = D3D12_BLEND_ONE,
                     .DestBlendAlpha = D3D12_BLEND_ONE,
                     .BlendOpAlpha = D3D12_BLEND_OP_ADD,
                     .RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL};
               }});
  EXPECT_TRUE(testing::SameElements(canvas.Pixels(), expected));
}

// Blocks that are covered whole have a way of their own, which any depth test closes.
TEST_P(DrawingTest, WholeBlocksAreDrawnLikeTheirQuads) {
  struct Case {
    int line;
    DXGI_FORMAT format;
    BOOL is_blended;
    // One bit for each component from red to alpha: 15 writes all, 5 only red and blue.
    UINT8 write_mask;
  };
  const Case cases[] = {
      {__LINE__, DXGI_FORMAT_B8G8R8A8_UNORM, FALSE, 15},
      {__LINE__, DXGI_FORMAT_R10G10B10A2_UNORM, TRUE, 15},
      {__LINE__, DXGI_FORMAT_R8G8B8A8_UNORM, TRUE, 5},
      {__LINE__, DXGI_FORMAT_R16G16B16A16_FLOAT, TRUE, 15},
      {__LINE__, DXGI_FORMAT_B5G6R5_UNORM, FALSE, 15},
  };
  std::mt19937 random(7);
  const auto number = [&](float limit) {
    return std::uniform_real_distribution<float>(0, limit)(random);
  };
  std::vector<TestVertex> vertices(60);
  for (TestVertex& vertex : vertices) {
    vertex = {number(2 * kSize) - 50,
              number(2 * kSize) - 50,
              0,
              1 + number(1),
              {number(1), number(1), number(1), number(1)}};
  }
  // The last ones are of one colour, or would be but for their alpha.
  for (size_t i = 30; i < vertices.size(); ++i) {
    vertices[i].w = 1;
    // Corners 1 and 2 take the colour of the corner before them. Triangles with an odd number also
    // take alpha: i = 31 copies 3 components, i = 34 copies 4, so that one triangle varies in
    // alpha and the next is uniform.
    if (i % 3) std::copy_n(vertices[i - 1].value.begin(), 3 + i / 3 % 2, vertices[i].value.begin());
  }
  const Resource buffer = CreateVertices(device_, vertices);
  for (const Case& row : cases) {
    const auto draw = [&](BOOL tests_depth) {
      // Odd sizes, so that the last column and row do not fill a quad.
      Canvas canvas(device_, kSize - 1, kSize - 3, row.format);
      canvas.AddDepthBuffer(DXGI_FORMAT_D32_FLOAT);
      canvas.Draw({.vertex = vertex_shader_,
                   .pixel = color_shader_,
                   .vertex_count = static_cast<uint32_t>(vertices.size()),
                   .change = [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                     description.DepthStencilState.DepthEnable = tests_depth;
                     // Every pixel passes, so the test changes the way taken but must not change
                     // the picture.
                     description.DepthStencilState.DepthFunc = D3D12_COMPARISON_FUNC_ALWAYS;
                     D3D12_RENDER_TARGET_BLEND_DESC& blend = description.BlendState.RenderTarget[0];
                     blend.BlendEnable = row.is_blended;
                     blend.SrcBlend = blend.SrcBlendAlpha = D3D12_BLEND_SRC_ALPHA;
                     blend.DestBlend = blend.DestBlendAlpha = D3D12_BLEND_INV_SRC_ALPHA;
                     blend.BlendOp = blend.BlendOpAlpha = D3D12_BLEND_OP_ADD;
                     blend.RenderTargetWriteMask = row.write_mask;
                   }});
      return device_.Download(canvas.texture());
    };
    EXPECT_EQ(draw(FALSE), draw(TRUE)) << "line " << row.line;
  }
}

// Triangles in all positions to the viewer, some behind: where a pixel's ray meets the triangle, it
// shows the value there.
TEST_P(DrawingTest, ClippingAndPerspective) {
  std::mt19937 random(11);
  const auto number = [&](double limit) {
    return (static_cast<double>(random()) / 0xFFFFFFFF * 2 - 1) * limit;
  };
  int seen = 0;
  for (int i = 0; i < 40; ++i) {
    SCOPED_TRACE(i);
    // In clip space.
    double corners[3][4];
    std::vector<TestVertex> vertices;
    for (auto& corner : corners) {
      // Odd triangles have w from 0.1 to 1.9 and lie in front of the viewer. Even ones have w from
      // -4 to 4, so that some corners are behind.
      const double w = i % 2 ? 1.0 + number(0.9) : number(4);
      corner[0] = number(i % 8 == 7 ? 3000 : 3);
      corner[1] = number(3);
      // With z at half of w, the near and far planes cut a triangle only where w turns negative.
      // Every fourth triangle has a z of its own, which may cross either plane anywhere.
      corner[2] = i % 4 ? w * 0.5 : number(3);
      corner[3] = w;
      // Undoes what the vertex shader does, so that it arrives at the corner in clip space again:
      // x = 1 with w = 2 is stored as (0.5 + 1) * 50 = 75.
      TestVertex vertex;
      // The vertex shader multiplies by w.
      vertex.x = static_cast<float>((corner[0] / w + 1) * kSize / 2);
      vertex.y = static_cast<float>((1 - corner[1] / w) * kSize / 2);
      vertex.z = static_cast<float>(corner[2] / w);
      vertex.w = static_cast<float>(w);
      // The first component is what is checked. The fourth stays 1 all over the triangle and marks
      // drawn pixels.
      vertex.value = {static_cast<float>(number(1)), static_cast<float>(number(1)), 0, 1};
      vertices.push_back(vertex);
    }
    const Resource buffer = CreateVertices(device_, vertices);
    Canvas canvas(device_, kSize, kSize, DXGI_FORMAT_R32G32B32A32_FLOAT);
    canvas.Draw({.vertex = vertex_shader_, .pixel = color_shader_, .vertex_count = 3});
    const std::vector<uint32_t> pixels = canvas.Pixels();
    int wrong = 0;
    for (uint32_t j = 0; j < kSize * kSize; ++j) {
      // The pixel's center between -1 and 1: column 0 is at -0.99, and row 0 at 0.99 since y
      // points up.
      const double x = (j % kSize + 0.5) * 2 / kSize - 1;
      const double y = 1 - (j / kSize + 0.5) * 2 / kSize;
      // How much of each corner: the sum's x and y are those of the pixel times its w.
      double weights[3];
      for (int k = 0; k < 3; ++k) {
        const double* a = corners[(k + 1) % 3];
        const double* b = corners[(k + 2) % 3];
        // A cross product of the other two corners, taken relative to the pixel. It does not
        // divide by w, so it also holds for corners behind the viewer.
        weights[k] = (a[0] - x * a[3]) * (b[1] - y * b[3]) - (a[1] - y * a[3]) * (b[0] - x * b[3]);
      }
      const double sum = weights[0] + weights[1] + weights[2];
      double z = 0, w = 0, value = 0;
      double smallest = 1;
      for (int k = 0; k < 3; ++k) {
        // The weights now add up to 1, so z, w and the value are plain sums over the corners,
        // already right for perspective.
        weights[k] /= sum;
        smallest = std::min(smallest, weights[k]);
        z += weights[k] * corners[k][2];
        w += weights[k] * corners[k][3];
        value += weights[k] * vertices[k].value[0];
      }
      // Positive only if the place is inside the triangle and 0 < z < w, which also means that it
      // is in front of the viewer.
      const double margin = std::min({smallest, z, w - z});
      if (std::abs(margin) < 0.02) continue;  // Too close to an edge to tell.
      const bool is_seen = margin > 0 && w > 0;
      const float found = std::bit_cast<float>(pixels[j * 4]);
      const bool was_drawn = pixels[j * 4 + 3] != 0;
      seen += is_seen;
      if (was_drawn == is_seen && (!is_seen || std::abs(found - value) < 0.02)) continue;
      if (++wrong < 4) {
        ADD_FAILURE() << j % kSize << ", " << j / kSize << ": " << was_drawn << " " << found
                      << " instead of " << is_seen << " " << value;
      }
    }
  }
  // Keeps the test from passing when hardly any of the 400,000 pixels should show a triangle.
  EXPECT_GT(seen, 10000);
}

TEST_P(DrawingTest, ClipAndCullDistances) {
  // The value's first component is the distance.
  const auto make_shader = [&](const char* name) {
    ShaderWriter shader(ProgramType::kVertex);
    ConstantBuffer constants = shader.Constants("constants", 0);
    const Float size = constants.Add<float>("size", 2);
    const RawBuffer vertices = shader.ReadOnlyBytes("vertices", 7);
    const UInt id = shader.Input<uint32_t>({"SV_VertexID", 0, 1});
    Variable<float> value = shader.Output<float>({"VALUE"});
    Variable<float> position = shader.Output<float>({"SV_Position"});
    Variable<float> distance = shader.Output<float>({name, 0, 1});
    // The vertices are read as raw bytes: x and y are the first two floats of one, and its value
    // starts after four floats, at byte 16.
    const UInt address = id * static_cast<uint32_t>(sizeof(TestVertex));
    const Float unit = AsFloat(vertices.Load(address, 2)) / size * 2.0f - 1.0f;
    // y is turned around because rows count downwards while clip space points up. With w = 1 the
    // distance changes evenly over the canvas.
    position = Join(unit.x(), -unit.y(), Float(0.0f), Float(1.0f));
    value = 1.0f;
    distance = AsFloat(vertices.Load(address + 16));
    return shader.Finish();
  };
  // A square whose left part has negative distances.
  const std::vector<TestVertex> square = {{0, 0, 0, 1, {-1}},     {kSize, 0, 0, 1, {3}},
                                          {0, kSize, 0, 1, {-1}}, {0, kSize, 0, 1, {-1}},
                                          {kSize, 0, 0, 1, {3}},  {kSize, kSize, 0, 1, {3}}};
  std::vector<TestVertex> behind = square;
  for (TestVertex& vertex : behind) vertex.value[0] = -1;
  const struct {
    int line;
    const char* name;
    const std::vector<TestVertex>& vertices;
    // Clipping cuts where the distance is 0: from -1 to 3 that is a quarter of the way, at column
    // 25. Culling drops a triangle only if all its corners are negative, so the square is drawn
    // whole from column 0. kSize means that nothing is drawn.
    uint32_t first_column;  // That is drawn.
  } kCases[] = {
      {__LINE__, "SV_ClipDistance", square, kSize / 4},
      {__LINE__, "SV_ClipDistance", behind, kSize},
      {__LINE__, "SV_CullDistance", square, 0},
      {__LINE__, "SV_CullDistance", behind, kSize},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    const Shader vertex_shader = make_shader(test.name);
    const Resource buffer = CreateVertices(device_, test.vertices);
    Canvas canvas(device_, kSize, kSize);
    canvas.Draw({.vertex = vertex_shader, .pixel = color_shader_, .vertex_count = 6});
    std::vector<uint32_t> expected(kSize * kSize);
    for (uint32_t i = 0; i < expected.size(); ++i) {
      if (i % kSize >= test.first_column) expected[i] = 0xFFFFFFFF;
    }
    EXPECT_TRUE(testing::SameElements(canvas.Pixels(), expected));
  }
}

TEST_P(DrawingTest, FacesAreCulled) {
  // Clockwise on the screen.
  const Resource buffer = CreateVertices(device_, {{0, 0}, {kSize * 2, 0}, {0, kSize * 2}});
  const struct {
    int line;
    D3D12_CULL_MODE mode;
    // A clockwise triangle is a front face unless this is set, so it swaps which of the two modes
    // removes it.
    BOOL is_front_counter_clockwise;
    bool is_drawn;
  } kCases[] = {
      {__LINE__, D3D12_CULL_MODE_NONE, FALSE, true},
      {__LINE__, D3D12_CULL_MODE_BACK, FALSE, true},
      {__LINE__, D3D12_CULL_MODE_FRONT, FALSE, false},
      {__LINE__, D3D12_CULL_MODE_BACK, TRUE, false},
      {__LINE__, D3D12_CULL_MODE_FRONT, TRUE, true},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    ComPtr<ID3D12QueryHeap> queries;
    // There are four queries, of which only number 2 is used, so that a wrong index would show.
    const D3D12_QUERY_HEAP_DESC heap = {D3D12_QUERY_HEAP_TYPE_OCCLUSION, 4, 0};
    ASSERT_EQ(device_->CreateQueryHeap(&heap, IID_PPV_ARGS(&queries)), S_OK);
    // 77 marks words that nothing has written.
    const Resource result = device_.CreateBuffer(std::vector<uint64_t>(8, 77));
    Canvas canvas(device_, kSize, kSize);
    canvas.Draw({.vertex = vertex_shader_,
                 .pixel = color_shader_,
                 .vertex_count = 3,
                 .change =
                     [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                       description.RasterizerState.CullMode = test.mode;
                       description.RasterizerState.FrontCounterClockwise =
                           test.is_front_counter_clockwise;
                     },
                 .before =
                     [&](ID3D12GraphicsCommandList& list) {
                       list.BeginQuery(queries.Get(), D3D12_QUERY_TYPE_OCCLUSION, 2);
                     }});
    device_.Run([&](ID3D12GraphicsCommandList& list) {
      list.EndQuery(queries.Get(), D3D12_QUERY_TYPE_OCCLUSION, 2);
      // One result of eight bytes goes to offset 16, which is word 2.
      list.ResolveQueryData(queries.Get(), D3D12_QUERY_TYPE_OCCLUSION, 2, 1, result.Get(), 16);
    });
    uint64_t counts[8];
    std::memcpy(counts, device_.Download(result.Get()).data(), sizeof counts);
    // The triangle's legs are twice the canvas, so when drawn it covers every pixel, and the query
    // counts 10,000 samples.
    EXPECT_EQ(counts[2], test.is_drawn ? kSize * kSize : 0);
    EXPECT_EQ(counts[1], 77u);
    EXPECT_EQ(counts[3], 77u);
  }
}

TEST_P(DrawingTest, LinesAndPoints) {
  // Pixels in the order of their rows.
  const struct {
    int line;
    D3D12_PRIMITIVE_TOPOLOGY topology;
    std::vector<TestVertex> vertices;
    // Sorted by row, then column, and not by the way a line runs: the one from 6.5 to 2.5 starts
    // at 6 but is listed from 3.
    std::vector<Point> pixels;
  } kCases[] = {
      {__LINE__, D3D_PRIMITIVE_TOPOLOGY_POINTLIST, {{3.5f, 4.5f}, {7.2f, 5.9f}}, {{3, 4}, {7, 5}}},
      // The pixel where a line ends is left to the next one.
      {__LINE__,
       D3D_PRIMITIVE_TOPOLOGY_LINELIST,
       {{2.5f, 3.5f}, {6.5f, 3.5f}},
       {{2, 3}, {3, 3}, {4, 3}, {5, 3}}},
      {__LINE__,
       D3D_PRIMITIVE_TOPOLOGY_LINELIST,
       {{6.5f, 3.5f}, {2.5f, 3.5f}},
       {{3, 3}, {4, 3}, {5, 3}, {6, 3}}},
      {__LINE__,
       D3D_PRIMITIVE_TOPOLOGY_LINESTRIP,
       {{1.5f, 1.5f}, {4.5f, 4.5f}, {4.5f, 7.5f}},
       {{1, 1}, {2, 2}, {3, 3}, {4, 4}, {4, 5}, {4, 6}}},
      // It leaves the diamond of its first pixel, but not that of its last.
      {__LINE__,
       D3D_PRIMITIVE_TOPOLOGY_LINELIST,
       {{2.8f, 3.5f}, {5.8f, 3.5f}},
       {{2, 3}, {3, 3}, {4, 3}}},
      {__LINE__,
       D3D_PRIMITIVE_TOPOLOGY_LINELIST,
       {{8.5f, 90.5f}, {9.5f, 94.5f}},
       {{8, 90}, {8, 91}, {8, 92}, {9, 93}}},
      // Between two rows or columns it belongs to the first.
      {__LINE__,
       D3D_PRIMITIVE_TOPOLOGY_LINELIST,
       {{2, 3}, {6, 3}},
       {{2, 2}, {3, 2}, {4, 2}, {5, 2}}},
      {__LINE__, D3D_PRIMITIVE_TOPOLOGY_LINELIST, {{3, 2.5f}, {3, 5.5f}}, {{2, 2}, {2, 3}, {2, 4}}},
      // The lower corner is in the diamond, the upper one is not.
      {__LINE__, D3D_PRIMITIVE_TOPOLOGY_LINELIST, {{3.5f, 2}, {3.5f, 5}}, {{3, 1}, {3, 2}, {3, 3}}},
      {__LINE__,
       D3D_PRIMITIVE_TOPOLOGY_LINESTRIP,
       {{1, 3}, {3.5f, 3}, {6, 3}},
       {{1, 2}, {2, 2}, {3, 2}, {4, 2}, {5, 2}}},
  };
  // A copy, because the vertices get their colour here.
  for (auto test : kCases) {
    SCOPED_TRACE(test.line);
    for (TestVertex& vertex : test.vertices) vertex.value = {1, 1, 1, 1};
    const Resource buffer = CreateVertices(device_, test.vertices);
    Canvas canvas(device_, kSize, kSize);
    canvas.Draw({.vertex = vertex_shader_,
                 .pixel = color_shader_,
                 .topology = test.topology,
                 .vertex_count = static_cast<uint32_t>(test.vertices.size()),
                 .change = [&](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                   // The pipeline must be made for the kind of primitive that is drawn; line lists
                   // and strips share one type.
                   description.PrimitiveTopologyType =
                       test.topology == D3D_PRIMITIVE_TOPOLOGY_POINTLIST
                           ? D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT
                           : D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE;
                 }});
    std::vector<std::pair<int64_t, int64_t>> drawn;
    const std::vector<uint32_t> pixels = canvas.Pixels();
    for (uint32_t i = 0; i < pixels.size(); ++i) {
      if (pixels[i]) drawn.push_back({i % kSize, i / kSize});
    }
    std::vector<std::pair<int64_t, int64_t>> expected;
    for (const Point& pixel : test.pixels) expected.push_back({pixel.x, pixel.y});
    EXPECT_EQ(drawn, expected);
  }
}

TEST_P(DrawingTest, StripsWithCuts) {
  const auto vertex = [](float x, float y) { return TestVertex{x, y, 0, 1, {1, 1, 1, 1}}; };
  // Two squares; the third strip is too short for a triangle.
  const Resource buffer =
      CreateVertices(device_, {vertex(0, 0), vertex(10, 0), vertex(0, 10), vertex(10, 10),
                               vertex(20, 20), vertex(30, 20), vertex(20, 30), vertex(30, 30)});
  Canvas canvas(device_, kSize, kSize);
  canvas.Draw({.vertex = vertex_shader_,
               .pixel = color_shader_,
               .topology = D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP,
               .indices = {0, 1, 2, 3, 0xFFFF, 0, 7, 0xFFFF, 0xFFFF, 4, 5, 6, 7},
               // Both triangles of a square turn the same way.
               .change = [](D3D12_GRAPHICS_PIPELINE_STATE_DESC& description) {
                 // Without a cut value 0xFFFF would be an ordinary index, far beyond the eight
                 // vertices. Two cuts in a row leave an empty strip, which must draw nothing.
                 description.IBStripCutValue = D3D12_INDEX_BUFFER_STRIP_CUT_VALUE_0xFFFF;
                 // In a strip every second triangle has its corners the other way round and is
                 // turned back before culling, so neither half of a square may be missing.
                 description.RasterizerState.CullMode = D3D12_CULL_MODE_BACK;
               }});
  std::vector<uint32_t> expected(kSize * kSize);
  for (uint32_t i = 0; i < 100; ++i) {
    expected[i / 10 * kSize + i % 10] = 0xFFFFFFFF;
    expected[(i / 10 + 20) * kSize + i % 10 + 20] = 0xFFFFFFFF;
  }
  EXPECT_TRUE(testing::SameElements(canvas.Pixels(), expected));
}

TEST_P(DrawingTest, ComputeShaderWritesTexture) {
  ShaderWriter shader(ProgramType::kCompute);
  // 7 x 13 groups of this size make 112 x 104 threads. Those outside the 100 x 100 texels store
  // nothing, as Direct3D drops writes beyond a texture.
  shader.SetThreadGroup(16, 8, 1);
  const TypedBuffer<float> texture = shader.WritableTexture2D<float>("texture", 0);
  const UInt thread = shader.ThreadId();
  // Stored in eight bits, a coordinate divided by 255 comes back as itself: column 37 is the byte
  // 37.
  const Float place = ToFloat(thread("xy")) / 255.0f;
  texture.Store(thread("xy"), Join(place, Float(1.0f), Float(0.0f)));
  const Shader code = shader.Finish();

  const Resource texture_resource = device_.Create(TextureDescription(
      kSize, kSize, DXGI_FORMAT_R8G8B8A8_UNORM, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS));
  const D3D12_UNORDERED_ACCESS_VIEW_DESC view = {
      DXGI_FORMAT_R8G8B8A8_UNORM, D3D12_UAV_DIMENSION_TEXTURE2D, {}};
  device_->CreateUnorderedAccessView(texture_resource.Get(), nullptr, &view,
                                     device_.WritableView(0));
  // The last groups reach beyond the texture.
  device_.Dispatch(code, (kSize + 15) / 16, (kSize + 7) / 8);
  std::vector<uint8_t> expected;
  for (uint32_t i = 0; i < kSize * kSize; ++i) {
    const uint8_t texel[] = {static_cast<uint8_t>(i % kSize), static_cast<uint8_t>(i / kSize), 255,
                             0};
    expected.insert(expected.end(), std::begin(texel), std::end(texel));
  }
  EXPECT_EQ(device_.Download(texture_resource.Get()), expected);
}

INSTANTIATE_TEST_SUITE_P(Workers, DrawingTest, ::testing::Values(1, 0));

}  // namespace
}  // namespace orvane::graphics::d3d12
