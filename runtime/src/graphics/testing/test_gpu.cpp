/*
 * Starts a runtime around the given graphics system and drives its GPU from a test. The
 * constructor makes one physical allocation and splits it into an arena for the test's data and a
 * smaller one for the ring. Run submits a call of the stream and waits until the ring is idle, so
 * its results can be read when it returns.
 */
#include "graphics/testing/test_gpu.h"

#include <orvane/system/function_dispatcher.h>
#include <orvane/system/memory.h>

#include <future>
#include <stdexcept>

namespace orvane::graphics::cmd {
namespace {

// An empty game, which has the room for the thunks of GuestAddressOf.
constexpr uint32_t kImageBase = 0x82000000;
constexpr uint32_t kImageSize = 0x20000;
constexpr uint32_t kCodeBase = 0x82010000;
constexpr uint32_t kCodeSize = 0x1000;

// 4 MiB kept apart from the main arena, so that NewRing can reset them without touching a test's
// buffers.
constexpr uint32_t kRingArenaSize = 4 << 20;
constexpr uint32_t kRingSizeLog2 = 13;

void Require(bool has_succeeded, const char* what) {
  if (!has_succeeded) throw std::runtime_error(std::string("The test's GPU has no ") + what);
}

}  // namespace

TestGpu::TestGpu(std::unique_ptr<GraphicsSystem> graphics)
    : runtime_({}, {}, {}, {}), graphics_(*graphics) {
  Require(runtime_.Setup({.graphics = std::move(graphics)}) == X_STATUS_SUCCESS, "runtime");
  Require(runtime_.function_dispatcher()->InitializeFunctionTable(kCodeBase, kCodeSize, kImageBase,
                                                                  kImageSize, true),
          "function table");

  constexpr uint32_t kPageSize = 0x10000;
  Require(
      memory()
          .HeapForType(/*physical=*/true, kPageSize)
          ->Alloc(kArenaSize + kRingArenaSize, kPageSize, memory::MemoryAllocation::kReserveCommit,
                  memory::MemoryProtect::kReadWrite, /*top_down=*/true, &arena_address_),
      "memory");
  // The arenas need both views of the same memory: the physical address goes into packets, and the
  // host pointer is what the test writes through.
  const uint32_t base = memory::ValueOf(memory().PhysicalAddressOf(arena_address_));
  uint8_t* const bytes = memory().TranslateVirtual(arena_address_);
  arena_.emplace(base, std::span(bytes, kArenaSize));
  ring_arena_.emplace(base + kArenaSize, std::span(bytes + kArenaSize, kRingArenaSize));
  NewRing(kRingSizeLog2);
}

TestGpu::~TestGpu() {
  // The graphics system stops first, while the ring, the arenas and the function table still
  // exist.
  graphics_.Shutdown();
  memory().DestroyFunctionTable(kCodeBase);
}

void TestGpu::Run(const Stream& stream) {
  ring_->Submit(NewStream().Call(stream));
  ring_->WaitUntilIdle();
}

void TestGpu::OnGpuThread(const std::function<void()>& function) {
  // Passes on what the function throws, and tells when it was never run.
  auto task = std::make_shared<std::packaged_task<void()>>(function);
  std::future<void> done = task->get_future();
  // The task must be moved, not copied, into the lambda. A copy left here would keep an unrun task
  // alive, and get would wait forever instead of throwing broken_promise. The shared pointer is
  // there because a packaged_task can't be copied, while the lambda may have to be.
  processor().CallInThread([task = std::move(task)] { (*task)(); });
  done.get();
}

TestRing& TestGpu::NewRing(uint32_t size_log2) {
  // The new ring reuses the old one's memory, so the old one must be idle by now.
  ring_arena_->Reset();
  return ring_.emplace(memory(), *ring_arena_, size_log2);
}

void TestGpu::Restart() {
  Require(graphics_.SetupGuestGpu(runtime_.function_dispatcher(), runtime_.kernel_state()) ==
              X_STATUS_SUCCESS,
          "command processor");
  // The processor has been set up anew, so it is given a fresh ring as in the constructor.
  NewRing(kRingSizeLog2);
}

uint32_t TestGpu::GuestAddressOf(PPCFunc* function) {
  return runtime_.function_dispatcher()->AllocateThunk(function, 0);
}

}  // namespace orvane::graphics::cmd
