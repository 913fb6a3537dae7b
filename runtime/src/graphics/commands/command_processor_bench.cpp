#include <benchmark/benchmark.h>

#include <thread>

#include "graphics/testing/recording_gpu.h"

namespace orvane::graphics::cmd {
namespace {

constexpr uint32_t kPacketCount = 1000;

// Each argument is the number of registers in a packet.
void RegisterPackets(benchmark::State& state) {
  RecordingGpu gpu;
  Stream stream = gpu.NewStream();
  for (uint32_t i = 0; i < kPacketCount; ++i)
    stream.SetRegisters(reg::SHADER_CONSTANT_000_X, Words(state.range(0), i));
  const Buffer buffer = stream.Store();
  constexpr uint32_t kCallCount = 100;
  Stream calls = gpu.NewStream();
  for (uint32_t i = 0; i < kCallCount; ++i) calls.Call(buffer);
  for (auto _ : state) {
    gpu.ring().Submit(calls);
    gpu.ring().WaitUntilIdle();
  }
  state.SetItemsProcessed(state.iterations() * kCallCount * kPacketCount * state.range(0));
}
BENCHMARK(RegisterPackets)->Arg(1)->Arg(16)->Arg(256)->UseRealTime();

// What the packets are measured against.
void SwapAndStore(benchmark::State& state) {
  const auto count = static_cast<uint32_t>(state.range(0));
  const std::vector<be_u32> words(kPacketCount * count, 1);
  const auto registers = std::make_unique<RegisterFile>();
  for (auto _ : state) {
    for (const be_u32* word = words.data(); word != words.data() + words.size();) {
      for (uint32_t i = 0; i < count; ++i) registers->Set(reg::SHADER_CONSTANT_000_X + i, *word++);
    }
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kPacketCount * count);
}
BENCHMARK(SwapAndStore)->Arg(1)->Arg(16)->Arg(256)->UseRealTime();

// The processor time against the real time is what both threads use while there is nothing to do.
void IdleGpu(benchmark::State& state) {
  const RecordingGpu gpu;
  for (auto _ : state) std::this_thread::sleep_for(std::chrono::seconds(1));
}
BENCHMARK(IdleGpu)->MeasureProcessCPUTime()->UseRealTime()->Iterations(3)->Unit(
    benchmark::kMillisecond);

}  // namespace
}  // namespace orvane::graphics::cmd
