#include <benchmark/benchmark.h>
#include <orvane/core/log_config.h>

#include <string>

#include "testing/temp_folder.h"

namespace orvane {
namespace {

// What a line costs that nobody wants; there is one in most exports.
void BM_LineBelowTheLevel(benchmark::State& state) {
  int value = 0;
  for (auto _ : state) log::Debug(log::krnl_category(), "Handle {:08X} of {}", ++value, "thread");
}
BENCHMARK(BM_LineBelowTheLevel)->ThreadRange(1, 4);

void BM_LineToTheFile(benchmark::State& state) {
  static const testing::TempFolder folder;
  InitLogging((folder / "a.log").string().c_str(), LogLevel::kInfo);
  int value = 0;
  for (auto _ : state) log::Info(log::krnl_category(), "Handle {:08X} of {}", ++value, "thread");
}
BENCHMARK(BM_LineToTheFile)->ThreadRange(1, 4);

}  // namespace
}  // namespace orvane
