// What an indirect guest call costs beside a C++ virtual call. Both find one of several functions
// in an order that the host's branch prediction can learn, as it can for a game's inner loops.
#include <benchmark/benchmark.h>
#include <orvane/ppc/branch.h>

#include <array>
#include <cstdlib>
#include <memory>

PPCFunc* orvane::runtime::ResolveIndirectCall(uint32_t) {
  std::abort();
}

namespace orvane::ppc {
namespace {

constexpr int kFunctions = 4;

template <int kAddend>
void GuestFunction(PPCContext& ctx, uint8_t*) {
  ctx.r3 += kAddend;
}

class Object {
 public:
  virtual ~Object() = default;
  virtual void Call(PPCContext& ctx, uint8_t* base) = 0;
};
template <int kAddend>
class ObjectOf : public Object {
  void Call(PPCContext& ctx, uint8_t*) override { ctx.r3 += kAddend; }
};

void IndirectGuestCall(benchmark::State& state) {
  std::array<PPCFunc*, kFunctions> slots = {GuestFunction<1>, GuestFunction<2>, GuestFunction<3>,
                                            GuestFunction<4>};
  constexpr FunctionTable kTable = {0x82180000, kFunctions * 4, 0x82D20000};
  auto* const base =
      reinterpret_cast<uint8_t*>(reinterpret_cast<uintptr_t>(slots.data()) - kTable.address);
  PPCContext ctx{};
  uint32_t i = 0;
  for (auto _ : state) {
    ctx.ctr = kTable.code_base + i++ % kFunctions * 4;
    ctx.lr = 0x82180010;
    CtrTarget(ctx, base, kTable)(ctx, base);
  }
  benchmark::DoNotOptimize(ctx.r3);
}
BENCHMARK(IndirectGuestCall);

void VirtualCall(benchmark::State& state) {
  const std::unique_ptr<Object> objects[kFunctions] = {
      std::make_unique<ObjectOf<1>>(), std::make_unique<ObjectOf<2>>(),
      std::make_unique<ObjectOf<3>>(), std::make_unique<ObjectOf<4>>()};
  PPCContext ctx{};
  uint32_t i = 0;
  for (auto _ : state) objects[i++ % kFunctions]->Call(ctx, nullptr);
  benchmark::DoNotOptimize(ctx.r3);
}
BENCHMARK(VirtualCall);

}  // namespace
}  // namespace orvane::ppc
