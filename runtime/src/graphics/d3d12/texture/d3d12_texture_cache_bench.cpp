/*
 * Times how the texture cache answers requests, loads texels and is created, and what the
 * reference model costs. Requests for eight bound textures are timed together with the heap
 * allocations they make. Two loads share one loop that marks guest memory as resolved, requests
 * the texture and waits for the queue, so that every iteration has work to do. The others time the
 * model's top level and a complete creation of the cache.
 */
#include <benchmark/benchmark.h>

#include "graphics/d3d12/texture/testing/texture_rig.h"
#include "testing/allocation_count.h"

namespace orvane::graphics::d3d12 {
namespace {

void RequestEightTextures(benchmark::State& state) {
  TextureRig rig;
  for (uint32_t i = 0; i < 8; ++i) {
    const GuestTexture texture{.base = GuestTexture::kBase + i * 4096};
    SetTextureFetch(rig.registers, *rig.cache, i, texture.fetch());
  }
  // Requested once before the loop, so the timed requests find textures that have been asked for
  // already.
  rig.cache->RequestTextures(0xFF);
  int64_t allocations = 0;
  for (auto _ : state) {
    const int64_t before = orvane::testing::allocation_count;
    if (state.range(0)) rig.cache->BeginFrame();
    rig.cache->RequestTextures(0xFF);
    allocations += orvane::testing::allocation_count - before;
  }
  // This is the sum over all iterations, not an average.
  state.counters["allocations"] = static_cast<double>(allocations);
}
BENCHMARK(RequestEightTextures)->ArgName("with_begin_frame")->Arg(0)->Arg(1);

constexpr GuestTexture kLarge{.width = 2048, .height = 2048, .endian = 2};

// Until the device is done. The time is that of all its workers together.
void LoadAgain(benchmark::State& state, TextureRig& rig, uint32_t resolved_size) {
  rig.Bind(kLarge);
  // The load that binding causes must end here, or the first iteration would pay for it too.
  rig.services.AwaitAllQueueOperationsCompletion();
  for (auto _ : state) {
    rig.services.BeginSubmission(true);
    // Marking the range makes the texture stale again; without it, later requests would find
    // nothing to load.
    rig.cache->MarkResolvedRange(kLarge.base, resolved_size, kLarge.key().texel_size_log2());
    rig.cache->RequestTextures(1);
    rig.services.AwaitAllQueueOperationsCompletion();
  }
}

void LoadLargeTexture(benchmark::State& state) {
  TextureRig rig;
  const auto size = static_cast<uint32_t>(rig.Store(kLarge.key()).base().size());
  LoadAgain(state, rig, size);
  state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK(LoadLargeTexture)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

// At twice the resolution, when a corner was drawn.
void LoadPartlyDrawnTexture(benchmark::State& state) {
  TextureRig rig({.scale_x = 2, .scale_y = 2});
  rig.Store(kLarge.key());
  TextureKey corner = GuestTexture{}.key();
  corner.scaled = true;
  // Stored bytes are counted at 2 by 2, so a quarter of them is the size in guest memory.
  LoadAgain(state, rig, static_cast<uint32_t>(rig.Store(corner).base().size() / 4));
}
BENCHMARK(LoadPartlyDrawnTexture)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

void ModelLargeTexture(benchmark::State& state) {
  std::mt19937 random;
  const TextureModel model(kLarge.key(), {}, random);
  for (auto _ : state) benchmark::DoNotOptimize(model.Level(0, 0));
}
BENCHMARK(ModelLargeTexture)->Unit(benchmark::kMillisecond)->UseRealTime();

void SetUp(benchmark::State& state) {
  TextureRig rig;
  const auto scale = static_cast<uint32_t>(state.range(0));
  for (auto _ : state) {
    D3D12TextureCache::Create(rig.registers, rig.shared_memory, scale, scale, rig.services, true);
  }
}
BENCHMARK(SetUp)->ArgName("scale")->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace orvane::graphics::d3d12
