// How long the device takes for pictures like those of games: translated shaders at 1280 x 720, and
// the passes that bring their picture to the presenter. See picture_bench.h.
#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "testing/picture_bench.h"

namespace orvane::graphics::d3d12 {
namespace {

using testing::MeasurePictures;
using testing::WithWorkers;
using PostEffect = CommandProcessor::SwapPostEffect;

constexpr cmd::Target kScreen = {1280, 720};
constexpr uint32_t kTextureSlot = 1;

struct Look {
  bool interlock = false;
  uint32_t multiply_adds = 0;  // After the texture; each builds on the one before.
  uint32_t draw_count = 1;
  const char* anisotropic_override = "-1";
};

cmd::Words PixelShader(uint32_t multiply_adds) {
  using namespace ucode;  // NOLINT: the program reads better.
  std::vector<Instruction> block = {Move(R(2), R(1))};
  for (uint32_t i = 0; i < multiply_adds; ++i) {
    block.push_back(Alu(Vector(AluVectorOpcode::kMad, R(2), R(2), C(i), R(1))));
  }
  block.push_back(Alu(Vector(AluVectorOpcode::kMul, Color(0), R(2), R(0, "zzzw"))));
  return Program({Exec({TextureFetch(R(1), R(0, "xyz"), kTextureSlot, {})}),
                  Alloc(AllocKind::kInterpolators), ExecEnd(std::move(block))});
}

// 20,480 triangles of 90 pixels, in two layers that recede towards the bottom.
std::vector<cmd::Vertex> Layers() {
  std::vector<cmd::Vertex> vertices;
  for (const float depth : {0.75f, 0.25f}) {
    for (int cell = 0; cell < 64 * 80; ++cell) {
      for (const auto& [right, down] : {std::pair{0, 0}, {1, 0}, {0, 1}, {0, 1}, {1, 0}, {1, 1}}) {
        const float x = static_cast<float>(cell % 64 + right) / 64;
        const float y = static_cast<float>(cell / 64 + down) / 80;
        const float w = 1 + y;
        vertices.push_back({{(2 * x - 1) * w, (1 - 2 * y) * w, depth * w, w},
                            {2 * x + depth, 1.125f * y, 0.75f, 0.5f}});
      }
    }
  }
  return vertices;
}

cmd::Texture PutNoise(cmd::Arena& arena) {
  constexpr uint32_t kSize = 1024;
  const std::vector<uint32_t> noise = testing::Noise(kSize * kSize);
  cmd::Texture texture = arena.PutTexture({.width = kSize, .height = kSize}, noise);
  texture.mip_address = arena.PutTexture({.width = kSize, .height = kSize}, noise).address;
  texture.max_level = 5;
  texture.mag_filter = texture.min_filter = texture.mip_filter = TextureFilter::kLinear;
  return texture;
}

// Trilinear, tested for depth and blended.
cmd::Stream DrawLayers(TestBackend& gpu, const Look& look) {
  cmd::Stream scene = gpu.NewStream();
  scene.Set(kScreen)
      .LoadShaders(cmd::PlainVertexShader(), PixelShader(look.multiply_adds))
      .Set(PutNoise(gpu.arena()), kTextureSlot)
      .Set(cmd::DepthStencil{.depth = xenos::CompareFunction::kLessEqual})
      .Set(cmd::Blend{.source = xenos::BlendFactor::kSrcAlpha,
                      .dest = xenos::BlendFactor::kOneMinusSrcAlpha});
  const std::vector<cmd::Vertex> vertices = Layers();
  const uint32_t constant_count = std::max(look.multiply_adds, 1u);
  const auto count = static_cast<ptrdiff_t>(vertices.size() / look.draw_count);
  for (auto first = vertices.begin(); first != vertices.end(); first += count) {
    // As games do: every draw has constants of its own.
    const float light = static_cast<float>(first - vertices.begin()) * 1e-6f;
    scene
        .SetConstants(ShaderType::kPixel, 0,
                      std::vector<cmd::Float4>(constant_count, {light, 0.25f, 0.125f}))
        .DrawVertices({first, first + count});
  }
  return scene;
}

struct Console {
  Console(benchmark::State& state, const Look& look) {
    compat::SetDeviceWorkerCount(static_cast<int>(state.range(0)));
    gpu.emplace(BackendOptions{.interlock = look.interlock,
                               .is_strict = false,
                               .settings = {{"readback_resolve", "none"},
                                            {"anisotropic_override", look.anisotropic_override}}});
    compat::SetDeviceWorkerCount(0);
    gpu->Run(BeginScene(gpu->arena(), kScreen));
    const cmd::Texture front = gpu->arena().Allocate({kScreen.width, kScreen.height});
    end = gpu->NewStream().Swap(front).Store();
    swap = gpu->NewStream().Resolve(front).Swap(front).Store();
  }

  void Run(cmd::Buffer commands) {
    gpu->Run(gpu->NewStream().Call(commands));
    gpu->Settle();
  }

  std::optional<TestBackend> gpu;
  cmd::Buffer end;   // Of a frame, with the picture as it was before: its memory is used again.
  cmd::Buffer swap;  // The same with the picture that was drawn.
};

void Frames(benchmark::State& state, const Look& look, cmd::Buffer Console::*end) {
  Console console(state, look);
  const cmd::Buffer frame = console.gpu->NewStream()
                                .Set(kScreen)
                                .Clear(std::nullopt)
                                .Call(DrawLayers(*console.gpu, look))
                                .Store();
  MeasurePictures(
      state,
      [&] {
        console.Run(frame);
        console.Run(console.*end);
      },
      [&] {
        console.Run(console.swap);
        return console.gpu->Presented().pixels;
      });
}

void ConsoleTriangles(benchmark::State& state, const Look& look) {
  Frames(state, look, &Console::end);
}

// As a real game has them: 512 lit, textured draws in two layers, and all that follows until the
// picture is the presenter's.
void GameFrame(benchmark::State& state) {
  Frames(state, {.interlock = true, .multiply_adds = 30, .draw_count = 512}, &Console::swap);
}

// Resolve, texture load, gamma and the post effect. Noise is FXAA's worst case, stripes a usual
// one.
void ResolveAndSwap(benchmark::State& state, PostEffect effect, bool is_noise) {
  Console console(state, {});
  console.gpu->processor().SetDesiredSwapPostEffect(effect);
  cmd::Stream stripes = console.gpu->NewStream();
  for (float x = -1; x < 1; x += 0.1f) {
    stripes.DrawVertices({{{x, -1, 0, 1}}, {{x + 0.05f, -1, 0, 1}}, {{0, 1, 0, 1}}});
  }
  console.Run((is_noise ? DrawLayers(*console.gpu, {}) : stripes).Store());
  MeasurePictures(
      state, [&] { console.Run(console.swap); }, [&] { return console.gpu->Presented().pixels; });
}

BENCHMARK_CAPTURE(ConsoleTriangles, targets, {})->Apply(WithWorkers);
BENCHMARK_CAPTURE(ConsoleTriangles, interlock, {.interlock = true})->Apply(WithWorkers);
BENCHMARK_CAPTURE(ConsoleTriangles, targets_16x, {.anisotropic_override = "5"})->Apply(WithWorkers);
BENCHMARK_CAPTURE(ConsoleTriangles, interlock_10240_draws, {.interlock = true, .draw_count = 10240})
    ->Apply(WithWorkers);
BENCHMARK(GameFrame)->Apply(WithWorkers);
BENCHMARK_CAPTURE(ResolveAndSwap, plain, PostEffect::kNone, true)->Apply(WithWorkers);
BENCHMARK_CAPTURE(ResolveAndSwap, fxaa, PostEffect::kFxaa, false)->Apply(WithWorkers);
BENCHMARK_CAPTURE(ResolveAndSwap, fxaa_of_noise, PostEffect::kFxaa, true)->Apply(WithWorkers);
BENCHMARK_CAPTURE(ResolveAndSwap, extreme_fxaa, PostEffect::kFxaaExtreme, false)
    ->Apply(WithWorkers);

}  // namespace
}  // namespace orvane::graphics::d3d12
