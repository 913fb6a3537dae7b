// For tests, benchmarks and the sample game: commands for the console's GPU, written the way they
// are meant. A triangle that is drawn, resolved and shown:
//
//   const cmd::Texture frame = gpu.arena().Allocate({.width = 64, .height = 64});
//   gpu.Run(gpu.NewStream()
//               .Set(cmd::Target{64, 64})
//               .Clear(0xFF000000)
//               .LoadShaders(cmd::PlainVertexShader(), cmd::PlainPixelShader())
//               .DrawVertices({{{-1, -1, 0, 1}, kRed}, {{0, 1, 0, 1}, kRed}, {{1, -1, 0, 1},
//               kRed}}) .Resolve(frame) .Swap(frame));
//   const std::vector<uint32_t> pixels = gpu.arena().ReadTexels(frame);
//
// A stream only collects words, and needs no running system; test_gpu.h has one. What the words
// point at goes into its arena. The records for Set are in gpu_state.h. What a packet cannot
// express throws std::logic_error.
#pragma once

#include <orvane/graphics/registers/register_names.h>

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "graphics/testing/arena.h"
#include "graphics/testing/gpu_state.h"

namespace orvane::graphics::cmd {

using Words = std::vector<uint32_t>;

// What the plain shaders draw.
struct Vertex {
  Float4 position;
  Float4 value = {1, 1, 1, 1};  // a colour, or texture coordinates
};
// Reads Vertex from the default slot, and passes the value on in interpolator 0.
Words PlainVertexShader();
// Write that value, or the texture at it, to colour target 0.
Words PlainPixelShader();
Words TexturePixelShader(uint32_t slot = 0, TextureDimension dimension = TextureDimension::k2D);

// Not taken from the decoder, like the positions of bits.
enum class Opcode : uint32_t {
  kNop = 0x10,
  kModifyRegister = 0x21,
  kDrawWithQueryToken = 0x22,
  kVisibilityQuery = 0x23,
  kWaitForIdle = 0x26,
  kLoadShader = 0x27,
  kLoadImmediateShader = 0x2B,
  kSetConstants = 0x2D,
  kLoadConstants = 0x2F,
  kDraw = 0x36,
  kPrefetchedIndirectBuffer = 0x37,
  kInvalidateState = 0x3B,
  kWait = 0x3C,
  kWriteMemory = 0x3D,
  kStoreRegister = 0x3E,
  kIndirectBuffer = 0x3F,
  kWriteIf = 0x45,
  kEvent = 0x46,
  kInitializeMicroEngine = 0x48,
  kSetBinMask = 0x50,
  kSetBinSelect = 0x51,
  kInterrupt = 0x54,
  kSetRegisters = 0x55,
  kSetShaderConstants = 0x56,
  kEventValue = 0x58,
  kEventExtent = 0x5A,
  kEventSampleCounts = 0x5B,
  kUpdateContext = 0x5E,
  kSetBinMaskLow = 0x60,
  kSetBinMaskHigh = 0x61,
  kSetBinSelectLow = 0x62,
  kSetBinSelectHigh = 0x63,
  kSwap = 0x64,
};

enum class Bank : uint32_t { kFloat = 0, kFetch = 1, kBool = 2, kLoop = 3, kRegisters = 4 };

// A word that a packet reads or writes.
struct Place {
  bool is_memory = false;
  uint32_t word = 0;
};
inline Place InRegister(uint32_t index) {
  return {false, index};
}
inline Place InMemory(uint32_t address, xenos::Endian endian = xenos::Endian::kSwapBytesIn32) {
  return {true, address | static_cast<uint32_t>(endian)};
}

// (source & mask) compared with the reference.
struct Condition {
  Place source;
  xenos::CompareFunction function = xenos::CompareFunction::kEqual;
  uint32_t reference = 0;
  uint32_t mask = 0xFFFFFFFF;
};

// Each mask is a number, or the index of the register that holds it.
struct Modification {
  uint32_t and_mask = 0xFFFFFFFF;
  uint32_t or_mask = 0;
  bool and_mask_is_register = false;
  bool or_mask_is_register = false;
};

struct DrawCall {
  xenos::PrimitiveType primitive = xenos::PrimitiveType::kTriangleList;
  std::optional<uint32_t> count;  // that of the indices
  std::optional<IndexBuffer> indices;
  std::optional<xenos::SourceSelect> source;  // by whether there are indices
  uint32_t major_mode = 0;
  bool has_query_token = false;  // the other of the two packets
};

// Commands in memory.
struct Buffer {
  uint32_t address = 0;
  uint32_t word_count = 0;
};

class Stream {
 public:
  explicit Stream(Arena& arena) : arena_(&arena) {}

  // In the host's byte order.
  const Words& words() const { return words_; }
  // Indices into the words: of each header, and of each word that holds an address.
  const std::vector<uint32_t>& packet_starts() const { return packet_starts_; }
  const std::vector<uint32_t>& address_words() const { return address_words_; }
  // Copies the words into the arena.
  Buffer Store() const;

  // Whole steps

  Stream& LoadShaders(const Words& vertex_shader, const Words& pixel_shader);
  Stream& Draw(const DrawCall& draw);
  // Put the vertices into the arena, bind them to the default slot and draw them.
  Stream& DrawVertices(const std::vector<Vertex>& vertices,
                       xenos::PrimitiveType primitive = xenos::PrimitiveType::kTriangleList);
  Stream& DrawIndexed(const std::vector<Vertex>& vertices, const std::vector<uint16_t>& indices,
                      xenos::PrimitiveType primitive = xenos::PrimitiveType::kTriangleList);
  // Resolves and swaps overwrite texture 0, as on the console. A resolve goes by the scissors, and
  // afterwards sets the mode that this stream has set last, or the one for colour and depth.
  Stream& Resolve(const Texture& destination, const Copy& copy = {});
  // A resolve that nobody looks at, of the Target that this stream has set. The values are Copy's.
  Stream& Clear(std::optional<uint32_t> color, std::optional<uint32_t> depth = 0xFFFFFF00);
  Stream& Swap(const Texture& front_buffer);
  // Writes the value when all before it is done.
  Stream& Fence(uint32_t address, uint32_t value) {
    return EventValue(0, InMemory(address), value);
  }

  // State

  Stream& Set(const Target& target);
  Stream& Set(xenos::EdramMode mode);
  Stream& Set(const Surface& surface);
  Stream& Set(const ColorTarget& target);
  Stream& Set(const DepthTarget& target);
  Stream& Set(const DepthStencil& tests);
  Stream& Set(const Blend& blend);
  Stream& Set(const BlendConstant& constant);
  Stream& Set(const ColorMask& mask);
  Stream& Set(const AlphaTest& test);
  Stream& Set(const Scissor& scissor);
  Stream& Set(const ScreenScissor& scissor);
  Stream& Set(const WindowOffset& offset);
  Stream& Set(const Viewport& viewport);
  Stream& Set(const PixelCoordinates&);
  Stream& Set(const Clipping& clipping);
  Stream& Set(const PixelCenter& center);
  Stream& Set(const Rasterizer& rasterizer);
  Stream& Set(const Points& points);
  Stream& Set(const IndexRange& range);
  Stream& Set(const Tessellation& tessellation);
  Stream& Set(const ShaderState& state);
  Stream& Set(const LoopConstant& loop);
  Stream& Set(const VertexBuffer& buffer, uint32_t slot = kDefaultVertexSlot);
  Stream& Set(const Texture& texture, uint32_t slot = 0);
  Stream& SetClipPlane(uint32_t number, const Float4& plane);
  // Numbered as the shader does, with the bases of a plain ShaderState.
  Stream& SetConstants(ShaderType type, uint32_t first, const std::vector<Float4>& values);
  // 32 of them, from 32 times the number on.
  Stream& SetBools(uint32_t number, uint32_t bits) {
    return SetConstants(Bank::kBool, number, {bits});
  }
  // Red, green and blue from entry 0 on: ten bits each, or the base and delta of a piece.
  Stream& SetGammaTable(std::span<const std::array<uint16_t, 3>> entries);
  struct GammaPiece {
    uint16_t base;
    uint16_t delta;
  };
  Stream& SetGammaPieces(std::span<const std::array<GammaPiece, 3>> rows);

  // Packets of types 0 to 2

  Stream& SetRegister(uint32_t index, uint32_t value) { return SetRegisters(index, {value}); }
  Stream& SetRegisters(uint32_t first_index, const Words& values);
  Stream& SetFloats(uint32_t first_index, const std::vector<float>& values);
  Stream& SetAddress(uint32_t index, uint32_t address);
  Stream& FeedRegister(uint32_t index, const Words& values);
  Stream& SetRegisterPair(uint32_t first_index, uint32_t first, uint32_t second_index,
                          uint32_t second);
  Stream& Filler(uint32_t word_count = 1);

  // Packets of type 3

  // The next of them runs only when the bin select and the bin mask share a bit.
  Stream& Predicated();
  Stream& SetBinMask(uint64_t mask);
  Stream& SetBinSelect(uint64_t select);

  Stream& Call(const Stream& other) { return Call(other.Store()); }
  Stream& Call(Buffer buffer, Opcode opcode = Opcode::kIndirectBuffer);

  // With the microcode in the packet, and in memory.
  Stream& LoadShader(ShaderType type, const Words& microcode);
  Stream& LoadShader(ShaderType type, Buffer microcode);
  Stream& SetConstants(Bank bank, uint32_t first_word, const Words& values);
  Stream& LoadConstants(Bank bank, uint32_t first_word, Buffer values);
  // By kSetRegisters or kSetShaderConstants.
  Stream& SetRegisters(Opcode opcode, uint32_t first_index, const Words& values);
  Stream& ModifyRegister(uint32_t index, const Modification& modification);

  // The interval is in 256ths of a millisecond.
  Stream& Wait(const Condition& condition, uint32_t interval = 0);
  Stream& WriteIf(const Condition& condition, Place destination, uint32_t value);
  Stream& WriteMemory(Place destination, const Words& values);
  Stream& StoreRegister(uint32_t index, Place destination);
  Stream& Interrupt(uint32_t cpu_mask) { return Packet(Opcode::kInterrupt, {cpu_mask}); }
  Stream& Event(uint32_t event) { return Packet(Opcode::kEvent, {event}); }
  // Without a value, the swap counter.
  Stream& EventValue(uint32_t event, Place destination, std::optional<uint32_t> value);
  Stream& EventExtent(uint32_t event, uint32_t address);
  // Begins or ends an occlusion query, as the 32 bytes there say.
  Stream& CountSamples(uint32_t address);
  Stream& BeginVisibilityQuery(uint32_t id);
  Stream& EndVisibilityQuery(uint32_t id);
  Stream& SwapPacket(uint32_t address, uint32_t width, uint32_t height);

  // Any of them; the way to write those whose payload is one number or means nothing.
  Stream& Packet(Opcode opcode, const Words& payload);

  // Damage

  // Counts as one packet.
  Stream& Raw(const Words& words);
  // Makes the last packet's header claim another count.
  Stream& FalseCount(uint32_t count);

 private:
  Stream& Append(uint32_t header, const Words& payload);
  // By its position in the last packet's payload.
  Stream& MarkAddress(uint32_t position, bool is_address = true);

  Arena* arena_;
  Words words_;
  std::vector<uint32_t> packet_starts_;
  std::vector<uint32_t> address_words_;
  bool is_next_predicated_ = false;
  xenos::EdramMode mode_ = xenos::EdramMode::kColorDepth;
  std::optional<Target> target_;
};

}  // namespace orvane::graphics::cmd
