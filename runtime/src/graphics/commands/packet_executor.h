// Executes buffers of packets for the command processor, on its thread. Words are read in place and
// only once, since the guest may change them meanwhile. No packet reads past the end of its buffer.
#pragma once

#include <orvane/graphics/command_processor.h>

#include <array>
#include <bit>
#include <cstdint>
#include <optional>
#include <vector>

#include "pm4.h"

namespace orvane::graphics {

class CommandProcessor::PacketExecutor {
 public:
  explicit PacketExecutor(CommandProcessor& processor) : processor_(processor) {}

  // The packet at the reader. False, with the reason logged, ends the buffer.
  bool ExecutePacket(RingBuffer* reader);

 private:
  static constexpr uint32_t kWordSize = sizeof(uint32_t);
  static constexpr uint32_t kMaxIndirectDepth = 64;

  // A packet of type 3 with the reader at its payload.
  struct Packet {
    template <typename T = uint32_t>
    T Read() const {
      std::array<uint32_t, sizeof(T) / kWordSize> words;
      for (uint32_t& word : words) word = reader->ReadBigEndian<uint32_t>();
      return std::bit_cast<T>(words);
    }
    void Skip(uint32_t word_count) const { reader->AdvanceRead(word_count * kWordSize); }

    RingBuffer* reader;
    const char* name;
    pm4::OperationHeader header;
    uint32_t count;
  };
  struct Operation {
    const char* name = nullptr;
    // Read whatever the header's count says; 0 for operations that go by the count.
    uint32_t fixed_word_count = 0;
    bool (PacketExecutor::*execute)(const Packet&) = nullptr;
  };
  static const Operation& OperationOf(pm4::Opcode opcode);

  // packet_executor.cpp: the framing of packets and buffers
  bool ExecutePacketType0(RingBuffer* reader, uint32_t header);
  bool ExecutePacketType1(RingBuffer* reader, uint32_t header);
  bool ExecutePacketType3(RingBuffer* reader, uint32_t header);
  bool ExecuteOperation(RingBuffer* reader, pm4::OperationHeader header);
  void ExecuteIndirectBuffer(uint32_t address, uint32_t word_count);
  bool Ignore(const Packet& packet);
  bool IndirectBuffer(const Packet& packet);
  bool SetBins(const Packet& packet);
  bool InitializeMicroEngine(const Packet& packet);
  // With the reader past the header.
  void TracePacketStart(const RingBuffer& reader, uint32_t word_count);
  // The next words in one aligned piece, until the next call.
  const uint32_t* PeekWords(RingBuffer reader, uint32_t word_count);
  uint32_t GuestAddressOf(const RingBuffer& reader) const;
  // These log why not.
  static bool CanRead(const RingBuffer& reader, const char* name, uint32_t word_count);
  uint8_t* CheckedRange(const Packet& packet, uint32_t address, uint64_t length) const;

  // packets_state.cpp
  bool ModifyRegister(const Packet& packet);
  bool SetConstants(const Packet& packet);
  bool SetRegisters(const Packet& packet);
  bool LoadConstants(const Packet& packet);
  bool LoadShader(const Packet& packet);
  bool LoadImmediateShader(const Packet& packet);
  void ActivateShader(ShaderType type, uint32_t address, const uint32_t* microcode,
                      uint32_t word_count);

  // packets_draw.cpp
  bool DrawWithQueryToken(const Packet& packet);
  bool Draw(const Packet& packet);
  bool ExecutePacketType3Draw(const Packet& packet, uint32_t remaining_count);
  void IssueDraw(const char* name, reg::DrawInitiator draw, const DrawIndexBuffer* index_buffer);
  bool QueryVisibility(const Packet& packet);
  bool CountSamples(const Packet& packet);
  bool Swap(const Packet& packet);

  // packets_sync.cpp: what the guest and the GPU tell each other
  bool Wait(const Packet& packet);
  bool WaitForIdle(const Packet& packet);
  bool UpdateContext(const Packet& packet);
  bool WriteConditionally(const Packet& packet);
  bool WriteMemory(const Packet& packet);
  bool StoreRegister(const Packet& packet);
  bool WriteEvent(const Packet& packet);
  bool WriteEventValue(const Packet& packet);
  bool WriteEventExtent(const Packet& packet);
  bool Interrupt(const Packet& packet);
  bool Holds(const pm4::Condition& condition);
  void Pause(uint32_t interval);
  // The two low bits of these addresses are the byte order.
  uint32_t LoadWord(uint32_t address);
  void StoreWord(uint32_t address, uint32_t value);

  CommandProcessor& processor_;
  uint64_t bin_select_ = 0xFFFFFFFF;
  uint64_t bin_mask_ = 0xFFFFFFFF;
  uint32_t indirect_depth_ = 0;
  bool is_leaving_indirect_buffers_ = false;
  std::vector<uint32_t> micro_engine_words_;
  std::vector<uint32_t> joined_words_;
};

}  // namespace orvane::graphics
