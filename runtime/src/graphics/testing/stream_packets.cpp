/*
 * Turns method calls into the words of GPU command packets. Most methods lay out a payload and
 * pass it through Packet, or through SetRegisters for plain register writes, to Append and Raw,
 * which note where the packet begins. MarkAddress and FalseCount work on the packet appended last,
 * so they must directly follow the call that made it. Store finally copies the words into the
 * arena and reports which of them hold addresses.
 */
#include <algorithm>

#include "graphics/testing/bit_fields.h"
#include "graphics/testing/command_stream.h"

namespace orvane::graphics::cmd {
namespace {

// Headers keep the payload's length less one in bits 16 to 29, so three words give 0x20000. The
// range is 1 to 0x4000 words; a count of zero would wrap around and has no encoding.
uint32_t CountField(size_t count) {
  return Bits(count - 1, 16, 14);
}

Words Join(const Words& first, const Words& second) {
  Words both(first.size() + second.size());
  std::ranges::copy(second, std::ranges::copy(first, both.begin()).out);
  return both;
}

// These packets have no bit that tells a register from memory, as WriteIf's have, so a register
// place can't be expressed and throws.
uint32_t MemoryWord(Place place) {
  if (!place.is_memory) throw std::logic_error("This packet writes only to memory");
  return place.word;
}

// Gives the four words with which Wait and WriteIf begin: function and flags, source, reference,
// mask. MarkAddress calls rely on the source being at position 1.
Words ConditionWords(const Condition& condition, bool writes_memory) {
  // Packets number them never, <, <=, ==, !=, >=, >, always.
  constexpr uint32_t kFunctions[] = {0, 1, 3, 2, 6, 4, 5, 7};
  // The enum's order differs from the packets': its value 2 becomes 3, which packets read as ==.
  // Bit 4 says that the source is in memory, bit 8 that the destination is.
  return {kFunctions[static_cast<uint32_t>(condition.function)] |
              Bits(condition.source.is_memory, 4) | Bits(writes_memory, 8),
          condition.source.word, condition.reference, condition.mask};
}

// The offset counts words, not constants of four floats, so callers with such constants multiply
// by 4 first. Its 11 bits reach word 2047.
uint32_t BankWord(Bank bank, uint32_t first_word) {
  return Bits(first_word, 0, 11) | Bits(bank, 16, 8);
}

// The high half goes first: 0x100000002 becomes {1, 2}.
Words HighAndLow(uint64_t value) {
  return {static_cast<uint32_t>(value >> 32), static_cast<uint32_t>(value)};
}

}  // namespace

Buffer Stream::Store() const {
  const uint32_t address = arena_->PutWords(words_);
  // Marks were kept as word indices, since the address is known only now; word 3 is 12 bytes into
  // the buffer.
  for (const uint32_t index : address_words_) arena_->MarkAddress(address + 4 * index);
  return {address, static_cast<uint32_t>(words_.size())};
}

Stream& Stream::Raw(const Words& words) {
  // Noted before the words go in, so that it is the index of the header. Several packets passed at
  // once count as a single one here.
  packet_starts_.push_back(static_cast<uint32_t>(words_.size()));
  words_.insert(words_.end(), words.begin(), words.end());
  return *this;
}

Stream& Stream::Append(uint32_t header, const Words& payload) {
  return Raw(Join({header}, payload));
}

// The position counts from the first payload word, and the 1 skips the header: position 1 in a
// packet that begins at word 10 marks word 12. Passing false does nothing, which lets callers
// chain optional addresses without a branch.
Stream& Stream::MarkAddress(uint32_t position, bool is_address) {
  if (is_address) address_words_.push_back(packet_starts_.back() + 1 + position);
  return *this;
}

// Makes the last header claim another length than its payload has, and leaves the payload alone.
// CountField(0x4000) has all 14 bits of the field set, so it serves as the mask that clears the
// old count. At least one packet must have been appended.
Stream& Stream::FalseCount(uint32_t count) {
  uint32_t& header = words_.at(packet_starts_.back());
  header = (header & ~CountField(0x4000)) | CountField(count);
  return *this;
}

Stream& Stream::SetRegisters(uint32_t first_index, const Words& values) {
  return Append(Bits(first_index, 0, 15) | CountField(values.size()), values);
}

// Registers take the bits of the float, not its rounded value: 1.0f goes in as 0x3F800000.
Stream& Stream::SetFloats(uint32_t first_index, const std::vector<float>& values) {
  Words words;
  for (const float value : values) words.push_back(std::bit_cast<uint32_t>(value));
  return SetRegisters(first_index, words);
}

Stream& Stream::SetAddress(uint32_t index, uint32_t address) {
  return SetRegister(index, address).MarkAddress(0);
}

// Bit 15 sends all values to the same register instead of to consecutive ones, as the gamma tables
// need, whose data goes through one port.
Stream& Stream::FeedRegister(uint32_t index, const Words& values) {
  return Append(Bits(index, 0, 15) | Bits(true, 15) | CountField(values.size()), values);
}

// Both indices share the header, 11 bits each, so the registers needn't be neighbours but must lie
// below 0x800. Registers 5 and 6 give the header 0x40003005.
Stream& Stream::SetRegisterPair(uint32_t first_index, uint32_t first, uint32_t second_index,
                                uint32_t second) {
  return Append(Bits(first_index, 0, 11) | Bits(second_index, 11, 11) | Bits(1u, 30, 2),
                {first, second});
}

// Each filler is a packet of its own, the single word 0x80000000 without payload.
Stream& Stream::Filler(uint32_t word_count) {
  for (uint32_t i = 0; i < word_count; ++i) Append(Bits(2u, 30, 2), {});
  return *this;
}

Stream& Stream::Packet(Opcode opcode, const Words& payload) {
  const uint32_t header = Bits(is_next_predicated_, 0) | Bits(opcode, 8, 7) |
                          CountField(payload.size()) | Bits(3u, 30, 2);
  // Predication covers one packet and is then dropped. Register writes don't pass through here, so
  // they neither carry the flag nor use it up: after Predicated, it waits for the next call of
  // Packet.
  is_next_predicated_ = false;
  return Append(header, payload);
}

Stream& Stream::Predicated() {
  is_next_predicated_ = true;
  return *this;
}

Stream& Stream::SetBinMask(uint64_t mask) {
  return Packet(Opcode::kSetBinMask, HighAndLow(mask));
}

Stream& Stream::SetBinSelect(uint64_t select) {
  return Packet(Opcode::kSetBinSelect, HighAndLow(select));
}

Stream& Stream::Call(Buffer buffer, Opcode opcode) {
  return Packet(opcode, {buffer.address, Bits(buffer.word_count, 0, 20)}).MarkAddress(0);
}

Stream& Stream::LoadShader(ShaderType type, const Words& microcode) {
  return Packet(Opcode::kLoadImmediateShader,
                Join({static_cast<uint32_t>(type), Bits(microcode.size(), 0, 16)}, microcode));
}

// The shader type takes the low two bits of the address word, so the microcode must begin at a
// multiple of 4, and the marked word holds more than an address.
Stream& Stream::LoadShader(ShaderType type, Buffer microcode) {
  return Packet(Opcode::kLoadShader,
                {microcode.address | Bits(type, 0, 2), Bits(microcode.word_count, 0, 16)})
      .MarkAddress(0);
}

Stream& Stream::SetConstants(Bank bank, uint32_t first_word, const Words& values) {
  return Packet(Opcode::kSetConstants, Join({BankWord(bank, first_word)}, values));
}

Stream& Stream::LoadConstants(Bank bank, uint32_t first_word, Buffer values) {
  return Packet(Opcode::kLoadConstants,
                {values.address, BankWord(bank, first_word), Bits(values.word_count, 0, 12)})
      .MarkAddress(0);
}

Stream& Stream::SetRegisters(Opcode opcode, uint32_t first_index, const Words& values) {
  return Packet(opcode, Join({Bits(first_index, 0, 16)}, values));
}

// Bits 30 and 31 say, for each mask, whether its word is the mask itself or the index of a
// register that holds it.
Stream& Stream::ModifyRegister(uint32_t index, const Modification& modification) {
  return Packet(Opcode::kModifyRegister,
                {Bits(index, 0, 13) | Bits(modification.or_mask_is_register, 30) |
                     Bits(modification.and_mask_is_register, 31),
                 modification.and_mask, modification.or_mask});
}

Stream& Stream::Wait(const Condition& condition, uint32_t interval) {
  return Packet(Opcode::kWait, Join(ConditionWords(condition, false), {interval}))
      .MarkAddress(1, condition.source.is_memory);
}

// The condition fills positions 0 to 3, which puts the destination at 4 and the value at 5. Source
// and destination can each be a register or memory, so each is marked on its own.
Stream& Stream::WriteIf(const Condition& condition, Place destination, uint32_t value) {
  return Packet(Opcode::kWriteIf,
                Join(ConditionWords(condition, destination.is_memory), {destination.word, value}))
      .MarkAddress(1, condition.source.is_memory)
      .MarkAddress(4, destination.is_memory);
}

Stream& Stream::WriteMemory(Place destination, const Words& values) {
  return Packet(Opcode::kWriteMemory, Join({MemoryWord(destination)}, values)).MarkAddress(0);
}

Stream& Stream::StoreRegister(uint32_t index, Place destination) {
  return Packet(Opcode::kStoreRegister, {index, MemoryWord(destination)}).MarkAddress(1);
}

// Without a value, bit 31 is set and the last word is 0. The bit is what tells this from an
// explicit value of 0.
Stream& Stream::EventValue(uint32_t event, Place destination, std::optional<uint32_t> value) {
  return Packet(Opcode::kEventValue,
                {Bits(event, 0, 6) | Bits(!value, 31), MemoryWord(destination), value.value_or(0)})
      .MarkAddress(1);
}

Stream& Stream::EventExtent(uint32_t event, uint32_t address) {
  return Packet(Opcode::kEventExtent, {Bits(event, 0, 6), address}).MarkAddress(1);
}

// The packet carries only the event, so the address has to be in its register before the event
// arrives.
Stream& Stream::CountSamples(uint32_t address) {
  constexpr uint32_t kDepthPassDone = 21;
  return SetAddress(reg::RB_SAMPLE_COUNT_ADDR, address)
      .Packet(Opcode::kEventSampleCounts, {kDepthPassDone});
}

Stream& Stream::BeginVisibilityQuery(uint32_t id) {
  return Packet(Opcode::kVisibilityQuery, {Bits(id, 0, 6)});
}

Stream& Stream::EndVisibilityQuery(uint32_t id) {
  return Packet(Opcode::kVisibilityQuery, {Bits(id, 0, 6) | Bits(true, 8)});
}

Stream& Stream::SwapPacket(uint32_t address, uint32_t width, uint32_t height) {
  return Packet(Opcode::kSwap, {0x53574150, address, width, height}).MarkAddress(1);
}

// An explicit source or count wins over what the index buffer implies, so a test can also build
// draws whose parts disagree.
Stream& Stream::Draw(const DrawCall& draw) {
  const IndexBuffer indices = draw.indices.value_or(IndexBuffer{});
  const auto source = draw.source.value_or(draw.indices ? xenos::SourceSelect::kIndexBuffer
                                                        : xenos::SourceSelect::kAutoIndex);
  Words payload;
  if (draw.has_query_token) payload.push_back(0);
  payload.push_back(Bits(draw.primitive, 0, 6) | Bits(source, 6, 2) | Bits(draw.major_mode, 8, 2) |
                    Bits(indices.format, 11) | Bits(draw.count.value_or(indices.count), 16, 16));
  // Taken before the index buffer is joined, as the place where its address will be: 1 normally, 2
  // when a query token comes first.
  const auto base_position = static_cast<uint32_t>(payload.size());
  if (draw.indices)
    payload =
        Join(payload, {indices.address, Bits(indices.count, 0, 24) | Bits(indices.endian, 30, 2)});
  return Packet(draw.has_query_token ? Opcode::kDrawWithQueryToken : Opcode::kDraw, payload)
      .MarkAddress(base_position, draw.indices.has_value());
}

}  // namespace orvane::graphics::cmd
