// The argument is the path, 1 for pixel shader interlock; for frames also the resolution scale.
#include <benchmark/benchmark.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/graphics/util/texture_util.h>

#include "graphics/d3d12/render_target/testing/edram_rig.h"
#include "testing/allocation_count.h"

namespace orvane::graphics::d3d12 {
namespace {

constexpr uint32_t kWidth = 1280, kHeight = 720;

BackendOptions Options(const benchmark::State& state, uint32_t scale = 1) {
  return {.interlock = state.range(0) != 0, .scale_x = scale, .scale_y = scale, .is_strict = false};
}

// Times whole runs of the stream, with the settling after each as part of the measurement. The
// first run stays outside the loop.
void RunToTheEnd(benchmark::State& state, EdramRig& gpu, const cmd::Stream& stream) {
  const cmd::Stream call = gpu.NewStream().Call(stream);
  gpu.Run(call);  // Makes the pipelines.
  gpu.Settle();
  for (auto _ : state) {
    gpu.Run(call);
    gpu.Settle();
  }
}

void UpdateWithUnchangedTargets(benchmark::State& state) {
  EdramRig gpu(Options(state));
  gpu.Run(gpu.NewStream().Set(cmd::Target{kWidth, kHeight}));
  gpu.Record([&] {
    // Sets the targets up before the measurement, so that the loop sees calls that change nothing.
    gpu.Update(2, 0xF);
    const DeferredCommandList& list = gpu.backend().GetDeferredCommandList();
    // Barriers still pending are recorded before the size is taken, and again after the loop, so
    // the difference has those of the loop and no earlier ones.
    gpu.backend().SubmitBarriers();
    const size_t bytes_before = list.size_bytes();
    int64_t allocated = 0;
    for (auto _ : state) {
      const int64_t before = testing::allocation_count;
      gpu.Update(2, 0xF);
      allocated += testing::allocation_count - before;
    }
    gpu.backend().SubmitBarriers();
    // Both counters are totals over the whole loop, not averages for one call.
    state.counters["allocations"] = static_cast<double>(allocated);
    state.counters["recorded_bytes"] = static_cast<double>(list.size_bytes() - bytes_before);
  });
}
BENCHMARK(UpdateWithUnchangedTargets)->Arg(0)->Arg(1);

// A bias takes the full shader.
void Resolve(benchmark::State& state, int32_t bias) {
  EdramRig gpu(Options(state));
  const cmd::Texture frame = gpu.arena().Allocate({kWidth, kHeight});
  // The clear gives the resolves something to copy and is not timed.
  gpu.Run(gpu.NewStream().Set(cmd::Target{kWidth, kHeight}).Clear(0x12345678));
  RunToTheEnd(state, gpu, gpu.NewStream().Resolve(frame, {.exponent_bias = bias}));
}
BENCHMARK_CAPTURE(Resolve, fast, 0)
    ->Arg(0)
    ->Arg(1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Resolve, full, -1)
    ->Arg(0)
    ->Arg(1)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// A loop on the CPU that swaps and tiles the same number of pixels, to compare the resolves with.
void PlainTilingLoop(benchmark::State& state) {
  const std::vector<uint32_t> picture(kWidth * kHeight, 0x12345678);
  // 720 rows rounded up to a multiple of 32 are 23 * 32 = 736, since tiled offsets can reach
  // beyond the last visible row.
  std::vector<uint32_t> tiled(kWidth * 736);
  for (auto _ : state) {
    for (int32_t y = 0; y < int32_t{kHeight}; ++y) {
      for (int32_t x = 0; x < int32_t{kWidth}; ++x) {
        // The offset is in bytes, for pixels of 1 << 2 bytes, and the division makes it an index.
        tiled[texture_util::GetTiledOffset2D(x, y, kWidth, 2) / 4] =
            ByteSwap(picture[y * kWidth + x]);
      }
    }
    benchmark::DoNotOptimize(tiled.data());
  }
}
BENCHMARK(PlainTilingLoop)->Unit(benchmark::kMillisecond);

// A clear, four layers with a depth test, and a resolve.
void Frame(benchmark::State& state) {
  EdramRig gpu(Options(state, static_cast<uint32_t>(state.range(1))));
  const cmd::Texture frame = gpu.arena().Allocate({kWidth, kHeight});
  cmd::Stream stream = gpu.NewDrawing();
  stream.Set(cmd::Target{kWidth, kHeight}).Set(cmd::PixelCoordinates{}).Set(cmd::ColorMask{0xF});
  stream.Set(cmd::DepthStencil{.depth = xenos::CompareFunction::kLess});
  // With kLess after a clear to the farthest depth, 0.8 and 0.6 pass, 0.7 fails behind 0.6, and
  // 0.2 passes again.
  for (const float depth : {0.8f, 0.6f, 0.7f, 0.2f})
    DrawBox(stream, {0, 0, kWidth, kHeight}, depth);
  // The clear is at the end of the stream and so prepares the next run. It sets all 24 depth bits
  // and a stencil of 0.
  RunToTheEnd(state, gpu, stream.Resolve(frame, {.color_clear = 0, .depth_clear = 0xFFFFFF00}));
}
BENCHMARK(Frame)
    ->ArgsProduct({{0, 1}, {1, 2}})
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace orvane::graphics::d3d12
