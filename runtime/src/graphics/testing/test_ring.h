// A game's side of the GPU's ring: set up through the video exports, fed through the register
// window. It needs the runtime and its graphics system. For one thread.
#pragma once

#include <chrono>
#include <cstdint>
#include <span>

#include "graphics/testing/command_stream.h"

namespace orvane::memory {
class Memory;
}

namespace orvane::graphics::cmd {

// The guest's accesses to the register window.
uint32_t ReadWindow(uint32_t index);
void WriteWindow(uint32_t index, uint32_t value);

class TestRing {
 public:
  // Waits that last longer throw std::runtime_error. Long enough for a sanitizer on a busy machine.
  static constexpr std::chrono::seconds kDeadline{120};

  // 8 << size_log2 bytes, taken from the arena. It replaces an earlier ring, which must be idle.
  TestRing(memory::Memory& memory, Arena& arena, uint32_t size_log2);

  uint32_t address() const { return address_; }
  uint32_t word_count() const { return word_count_; }
  uint32_t write_index() const { return write_index_; }
  // What the GPU has written back.
  uint32_t read_index() const { return Load(status_address_); }

  // Waits for room, writes the words, round the end if need be, and posts them together.
  void Submit(std::span<const uint32_t> words);
  // In as many submissions as it takes, cut between packets.
  void Submit(const Stream& stream);

  // Whether all that was submitted has been run within the time.
  bool BecomesIdle(std::chrono::milliseconds time) const;
  void WaitUntilIdle() const;
  // Then submits a fence and waits for it, too. It goes alone, so no failed packet can skip it.
  void Finish();

  // A word that the GPU writes, read so that all it did before can be seen.
  uint32_t Load(uint32_t address) const;
  void WaitFor(uint32_t address, uint32_t value) const;

 private:
  memory::Memory* memory_;
  Arena* arena_;
  uint32_t word_count_;
  uint32_t address_;
  uint32_t status_address_;  // the read index, then the fence
  uint32_t write_index_ = 0;
  uint32_t fence_value_ = 0;
};

}  // namespace orvane::graphics::cmd
