// Packets by which the guest and the GPU wait for each other and tell each other how far they are.
#include <orvane/core/log.h>
#include <orvane/graphics/flags.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/platform/thread.h>
#include <orvane/system/memory.h>

#include <atomic>
#include <cstring>

#include "packet_executor.h"

namespace orvane::graphics {

using namespace pm4;

namespace {

// Words are aligned to four bytes, so the two low bits of an address are free to carry its byte
// order.
constexpr uint32_t kEndianMask = 3;
// Subtracting one gives a mask only because the size is a power of two. An address beyond physical
// memory wraps around into it.
constexpr uint32_t kWordAddressMask = (memory::Memory::kPhysicalSize - 1) & ~kEndianMask;

// The mask takes off the byte order, which also gives the alignment that atomic_ref demands.
// Access is atomic because the guest's threads may use the same word at the same time.
std::atomic_ref<uint32_t> WordAt(const memory::Memory& memory, uint32_t address) {
  return std::atomic_ref(
      *reinterpret_cast<uint32_t*>(memory.physical_membase() + (address & kWordAddressMask)));
}

// Values compare as unsigned, so 0xFFFFFFFF is greater than 0. The three bits of the field allow
// eight values, and each has a case here.
bool Compare(Comparison comparison, uint32_t value, uint32_t reference) {
  switch (comparison) {
    case Comparison::kNever:
      return false;
    case Comparison::kLess:
      return value < reference;
    case Comparison::kLessEqual:
      return value <= reference;
    case Comparison::kEqual:
      return value == reference;
    case Comparison::kNotEqual:
      return value != reference;
    case Comparison::kGreaterEqual:
      return value >= reference;
    case Comparison::kGreater:
      return value > reference;
    case Comparison::kAlways:
      break;
  }
  return true;
}

}  // namespace

// Address 0x1002 means the word at 0x1000 in byte order 2. The trace gets the word as it lies in
// memory, before the swap.
uint32_t CommandProcessor::PacketExecutor::LoadWord(uint32_t address) {
  // Acquire lets the GPU see what the guest wrote before it set this word.
  const uint32_t word = WordAt(processor_.memory_, address).load(std::memory_order_acquire);
  processor_.trace_writer_.WriteMemoryRead(address & kWordAddressMask, kWordSize, &word);
  return xenos::SwapWord(word, xenos::Endian{address & kEndianMask});
}

// The counterpart of LoadWord: it swaps first, so memory and trace get the same bytes.
void CommandProcessor::PacketExecutor::StoreWord(uint32_t address, uint32_t value) {
  const uint32_t word = xenos::SwapWord(value, xenos::Endian{address & kEndianMask});
  // Release makes earlier writes of this thread visible to a guest thread that sees the new word
  // with an acquiring read.
  WordAt(processor_.memory_, address).store(word, std::memory_order_release);
  processor_.trace_writer_.WriteMemoryWrite(address & kWordAddressMask, kWordSize, &word);
}

// Reads the source anew at each call, which is what lets Wait poll. The mask applies to the value
// alone: with mask 0xFF, 0x105 compares as 5, while the reference stays whole.
bool CommandProcessor::PacketExecutor::Holds(const Condition& condition) {
  const uint32_t value = condition.polls_memory ? LoadWord(condition.source)
                                                : processor_.ReadRegister(condition.source);
  return Compare(condition.comparison, value & condition.mask, condition.reference);
}

// Tests the condition at least once, and returns false only if the worker was told to stop before
// it held.
bool CommandProcessor::PacketExecutor::Wait(const Packet& packet) {
  const auto condition = packet.Read<Condition>();
  const uint32_t interval = packet.Read();
  // WriteRegister marks this status as pending and MakeCoherent sets it back to 0. Without that
  // call, a wait for the pending bit to go would hold up the very thread that clears it.
  const bool is_for_coherency =
      !condition.polls_memory && condition.source == reg::COHER_STATUS_HOST;
  do {
    if (is_for_coherency) processor_.MakeCoherent();
    if (Holds(condition)) return true;
    Pause(interval);
  } while (processor_.worker_running_);
  return false;
}

// Intervals below 0x100 come to 0 milliseconds and only yield; 0x200 sleeps for up to 2.
void CommandProcessor::PacketExecutor::Pause(uint32_t interval) {
  constexpr uint32_t kIntervalsPerMillisecond = 0x100;
  const uint32_t milliseconds = interval / kIntervalsPerMillisecond;
  if (milliseconds == 0) {
    thread::MaybeYield();
    return;
  }
  processor_.FlushTrace();
  if (cvars::vsync()) {
    // A sleep that Shutdown can end: the guest may ask for hours.
    thread::Wait(processor_.stop_event_.get(), /*alertable=*/false, milliseconds);
  } else {
    // Without vsync the interval is not slept through, so Wait polls again at once.
    thread::MaybeYield();
  }
  thread::SyncMemory();
  processor_.OnWaitEnded();
}

bool CommandProcessor::PacketExecutor::WaitForIdle(const Packet& packet) {
  // The payload word is consumed by this argument; without the log line it would stay unread.
  log::Info(log::gpu_category(), "GPU wait for idle = {:08X}", packet.Read());
  return true;
}

bool CommandProcessor::PacketExecutor::UpdateContext(const Packet& packet) {
  log::Info(log::gpu_category(), "GPU context update = {:08X}", packet.Read());
  return true;
}

// All six words are read before the test, so the payload is used up even if nothing is written.
// Source and destination choose between memory and register independently.
bool CommandProcessor::PacketExecutor::WriteConditionally(const Packet& packet) {
  const auto condition = packet.Read<Condition>();
  const uint32_t destination = packet.Read();
  const uint32_t value = packet.Read();
  if (!Holds(condition)) return true;
  if (condition.writes_memory) {
    StoreWord(destination, value);
  } else {
    processor_.WriteRegister(destination, value);
  }
  return true;
}

bool CommandProcessor::PacketExecutor::WriteMemory(const Packet& packet) {
  const uint32_t address = packet.Read();
  // The count includes the address, so a count of 3 stores two words. Steps of four leave the low
  // bits alone, and all words get the same byte order.
  for (uint32_t i = 0; i < packet.count - 1; ++i) StoreWord(address + i * kWordSize, packet.Read());
  return true;
}

bool CommandProcessor::PacketExecutor::StoreRegister(const Packet& packet) {
  // The index comes before the address. Reading both within one call would leave their order to
  // the compiler.
  const uint32_t value = processor_.ReadRegister(packet.Read());
  StoreWord(packet.Read(), value);
  return true;
}

bool CommandProcessor::PacketExecutor::WriteEvent(const Packet& packet) {
  processor_.WriteRegister(reg::VGT_EVENT_INITIATOR, packet.Read<EventInitiator>().event);
  packet.Skip(packet.count - 1);
  return true;
}

bool CommandProcessor::PacketExecutor::WriteEventValue(const Packet& packet) {
  // The value is read even when the swap counter takes its place, because it is part of the
  // payload either way.
  const auto initiator = packet.Read<EventInitiator>();
  const uint32_t address = packet.Read();
  const uint32_t value = packet.Read();
  processor_.WriteRegister(reg::VGT_EVENT_INITIATOR, initiator.event);
  StoreWord(address, initiator.writes_swap_counter ? processor_.swap_counter() : value);
  return true;
}

bool CommandProcessor::PacketExecutor::WriteEventExtent(const Packet& packet) {
  // The least and the greatest x, y and z that were drawn: all there is.
  static constexpr be_u16 kExtent[] = {0, 1024, 0, 1024, 0, 1};
  const auto initiator = packet.Read<EventInitiator>();
  const uint32_t address = packet.Read() & kWordAddressMask;
  // The range is checked before anything is changed, so a packet that fails here leaves neither
  // the register nor memory written.
  uint8_t* const bytes = CheckedRange(packet, address, sizeof kExtent);
  if (!bytes) return false;
  processor_.WriteRegister(reg::VGT_EVENT_INITIATOR, initiator.event);
  // The values are big-endian already and are copied as they are: the low bits of the address are
  // dropped, not used as a byte order.
  std::memcpy(bytes, kExtent, sizeof kExtent);
  processor_.trace_writer_.WriteMemoryWrite(address, sizeof kExtent, kExtent);
  return true;
}

bool CommandProcessor::PacketExecutor::Interrupt(const Packet& packet) {
  constexpr uint32_t kCpuCount = 6;
  const uint32_t cpus = packet.Read();
  // Each set bit raises the interrupt on the CPU of that number: 0x05 reaches CPUs 0 and 2. Bits
  // from 6 upwards are ignored.
  for (uint32_t cpu = 0; cpu < kCpuCount; ++cpu) {
    if (cpus >> cpu & 1) {
      processor_.graphics_system_.RaiseGuestInterrupt(InterruptSource::kCommandStream, cpu);
    }
  }
  return true;
}

}  // namespace orvane::graphics
