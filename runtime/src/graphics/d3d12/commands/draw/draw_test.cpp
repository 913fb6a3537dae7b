// Single draws, from the ring to the pixels that they must give.
#include <gmock/gmock.h>
#include <orvane/ui/d3d12/d3d12_upload_buffer_pool.h>

#include <algorithm>
#include <random>

#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "graphics/primitives/testing/assemble.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/same_elements.h"

namespace orvane::graphics::d3d12 {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using xenos::CompareFunction;
using xenos::PrimitiveType;

// Texels hold alpha in the highest byte and red in the lowest.
constexpr uint32_t kBlack = 0xFF000000, kRed = 0xFF0000FF, kGreen = 0xFF00FF00;
constexpr cmd::Float4 kRedValue = {1, 0, 0, 1}, kGreenValue = {0, 1, 0, 1};
// Three corners describe a rectangle, which is why draws of a single box below have a count of 3.
constexpr auto kBoxes = PrimitiveType::kRectangleList;

// Tests add their draws to `scene` or a stream of their own, and compare what Finish returns with
// a picture computed by Paint.
class Draws : public ::testing::TestWithParam<BackendOptions> {
 protected:
  // Runs after each test, so a draw that fails is noticed even if the picture happens to be right.
  // Tests that provoke failures set the number beforehand.
  ~Draws() override { EXPECT_EQ(gpu.backend().failed_draws, expected_failures); }

  // Adds a resolve and a swap to the stream that it is given, so running it ends the frame.
  std::vector<uint32_t> Finish(cmd::Stream& stream) {
    gpu.Run(stream.Resolve(frame).Swap(frame));
    return gpu.arena().ReadTexels(frame);
  }
  static std::vector<uint32_t> Paint(const std::function<uint32_t(int x, int y)>& color) {
    std::vector<uint32_t> pixels;
    // Row by row from the top: i = 65 is x = 1, y = 1.
    for (int i = 0; i < 64 * 64; ++i) pixels.push_back(color(i % 64, i / 64));
    return pixels;
  }

  // `gpu` must be declared first, since the initializers of `frame` and `scene` take memory from
  // its arena.
  TestBackend gpu{GetParam()};
  const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
  cmd::Stream scene = BeginScene(gpu.arena());
  uint32_t expected_failures = 0;
};

TEST_P(Draws, ATriangleReachesThePresenter) {
  scene.DrawVertices(
      {{{-1, 1, 0, 1}, kRedValue}, {{1, 1, 0, 1}, kRedValue}, {{-1, 0, 0, 1}, kRedValue}});
  // The corners lie at pixels (0, 0), (64, 0) and (0, 32), so the slanted edge is x + 2y = 64. A
  // pixel is covered if its centre is inside, and (x + 0.5) + 2(y + 0.5) is x + 2y + 1.5.
  const auto expected = Paint([](int x, int y) { return x + 2 * y + 1.5 < 64 ? kRed : kBlack; });
  EXPECT_TRUE(testing::SameElements(Finish(scene), expected));
  EXPECT_TRUE(testing::SameElements(gpu.Presented().pixels, expected));
}

TEST_P(Draws, EveryKindOfPrimitiveCoversItsSquare) {
  // In clip space -0.5 and 0 are pixels 16 and 32 across, and 0.5 and 0 are pixels 16 and 32 down.
  // Each case must therefore fill x and y from 16 to 31, the square whose coordinates divided by
  // 16 give 1. The point sits in its middle, at pixel 24.
  const cmd::Vertex a = {{-0.5f, 0.5f, 0, 1}, kRedValue}, b = {{0, 0.5f, 0, 1}, kRedValue},
                    c = {{0, 0, 0, 1}, kRedValue}, d = {{-0.5f, 0, 0, 1}, kRedValue};
  const std::pair<PrimitiveType, std::vector<cmd::Vertex>> cases[] = {
      {PrimitiveType::kPointList, {{{-0.25f, 0.25f, 0, 1}, kRedValue}}},
      {PrimitiveType::kTriangleStrip, {a, b, d, c}},
      {PrimitiveType::kTriangleFan, {a, b, c, d}},
      {PrimitiveType::kRectangleList, {a, b, d}},
      {PrimitiveType::kQuadList, {a, b, c, d}}};
  for (const auto& [primitive, vertices] : cases) {
    for (const bool is_indexed : {false, true}) {
      std::vector<uint16_t> indices = {0, 1, 2, 3};
      // One index for each vertex: one for the point, three for the rectangle, four for the
      // others.
      indices.resize(vertices.size());
      cmd::Stream stream = BeginScene(gpu.arena()).Set(cmd::Points{16, 16});
      is_indexed ? stream.DrawIndexed(vertices, indices, primitive)
                 : stream.DrawVertices(vertices, primitive);
      EXPECT_EQ(Finish(stream),
                Paint([](int x, int y) { return x / 16 == 1 && y / 16 == 1 ? kRed : kBlack; }))
          << static_cast<int>(primitive) << " indexed " << is_indexed;
    }
  }
}

// Random indices of every kind, against a plain list of the vertices that they stand for.
TEST_P(Draws, IndicesPickTheirVertices) {
  using enum PrimitiveType;
  constexpr PrimitiveType kTypes[] = {kPointList,    kLineList,      kLineStrip,  kLineLoop,
                                      kTriangleList, kTriangleStrip, kTriangleFan};
  // Indexed by the number of corners less one, so that each type is compared with a list of
  // points, lines or triangles.
  constexpr PrimitiveType kListOf[] = {kPointList, kLineList, kTriangleList};
  // 20 is also the index of a real vertex, so it shows whether a reset index is treated as an
  // ordinary one where resets are off.
  constexpr uint32_t kResetIndices[] = {0xFFFF, 20};
  // A fixed seed gives the same rounds on each run, so a round that fails can be repeated.
  std::mt19937 random(1);
  const auto pick = [&](size_t count) { return static_cast<uint32_t>(random() % count); };
  const auto coordinate = [&] { return static_cast<float>(pick(1000)) / 500 - 1; };
  for (int round = 0; round < testing::Rounds(70, 1000); ++round) {
    const PrimitiveType type = kTypes[round % std::size(kTypes)];
    std::vector<cmd::Vertex> vertices(32);
    // With additive blending a pixel shows how many primitives cover it, so one that is missing or
    // drawn twice changes the picture.
    for (cmd::Vertex& vertex : vertices)
      vertex = {{coordinate(), coordinate(), 0, 1}, {0.1f, 0, 0, 0}};  // which adds up
    // The offset 0xFFFFFC is -4 in 24 bits: index 20 becomes 16. The lower bound is 0 to 7 and the
    // upper 24 to 31, so each index that is picked stays among the 32 vertices.
    const cmd::IndexRange range = {pick(2) ? 3u : 0xFFFFFCu, pick(8), 31 - pick(8)};
    const cmd::Rasterizer resetting = {.reset_index = kResetIndices[pick(2)]};
    const bool has_resets = pick(2);
    // Plain lists of points, lines and triangles are expected to ignore resets and read the index
    // like any other.
    const bool can_reset = type != kPointList && type != kLineList && type != kTriangleList;

    std::vector<uint32_t> indices(pick(16)), picked;
    for (uint32_t& index : indices) {
      index = pick(5) ? 4 + pick(24) : kResetIndices[pick(2)];
      // The reset value is compared with the index as stored, before the offset, the wrap to 24
      // bits and the clamp. With an offset of 3, 0xFFFF becomes 0x10002 and is clamped to the
      // upper bound.
      picked.push_back(has_resets && can_reset && index == resetting.reset_index
                           ? kCut
                           : std::clamp((index + range.offset) & 0xFFFFFF, range.min, range.max));
    }
    std::vector<cmd::Vertex> list;
    size_t corners = 1;
    // Primitives of one type all have the same number of corners, so the last one tells it. If
    // there are none, the list is empty and nothing is drawn.
    for (const Vertices& primitive : Assemble(type, picked)) {
      corners = primitive.size();
      for (const uint32_t vertex : primitive) list.push_back(vertices[vertex]);
    }

    const cmd::Blend add = {.source = xenos::BlendFactor::kOne, .dest = xenos::BlendFactor::kOne};
    scene = BeginScene(gpu.arena()).Set(add);
    if (!list.empty()) scene.DrawVertices(list, kListOf[corners - 1]);
    const std::vector<uint32_t> expected = Finish(scene);

    // Indices of 32 bits are tried in four byte orders and those of 16 bits in two. Each value
    // that occurs fits into 16 bits.
    const cmd::IndexBuffer buffer =
        pick(2)
            ? gpu.arena().PutIndices32(indices, xenos::Endian{pick(4)})
            : gpu.arena().PutIndices16({indices.begin(), indices.end()}, xenos::Endian{pick(2)});
    scene = BeginScene(gpu.arena())
                .Set(add)
                .Set(gpu.arena().PutVertices(vertices))
                .Set(range)
                .Set(has_resets ? resetting : cmd::Rasterizer{})
                .Draw({.primitive = type, .indices = buffer});
    // Stops at the first round that differs, and prints its number.
    ASSERT_EQ(Finish(scene), expected) << round;
  }
}

TEST_P(Draws, PatchesAreTessellatedInEveryMode) {
  using namespace ucode;
  using xenos::TessellationMode;
  // The domain fills the upper right quarter, with a texture and a constant of the vertex stage.
  const cmd::Words domain_shader =
      Program({Alloc(AllocKind::kPosition), Exec({Move(Position("xy01"), R(0, "yz"))}),
               Exec({TextureFetch(R(1), R(0, "yz"), 1, {.use_computed_lod = false})}),
               Alloc(AllocKind::kInterpolators),
               ExecEnd({Alu(Vector(AluVectorOpcode::kMul, Interpolator(0), R(1), C(0)))})});
  // One factor for each edge of the quad, as floats in an index buffer. Only the adaptive draw
  // reads them; the other modes take their level from the registers.
  const cmd::IndexBuffer factors =
      gpu.arena().PutIndices32(std::vector(4, std::bit_cast<uint32_t>(2.0f)));
  for (const auto mode :
       {TessellationMode::kDiscrete, TessellationMode::kContinuous, TessellationMode::kAdaptive}) {
    cmd::Stream stream =
        BeginScene(gpu.arena())
            .LoadShader(ShaderType::kVertex, domain_shader)
            .Set(gpu.arena().PutTexture({}, std::vector{0xFFFFFFFFu}), 1)
            .SetConstants(ShaderType::kVertex, 0, {kGreenValue})
            .Set(cmd::Tessellation{mode, 0, 3})
            .Draw(mode == TessellationMode::kAdaptive
                      ? cmd::DrawCall{.primitive = PrimitiveType::kQuadPatch, .indices = factors}
                      : cmd::DrawCall{PrimitiveType::kQuadPatch, 1});
    // The domain runs from 0 to 1 in clip space, which is pixels 32 to 63 across and 0 to 31 down.
    // The white texture times the constant gives green.
    EXPECT_EQ(Finish(stream),
              Paint([](int x, int y) { return x >= 32 && y < 32 ? kGreen : kBlack; }))
        << static_cast<int>(mode);
  }
}

TEST_P(Draws, TrianglePatchesAreTessellatedInEveryMode) {
  using namespace ucode;
  using xenos::TessellationMode;
  // Two of the three weights span the lower left half of the upper right quarter.
  const cmd::Words domain_shader =
      Program({Alloc(AllocKind::kPosition), Exec({Move(Position("xy01"), R(0, "xy"))}),
               Alloc(AllocKind::kInterpolators), ExecEnd({Move(Interpolator(0), C(0))})});
  // A triangle has three edges, hence three factors.
  const cmd::IndexBuffer factors =
      gpu.arena().PutIndices32(std::vector(3, std::bit_cast<uint32_t>(2.0f)));
  for (const auto mode :
       {TessellationMode::kDiscrete, TessellationMode::kContinuous, TessellationMode::kAdaptive}) {
    // Indexed by whether the mode is adaptive: the second draw brings its factors along.
    const cmd::DrawCall draws[] = {
        {PrimitiveType::kTrianglePatch, 1},
        {.primitive = PrimitiveType::kTrianglePatch, .indices = factors}};
    cmd::Stream stream = BeginScene(gpu.arena())
                             .LoadShader(ShaderType::kVertex, domain_shader)
                             .SetConstants(ShaderType::kVertex, 0, {kGreenValue})
                             .Set(cmd::Viewport{-0.25f, 0, 64, 64})  // No centre on the diagonal.
                             .Set(cmd::Tessellation{mode, 0, 3})
                             .Draw(draws[mode == TessellationMode::kAdaptive]);
    // The viewport is moved left by a quarter of a pixel, which takes the diagonal off the pixel
    // centres. At y = 10 the centre of x = 42 lies a quarter pixel beyond the edge and stays
    // black, while x = 41 is covered.
    EXPECT_EQ(Finish(stream),
              Paint([](int x, int y) { return x >= 32 && y < 32 && x - 32 < y ? kGreen : kBlack; }))
        << static_cast<int>(mode);
  }
}

TEST_P(Draws, ExportedVerticesAreDrawnWithoutComingBack) {
  // With readback off the exported words do not return to guest memory, so the last draw has to
  // find them in the GPU's copy.
  gpu.Configure("readback_memexport", "false");
  // Their values are the words of a green box, which is bound before they are there.
  std::vector<cmd::Vertex> carriers;
  // Each corner takes two points, one for its position and one for its value. They lie at -2,
  // outside the view, so their shaders run without leaving pixels.
  for (const cmd::Vertex& corner : Box({0, 0, 32, 64}, kGreenValue)) {
    carriers.push_back({{-2, -2, 0, 1}, corner.position});
    carriers.push_back({{-2, -2, 0, 1}, corner.value});
  }
  const cmd::VertexBuffer box = {gpu.arena().Allocate(4096, 4096), 3 * sizeof(cmd::Vertex)};
  // This draw reads the box while it is still unwritten, so the range is already in use when the
  // export changes it.
  scene.Set(box).Draw({kBoxes, 3}).LoadShader(ShaderType::kVertex, ExportingVertexShader());
  // Six elements of four floats fill 96 bytes, which is three vertices of eight floats.
  SetExportStream(scene, 0, box.address, 6)
      .DrawVertices(carriers, PrimitiveType::kPointList)
      .LoadShader(ShaderType::kVertex, cmd::PlainVertexShader())
      .Set(box)
      .Draw({kBoxes, 3});
  EXPECT_EQ(Finish(scene), Paint([](int x, int) { return x < 32 ? kGreen : kBlack; }));
}

TEST_P(Draws, TexturesOfBothStagesMeetTheirConstants) {
  using namespace ucode;
  // The stages use different texture slots and constants, 3 and 200 here against 5 and 3 below, so
  // mixing up their bindings would show.
  const cmd::Words vertex_shader =
      Program({Exec({VertexFetch(R(1), R(0, "x"), cmd::kDefaultVertexSlot, {.stride = 8}),
                     TextureFetch(R(2), R(1, "xy"), 3, {.use_computed_lod = false})}),
               Alloc(AllocKind::kPosition), Exec({Move(Position(), R(1))}),
               Alloc(AllocKind::kInterpolators),
               ExecEnd({Alu(Vector(AluVectorOpcode::kMul, Interpolator(0), R(2), C(200)))})});
  const cmd::Words pixel_shader =
      Program({Exec({TextureFetch(R(1), R(0, "xy"), 5),
                     Alu(Vector(AluVectorOpcode::kMul, R(1), R(1), C(3)))}),
               Alloc(AllocKind::kInterpolators),
               ExecEnd({Alu(Vector(AluVectorOpcode::kAdd, Color(0), R(1), R(0)))})});
  scene.LoadShaders(vertex_shader, pixel_shader)
      .Set(gpu.arena().PutTexture({}, std::vector<uint32_t>{0x11223344}), 3)
      .Set(gpu.arena().PutTexture({}, std::vector<uint32_t>{0x55667788}), 5)
      .SetConstants(ShaderType::kVertex, 200, {{1, 0, 1, 0}})
      .SetConstants(ShaderType::kPixel, 3, {{0, 1, 0, 1}})
      .DrawVertices(Box({0, 0, 32, 64}, {}), kBoxes)
      .SetConstants(ShaderType::kVertex, 200, {{0, 1, 0, 0}})
      .SetConstants(ShaderType::kPixel, 3, {{1, 0, 0, 0}})
      .DrawVertices(Box({32, 0, 64, 64}, {}), kBoxes);
  // On the left the vertex stage keeps red 0x44 and blue 0x22 of its texel, and the pixel stage
  // adds green 0x77 and alpha 0x55 of its own, which gives 0x55227744. On the right it is green
  // 0x33 and red 0x88. The constants change between the draws while the shaders and textures stay.
  EXPECT_EQ(Finish(scene), Paint([](int x, int) { return x < 32 ? 0x55227744 : 0x00003388; }));
}

TEST_P(Draws, PixelShadersReadVertexBuffersToo) {
  using namespace ucode;
  constexpr uint32_t kSlot = 7;
  // Alone in its page, which no other request brings along.
  const cmd::VertexBuffer colors = {gpu.arena().Allocate(4096, 4096), 2 * sizeof(cmd::Float4)};
  // The value of each box is the index that the pixel shader fetches with: 0 on the left and 1 on
  // the right.
  scene
      .LoadShader(ShaderType::kPixel,
                  Program({Exec({VertexFetch(R(0), R(0, "x"), kSlot)}),
                           Alloc(AllocKind::kInterpolators), ExecEnd({Move(Color(0), R(0))})}))
      .Set(colors, kSlot)
      .DrawVertices(Box({0, 0, 32, 64}, {0}), kBoxes)
      .DrawVertices(Box({32, 0, 64, 64}, {1}), kBoxes);
  // The second pass runs the same commands over swapped colors. The draws must pick up the new
  // contents though the fetch constant has the same value as before.
  for (const auto& values : {std::array{kRedValue, kGreenValue}, {kGreenValue, kRedValue}}) {
    gpu.arena().Write(colors.address, std::as_bytes(std::span(values)), colors.endian);
    const auto color = [&](size_t i) { return values[i] == kRedValue ? kRed : kGreen; };
    EXPECT_EQ(Finish(scene), Paint([&](int x, int) { return color(x / 32); }));
  }
}

TEST_P(Draws, PixelShadersNeedNoVertexBufferForAFetchThatTheyNeverReach) {
  using namespace ucode;
  constexpr uint32_t kUnreached = 7, kReached = 40;
  // Opened before the draws, so that it catches the warnings that they give.
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kWarn);
  const auto put_color = [&](const cmd::Float4& color) {
    const cmd::VertexBuffer buffer = {gpu.arena().Allocate(4096, 4096), sizeof(color)};
    gpu.arena().Write(buffer.address, std::as_bytes(std::span(color)), buffer.endian);
    return buffer;
  };
  scene
      .LoadShader(ShaderType::kPixel,
                  Program({Exec({VertexFetch(R(1), R(0, "x"), kReached)}),
                           Exec({VertexFetch(R(1), R(0, "x"), kUnreached)}).IfBool(0, true),
                           Alloc(AllocKind::kInterpolators), ExecEnd({Move(Color(0), R(1))})}))
      .Set(put_color(kRedValue), kReached);
  using Type = xenos::FetchConstantType;
  int32_t row = 0;
  // Four constants that no fetch could use: three of a wrong type, and one whose 96 bytes run past
  // 0x20000000. Each draws a row one pixel high, which must come out red because bool 0 keeps the
  // shader from the fetch.
  for (const cmd::VertexBuffer& unset : {cmd::VertexBuffer{.type = Type::kInvalidTexture},
                                         {.type = Type::kTexture},
                                         {.type = Type::kInvalidVertex},
                                         {.address = 0x1FFFFFF0, .size = 96}}) {
    scene.Set(unset, kUnreached).DrawVertices(Box({0, row, 64, row + 1}, {}), kBoxes);
    ++row;
  }
  // Now the slot is valid and bool 0 is set, so the fetch is reached and its green replaces the
  // red.
  scene.Set(put_color(kGreenValue), kUnreached)
      .SetBools(0, 1)
      .DrawVertices(Box({0, row, 64, row + 1}, {}), kBoxes);
  EXPECT_EQ(Finish(scene), Paint([&](int, int y) {
              return y < row ? kRed : y == row ? kGreen : kBlack;
            }));
  // Four bad constants in the same slot give a single line.
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("Vertex fetch constant 7"))) << "and only once";
}

TEST_P(Draws, BothStagesMaySampleEverySlotInSeveralWays) {
  using namespace ucode;
  // Each slot adds one bit, in three parts per stage that have samplers of their own. The last
  // slot holds the vertices.
  std::vector<ControlFlow> sum = {Exec({Move(R(2), C(1))})};
  // The texel of slot n has just bit n set, so a slot that is missing or read twice leaves a trace
  // in the sum.
  for (uint32_t slot = 0; slot < 31; ++slot) {
    scene.Set(gpu.arena().PutTexture({}, std::vector{1u << slot}), slot);
    // The three filters make three samplers for each slot. With a single texel they return the
    // same value, so the sum does not depend on the filter.
    for (const auto filter :
         {TextureFilter::kPoint, TextureFilter::kLinear, TextureFilter::kUseFetchConst}) {
      sum.push_back(Exec(
          {TextureFetch(R(3), R(2, "xy"), slot, {.mag_filter = filter, .use_computed_lod = false}),
           Alu(Vector(AluVectorOpcode::kMad, R(2), R(3), C(0), R(2)))}));
    }
  }
  // Both stages start with the same sum. The vertex stage hands on its result, and the pixel stage
  // adds its own.
  std::vector<ControlFlow> vertex = sum, pixel = sum;
  vertex.insert(vertex.end(),
                {Exec({VertexFetch(R(1), R(0, "x"), cmd::kDefaultVertexSlot, {.stride = 8})}),
                 Alloc(AllocKind::kPosition), Exec({Move(Position(), R(1))}),
                 Alloc(AllocKind::kInterpolators), ExecEnd({Move(Interpolator(0), R(2))})});
  pixel.insert(pixel.end(), {Alloc(AllocKind::kInterpolators),
                             ExecEnd({Alu(Vector(AluVectorOpcode::kAdd, Color(0), R(2), R(0)))})});
  // Each texel is added three times in each stage, six times in all, so a sixth of it each time
  // makes it whole again.
  constexpr float kPart = 1.0f / 6;
  scene.LoadShaders(Program(vertex), Program(pixel))
      .SetConstants(ShaderType::kVertex, 0, {{kPart, kPart, kPart, kPart}, {}})
      .SetConstants(ShaderType::kPixel, 0, {{kPart, kPart, kPart, kPart}, {}})
      .DrawVertices(Box({0, 0, 64, 64}, {}), kBoxes);
  // Bits 0 to 30 are set, one for each of the 31 slots.
  EXPECT_TRUE(testing::AllElementsAre(Finish(scene), 0x7FFFFFFF));
}

TEST_P(Draws, VerticesRewrittenInPlaceAreDrawnInTheSameFrameAndTheNext) {
  const cmd::VertexBuffer vertices = gpu.arena().PutVertices(Box({0, 0, 64, 64}, kRedValue));
  const auto rewrite = [&](const std::vector<cmd::Vertex>& box) {
    gpu.arena().Write(vertices.address, std::as_bytes(std::span(box)), vertices.endian);
  };
  // There is no swap here, so the next draw belongs to the same frame.
  gpu.Run(scene.Set(vertices).Draw({kBoxes, 3}));
  rewrite(Box({0, 0, 32, 64}, kGreenValue));
  // The new stream sets no vertex buffer, so no register tells that the vertices have changed. The
  // right half still shows the red of the first draw.
  EXPECT_EQ(Finish(gpu.NewStream().Draw({kBoxes, 3})),
            Paint([](int x, int) { return x < 32 ? kGreen : kRed; }));
  rewrite(Box({0, 0, 64, 64}, kGreenValue));
  EXPECT_EQ(Finish(gpu.NewStream().Draw({kBoxes, 3}))[0], kGreen);
}

// Nothing here waits for the device, so a page that is reused too early shows a later frame's draw.
TEST_P(Draws, FramesInFlightKeepTheirConstants) {
  gpu.Configure("readback_resolve", "none");
  gpu.Run(scene);
  // Each of these draws takes 768 bytes of fetch constants, so a frame fills a page of 2 MiB.
  constexpr int kEmptyDraws = 3000;
  // Four bands of 16 rows, one in each frame: red at 0 and 32, green at 16 and 48.
  for (int row = 0; row < 64; row += 16) {
    cmd::Stream stream = gpu.NewStream();
    stream.DrawVertices(Box({0, row, 64, row + 16}, row % 32 ? kGreenValue : kRedValue), kBoxes);
    // These boxes are empty and leave no pixels, but each sets its vertex buffer and so needs new
    // fetch constants. 3000 times 768 bytes is 2,304,000, more than the 2,097,152 of a page.
    for (int i = 0; i < kEmptyDraws; ++i) stream.DrawVertices(Box({}, kRedValue), kBoxes);
    gpu.Run(stream.Swap(frame));
  }
  // Readback is turned on again for the last frame alone, as ReadTexels needs the pixels in guest
  // memory.
  gpu.Configure("readback_resolve", "full");
  cmd::Stream last = gpu.NewStream();
  EXPECT_EQ(Finish(last), Paint([](int, int y) { return y & 16 ? kGreen : kRed; }));
}

TEST_P(Draws, TheDepthRangeFollowsTheDepthFormatWithinASubmission) {
  // Without readback nothing has to wait between the two draws, so both can share a submission.
  gpu.Configure("readback_resolve", "none");
  const auto draw = [&](uint32_t base, DepthRenderTargetFormat format) {
    scene.Set(cmd::DepthTarget{base, format})
        .DrawVertices(Box({0, 0, 64, 64}, kRedValue, 0.25f), kBoxes);
  };
  scene.Set(cmd::DepthStencil{.depth = CompareFunction::kAlways});
  // The depth is the same for both formats, and the bases are apart so that neither draw disturbs
  // the other. If the range of the first stayed in force, the second would store a wrong depth.
  draw(100, DepthRenderTargetFormat::kD24S8);
  draw(200, DepthRenderTargetFormat::kD24FS8);
  gpu.Run(scene);

  gpu.Configure("readback_resolve", "full");
  gpu.Run(gpu.NewStream().Resolve(frame, {.source = cmd::Copy::kDepth}));
  // The shift drops the stencil byte. The depth 0.25 is stored with the exponent 15 - 2 = 13, or
  // 0xD, in the top four bits and an empty mantissa.
  EXPECT_EQ(gpu.arena().ReadTexels(frame)[0] >> 8, 0xD00000u) << "2^-2, with a bias of 15";
}

TEST_P(Draws, StencilAndBlendConstantsApply) {
  constexpr cmd::StencilFace kMark = {.pass = xenos::StencilOp::kReplace, .reference = 7};
  // The first box writes 7 to the stencil of its 16 columns. The second covers the whole frame but
  // passes only where the stencil is not 7, and the scissor limits it to the top 8 rows. Its white
  // is multiplied by the blend constant and becomes green.
  scene.Set(cmd::DepthStencil{.stencil = kMark})
      .DrawVertices(Box({0, 0, 16, 64}, kRedValue), kBoxes)
      .Set(cmd::DepthStencil{.stencil = {{.function = CompareFunction::kNotEqual, .reference = 7}}})
      .Set(cmd::Blend{.source = xenos::BlendFactor::kConstantColor})
      .Set(cmd::BlendConstant{kGreenValue})
      .Set(cmd::Scissor{{0, 0, 64, 8}})
      .DrawVertices(Box({0, 0, 64, 64}, {1, 1, 1, 1}), kBoxes)
      .Set(cmd::Scissor{});
  EXPECT_EQ(Finish(scene), Paint([](int x, int y) {
              return x < 16 ? kRed : y < 8 ? kGreen : kBlack;
            }));
}

TEST_P(Draws, TheBlendConstantHasAnAlphaOfItsOwn) {
  using enum xenos::BlendFactor;
  // The blend constant is green with an alpha of 0.2, or 0x33. White times that alpha gives 0x33
  // in each channel. Adding red times 0.8 brings red and alpha back to 0xFF. With the constant's
  // color as the source factor, green is full and red keeps just its 0.8, or 0xCC.
  const struct {
    xenos::BlendFactor source, dest;
    uint32_t color;  // of white on red
  } cases[] = {{kConstantAlpha, kZero, 0x33333333},
               {kConstantAlpha, kOneMinusConstantAlpha, 0xFF3333FF},
               {kConstantColor, kOneMinusConstantAlpha, 0xFF00FFCC}};
  scene.DrawVertices(Box({0, 0, 64, 64}, kRedValue), kBoxes)
      .Set(cmd::BlendConstant{{0, 1, 0, 0.2f}});
  int32_t row = 0;
  for (const auto& test : cases) {
    scene.Set(cmd::Blend{.source = test.source, .dest = test.dest})
        .DrawVertices(Box({0, row, 64, row + 1}, {1, 1, 1, 1}), kBoxes);
    ++row;
  }
  // Rows below the cases keep the red background.
  const auto expected = Paint([&](int, int y) {
    return static_cast<size_t>(y) < std::size(cases) ? cases[y].color : kRed;
  });
  EXPECT_TRUE(testing::SameElements(Finish(scene), expected));
}

TEST_P(Draws, BadVertexBuffersFailOnlyTheirDraw) {
  using Type = xenos::FetchConstantType;
  testing::CapturedLog log(log::gpu_category(), LogLevel::kWarn);
  cmd::VertexBuffer vertices = gpu.arena().PutVertices(Box({0, 0, 64, 64}, kRedValue));
  // The 96 bytes run past 0x20000000, so the request for them has to fail.
  scene.Set(cmd::VertexBuffer{.address = 0x1FFFFFF0, .size = 96}).Draw({kBoxes, 3});
  // The address is good here and the type alone is wrong, which gives a different message for each
  // type.
  for (const Type type : {Type::kTexture, Type::kInvalidVertex}) {
    vertices.type = type;
    scene.Set(vertices).Draw({kBoxes, 3});
  }
  EXPECT_EQ(Finish(scene)[0], kBlack);
  // One draw with the bad address and two with bad types; the destructor compares this with the
  // count of the backend.
  expected_failures = 3;
  for (const char* text : {"Failed to request vertex buffer at 0x1FFFFFF0 (size 96)",
                           "is completely invalid!", "has \"invalid\" type!"}) {
    EXPECT_THAT(log.lines(), ::testing::Contains(HasSubstr(text)));
  }
  // The constant set last, of the type kInvalidVertex, is still in the registers. With the setting
  // on, the same draw must succeed.
  gpu.Configure("gpu_allow_invalid_fetch_constants", "true");
  EXPECT_EQ(Finish(gpu.NewStream().Draw({kBoxes, 3}))[0], kRed);
}

TEST_P(Draws, OnlyWhatAShaderReadsIsUploadedAgain) {
  using namespace ucode;
  // How far the constant pool has moved from each draw to the next, in its smallest steps.
  std::vector<uint64_t> steps;
  uint64_t last = 0;
  // The scene runs before the hook is set, so its own draws are not measured.
  gpu.Run(scene);
  gpu.backend().after_draw = [&] {
    // The probe takes one step of 256 bytes itself, hence the 1 subtracted below. The first draw
    // has nothing to compare with and records no step.
    const uint64_t place = gpu.backend()
                               .GetConstantBufferPool()
                               .Request(gpu.backend().GetCurrentFrame(), 256, 256)
                               .gpu_address /
                           256;
    if (last) steps.push_back(place - last - 1);
    last = place;
  };
  const cmd::DrawCall draw = {kBoxes, 3};
  gpu.Run(gpu.NewStream()
              .LoadShader(ShaderType::kPixel, Program({Alloc(AllocKind::kInterpolators),
                                                       ExecEnd({Move(Color(0), C(64))})}))
              .DrawVertices(Box({0, 0, 8, 8}, {}), kBoxes)
              .Draw(draw)
              .SetConstants(ShaderType::kVertex, 64, {{}})
              .SetConstants(ShaderType::kPixel, 62, {{}, {}})
              .SetConstants(ShaderType::kPixel, 65, {{}})
              .Draw(draw)
              .SetConstants(ShaderType::kPixel, 63, {{}, {}})
              .Draw(draw)
              .SetBools(0, 1)
              .Draw(draw)
              .SetRegisters(reg::SHADER_CONSTANT_511_W, {0, 0})
              .Draw(draw)
              .SetFloats(reg::RB_ALPHA_REF, {0.5f})
              .Draw(draw));
  // An unchanged draw takes nothing, and neither do writes to constants that the shaders do not
  // read: vertex 64, and pixel 62, 63 and 65. Writing pixel constant 64 takes one step, and so do
  // the bools. The write at 511_W runs on into the first fetch constant, whose buffer of 768 bytes
  // takes three. The alpha reference changes the system constants, which take two.
  EXPECT_THAT(steps, ElementsAre(0, 0, 1, 1, 3, 2));
}

// Runs each test once for each set of options, which reaches the backend through GetParam.
INSTANTIATE_TEST_SUITE_P(, Draws, ::testing::ValuesIn(AllBackends()));

}  // namespace
}  // namespace orvane::graphics::d3d12
