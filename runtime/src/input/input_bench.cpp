// A game's poll of an idle pad, on a thread that is not the UI thread.
#include <benchmark/benchmark.h>

#include <thread>

#include "input/testing/input_runtime.h"
#include "testing/virtual_pad.h"

namespace orvane::input {
namespace {

void XamInputGetState(benchmark::State& state, std::string_view backend) {
  const testing::VirtualPad pad;
  testing::InputRuntime game(backend);
  std::jthread([&] {
    for (auto _ : state) game.GetState(0);
  }).join();
}
BENCHMARK_CAPTURE(XamInputGetState, silent_pad, "none");
BENCHMARK_CAPTURE(XamInputGetState, sdl, "sdl");
BENCHMARK_CAPTURE(XamInputGetState, xinput, "xinput");

}  // namespace
}  // namespace orvane::input
