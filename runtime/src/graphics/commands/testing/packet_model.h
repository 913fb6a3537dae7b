// What packets should do, said as plainly as possible, and random packets with their meaning. The
// model never looks at a packet's words.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <random>
#include <vector>

#include "graphics/testing/recording_gpu.h"
#include "graphics/testing/trace_reader.h"

namespace orvane::graphics::cmd {

struct PacketModel;

struct ModelPacket {
  Words words;
  std::function<void(PacketModel&)> effect;
  bool is_predicated = false;
};

struct PacketModel {
  // The only memory that random packets write.
  static constexpr uint32_t kMemorySize = 256;

  explicit PacketModel(uint32_t address);

  void Run(const ModelPacket& packet);
  void Write(uint32_t index, uint32_t value);
  uint32_t Read(Place place);
  void Write(Place place, uint32_t value);
  void Trace(TraceRecord::Type type, uint32_t address, uint32_t word_count);
  be_u32& WordAt(uint32_t address) { return memory.at((address - memory_address) / 4); }

  uint32_t memory_address;
  std::array<be_u32, kMemorySize / 4> memory{};
  std::map<uint32_t, uint32_t> registers;
  std::array<uint32_t, 3> colors[256];
  std::array<uint32_t, 3> pieces[128];
  uint32_t component = 0;
  uint64_t bin_mask = 0xFFFFFFFF;
  uint64_t bin_select = 0xFFFFFFFF;
  std::vector<BackendCall> calls;  // shaders from within a packet have the address 0
  std::vector<TraceRecord> trace;
};

class RandomPackets {
 public:
  static constexpr uint32_t kKindCount = 31;

  RandomPackets(Arena& arena, uint32_t memory_address, uint32_t seed)
      : arena_(arena), memory_address_(memory_address), random_(seed) {}

  // What must run before all others: it points the GPU's write-backs into the model's memory.
  std::vector<ModelPacket> Preamble();
  ModelPacket Next() { return OfKind(Below(kKindCount)); }
  ModelPacket OfKind(uint32_t kind);

  uint32_t Below(size_t end) { return static_cast<uint32_t>(random_() % end); }
  uint32_t Word();

 private:
  using Effect = std::function<void(PacketModel&)>;

  Effect WriteRegisterPacket(uint32_t kind, Stream& stream);
  Effect WriteSyncPacket(uint32_t kind, Stream& stream);
  Effect WriteDrawPacket(uint32_t kind, Stream& stream);
  Effect WriteControlPacket(uint32_t kind, Stream& stream);
  Effect WriteDraw(Stream& stream, bool has_query_token);
  Effect WriteCall(Stream& stream, Opcode opcode);
  Words SomeWords(uint32_t least);
  uint32_t Register(uint32_t end = 0x8000);
  Place Memory();
  Place AnyPlace() { return Below(2) ? Memory() : InRegister(Register()); }

  Arena& arena_;
  uint32_t memory_address_;
  std::mt19937 random_;
  uint32_t depth_ = 0;
};

Stream StreamOf(Arena& arena, std::span<const ModelPacket> packets);

}  // namespace orvane::graphics::cmd
