// For benchmarks that draw on the device. Their first argument is its number of workers, their
// items are pictures, and CPU is that of all workers together.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <random>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::testing {

inline void WithWorkers(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgName("workers")
      ->RangeMultiplier(2)
      ->Range(1, 8)
      ->MeasureProcessCPUTime()
      ->UseRealTime()
      ->Unit(benchmark::kMillisecond);
}

// Always the same. Memory that was never written is one page, which flatters every cache.
inline std::vector<uint32_t> Noise(size_t word_count) {
  std::vector<uint32_t> words(word_count);
  std::ranges::generate(words, std::mt19937());
  return words;
}

// Times `draw`. The label is a hash of the first picture, by which two builds can be compared.
inline void MeasurePictures(benchmark::State& state, const std::function<void()>& draw,
                            const std::function<std::vector<uint32_t>()>& read) {
  draw();
  const std::vector<uint32_t> pixels = read();
  if (std::ranges::adjacent_find(pixels, std::not_equal_to()) == pixels.end()) {
    return state.SkipWithError("The picture is empty");
  }
  const std::string_view bytes(reinterpret_cast<const char*>(pixels.data()),
                               std::span(pixels).size_bytes());
  state.SetLabel("picture " + std::to_string(std::hash<std::string_view>()(bytes) % 1'000'000'000));
  for (auto _ : state) draw();
  state.SetItemsProcessed(state.iterations());
}

}  // namespace orvane::testing
