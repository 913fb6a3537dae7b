// A console with nothing but its GPU: a runtime around the given graphics system, an arena in guest
// memory and a ring. One at a time, and for one thread. command_stream.h has an example.
//
// The arena is written through one of the guest's windows, so write watches see it as they would
// see a game. What goes wrong throws, which fails the test.
#pragma once

#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/ppc/context.h>
#include <orvane/system/runtime.h>

#include <functional>
#include <memory>
#include <optional>

#include "graphics/testing/command_stream.h"
#include "graphics/testing/test_ring.h"

namespace orvane::graphics::cmd {

class TestGpu {
 public:
  static constexpr uint32_t kArenaSize = 128 << 20;

  // For a presenter, call the system's SetupPresentation before.
  explicit TestGpu(std::unique_ptr<GraphicsSystem> graphics);
  ~TestGpu();

  Runtime& runtime() { return runtime_; }
  memory::Memory& memory() { return *runtime_.memory(); }
  GraphicsSystem& graphics() { return graphics_; }
  CommandProcessor& processor() { return *graphics_.command_processor(); }
  const RegisterFile& registers() { return graphics_.register_file(); }
  Arena& arena() { return *arena_; }
  TestRing& ring() { return *ring_; }

  Stream NewStream() { return Stream(*arena_); }
  // As an indirect buffer. Returns when the command processor is through with it, which says
  // nothing of the host's device.
  void Run(const Stream& stream);
  // Runs it on "GPU Commands", and waits for that.
  void OnGpuThread(const std::function<void()>& function);

  // Replaces the ring, which must be idle, by one of 8 << size_log2 bytes.
  TestRing& NewRing(uint32_t size_log2);
  // A new command processor in the same graphics system, with a new ring.
  void Restart();

  // For interrupt routines.
  uint32_t GuestAddressOf(PPCFunc* function);
  // As the game knows a place in the arena.
  uint32_t VirtualAddressOf(uint32_t address) const {
    return address - arena_->base() + arena_address_;
  }

 private:
  Runtime runtime_;
  GraphicsSystem& graphics_;
  uint32_t arena_address_ = 0;
  std::optional<Arena> arena_;
  std::optional<Arena> ring_arena_;  // apart, so that the other can be reset
  std::optional<TestRing> ring_;
};

}  // namespace orvane::graphics::cmd
