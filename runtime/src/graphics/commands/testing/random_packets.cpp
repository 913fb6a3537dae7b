/*
 * Makes random command packets and, with each, the change that it should cause in a PacketModel,
 * so that a processor's results can be held against the model's. OfKind picks one of four writers
 * by number; the writer puts the packet into a Stream and returns an Effect, a closure over copies
 * of the random choices. Effects look at registers and memory when they run, not when they are
 * made, since earlier packets change both. Indirect calls nest through Next, with depth_ as their
 * bound. The packets of Preamble must run first, because the sample count event relies on an
 * address that they set.
 */
#include <algorithm>

#include "graphics/commands/testing/packet_model.h"

namespace orvane::graphics::cmd {
namespace {

using xenos::CompareFunction;

constexpr uint32_t kEventRegister = 0x21F9;
// In bytes from the start of the model's memory. The eight words of counts lie here, and the
// preamble points register 0x2325 at them.
constexpr uint32_t kSampleCountsOffset = 32;
// Indexed by bank. Writers draw banks 0 to 5, and bank 5 has no entry, so they must treat it as
// writing nothing before they index this.
constexpr uint32_t kBankBases[] = {0x4000, 0x4800, 0x4900, 0x4908, 0x2000};

// The first kind of each family of packets. Only the first three kinds are not of type 3.
constexpr uint32_t kFirstOperation = 3, kFirstSync = 7, kFirstDraw = 16, kFirstControl = 23;

// With step 1 the values go to registers in a row: two values from 0x1922 reach 0x1922 and 0x1923.
// With step 0 they all go to the first register, in order, so the last one stays. The closure
// keeps its own copy of the values, and an empty run writes nothing.
auto WriteRun(uint32_t first, Words values, uint32_t step = 1) {
  return [=](PacketModel& model) {
    for (uint32_t i = 0; i < values.size(); ++i) model.Write(first + i * step, values[i]);
  };
}

// The function is a set of accepted outcomes: bit 1 for less, 2 for equal, 4 for greater. With
// value 5, reference 5 and function 3 the outcome is 2, and 3 & 2 is not zero, so it holds; 0
// accepts nothing and 7 everything. The mask is applied to the value but not to the reference.
bool Holds(PacketModel& model, const Condition& condition) {
  const uint32_t value = model.Read(condition.source) & condition.mask;
  const uint32_t outcome = value < condition.reference ? 1 : value == condition.reference ? 2 : 4;
  return static_cast<uint32_t>(condition.function) & outcome;
}

void Nothing(PacketModel&) {}

}  // namespace

// Small numbers, so that comparisons come out equal, and those that mean something somewhere.
uint32_t RandomPackets::Word() {
  // Some of these steer other packets. A draw is dropped when register 0x2293 has both bits of
  // 0x81: 0x7F lacks one of them, the other four have both. 0xFFFFFEED is the mark that the sample
  // count event looks for.
  constexpr uint32_t kSpecial[] = {0x7F, 0xFF, 0x81, 0xFFFFFEED, 0xFFFFFFFF};
  const uint32_t choice = Below(4);
  return choice == 0   ? Below(8)
         : choice == 1 ? kSpecial[Below(std::size(kSpecial))]
                       : static_cast<uint32_t>(random_());
}

// Gives from least to least + 6 words, so the result can be empty when least is 0.
Words RandomPackets::SomeWords(uint32_t least) {
  Words words(least + Below(7));
  for (uint32_t& word : words) word = Word();
  return words;
}

// No run that starts at one of them reaches the addresses of the preamble.
uint32_t RandomPackets::Register(uint32_t end) {
  // Values listed twice come up twice as often. 0x2208 and 0x2293 decide what becomes of a draw,
  // and 0xA31 is cleared by a wait.
  constexpr uint32_t kIndices[] = {0x003,  0x578,  0x57B,  0x57F,  0xA31,  0x1922, 0x1923,
                                   0x1923, 0x1924, 0x1924, 0x1925, 0x1927, 0x2208, 0x2293,
                                   0x2100, 0x47FE, 0x5001, 0x6000, 0x7FFF};
  // Draws again until an index is below the end, which must be above 3 or the loop would not
  // finish. Of the 19 entries 4 pass for 0x800 and 12 for 0x2000.
  for (;;) {
    if (const uint32_t index = kIndices[Below(std::size(kIndices))]; index < end) return index;
  }
}

// The start is a whole word, at least nine words before the end of the memory, so that the longest
// run written here, six words, stays inside.
Place RandomPackets::Memory() {
  return InMemory(memory_address_ + 4 * Below(PacketModel::kMemorySize / 4 - 8),
                  xenos::Endian{Below(4)});
}

// Register 0x1DC gets a random word, which a register pair packet may replace later. The other two
// get addresses that must last.
std::vector<ModelPacket> RandomPackets::Preamble() {
  std::vector<ModelPacket> packets;
  for (const auto& [index, value] : {std::pair{0x1DCu, Word()},
                                     {0x1DD, memory_address_},
                                     {0x2325, memory_address_ + kSampleCountsOffset}}) {
    packets.push_back({Stream(arena_).SetRegister(index, value).words(), WriteRun(index, {value})});
  }
  return packets;
}

// Kinds count through the families in order, and each writer gets the number within its own: kind
// 18 is draw packet 2. Register packets come first and need no subtraction.
ModelPacket RandomPackets::OfKind(uint32_t kind) {
  Stream stream(arena_);
  // Kinds 0 to 2 are left out, as only packets of type 3 can be predicated. The stream must be
  // told before the packet is written.
  const bool is_predicated = kind >= kFirstOperation && Below(6) == 0;
  if (is_predicated) stream.Predicated();
  // Calling the writer is what fills the stream, so it has to come before words() is read. The
  // effect itself takes no account of predication; the flag goes along with it for that.
  const Effect effect = kind < kFirstSync      ? WriteRegisterPacket(kind, stream)
                        : kind < kFirstDraw    ? WriteSyncPacket(kind - kFirstSync, stream)
                        : kind < kFirstControl ? WriteDrawPacket(kind - kFirstDraw, stream)
                                               : WriteControlPacket(kind - kFirstControl, stream);
  return {stream.words(), effect, is_predicated};
}

auto RandomPackets::WriteRegisterPacket(uint32_t kind, Stream& stream) -> Effect {
  const Words values = SomeWords(kind == 0 ? 1 : 0);
  // Bank 4 starts at 0x2000, so its offset is kept low: the furthest run ends at 0x2000 + 0x2FF +
  // 5 = 0x2304, short of the preamble's 0x2325.
  const uint32_t index = Register(), bank = Below(6),
                 offset = bank == 4 ? Below(0x300) : Below(0x800);
  switch (kind) {
    case 0: {
      const uint32_t step = Below(2);
      step ? stream.SetRegisters(index, values) : stream.FeedRegister(index, values);
      return WriteRun(index, values, step);
    }
    case 1: {
      // Half of the pairs end in 0x1DC, the one register of the preamble that may change. If both
      // indices are equal, b stays, as it is written second.
      const uint32_t first = Register(0x800), second = Below(2) ? Register(0x800) : 0x1DC,
                     a = Word(), b = Word();
      stream.SetRegisterPair(first, a, second, b);
      return [=](PacketModel& model) {
        model.Write(first, a);
        model.Write(second, b);
      };
    }
    case 2:
      // A bare zero word has to pass without effect, just as a filler does.
      Below(2) ? stream.Filler() : stream.Raw({0});
      return Nothing;
    case 3:
      stream.SetRegisters(Below(2) ? Opcode::kSetRegisters : Opcode::kSetShaderConstants, index,
                          values);
      return WriteRun(index, values);
    case 4:
      stream.SetConstants(Bank{bank}, offset, values);
      return bank < 5 ? Effect(WriteRun(kBankBases[bank] + offset, values)) : Nothing;
    case 5: {
      const uint32_t address = arena_.PutWords(values);
      // The top three bits of the address are random while the effect uses the address without
      // them, so they must make no difference to what is read.
      stream.LoadConstants(Bank{bank}, offset,
                           {address | Below(8) << 29, static_cast<uint32_t>(values.size())});
      return [=](PacketModel& model) {
        // Leaves before the trace record too: a load to bank 5 is expected not to read its memory
        // at all.
        if (bank == 5) return;
        model.trace.push_back({TraceRecord::kRead, address, values});
        WriteRun(kBankBases[bank] + offset, values)(model);
      };
    }
    default: {
      Modification change = {Word(), Word(), Below(2) == 0, Below(2) == 0};
      // A set flag turns the mask into the index of a register, so the random word is replaced by
      // an index below 0x2000.
      if (change.and_mask_is_register) change.and_mask = Register(0x2000);
      if (change.or_mask_is_register) change.or_mask = Register(0x2000);
      const uint32_t target = Register(0x2000);
      stream.ModifyRegister(target, change);
      // Both masks are fetched before the target is written, which matters when the target is also
      // a mask. A target of 0xF0 with masks 0x3C and 0x01 becomes 0x30 | 0x01 = 0x31.
      return [=](PacketModel& model) {
        const uint32_t and_mask =
            change.and_mask_is_register ? model.registers[change.and_mask] : change.and_mask;
        const uint32_t or_mask =
            change.or_mask_is_register ? model.registers[change.or_mask] : change.or_mask;
        model.Write(target, (model.registers[target] & and_mask) | or_mask);
      };
    }
  }
}

// Draws the operands for all kinds up front, and each case uses those it needs.
auto RandomPackets::WriteSyncPacket(uint32_t kind, Stream& stream) -> Effect {
  const Place memory = Memory(), destination = AnyPlace();
  const uint32_t value = Word(), event = Below(64), index = Register();
  const Words values = SomeWords(0);
  Condition condition = {AnyPlace(), CompareFunction{Below(8)}, Word(), Below(2) ? 3 : Word()};
  switch (kind) {
    case 0:
      // A condition that does not hold could keep the processor waiting for good.
      condition.function = CompareFunction::kAlways;
      stream.Wait(condition, value);
      return [=](PacketModel& model) {
        // Waiting on this register clears it, before the read. The result of Holds is dropped, but
        // the read inside it still has to go through the model.
        if (condition.source.word == 0xA31) model.registers[0xA31] = 0;
        Holds(model, condition);
      };
    case 1:
      stream.WriteIf(condition, destination, value);
      return [=](PacketModel& model) {
        if (Holds(model, condition)) model.Write(destination, value);
      };
    case 2:
      stream.WriteMemory({true, memory.word | Below(8) << 29}, values);
      return [=](PacketModel& model) {
        // The low two bits of the word carry the byte order, and steps of 4 leave them as they
        // are.
        for (uint32_t i = 0; i < values.size(); ++i)
          model.Write(Place{true, memory.word + 4 * i}, values[i]);
      };
    case 3:
      stream.StoreRegister(index, memory);
      return [=](PacketModel& model) { model.Write(memory, model.registers[index]); };
    case 4:
      // Sends 1 to 7 copies of the value, yet one register write is expected whatever the length.
      // Only the low six bits arrive: 0x7F becomes 0x3F.
      stream.Packet(Opcode::kEvent, Words(1 + values.size(), value));
      return WriteRun(kEventRegister, {value & 0x3F});
    case 5:
      stream.EventValue(event, memory, value);
      return [=](PacketModel& model) {
        model.Write(kEventRegister, event);
        model.Write(memory, value);
      };
    case 6:
      stream.EventExtent(event, memory.word);
      return [=](PacketModel& model) {
        model.Write(kEventRegister, event);
        // The copy bypasses Write, so the trace record for the three words is made by hand, with
        // the byte order bits taken off the address.
        std::ranges::copy(Words{1024, 1024, 1}, &model.WordAt(memory.word));
        model.Trace(TraceRecord::kWrite, memory.word & ~3u, 3);
      };
    case 7: {
      // As a game ends an occlusion query, or nearly so.
      const Place marks = InMemory(memory_address_ + kSampleCountsOffset + 4 * Below(6));
      stream.WriteMemory(marks, {0xFFFFFEED, 0xFFFFFEED});
      return [=](PacketModel& model) {
        for (const uint32_t offset : {0, 4})
          model.Write(Place{true, marks.word + offset}, 0xFFFFFEED);
      };
    }
    default:
      stream.Packet(Opcode::kEventSampleCounts, {value});
      return [=](PacketModel& model) {
        model.Write(kEventRegister, value & 0x3F);
        be_u32* const counts = &model.WordAt(model.memory_address + kSampleCountsOffset);
        const auto is_marked = [&](int i) {
          return counts[i] == 0xFFFFFEED && counts[i + 1] == 0xFFFFFEED;
        };
        // Must be worked out before the fill, which wipes the marks whether or not a query has
        // ended.
        const bool has_ended = is_marked(2) || is_marked(4);
        std::fill_n(counts, 8, 0);
        // Stored with its bytes reversed, as 0xE8030000.
        if (has_ended) counts[0] = counts[4] = ByteSwap(1000u);
      };
  }
}

auto RandomPackets::WriteDrawPacket(uint32_t kind, Stream& stream) -> Effect {
  const Words values = SomeWords(0);
  const ShaderType type{Below(2)};
  const uint32_t id = Below(64);
  switch (kind) {
    case 0:
    case 1:
      return WriteDraw(stream, kind == 1);
    case 2:
      stream.LoadShader(type, values);
      return [=](PacketModel& model) { model.calls.emplace_back(ShaderCall{type, 0, values}); };
    case 3: {
      const uint32_t address = arena_.PutWords(values), guest_address = address | Below(8) << 29;
      stream.LoadShader(type, Buffer{guest_address, static_cast<uint32_t>(values.size())});
      // The read is traced at the bare address, but the shader call is expected to carry the
      // address with its random top bits.
      return [=](PacketModel& model) {
        model.trace.push_back({TraceRecord::kRead, address, values});
        model.calls.emplace_back(ShaderCall{type, guest_address, values});
      };
    }
    case 4:
      stream.BeginVisibilityQuery(id);
      return WriteRun(kEventRegister, {7});
    case 5:
      stream.EndVisibilityQuery(id);
      return [=](PacketModel& model) {
        model.Write(kEventRegister, 8);
        // One bit for each query, 32 to a register: id 37 sets bit 5 of 0xC45.
        model.registers[id < 32 ? 0xC44 : 0xC45] |= 1u << id % 32;
      };
    default: {
      // The effect reads words 1 to 3, so there must be at least four. Word 0 and those after 3
      // are expected to be ignored.
      const Words payload = SomeWords(4);
      stream.Packet(Opcode::kSwap, payload);
      return [=](PacketModel& model) {
        model.calls.emplace_back(SwapCall{payload[1], payload[2], payload[3]});
      };
    }
  }
}

auto RandomPackets::WriteDraw(Stream& stream, bool has_query_token) -> Effect {
  // The product makes the mode 0 in five cases of eight, leaving the other modes rarer.
  const uint32_t primitive = Below(24), count = Below(0x10000), major_mode = Below(2) * Below(4);
  const uint32_t source = Below(4), is_32_bits = source == 0 ? Below(2) : 0, endian = Below(4),
                 base = Word(), size = Word() & 0xFFFFFF;
  DrawCall draw = {xenos::PrimitiveType{primitive}, count,      {},
                   xenos::SourceSelect{source},     major_mode, has_query_token};
  if (source == 0)
    draw.indices = {base, size, xenos::IndexFormat{is_32_bits}, xenos::Endian{endian}};
  stream.Draw(draw);
  return [=](PacketModel& model) {
    // Written even when no draw follows. Primitive 4, source 0, 32-bit indices and a count of 3
    // give 4 | 0x800 | 0x30000 = 0x30804.
    model.Write(0x21FC, primitive | source << 6 | major_mode << 8 | is_32_bits << 11 | count << 16);
    DrawingCall call = {draw.primitive, count, {}, primitive >= 16 || major_mode != 0};
    if (source == 0) {
      WriteRun(0x21FA, {base, size | endian << 30})(model);
      // The base is rounded down to a whole index, and the size goes from indices to bytes. As the
      // size has 24 bits, neither the product nor the byte order in the top two bits of the
      // register can spill.
      call.indices = {draw.indices->format, draw.indices->endian, count,
                      base & (is_32_bits ? ~3u : ~1u), size * (is_32_bits ? 4 : 2)};
    }
    // Sources 1 and 3 change the registers but draw nothing, as does a 0x2293 with both bits of
    // 0x81.
    if (source % 2 == 1 || (model.registers[0x2293] & 0x81) == 0x81) return;
    // The low three bits decide: 6 turns the draw into a copy, which carries none of the draw's
    // values.
    if (model.registers[0x2208] % 8 == 6) {
      model.calls.emplace_back(PlainCall::kCopy);
    } else {
      model.calls.emplace_back(call);
    }
  };
}

auto RandomPackets::WriteControlPacket(uint32_t kind, Stream& stream) -> Effect {
  const bool is_mask = Below(2);
  // A pointer to the member lets one effect serve both the mask and the select.
  const auto bins = is_mask ? &PacketModel::bin_mask : &PacketModel::bin_select;
  // Halves of 0 to 2 make the mask and the select share a bit at some times and none at others: 2
  // and 2 do, 1 and 2 do not.
  const uint64_t low = Below(3), high = Below(3);
  switch (kind) {
    case 0:
      return WriteCall(stream, Opcode::kIndirectBuffer);
    case 1:
      return WriteCall(stream, Opcode::kPrefetchedIndirectBuffer);
    case 2:
      is_mask ? stream.SetBinMask(high << 32 | low) : stream.SetBinSelect(high << 32 | low);
      return [=](PacketModel& model) { model.*bins = high << 32 | low; };
    case 3:
      stream.Packet(is_mask ? Opcode::kSetBinMaskLow : Opcode::kSetBinSelectLow,
                    {static_cast<uint32_t>(low)});
      // Shifting down and up again clears the low half and keeps the high one.
      return [=](PacketModel& model) { model.*bins = model.*bins >> 32 << 32 | low; };
    case 4:
      stream.Packet(is_mask ? Opcode::kSetBinMaskHigh : Opcode::kSetBinSelectHigh,
                    {static_cast<uint32_t>(high)});
      return [=](PacketModel& model) { model.*bins = high << 32 | (model.*bins & 0xFFFFFFFF); };
    case 5:
      stream.Packet(Below(2) ? Opcode::kNop : Opcode::kInitializeMicroEngine, SomeWords(1));
      return Nothing;
    case 6:
      stream.Interrupt(Word());
      return Nothing;
    default: {
      constexpr Opcode kIgnored[] = {Opcode::kWaitForIdle, Opcode::kInvalidateState,
                                     Opcode::kUpdateContext};
      stream.Packet(kIgnored[Below(3)], {Word()});
      return Nothing;
    }
  }
}

auto RandomPackets::WriteCall(Stream& stream, Opcode opcode) -> Effect {
  // Calls at depths 0 to 3 hold up to nine packets. One at depth 4 is still written, but with an
  // empty buffer, which ends the nesting.
  std::vector<ModelPacket> packets(depth_ < 4 ? Below(10) : 0);
  // Raised around Next, because the packets it makes may be calls that come back here.
  ++depth_;
  for (ModelPacket& packet : packets) packet = Next();
  --depth_;
  const Buffer buffer = StreamOf(arena_, packets).Store();
  stream.Call({buffer.address | Below(8) << 29, buffer.word_count}, opcode);
  // Runs the inner packets' own effects between the two records, so nested calls nest in the trace
  // too. An empty buffer still leaves both records.
  return [=](PacketModel& model) {
    model.trace.push_back({TraceRecord::kIndirectStart, buffer.address});
    for (const ModelPacket& packet : packets) model.Run(packet);
    model.trace.push_back({TraceRecord::kIndirectEnd});
  };
}

}  // namespace orvane::graphics::cmd
