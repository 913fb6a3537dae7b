/*
 * Two indices carry the exchange. Submit copies words into guest memory, moves write_index_ and
 * posts it in CP_RB_WPTR, and the GPU reports how far it has read in the status word that the
 * constructor registers for write-back. Room and idleness are found by comparing the two, and
 * fences by reading a word that a packet writes, in each case by polling.
 */
#include "graphics/testing/test_ring.h"

#include <orvane/kernel/xboxkrnl/xboxkrnl_video.h>
#include <orvane/system/memory.h>

#include <atomic>
#include <stdexcept>
#include <thread>

namespace orvane::graphics::cmd {
namespace {

constexpr uint32_t kWindow = 0x7FC80000;
constexpr uint32_t kNoWritePointer = 0xBAADF00D;

// Yields for the first 200 passes, then sleeps 100 microseconds between checks. The condition is
// checked once more after the deadline, so a thread that was held up past it does not report a
// failure that is no longer true.
template <typename Predicate>
bool Poll(std::chrono::milliseconds time, Predicate holds) {
  const auto deadline = std::chrono::steady_clock::now() + time;
  for (uint32_t pass = 0; !holds(); ++pass) {
    if (std::chrono::steady_clock::now() > deadline) return holds();
    if (pass < 200) {
      std::this_thread::yield();
    } else {
      std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
  }
  return true;
}

void Require(bool has_happened) {
  if (!has_happened) throw std::runtime_error("The GPU does not get on");
}

}  // namespace

// Registers lie four bytes apart, so index 0x10 is read at 0x7FC80040.
uint32_t ReadWindow(uint32_t index) {
  uint32_t value = 0;
  if (!runtime::MMIOHandler::global_handler()->TryLoad(kWindow + 4 * index, &value))
    throw std::runtime_error("There is no register window");
  return value;
}

void WriteWindow(uint32_t index, uint32_t value) {
  if (!runtime::MMIOHandler::global_handler()->TryStore(kWindow + 4 * index, value))
    throw std::runtime_error("There is no register window");
}

// The size in words has to be known before the ring is allocated: a size_log2 of 3 gives 16 words,
// or 64 bytes.
TestRing::TestRing(memory::Memory& memory, Arena& arena, uint32_t size_log2)
    : memory_(&memory),
      arena_(&arena),
      word_count_(2u << size_log2),
      address_(arena.Allocate(4 * word_count_, Arena::kPageSize)),
      status_address_(arena.Allocate(8)) {
  // A new ring would be run up to the old one's write pointer.
  WriteWindow(reg::CP_RB_WPTR, kNoWritePointer);
  kernel::xboxkrnl::VdInitializeRingBuffer_entry(address_, size_log2);
  kernel::xboxkrnl::VdEnableRingBufferRPtrWriteBack_entry(status_address_, 6);
}

void TestRing::Submit(std::span<const uint32_t> words) {
  if (words.size() >= word_count_) throw std::logic_error("That is more than the ring holds");
  // One word stays free, as equal indices mean an idle ring. With 8 words, read index 2 and write
  // index 5, the unsigned difference 2 - 5 - 1 wraps, and modulo 8 leaves room for 4.
  Require(Poll(kDeadline,
               [&] { return (read_index() - write_index_ - 1) % word_count_ >= words.size(); }));
  for (const uint32_t word : words) {
    arena_->Word(address_ + 4 * write_index_) = word;
    write_index_ = (write_index_ + 1) % word_count_;
  }
  WriteWindow(reg::CP_RB_WPTR, write_index_);
}

void TestRing::Submit(const Stream& stream) {
  const std::span<const uint32_t> words = stream.words();
  const std::vector<uint32_t>& starts = stream.packet_starts();
  size_t first = 0;
  // Cuts before the packet that would fill the ring. With 8 words and packets at 0, 3 and 6 of 9
  // words, the first six go out, then the last three. A packet too large by itself makes the other
  // Submit throw.
  for (size_t i = 0; i < starts.size(); ++i) {
    const size_t end = i + 1 < starts.size() ? starts[i + 1] : words.size();
    if (end - first < word_count_) continue;
    Submit(words.subspan(first, starts[i] - first));
    first = starts[i];
  }
  Submit(words.subspan(first));
}

bool TestRing::BecomesIdle(std::chrono::milliseconds time) const {
  return Poll(time, [&] { return read_index() == write_index_; });
}

void TestRing::WaitUntilIdle() const {
  Require(BecomesIdle(kDeadline));
}

void TestRing::Finish() {
  WaitUntilIdle();
  // Each fence has a new value, so an earlier one cannot end the wait. The fence can be seen
  // before the read index has passed its packet, hence the second wait for idleness.
  Submit(Stream(*arena_).WriteMemory(InMemory(status_address_ + 4), {++fence_value_}));
  WaitFor(status_address_ + 4, fence_value_);
  WaitUntilIdle();
}

// Through the GPU's own view of the memory, or the thread sanitizer would see another word.
uint32_t TestRing::Load(uint32_t address) const {
  return ByteSwap(
      std::atomic_ref(*reinterpret_cast<uint32_t*>(memory_->physical_membase() + address)).load());
}

void TestRing::WaitFor(uint32_t address, uint32_t value) const {
  Require(Poll(kDeadline, [&] { return Load(address) == value; }));
}

}  // namespace orvane::graphics::cmd
