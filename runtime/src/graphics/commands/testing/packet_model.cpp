/*
 * Plays packets on plain data to find the state a GPU should be in after them. Run applies a
 * packet's effect, which reads and writes registers and memory here, and records in the trace
 * where the packet starts and ends. Register writes with side effects also change the gamma ramps,
 * other registers or memory, or add to the expected backend calls. State builds up from packet to
 * packet until the owner clears it.
 */
#include "graphics/commands/testing/packet_model.h"

namespace orvane::graphics::cmd {
namespace {

// From a value to the word that the guest reads, and back.
uint32_t Reorder(uint32_t value, Place place) {
  // The low two bits of the address choose the row, and its entry i names the byte that moves to
  // byte i. Each row undoes itself, so one table serves both directions. Row 0 turns 0x11223344
  // into 0x44332211.
  constexpr uint32_t kOrders[4][4] = {{3, 2, 1, 0}, {2, 3, 0, 1}, {0, 1, 2, 3}, {1, 0, 3, 2}};
  uint32_t result = 0;
  for (uint32_t i = 0; i < 4; ++i)
    result |= (value >> 8 * kOrders[place.word % 4][i] & 0xFF) << 8 * i;
  return result;
}

}  // namespace

PacketModel::PacketModel(uint32_t address) : memory_address(address) {
  for (uint32_t i = 0; i < 256; ++i) colors[i].fill(i * 1023 / 255);
  for (uint32_t i = 0; i < 128; ++i)
    pieces[i].fill((i * 65535 / 127 & 0xFFC0) | (i < 127 ? 0x200 << 16 : 0));
}

void PacketModel::Run(const ModelPacket& packet) {
  const auto is = [&](Opcode opcode) {
    // Compares only the packet type and the opcode, leaving out the count and the predicate bit.
    return (packet.words[0] & 0xC0007F00) == (0xC0000000 | static_cast<uint32_t>(opcode) << 8);
  };
  trace.push_back({TraceRecord::kPacketStart, 0, packet.words});
  if (is(Opcode::kIndirectBuffer)) trace.back().words.resize(2);
  // A predicated packet runs if mask and select share a bit, but a predicated swap never does.
  const bool runs = !packet.is_predicated || ((bin_mask & bin_select) && !is(Opcode::kSwap));
  if (runs) packet.effect(*this);
  trace.push_back({TraceRecord::kPacketEnd});
  if (runs && is(Opcode::kSwap)) trace.push_back({TraceRecord::kEvent});
}

void PacketModel::Write(uint32_t index, uint32_t value) {
  registers[index] = value;
  const uint32_t place = registers[0x1922], enabled = registers[0x1927];
  const auto advance = [&](uint32_t mask) {
    // Goes through Write, whose case for 0x1922 sets the component back to 0.
    Write(0x1922, (place & ~mask) | ((place + 1) & mask));
  };
  switch (index) {
    case 0x578 ... 0x57F:
      // The address must lie in the model's memory, or WordAt throws.
      if (registers[0x1DC] >> (index - 0x578) & 1)
        WordAt(registers[0x1DD] + 4 * (index - 0x578)) = value;
      break;
    case 0xA31:
      registers[index] |= 0x80000000;
      break;
    case 0x1922:
      component = 0;
      break;
    case 0x1923:
      // The shift binds first: component 0, red, is enabled by bit 2.
      if (enabled & 4 >> component) {
        colors[place & 0xFF][component] = value >> 6 & 0x3FF;
        calls.emplace_back(PlainCall::kGammaTable);
      }
      if (++component == 3) advance(0xFF);
      break;
    case 0x1924:
      if (enabled & 4 >> component) {
        pieces[place & 0x7F][component] = value & 0xFFC0FFC0;
        calls.emplace_back(PlainCall::kGammaPwl);
      }
      if (++component == 3) advance(0x7F);
      break;
    case 0x1925:
      if (enabled & 4) colors[place & 0xFF][0] = value >> 20 & 0x3FF;
      if (enabled & 2) colors[place & 0xFF][1] = value >> 10 & 0x3FF;
      if (enabled & 1) colors[place & 0xFF][2] = value & 0x3FF;
      if (enabled & 7) calls.emplace_back(PlainCall::kGammaTable);
      advance(0xFF);
      break;
  }
}

uint32_t PacketModel::Read(Place place) {
  if (!place.is_memory) return registers[place.word];
  // Recorded before the value is returned, whereas Write records after storing, so its record
  // holds the new word.
  Trace(TraceRecord::kRead, place.word & ~3u, 1);
  return Reorder(WordAt(place.word), place);
}

void PacketModel::Write(Place place, uint32_t value) {
  if (!place.is_memory) return Write(place.word, value);
  WordAt(place.word) = Reorder(value, place);
  Trace(TraceRecord::kWrite, place.word & ~3u, 1);
}

void PacketModel::Trace(TraceRecord::Type type, uint32_t address, uint32_t word_count) {
  trace.push_back({type, address, Words(&WordAt(address), &WordAt(address) + word_count)});
}

Stream StreamOf(Arena& arena, std::span<const ModelPacket> packets) {
  Stream stream(arena);
  for (const ModelPacket& packet : packets) stream.Raw(packet.words);
  return stream;
}

}  // namespace orvane::graphics::cmd
