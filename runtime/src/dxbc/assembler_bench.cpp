/*
 * Measures how fast the assembler emits tokens and how fast a container is checksummed. Both
 * benchmarks set up their buffers outside the timed loop and report a rate, in instructions or in
 * bytes.
 */
#include <orvane/dxbc/assembler.h>
#include <orvane/dxbc/checksum.h>

#include <benchmark/benchmark.h>

namespace orvane::graphics::dxbc {
namespace {

void BM_Instructions(benchmark::State& state) {
  std::vector<uint32_t> code;
  Statistics statistics{};
  Assembler a(code, statistics);
  for (auto _ : state) {
    // Clearing keeps the capacity, so the vector stops reallocating once it has grown to the full
    // size.
    code.clear();
    for (int i = 0; i < 1000; ++i) {
      a.OpMad(Dest::R(2, "xy"), Src::R(0), Src::L(2.0f, 0.5f), -Src::R(1, "zwww"));
      a.OpAnd(Dest::R(1, "x"), Src::CB(0, 0, 7), Src::L(0xFF));
      a.OpMov(Dest::R(1), Src::R(2));
      a.OpEndIf();
    }
    benchmark::DoNotOptimize(code.data());
  }
  // 1000 rounds of four instructions.
  state.SetItemsProcessed(state.iterations() * 4000);
}
BENCHMARK(BM_Instructions);

void BM_Checksum(benchmark::State& state) {
  std::vector<uint32_t> container(16384);
  uint8_t checksum[16];
  for (auto _ : state) {
    ComputeContainerChecksum(container.data(), 65536, checksum);
    benchmark::DoNotOptimize(checksum);
  }
  state.SetBytesProcessed(state.iterations() * 65536);
}
BENCHMARK(BM_Checksum);

}  // namespace
}  // namespace orvane::graphics::dxbc
