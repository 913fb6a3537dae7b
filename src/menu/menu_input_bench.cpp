// The filter of a closed menu, which every poll of the game passes.
#include <benchmark/benchmark.h>

#include "menu/menu_input.h"

namespace veyra {
namespace {

void FilterOfAClosedMenu(benchmark::State& state) {
  MenuInput input({});
  orvane::input::X_INPUT_STATE pad = {};
  for (auto _ : state) input.FilterInputState(0, pad);
}
BENCHMARK(FilterOfAClosedMenu);

void TwoExchanges(benchmark::State& state) {
  std::atomic<uint16_t> words[2] = {};
  benchmark::DoNotOptimize(words);
  for (auto _ : state) {
    for (auto& word : words) word.exchange(1);
  }
}
BENCHMARK(TwoExchanges);

}  // namespace
}  // namespace veyra
