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

// The generator goes in by reference. A copy would leave the caller's generator where it was, and
// the next texture would repeat the same words.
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
  // The program computes r1 = r2 * r3 + r1 from the three fetches, then scales it by constant 7.
  // Each of the three slots thus has a share in the colour, and a wrong texture in one of them can
  // show in the picture.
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
  // Slots 2 and 3 stay as they are for the whole mosaic, while slot 1 alternates between the same
  // two volumes, so the textures change at each draw and yet come back two draws later.
  stream.Set(volumes[0], 2).Set(volumes[1], 3);
  for (uint32_t i = 0; i < 64 * 64; ++i) {
    cmd::Texture texture = volumes[i % 2];
    constexpr uint32_t kHostClamps[] = {0, 1, 2, 3, 6};
    uint32_t number = i;
    // Takes the draw's number apart into digits of mixed bases, lowest first, so that the sampler
    // settings run through their combinations. For i = 7 the first base 5 digit is 2 and leaves 1,
    // the second is 1 and leaves 0, and the remaining settings are 0. The first clamp mode differs
    // between any two neighbouring draws.
    const auto digit = [&](uint32_t base) { return std::exchange(number, number / base) % base; };
    for (xenos::ClampMode& clamp : texture.clamp) clamp = xenos::ClampMode{kHostClamps[digit(5)]};
    for (auto* filter : {&texture.mag_filter, &texture.min_filter, &texture.mip_filter})
      *filter = TextureFilter{digit(2)};
    texture.border_color = digit(4);
    const auto x = static_cast<int32_t>(i % 64), y = static_cast<int32_t>(i / 64);
    // The box covers one pixel. Its coordinates, 1.3, -0.4 and 1.7, lie outside 0 to 1 so that the
    // clamp modes matter. Constant 7 changes along each row as well, its second component going
    // from 0 to 63/128.
    stream.Set(texture, 1)
        .SetConstants(ShaderType::kPixel, 7, {{0.5f, static_cast<float>(x) / 128, 0.5f, 0.5f}})
        .DrawVertices(Box({x, y, x + 1, y + 1}, {1.3f, -0.4f, 1.7f, 0}),
                      PrimitiveType::kRectangleList);
  }
}

// Every way to a triangle, with depth and blending, sampling what an earlier frame has resolved.
void AddShapes(cmd::Stream& stream, const cmd::Texture& earlier, std::mt19937& random) {
  std::uniform_real_distribution<float> unit;
  // Positions fall within -1 to 1 across and 0 to 1 in depth. Braces evaluate their elements from
  // left to right, so a given seed yields the same vertices each time; function arguments would
  // not promise that order.
  const auto vertices = [&](size_t count) {
    std::vector<cmd::Vertex> list(count);
    for (cmd::Vertex& vertex : list) {
      vertex = {{unit(random) * 2 - 1, unit(random) * 2 - 1, unit(random), 1},
                {unit(random), unit(random), unit(random), unit(random)}};
    }
    return list;
  };
  // In a chain of calls each object is evaluated before the arguments of the next call, so the
  // vertex lists take their numbers from the generator in the order written.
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
  // The seed is constant, so each run draws the same scenes, whatever the options. The pictures
  // could not be compared otherwise.
  std::mt19937 random(7);
  std::vector<cmd::Texture> frames;
  gpu.Configure("readback_resolve", "none");
  // Frames 0 and 1 are mosaics and frames 2 to 6 are shapes, each sampling the frame before it;
  // frame 2 samples the second mosaic. The sample modes go 0, 1, 2, 0, 1, 2, 0.
  for (uint32_t number = 0; number < 7; ++number) {
    cmd::Stream stream = BeginScene(arena, {.samples = xenos::MsaaSamples{number % 3}});
    number < 2 ? AddMosaic(stream, arena, random) : AddShapes(stream, frames.back(), random);
    frames.push_back(arena.Allocate({.width = 64, .height = 64}));
    gpu.Run(stream.Resolve(frames.back()));
    // Frames 5 and 6 come after the caches are cleared, and frame 5 still samples what frame 4
    // resolved.
    if (number == 4) gpu.graphics().ClearCaches();
    gpu.OnGpuThread([] {});
    gpu.Run(gpu.NewStream().Swap(frames.back()));
  }
  // The pictures are fetched only after all the frames have been drawn, so that fetching one does
  // not hold up the drawing of the next. These 7 swaps and the 7 above make the 14 that
  // RunSettledScenes counts on.
  Frames pictures;
  for (const cmd::Texture& frame : frames) {
    gpu.Run(gpu.NewStream().Swap(frame));
    pictures.push_back(gpu.Presented().pixels);
  }
  return pictures;
}

Frames RunSettledScenes(const BackendOptions& options) {
  TestBackend gpu(options);
  // Unless pipelines are made at once, a whole run is drawn first and its pictures are dropped, so
  // that the run that counts uses pipelines already asked for.
  if (options.pipeline_creation != BackendOptions::Creation::kAtOnce) {
    RunScenes(gpu);
    gpu.Settle();
  }
  std::set<ID3D12DescriptorHeap*> view_heaps, sampler_heaps;
  gpu.backend().after_draw = [&] {
    // One run swaps 14 times, so the remainder picks out the same scene whether or not a run came
    // before: frame 1 without one, frame 15 with one.
    if (gpu.backend().GetCurrentFrame() % 14 != 1) return;  // The first mosaic of a run.
    view_heaps.insert(gpu.backend().list_state().view_heap());
    // Before a sampler heap is set there is a null here, which would count as one more heap and
    // could satisfy the check below by itself.
    if (auto* const heap = gpu.backend().list_state().sampler_heap()) sampler_heaps.insert(heap);
  };
  const Frames frames = RunScenes(gpu);
  EXPECT_EQ(gpu.backend().failed_draws, 0u);
  // These checks make sure that the mosaic really forces a change of heap, since equal pictures
  // would prove little without one. Direct3D 12 allows 2048 samplers in a shader-visible heap,
  // fewer than the mosaic has draws. Views must move to another heap in the bindful model and stay
  // in one in the bindless model.
  EXPECT_GT(sampler_heaps.size(), 1u);
  EXPECT_EQ(view_heaps.size() > 1, !options.bindless);
  return frames;
}

class Scenes : public ::testing::TestWithParam<BackendOptions> {};

TEST_P(Scenes, GiveTheSameBytesHoweverTheyAreRun) {
  using Creation = BackendOptions::Creation;
  BackendOptions options = GetParam();
  const Frames expected = RunSettledScenes(options);
  // Blank or flat pictures would also equal each other, so the reference has to show enough
  // different colours first.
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
    // Only these three options vary. Interlock and scale stay those of the parameter, so a picture
    // is compared only with others of the same scale and the same way of rendering.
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

}  // namespace
}  // namespace orvane::graphics::d3d12
