/*
 * Takes buffers of command words apart into packets and carries them out. ExecutePacket reads a
 * header and hands it to the function for its type; packets of type 3 go on through a table,
 * indexed by opcode, to a member function. Payloads are checked against what the buffer still
 * holds before they are read, and a false result ends the buffer that holds the packet. An
 * indirect buffer comes back into ExecutePacket with a reader of its own, but shares the bins, the
 * nesting depth and the trace with its caller. A packet's trace entry has to start before its
 * payload is read, because the header is found by stepping back from the reader.
 */
#include "packet_executor.h"

#include <orvane/core/log.h>
#include <orvane/system/memory.h>

namespace orvane::graphics {

using namespace pm4;

namespace {

// The count comes from the guest, so a packet cut off by the end of its buffer has to fail here,
// before the reader is moved. A count of 3 needs 12 bytes: with 8 left, this logs and returns
// false.
bool HasPayload(const RingBuffer& reader, const char* function, uint32_t word_count) {
  const uint32_t size = word_count * uint32_t{sizeof(uint32_t)};
  if (size <= reader.read_count()) return true;
  log::Error(log::gpu_category(), "{} overflow (read count {:08X}, packet count {:08X})", function,
             reader.read_count(), size);
  return false;
}

}  // namespace

// Built at compile time and indexed by the opcode itself, which must be below kOpcodeCount.
// Opcodes without a line here keep a null execute, and ExecuteOperation tests for that.
auto CommandProcessor::PacketExecutor::OperationOf(Opcode opcode) -> const Operation& {
  static constexpr auto kOperations = [] {
    std::array<Operation, kOpcodeCount> operations;
    // With 0 the check in ExecuteOperation passes without effect. These operations rely on the
    // header's count, which ExecutePacketType3 has already checked.
    constexpr uint32_t kByCount = 0;
#define OPERATION(opcode, reads, function) \
  operations[opcode] = {#opcode, reads, &PacketExecutor::function}
    OPERATION(PM4_NOP, kByCount, Ignore);
    OPERATION(PM4_REG_RMW, 3, ModifyRegister);
    OPERATION(PM4_DRAW_INDX, kByCount, DrawWithQueryToken);
    OPERATION(PM4_VIZ_QUERY, 1, QueryVisibility);
    OPERATION(PM4_WAIT_FOR_IDLE, 1, WaitForIdle);
    OPERATION(PM4_IM_LOAD, 2, LoadShader);
    // The 2 covers only the type and the size. LoadImmediateShader checks the microcode behind
    // them itself, once it knows the size.
    OPERATION(PM4_IM_LOAD_IMMEDIATE, 2, LoadImmediateShader);
    OPERATION(PM4_SET_CONSTANT, kByCount, SetConstants);
    OPERATION(PM4_LOAD_ALU_CONSTANT, 3, LoadConstants);
    OPERATION(PM4_DRAW_INDX_2, kByCount, Draw);
    OPERATION(PM4_INDIRECT_BUFFER_PFD, 2, IndirectBuffer);
    OPERATION(PM4_INVALIDATE_STATE, 1, Ignore);
    OPERATION(PM4_WAIT_REG_MEM, 5, Wait);
    OPERATION(PM4_MEM_WRITE, kByCount, WriteMemory);
    OPERATION(PM4_REG_TO_MEM, 2, StoreRegister);
    OPERATION(PM4_INDIRECT_BUFFER, 2, IndirectBuffer);
    OPERATION(PM4_COND_WRITE, 6, WriteConditionally);
    OPERATION(PM4_EVENT_WRITE, kByCount, WriteEvent);
    OPERATION(PM4_ME_INIT, kByCount, InitializeMicroEngine);
    OPERATION(PM4_SET_BIN_MASK, 2, SetBins);
    OPERATION(PM4_SET_BIN_SELECT, 2, SetBins);
    OPERATION(PM4_INTERRUPT, 1, Interrupt);
    OPERATION(PM4_SET_CONSTANT2, kByCount, SetRegisters);
    OPERATION(PM4_SET_SHADER_CONSTANTS, kByCount, SetRegisters);
    OPERATION(PM4_EVENT_WRITE_SHD, 3, WriteEventValue);
    OPERATION(PM4_EVENT_WRITE_EXT, 2, WriteEventExtent);
    OPERATION(PM4_EVENT_WRITE_ZPD, 1, CountSamples);
    OPERATION(PM4_CONTEXT_UPDATE, 1, UpdateContext);
    OPERATION(PM4_SET_BIN_MASK_LO, 1, SetBins);
    OPERATION(PM4_SET_BIN_MASK_HI, 1, SetBins);
    OPERATION(PM4_SET_BIN_SELECT_LO, 1, SetBins);
    OPERATION(PM4_SET_BIN_SELECT_HI, 1, SetBins);
    OPERATION(PM4_SWAP, kByCount, Swap);
#undef OPERATION
    return operations;
  }();
  return kOperations[opcode];
}

// The reader must hold at least one word, as the header is read without a check.
bool CommandProcessor::PacketExecutor::ExecutePacket(RingBuffer* reader) {
  const auto header = reader->ReadBigEndian<uint32_t>();
  // Only a warning: the word is still carried out as a header.
  if (header == kUninitializedWord) {
    log::Warn(log::gpu_category(), "GPU packet is CDCDCDCD - probably read uninitialized memory!");
  }
  switch (GetPacketType(header)) {
    case PacketType::kRegisterRun:
      return ExecutePacketType0(reader, header);
    case PacketType::kRegisterPair:
      return ExecutePacketType1(reader, header);
    case PacketType::kOperation:
      return ExecutePacketType3(reader, header);
    case PacketType::kFiller:
      break;
  }
  // Only filler gets here. It has no payload, so the header is the whole packet.
  TracePacketStart(*reader, 1);
  processor_.trace_writer_.WritePacketEnd();
  return true;
}

bool CommandProcessor::PacketExecutor::ExecutePacketType0(RingBuffer* reader, uint32_t header) {
  const auto run = std::bit_cast<RegisterRunHeader>(header);
  // The header holds the count less one, so 0 means one register and a run is never empty.
  const uint32_t count = run.count_m1 + 1u;
  if (!HasPayload(*reader, "ExecutePacketType0", count)) return false;
  // The length includes the header. This must come before the payload is read, since
  // TracePacketStart expects the reader just past the header.
  TracePacketStart(*reader, 1 + count);
  // Every word goes to the same register, in order: a count of 3 writes first_index three times
  // and leaves its neighbours alone.
  if (run.is_one_register) {
    for (uint32_t i = 0; i < count; ++i) {
      processor_.WriteRegister(run.first_index, reader->ReadBigEndian<uint32_t>());
    }
  } else {
    // Together, so that a backend can copy shader constants in bulk.
    processor_.WriteRegisterRangeFromRing(reader, run.first_index, count);
  }
  processor_.trace_writer_.WritePacketEnd();
  return true;
}

bool CommandProcessor::PacketExecutor::ExecutePacketType1(RingBuffer* reader, uint32_t header) {
  const auto pair = std::bit_cast<RegisterPairHeader>(header);
  // The header has two register indices and no count, so the payload is two words in every case.
  if (!HasPayload(*reader, "ExecutePacketType1", 2)) return false;
  TracePacketStart(*reader, 3);
  const auto first = reader->ReadBigEndian<uint32_t>();
  const auto second = reader->ReadBigEndian<uint32_t>();
  processor_.WriteRegister(pair.first_index, first);
  processor_.WriteRegister(pair.second_index, second);
  processor_.trace_writer_.WritePacketEnd();
  return true;
}

bool CommandProcessor::PacketExecutor::ExecutePacketType3(RingBuffer* reader, uint32_t header) {
  const auto operation = std::bit_cast<OperationHeader>(header);
  const uint32_t count = operation.count_m1 + 1u;
  if (!HasPayload(*reader, "ExecutePacketType3", count)) return false;
  // An indirect buffer is traced as its header and address alone. Its size enters the trace
  // through WriteIndirectBufferStart.
  TracePacketStart(*reader, operation.opcode == PM4_INDIRECT_BUFFER ? 2 : 1 + count);

  const bool is_swap = operation.opcode == PM4_SWAP;
  // A predicated packet runs only if the selected bins and the mask share a bit: select 1 with
  // mask 2 gives 0, so it is skipped. A predicated swap is skipped whatever the bins are. The
  // payload still has to be passed over, or its words would be taken for headers.
  if (operation.is_predicated && (is_swap || (bin_select_ & bin_mask_) == 0)) {
    reader->AdvanceRead(count * kWordSize);
    processor_.trace_writer_.WritePacketEnd();
    return true;
  }
  const bool has_succeeded = ExecuteOperation(reader, operation);
  processor_.trace_writer_.WritePacketEnd();
  // Comes after the end of the packet, so that the swap packet is complete in the trace by then.
  if (is_swap && has_succeeded) processor_.TraceSwap();
  return has_succeeded;
}

bool CommandProcessor::PacketExecutor::ExecuteOperation(RingBuffer* reader,
                                                        OperationHeader header) {
  const Operation& operation = OperationOf(header.opcode);
  const Packet packet = {reader, operation.name, header, header.count_m1 + 1u};
  // The payload is skipped, yet the result is false, so an unknown opcode ends its buffer.
  if (!operation.execute) {
    log::Info(log::gpu_category(), "Unimplemented GPU OPCODE: 0x{:02X}\t\tCOUNT: {}\n",
              uint32_t{header.opcode}, packet.count);
    packet.Skip(packet.count);
    return false;
  }
  // The header's count may be smaller than the fixed one. A PM4_REG_RMW with a count of 1 gets
  // past ExecutePacketType3, but reads three words, so they are checked again here.
  return CanRead(*reader, operation.name, operation.fixed_word_count) &&
         (this->*operation.execute)(packet);
}

// PM4_NOP has no fixed count and skips as many words as its header says; PM4_INVALIDATE_STATE
// skips one whatever its header says.
bool CommandProcessor::PacketExecutor::Ignore(const Packet& packet) {
  const uint32_t fixed_word_count = OperationOf(packet.header.opcode).fixed_word_count;
  packet.Skip(fixed_word_count ? fixed_word_count : packet.count);
  return true;
}

bool CommandProcessor::PacketExecutor::IndirectBuffer(const Packet& packet) {
  // The remainder drops the window, so addresses of the same memory in different windows give the
  // same offset.
  const uint32_t address = packet.Read() % memory::Memory::kPhysicalSize;
  // Twenty bits allow 1,048,575 words, so the size in bytes fits easily into 32 bits.
  const uint32_t word_count = packet.Read() & 0xFFFFF;
  if (!CheckedRange(packet, address, word_count * kWordSize)) return false;
  if (indirect_depth_ == kMaxIndirectDepth) {
    log::Error(log::gpu_category(), "{}: Indirect buffers are nested deeper than {}", packet.name,
               kMaxIndirectDepth);
    // If only this one ended, a buffer that calls itself twice would run 2^64 times.
    is_leaving_indirect_buffers_ = true;
    return false;
  }
  ++indirect_depth_;
  ExecuteIndirectBuffer(address, word_count);
  // The flag stops the loop of each open buffer in turn. It is cleared once the outermost has
  // ended, so that the next packet of the ring can call buffers again. The result is true even if
  // a packet inside failed: that ends only the inner buffer, and the caller goes on.
  if (--indirect_depth_ == 0) is_leaving_indirect_buffers_ = false;
  return true;
}

void CommandProcessor::PacketExecutor::ExecuteIndirectBuffer(uint32_t address,
                                                             uint32_t word_count) {
  const uint32_t size = word_count * kWordSize;
  processor_.trace_writer_.WriteIndirectBufferStart(address, size);
  // Both offsets start at 0: the buffer is through when the reader has come round.
  RingBuffer reader(processor_.PhysicalRange(address, size), size);
  // A size of 0 is settled here, because empty() can't tell an unread buffer from one that has
  // been read to its end.
  bool has_more = size != 0;
  // Testing worker_running_ before each packet lets a shutdown stop a long buffer between two
  // packets.
  while (has_more && !is_leaving_indirect_buffers_ && processor_.worker_running_) {
    if (!ExecutePacket(&reader)) {
      log::Error(log::gpu_category(), "**** INDIRECT RINGBUFFER: Failed to execute packet.");
      break;
    }
    has_more = !reader.empty();
  }
  // Reached after a failure too, so that each start in the trace has its end.
  processor_.trace_writer_.WriteIndirectBufferEnd();
}

// The full forms carry the high word first, then the low one. The LO and HI forms carry one word
// and keep the other half: with bins at 0x100000002, a LO packet with 5 gives 0x100000005.
bool CommandProcessor::PacketExecutor::SetBins(const Packet& packet) {
  const Opcode opcode = packet.header.opcode;
  const bool is_mask =
      opcode == PM4_SET_BIN_MASK || opcode == PM4_SET_BIN_MASK_LO || opcode == PM4_SET_BIN_MASK_HI;
  uint64_t& bins = is_mask ? bin_mask_ : bin_select_;
  const bool keeps_high = opcode == PM4_SET_BIN_MASK_LO || opcode == PM4_SET_BIN_SELECT_LO;
  const bool keeps_low = opcode == PM4_SET_BIN_MASK_HI || opcode == PM4_SET_BIN_SELECT_HI;
  // Must be 64 bits wide, or the shift below would lose it.
  const uint64_t high = keeps_high ? bins >> 32 : packet.Read();
  const uint32_t low = keeps_low ? static_cast<uint32_t>(bins) : packet.Read();
  bins = high << 32 | low;
  return true;
}

bool CommandProcessor::PacketExecutor::InitializeMicroEngine(const Packet& packet) {
  micro_engine_words_.resize(packet.count);
  for (uint32_t& word : micro_engine_words_) word = packet.Read();
  return true;
}

void CommandProcessor::PacketExecutor::TracePacketStart(const RingBuffer& reader,
                                                        uint32_t word_count) {
  if (!processor_.trace_writer_.is_open()) [[likely]]
    return;
  // Works on a copy, so the caller's reader stays where it is. Going forward by all but one word
  // is a step back by one: with a capacity of 128 and an offset of 8, 8 + 124 wraps to 4.
  RingBuffer at_header = reader;
  at_header.AdvanceRead(reader.capacity() - kWordSize);
  processor_.trace_writer_.WritePacketStart(GuestAddressOf(at_header), word_count,
                                            PeekWords(at_header, word_count));
}

// Takes the reader by value, so nothing is consumed. The words keep the guest's byte order on both
// paths. They are copied only if they are misaligned or wrap round the end of the buffer;
// otherwise the pointer leads straight into the buffer.
const uint32_t* CommandProcessor::PacketExecutor::PeekWords(RingBuffer reader,
                                                            uint32_t word_count) {
  const uint8_t* const first = reader.buffer() + reader.read_offset();
  const bool is_aligned = reinterpret_cast<uintptr_t>(first) % alignof(uint32_t) == 0;
  if (is_aligned && reader.BeginRead(word_count * kWordSize).second_length == 0) {
    return reinterpret_cast<const uint32_t*>(first);
  }
  joined_words_.resize(word_count + 1);  // never without an address
  reader.Read(reinterpret_cast<uint8_t*>(joined_words_.data()), word_count * kWordSize);
  return joined_words_.data();
}

// Valid only for readers whose buffer lies in the mapping of physical memory, as the address is
// the distance from its base.
uint32_t CommandProcessor::PacketExecutor::GuestAddressOf(const RingBuffer& reader) const {
  return static_cast<uint32_t>(reader.buffer() - processor_.memory_.physical_membase()) +
         reader.read_offset();
}

// read_count is in bytes, so the word count is scaled for the test and the rest is divided for the
// message. The largest count passed in is 0xFFFF, so the product can't overflow.
bool CommandProcessor::PacketExecutor::CanRead(const RingBuffer& reader, const char* name,
                                               uint32_t word_count) {
  if (word_count * kWordSize <= reader.read_count()) return true;
  log::Error(log::gpu_category(), "{}: Packet reads {} words, but its buffer has only {} left",
             name, word_count, reader.read_count() / kWordSize);
  return false;
}

// Gives the host's pointer to the range, or null if it doesn't fit, in which case the caller has
// to fail the packet.
uint8_t* CommandProcessor::PacketExecutor::CheckedRange(const Packet& packet, uint32_t address,
                                                        uint64_t length) const {
  uint8_t* const bytes = processor_.PhysicalRange(address, length);
  if (!bytes) {
    log::Error(log::gpu_category(), "{}: {} bytes at {:08X} pass the end of physical memory",
               packet.name, length, address);
  }
  return bytes;
}

}  // namespace orvane::graphics
