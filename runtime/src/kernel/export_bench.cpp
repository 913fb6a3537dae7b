/*
 * Measures a call of an export through its registered pointer, with three arguments taken from
 * registers and the result put into r3.
 */
#include <benchmark/benchmark.h>
#include <orvane/kernel/export.h>

namespace orvane::kernel {
namespace {

u32 BenchmarkedExport_entry(u32 handle, mapped_u32 value, u32 size) {
  return value.host ? handle + size : 1;
}
ORVANE_EXPORT(BenchmarkedExport);

void RegisteredExport(benchmark::State& state) {
  PPCFunc* function = FindRegisteredExport("__imp__BenchmarkedExport");
  PPCContext ctx{};
  for (auto _ : state) {
    // The result overwrites r3, so the arguments are set anew each round.
    ctx.r3 = ctx.r4 = ctx.r5 = 8;
    benchmark::DoNotOptimize(function);
    function(ctx, nullptr);
    benchmark::DoNotOptimize(ctx.r3);
  }
}
BENCHMARK(RegisteredExport);

}  // namespace
}  // namespace orvane::kernel
