// What the backend itself costs. The device is strict, so it does nothing before it is waited for,
// and the two times can be told apart.
#include <benchmark/benchmark.h>

#include <chrono>

#include "graphics/d3d12/commands/testing/scene_parts.h"
#include "graphics/d3d12/commands/testing/test_backend.h"
#include "testing/allocation_count.h"

namespace orvane::graphics::d3d12 {
namespace {

// The grid in SmallDrawsCoveringTheScreen depends on this number: 40 columns of 25 rows make
// exactly 1000 boxes.
constexpr uint32_t kDrawCount = 1000;
constexpr auto kBoxes = xenos::PrimitiveType::kRectangleList;
constexpr cmd::Target kScreen = {1280, 720};

double Seconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Holds one warmed-up backend with a scene already begun, so that a benchmark only has to build
// its stream of draws and hand it to Measure.
struct Frame {
  explicit Frame(bool interlock)
      : gpu({.interlock = interlock, .settings = {{"readback_resolve", "none"}}}) {
    gpu.Run(BeginScene(gpu.arena(), kScreen)
                .LoadShader(ShaderType::kPixel, cmd::TexturePixelShader(1))
                .Set(texture, 1));
  }

  // The time is the backend's, with the decoding of the packets and the replay of the list.
  void Measure(benchmark::State& state, const cmd::Stream& draws) {
    // The draws are recorded once and called, so that every iteration replays the same packets and
    // building them is never timed.
    const cmd::Stream call = gpu.NewStream().Call(draws);
    double backend = 0, device = 0;
    int64_t allocations = 0;
    for (int i = 0; i < 2; ++i) gpu.Run(call);  // Pipelines and uploads.
    gpu.Settle();
    for (auto _ : state) {
      // The span runs from the end of the first draw to the end of the last, which keeps the
      // opening of the submission and the first draw's own cost out of it.
      std::chrono::steady_clock::time_point first, last;
      gpu.backend().after_draw = [&] {
        last = std::chrono::steady_clock::now();
        // A default time point marks the hook's first call in this iteration. The allocation count
        // is zeroed there too, so it covers draws 2 to 1000.
        if (first == decltype(first){}) {
          first = last;
          testing::allocation_count = 0;
        }
        allocations = testing::allocation_count;
      };
      // Keeps the end of the primary buffer from ending the submission, so that the EndSubmission
      // below closes it and can be timed by itself.
      gpu.Configure("d3d12_submit_on_primary_buffer_end", "false");
      gpu.Run(call);
      // The hook refers to locals of this iteration and must be gone before they are.
      gpu.backend().after_draw = nullptr;
      double own = std::chrono::duration<double>(last - first).count();
      gpu.OnGpuThread([&] {
        own += Seconds([&] { gpu.backend().EndSubmission(true); });
        device += Seconds([&] { gpu.backend().AwaitAllQueueOperationsCompletion(); });
      });
      backend += own;
      state.SetIterationTime(own);
    }
    // With 50 iterations of 1 ms each, backend is 0.05 s, which gives 1000 ns per draw.
    state.counters["ns_per_draw"] =
        backend * 1e9 / kDrawCount / static_cast<double>(state.iterations());
    state.counters["allocations"] = static_cast<double>(allocations);  // After the first draw.
    state.counters["of_the_device"] = backend / device;
  }

  TestBackend gpu;
  // Declared after gpu because it is made in gpu's arena; the constructor's body then finds both
  // ready.
  const cmd::Texture texture = gpu.arena().PutTexture({.width = 64, .height = 64},
                                                      std::vector<uint32_t>(64 * 64, 0xFF8040C0));
};

void RepeatedDraw(benchmark::State& state) {
  Frame frame(state.range(0));
  cmd::Stream draws =
      frame.gpu.NewStream().Set(frame.gpu.arena().PutVertices(Box({0, 0, 1, 1}, {})));
  for (uint32_t i = 0; i < kDrawCount; ++i) draws.Draw({kBoxes, 3});
  frame.Measure(state, draws);
}

void DrawWithAllStateChanged(benchmark::State& state) {
  Frame frame(state.range(0));
  cmd::Stream draws = frame.gpu.NewStream();
  for (uint32_t i = 0; i < kDrawCount; ++i) {
    // Alternates between 0 and 1, so that each state set from it differs from the previous draw's
    // and no draw can reuse what the last one bound.
    const float odd = static_cast<float>(i % 2);
    cmd::Texture texture = frame.texture;
    texture.mag_filter = TextureFilter{i % 2};
    texture.swizzle = i % 2 ? "xyzw" : "zyxw";
    draws.Set(texture, 1)
        .SetBools(0, i)
        .Set(cmd::Viewport{odd, 0, 1279, 720})
        .Set(cmd::Scissor{{0, 0, static_cast<int32_t>(1000 + i % 2), 720}})
        .Set(cmd::BlendConstant{{odd}})
        .Set(cmd::AlphaTest{.reference = odd})
        .Set(cmd::Rasterizer{.front_is_clockwise = i % 2 != 0})
        .DrawVertices(Box({0, 0, 1, 1}, {}), kBoxes);
  }
  frame.Measure(state, draws);
}

// 40 by 25 of them.
void SmallDrawsCoveringTheScreen(benchmark::State& state) {
  Frame frame(state.range(0));
  cmd::Stream draws = frame.gpu.NewStream();
  for (int32_t i = 0; i < int32_t{kDrawCount}; ++i) {
    // The last box, i = 999, starts at x = 39 * 5 = 195 and y = 24 * 8 = 192, and so ends at 200
    // by 200, the extent given to Box.
    const int32_t x = i % 40 * 5, y = i / 40 * 8;
    draws.DrawVertices(Box({x, y, x + 5, y + 8}, {}, 0, 200), kBoxes);
  }
  frame.Measure(state, draws);
}

// Manual time is needed because Measure reports only the backend's share through SetIterationTime.
// The argument, 0 or 1, becomes Frame's interlock.
void OnBothPaths(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgName("interlock")
      ->Arg(0)
      ->Arg(1)
      ->UseManualTime()
      ->Iterations(50)
      ->Unit(benchmark::kMicrosecond);
}
BENCHMARK(RepeatedDraw)->Apply(OnBothPaths);
BENCHMARK(DrawWithAllStateChanged)->Apply(OnBothPaths);
BENCHMARK(SmallDrawsCoveringTheScreen)->Apply(OnBothPaths);

}  // namespace
}  // namespace orvane::graphics::d3d12
