// Finding and replacing a reset index of 16 bits, against the plain loops.
#include <benchmark/benchmark.h>

#include <numeric>
#include <vector>

#include "index_kernels.h"

namespace orvane::graphics::index_kernels {
namespace {

// Lies within the 12,000 ascending values that Measure fills in, so it occurs once in the source.
constexpr uint16_t kResetIndex = 0x1234;

// The attributes keep GCC from vectorizing the loop or specializing it for its caller, which would
// spoil it as a scalar baseline.
[[gnu::noipa, gnu::optimize("no-tree-vectorize")]] Occurrences ScanPlainly(
    std::span<const uint16_t> indices, uint16_t reset_index) {
  Occurrences found;
  for (const uint16_t index : indices) {
    found.reset_index |= index == reset_index;
    found.all_ones |= index == UINT16_MAX;
  }
  return found;
}

[[gnu::noipa, gnu::optimize("no-tree-vectorize")]] void ReplacePlainly(
    uint16_t* output, std::span<const uint16_t> indices, uint16_t reset_index) {
  for (const uint16_t index : indices) *output++ = index == reset_index ? UINT16_MAX : index;
}

template <typename Function>
void Measure(benchmark::State& state, Function function) {
  std::vector<uint16_t> indices(12'000), output(indices.size());
  // Values run from 0 to 11,999, so all ones never occur and both buffers are filled before timing
  // starts.
  std::iota(indices.begin(), indices.end(), 0);
  for (auto _ : state) function(output.data(), indices);
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * indices.size()));
}

void ScanReset(benchmark::State& state, decltype(&Scan) scan) {
  Measure(state, [=](uint16_t*, const auto& indices) {
    // Without this the unused result could let the compiler drop the scan.
    benchmark::DoNotOptimize(scan(indices, kResetIndex));
  });
}
BENCHMARK_CAPTURE(ScanReset, plain, ScanPlainly);
BENCHMARK_CAPTURE(ScanReset, vectors, Scan);

// The type of the parameter also picks the overload of ReplaceReset that writes 16-bit indices.
void RewriteReset(benchmark::State& state, decltype(&ReplacePlainly) replace) {
  Measure(state,
          [=](uint16_t* output, const auto& indices) { replace(output, indices, kResetIndex); });
}
BENCHMARK_CAPTURE(RewriteReset, plain, ReplacePlainly);
BENCHMARK_CAPTURE(RewriteReset, vectors, ReplaceReset);

}  // namespace
}  // namespace orvane::graphics::index_kernels
