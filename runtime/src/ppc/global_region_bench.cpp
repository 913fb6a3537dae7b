/*
 * Times a lock and unlock of the global region beside std::recursive_mutex, with one thread and
 * with four that compete for it.
 */
#include <benchmark/benchmark.h>
#include <orvane/ppc/global_region.h>

#include <mutex>

namespace {

void GlobalRegion(benchmark::State& state) {
  for (auto _ : state) {
    orvane::runtime::GetGlobalCriticalMutex().lock();
    orvane::runtime::GetGlobalCriticalMutex().unlock();
  }
}
void StandardRecursiveMutex(benchmark::State& state) {
  // Static, so that all threads share one mutex.
  static std::recursive_mutex mutex;
  for (auto _ : state) {
    mutex.lock();
    mutex.unlock();
  }
}

BENCHMARK(GlobalRegion)->Threads(1)->Threads(4);
BENCHMARK(StandardRecursiveMutex)->Threads(1)->Threads(4);

}  // namespace
