// Whole scenes must not depend on how they are bound, when their pipelines are made, how late the
// device is, or what the backend remembers from draw to draw.
#include <gmock/gmock.h>

#include <random>

#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "graphics/d3d12/services/command_list_state.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

using namespace ucode;  // NOLINT: the programs read better.
using V = AluVectorOpcode;
using xenos::CompareFunction;
using xenos::PrimitiveType;
using Frames = std::vector<std::vector<uint32_t>>;

std::vector<uint32_t> Noise(size_t count, std::mt19937& random) {
  std::vector<uint32_t> words(count);
  std::ranges::generate(words, std::ref(random));
  return words;
}

size_t CountColors(const std::vector<uint32_t>& pixels) {
  return std::set(pixels.begin(), pixels.end()).size();
}

// One draw for each pixel, each with another sampler and other textures than the one before.
void AddMosaic(cmd::Stream& stream, cmd::Arena& arena, std::mt19937& random) {
  std::vector<Instruction> code;
  for (uint32_t slot = 1; slot <= 3; ++slot)
    code.push_back(TextureFetch(R(slot), R(0, "xyz"), slot, {.dimension = TextureDimension::k3D}));
  code.push_back(Alu(Vector(V::kMad, R(1), R(2), R(3), R(1))));
  stream.LoadShader(ShaderType::kPixel,
                    Program({Exec(code), Alloc(AllocKind::kInterpolators),
                             ExecEnd({Alu(Vector(V::kMul, Color(0), R(1), C(7)))})}));

  cmd::Texture volumes[2];
  for (cmd::Texture& volume : volumes) {
    volume =
        arena.PutTexture({.width = 4, .height = 4, .dimension = TextureDimension::k3D, .depth = 4},
                         Noise(64, random));
  }
  stream.Set(volumes[0], 2).Set(volumes[1], 3);
  for (uint32_t i = 0; i < 64 * 64; ++i) {
    cmd::Texture texture = volumes[i % 2];
    constexpr uint32_t kHostClamps[] = {0, 1, 2, 3, 6};
    uint32_t number = i;
    const auto digit = [&](uint32_t base) { return std::exchange(number, number / base) % base; };
    for (xenos::ClampMode& clamp : texture.clamp) clamp = xenos::ClampMode{kHostClamps[digit(5)]};
    for (auto* filter : {&texture.mag_filter, &texture.min_filter, &texture.mip_filter})
      *filter = TextureFilter{digit(2)};
    texture.border_color = digit(4);
    const auto x = static_cast<int32_t>(i % 64), y = static_cast<int32_t>(i / 64);
    stream.Set(texture, 1)
        .SetConstants(ShaderType::kPixel, 7, {{0.5f, static_cast<float>(x) / 128, 0.5f, 0.5f}})
        .DrawVertices(Box({x, y, x + 1, y + 1}, {1.3f, -0.4f, 1.7f, 0}),
                      PrimitiveType::kRectangleList);
  }
}

// Every way to a triangle, with depth and blending, sampling what an earlier frame has resolved.
void AddShapes(cmd::Stream& stream, const cmd::Texture& earlier, std::mt19937& random) {
  std::uniform_real_distribution<float> unit;
  const auto vertices = [&](size_t count) {
    std::vector<cmd::Vertex> list(count);
    for (cmd::Vertex& vertex : list) {
      vertex = {{unit(random) * 2 - 1, unit(random) * 2 - 1, unit(random), 1},
                {unit(random), unit(random), unit(random), unit(random)}};
    }
    return list;
  };
  stream.Set(cmd::DepthStencil{.depth = CompareFunction::kLess})
      .Set(cmd::Points{5, 3})
      .DrawVertices(vertices(8), PrimitiveType::kPointList)
      .DrawVertices(vertices(5), PrimitiveType::kLineLoop)
      .DrawVertices(vertices(8), PrimitiveType::kQuadList)
      .LoadShader(ShaderType::kPixel, cmd::TexturePixelShader(4))
      .Set(earlier, 4)
      .Set(cmd::Blend{.source = xenos::BlendFactor::kSrcColor,
                      .dest = xenos::BlendFactor::kOneMinusSrcAlpha})
      .DrawIndexed(vertices(6), {5, 1, 3, 0, 2}, PrimitiveType::kTriangleFan)
      .DrawIndexed(vertices(6), {0, 1, 2, 3, 4, 5});
}

// Nothing is read back, so that several frames are in flight; the second mosaic needs new pages
// while the device has yet to read those of the first.
Frames RunScenes(TestBackend& gpu) {
  cmd::Arena& arena = gpu.arena();
  std::mt19937 random(7);
  std::vector<cmd::Texture> frames;
  gpu.Configure("readback_resolve", "none");
  for (uint32_t number = 0; number < 7; ++number) {
    cmd::Stream stream = BeginScene(arena, {.samples = xenos::MsaaSamples{number % 3}});
    number < 2 ? AddMosaic(stream, arena, random) : AddShapes(stream, frames.back(), random);
    frames.push_back(arena.Allocate({.width = 64, .height = 64}));
    gpu.Run(stream.Resolve(frames.back()));
    if (number == 4) gpu.graphics().ClearCaches();
    gpu.OnGpuThread([] {});
    gpu.Run(gpu.NewStream().Swap(frames.back()));
  }
  Frames pictures;
  for (const cmd::Texture& frame : frames) {
    gpu.Run(gpu.NewStream().Swap(frame));
    pictures.push_back(gpu.Presented().pixels);
  }
  return pictures;
}

Frames RunSettledScenes(const BackendOptions& options) {
  TestBackend gpu(options);
  if (options.pipeline_creation != BackendOptions::Creation::kAtOnce) {
    RunScenes(gpu);
    gpu.Settle();
  }
  std::set<ID3D12DescriptorHeap*> view_heaps, sampler_heaps;
  gpu.backend().after_draw = [&] {
    if (gpu.backend().GetCurrentFrame() % 14 != 1) return;  // The first mosaic of a run.
    view_heaps.insert(gpu.backend().list_state().view_heap());
    if (auto* const heap = gpu.backend().list_state().sampler_heap()) sampler_heaps.insert(heap);
  };
  const Frames frames = RunScenes(gpu);
  EXPECT_EQ(gpu.backend().failed_draws, 0u);
  EXPECT_GT(sampler_heaps.size(), 1u);
  EXPECT_EQ(view_heaps.size() > 1, !options.bindless);
  return frames;
}

class Scenes : public ::testing::TestWithParam<BackendOptions> {};

TEST_P(Scenes, GiveTheSameBytesHoweverTheyAreRun) {
  using Creation = BackendOptions::Creation;
  BackendOptions options = GetParam();
  const Frames expected = RunSettledScenes(options);
  for (const auto& frame : expected) EXPECT_GT(CountColors(frame), 200u);

  // The first three vary everything once; the rest are the other combinations.
  const std::tuple<bool, Creation, bool> ways[] = {{false, Creation::kInBackground, true},
                                                   {true, Creation::kAwaitedAtSubmission, false},
                                                   {false, Creation::kAtOnce, true},
                                                   {true, Creation::kInBackground, true},
                                                   {true, Creation::kAwaitedAtSubmission, true},
                                                   {false, Creation::kAwaitedAtSubmission, true},
                                                   {true, Creation::kAtOnce, false},
                                                   {false, Creation::kAtOnce, false},
                                                   {true, Creation::kInBackground, false},
                                                   {false, Creation::kInBackground, false},
                                                   {false, Creation::kAwaitedAtSubmission, false}};
  for (int i = 0; i < testing::Rounds(2, std::size(ways)); ++i) {
    std::tie(options.bindless, options.pipeline_creation, options.is_strict) = ways[i];
    const Frames frames = RunSettledScenes(options);
    for (size_t frame = 0; frame < frames.size(); ++frame)
      EXPECT_TRUE(frames[frame] == expected[frame]) << options << ", frame " << frame;
  }
}

INSTANTIATE_TEST_SUITE_P(, Scenes,
                         ::testing::Values(BackendOptions{}, BackendOptions{.interlock = true},
                                           BackendOptions{.scale_x = 2, .scale_y = 2},
                                           BackendOptions{
                                               .interlock = true, .scale_x = 2, .scale_y = 2}));

// Changes one thing at a time, so that what is not invalidated by it shows.
class RandomCommands {
 public:
  explicit RandomCommands(cmd::Arena& arena) : arena_(arena) {
    for (cmd::Texture& texture : textures_)
      texture = arena.PutTexture({.width = 8, .height = 8}, Noise(64, random_));
    for (cmd::VertexBuffer& buffer : buffers_)
      buffer = arena.PutVertices(std::vector<cmd::Vertex>(128));
  }

  // Of what the draws read through the same addresses as before.
  void RewriteVertices() {
    std::vector<cmd::Vertex> vertices(128);
    for (cmd::Vertex& vertex : vertices)
      vertex = {{Unit() * 2 - 1, Unit() * 2 - 1, Unit(), 1}, Value()};
    arena_.Write(buffers_[Pick(2)].address, std::as_bytes(std::span(vertices)),
                 xenos::Endian::kSwapBytesIn32);
  }

  void Begin(cmd::Stream& stream) {
    stream.Set(cmd::Target{})
        .Clear(0)
        .Set(buffers_[0])
        .LoadShaders(VertexShader(0), PixelShader(0));
    for (uint32_t slot = 1; slot <= 3; ++slot) stream.Set(textures_[slot], slot);
    for (uint32_t i = 0; i < 20; ++i) WriteConstants(stream);
  }

  void Step(cmd::Stream& stream) {
    switch (Pick(24)) {
      case 0:
        stream.LoadShader(ShaderType::kVertex, VertexShader(Pick(3)));
        break;
      case 1:
        stream.LoadShader(ShaderType::kPixel, PixelShader(Pick(5)));
        break;
      case 2:
        stream.Set(buffers_[Pick(2)]);
        break;
      case 3:
        stream.SetBools(0, Pick(2));
        break;
      case 4:
        stream.Set(cmd::Viewport{Unit() * 8, Unit() * 8, 40 + Unit() * 16, 40 + Unit() * 16,
                                 Unit() / 4, 1});
        break;
      case 5:
        stream.Set(cmd::Scissor{
            {static_cast<int32_t>(Pick(16)), 0, 64, static_cast<int32_t>(48 + Pick(16))}});
        break;
      case 6:
        stream.Set(cmd::DepthTarget{100, DepthRenderTargetFormat{Pick(2)}});
        break;
      case 7:
        stream.Set(cmd::BlendConstant{Value()});
        break;
      case 8:
        stream.Set(Pick(2) ? cmd::Blend{}
                           : cmd::Blend{.source = xenos::BlendFactor::kConstantColor,
                                        .dest = xenos::BlendFactor::kSrcAlpha});
        break;
      case 9:
        SetTests(stream);
        break;
      case 10:
        stream.Set(cmd::AlphaTest{Pick(4) ? std::nullopt : std::optional(CompareFunction::kGreater),
                                  Unit() / 4});
        break;
      case 11:
        stream.Set(cmd::Points{Unit() * 20, Unit() * 20}).Set(cmd::PixelCenter{Pick(2) == 0});
        break;
      case 12:
        stream.Set(cmd::ColorMask{Pick(4) ? 15u : 0u});
        break;
      case 13:
        stream.Set(cmd::Scissor{}).Resolve(textures_[0]).Set(textures_[0], 1);
        break;
      case 14:
      case 15:
      case 16:
        SetTexture(stream);
        break;
      default:
        WriteConstants(stream);
    }
    constexpr PrimitiveType kPrimitives[] = {
        PrimitiveType::kTriangleList, PrimitiveType::kTriangleFan, PrimitiveType::kPointList};
    if (Pick(4) == 0) stream.Set(cmd::IndexRange{Pick(120)});
    if (Pick(4) != 0) stream.Draw({kPrimitives[Pick(3)], 3});
  }

 private:
  // On both sides of the borders between the words of the maps, and between the stages.
  static constexpr uint32_t kConstants[] = {0, 63, 64, 255};

  static cmd::Words VertexShader(uint32_t number) {
    if (number == 2) return cmd::PlainVertexShader();
    std::vector<Instruction> code = {
        VertexFetch(R(1), R(0, "x"), cmd::kDefaultVertexSlot, {.stride = 8}),
        VertexFetch(R(2), R(0, "x"), cmd::kDefaultVertexSlot, {.stride = 8, .offset = 4})};
    if (number == 1) code.push_back(TextureFetch(R(2), R(1, "xy"), 3, {.use_computed_lod = false}));
    return Program({Exec(code), Alloc(AllocKind::kPosition), Exec({Move(Position(), R(1))}),
                    Alloc(AllocKind::kInterpolators),
                    ExecEnd({Alu(Vector(V::kMad, Interpolator(0), R(2), C(kConstants[number]),
                                        C(kConstants[number + 2])))})});
  }

  static cmd::Words PixelShader(uint32_t number) {
    if (number == 4) return cmd::PlainPixelShader();
    std::vector<Instruction> code = {Move(R(1), R(0))};
    for (uint32_t slot = 1; slot <= 2; ++slot) {
      if (number & slot) code.push_back(TextureFetch(R(1), R(1, "xy"), slot));
    }
    return Program({Exec(code), Exec({Move(R(1), R(1, "yzwx"))}).IfBool(0, true),
                    Alloc(AllocKind::kInterpolators),
                    ExecEnd({Alu(Vector(V::kMul, Color(0), R(1), C(kConstants[number])))})});
  }

  void WriteConstants(cmd::Stream& stream) {
    const uint32_t word = (Pick(2) * 256 + kConstants[Pick(4)]) * 4 + Pick(4);
    const uint32_t first = word - std::min(word, Pick(6));
    cmd::Words values(std::min(word + Pick(6), 2047u) - first + 1);
    for (uint32_t& value : values) value = std::bit_cast<uint32_t>(Unit());
    if (Pick(2)) {
      stream.SetConstants(cmd::Bank::kFloat, first, values);
    } else {
      stream.FeedRegister(reg::SHADER_CONSTANT_000_X + word, {values[0]});
    }
  }

  void SetTexture(cmd::Stream& stream) {
    cmd::Texture texture = textures_[Pick(4)];
    texture.clamp.fill(xenos::ClampMode{Pick(3)});
    texture.mag_filter = texture.min_filter = TextureFilter{Pick(2)};
    texture.signs.fill(xenos::TextureSign{Pick(2) * 3});
    const uint32_t slot = 1 + Pick(3), word = Pick(6);
    if (word > 3) {
      stream.Set(texture, slot);
    } else {
      stream.FeedRegister(reg::SHADER_CONSTANT_FETCH_00_0 + slot * 6 + word,
                          {texture.Words()[word]});
    }
  }

  void SetTests(cmd::Stream& stream) {
    const cmd::StencilFace stencil = {.function = CompareFunction::kNotEqual,
                                      .pass = xenos::StencilOp::kReplace,
                                      .reference = static_cast<uint8_t>(Pick(4))};
    stream.Set(Pick(3) ? cmd::DepthStencil{.depth = CompareFunction::kLess, .stencil = stencil}
                       : cmd::DepthStencil{});
  }

  uint32_t Pick(uint32_t count) { return static_cast<uint32_t>(random_() % count); }
  float Unit() { return static_cast<float>(Pick(1000)) / 1000; }
  cmd::Float4 Value() { return {Unit(), Unit(), Unit(), Unit()}; }

  cmd::Arena& arena_;
  std::mt19937 random_{11};
  std::array<cmd::Texture, 4> textures_;
  std::array<cmd::VertexBuffer, 2> buffers_;
};

Frames RunRandomCommands(const BackendOptions& options, bool forgets) {
  TestBackend gpu(options);
  gpu.Configure("readback_resolve", "none");
  gpu.backend().forgets_everything = forgets;
  RandomCommands commands(gpu.arena());
  const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
  cmd::Stream stream = gpu.NewStream();
  commands.Begin(stream);
  gpu.Run(stream);
  Frames frames;
  for (int i = 0; i < testing::Rounds(150, 3000); ++i) {
    for (int run = 0; run < 2; ++run) {
      commands.RewriteVertices();
      stream = gpu.NewStream();
      for (int step = 0; step < 10; ++step) commands.Step(stream);
      if (run == 1)
        stream.Set(cmd::Scissor{})
            .Resolve(frame, {.color_clear = 0, .depth_clear = 0xFFFFFF00})
            .Swap(frame);
      gpu.Run(stream);
    }
    frames.push_back(gpu.Presented().pixels);
  }
  EXPECT_EQ(gpu.backend().failed_draws, 0u);
  return frames;
}

TEST(RandomDraws, LookTheSameWhenNothingIsRemembered) {
  for (const BackendOptions& options : AllBackends()) {
    const Frames expected = RunRandomCommands(options, true);
    const Frames frames = RunRandomCommands(options, false);
    EXPECT_EQ(std::ranges::mismatch(frames, expected).in1 - frames.begin(), std::ssize(frames))
        << options;
    EXPECT_GT(
        std::ranges::count_if(frames, [](const auto& frame) { return CountColors(frame) > 10; }),
        std::ssize(frames) / 4);
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
