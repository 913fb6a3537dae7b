// The filter of a closed menu, which every poll of the game passes.
#include <benchmark/benchmark.h>
#include <orvane/input/input_system.h>

#include "menu/menu_input.h"
#include "testing/allocation_count.h"

namespace veyra {
namespace {

void FilterOfAClosedMenu(benchmark::State& state) {
  MenuInput input({});
  orvane::input::X_INPUT_STATE pad = {};
  for (auto _ : state) input.FilterInputState(0, pad);
}
BENCHMARK(FilterOfAClosedMenu);

// With the input system around it, on the silent pad.
void PollThroughAClosedMenu(benchmark::State& state) {
  using orvane::input::InputSystem;
  const auto owner = InputSystem::Create(/*tool_mode=*/true);
  auto& system = static_cast<InputSystem&>(*owner);
  InstallMenuFilters(system, std::make_shared<MenuInput>(nullptr));
  orvane::input::X_INPUT_STATE pad;
  int64_t allocations = 0;
  for (auto _ : state) {
    const int64_t before = orvane::testing::allocation_count;
    system.GetState(0, &pad);
    allocations += orvane::testing::allocation_count - before;
  }
  state.counters["allocations"] = static_cast<double>(allocations);
}
BENCHMARK(PollThroughAClosedMenu);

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
