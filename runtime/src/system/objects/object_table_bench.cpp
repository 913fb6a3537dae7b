// What every export that takes a handle pays.
#include <benchmark/benchmark.h>
#include <orvane/system/export_resolver.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xevent.h>

#include <filesystem>
#include <memory>
#include <vector>

namespace orvane::system {
namespace {

// The order of the members matters: the dispatcher takes the addresses of memory and resolver, and
// the state, declared last, is destroyed before what it uses.
struct Kernel {
  Kernel() {
    memory.Initialize();
    state = std::make_unique<KernelState>(&dispatcher, nullptr, std::filesystem::path());
  }
  memory::Memory memory;
  runtime::ExportResolver resolver;
  runtime::FunctionDispatcher dispatcher{&memory, &resolver};
  std::unique_ptr<KernelState> state;
};

KernelState* kernel() {
  // Built on the first call and shared by all benchmarks, so handles left open by one would burden
  // the next.
  static Kernel instance;
  return instance.state.get();
}

object_ref<XEvent> MakeEvent() {
  auto event = make_object<XEvent>(kernel());
  event->Initialize(true, true);
  return event;
}

void LookUp(benchmark::State& state) {
  const auto event = MakeEvent();
  util::ObjectTable& table = *kernel()->object_table();
  for (auto _ : state) benchmark::DoNotOptimize(table.LookupObject<XEvent>(event->handle()));
}
BENCHMARK(LookUp);

// With that many others open.
void OpenAndClose(benchmark::State& state) {
  // 40,000 handles exceed the first 16384 slots, so the table has grown twice, to 65536.
  std::vector<object_ref<XObject>> others;
  for (int i = 0; i < state.range(0); ++i) {
    others.push_back(make_object<XObject>(kernel(), XObject::Type::kSession));
  }
  for (auto _ : state) {
    // Closing the handle moves the scan back to its slot, so the next pass finds it without
    // walking over the others.
    make_object<XObject>(kernel(), XObject::Type::kSession)->ReleaseHandle();
  }
  // Dropping the references alone would leave the handles open, and the objects alive, in the
  // shared table.
  for (const auto& other : others) other->ReleaseHandle();
}
BENCHMARK(OpenAndClose)->Arg(0)->Arg(40'000);

void WaitForWhatIsSet(benchmark::State& state) {
  const auto event = MakeEvent();
  for (auto _ : state) benchmark::DoNotOptimize(event->Wait(0, 0, 0, nullptr));
}
BENCHMARK(WaitForWhatIsSet);

}  // namespace
}  // namespace orvane::system
