// Packets that set registers and load shaders.
#include <orvane/core/log.h>
#include <orvane/system/memory.h>

#include "packet_executor.h"

namespace orvane::graphics {

using namespace pm4;

namespace {

// At most 65,535 words, so a shader's size in bytes stays far below the limit of 32 bits.
constexpr uint32_t kShaderSizeMask = 0xFFFF;

// The order of the banks is the packet's numbering and must not change: bank 1 with index 6 is the
// register six after SHADER_CONSTANT_FETCH_00_0. For a bank past the table there is no register,
// and the callers then write nothing.
std::optional<uint32_t> FirstRegisterOf(ConstantPlace place) {
  static constexpr uint32_t kBanks[] = {reg::SHADER_CONSTANT_000_X, reg::SHADER_CONSTANT_FETCH_00_0,
                                        reg::SHADER_CONSTANT_BOOL_000_031,
                                        reg::SHADER_CONSTANT_LOOP_00, reg::RB_SURFACE_INFO};
  if (place.bank >= std::size(kBanks)) return std::nullopt;
  return kBanks[place.bank] + place.index;
}

// The type comes from the guest and may have any value. It has to be checked before
// ActivateShader, which would take anything but a vertex shader for a pixel shader.
bool IsShaderType(const char* packet_name, uint32_t type) {
  if (ShaderType{type} == ShaderType::kVertex || ShaderType{type} == ShaderType::kPixel)
    return true;
  log::Error(log::gpu_category(), "{}: Unknown shader type {}", packet_name, type);
  return false;
}

}  // namespace

bool CommandProcessor::PacketExecutor::ModifyRegister(const Packet& packet) {
  const RegisterFile& registers = processor_.register_file_;
  // The word is either the mask itself or names the register that holds it. It is read in both
  // cases, which keeps the reader in step.
  const auto read_mask = [&](bool is_register) {
    const uint32_t word = packet.Read();
    return is_register ? registers[std::bit_cast<ReadModifyWrite>(word).index] : word;
  };
  const auto target = packet.Read<ReadModifyWrite>();
  const uint32_t and_mask = read_mask(target.and_mask_is_register);
  const uint32_t or_mask = read_mask(target.or_mask_is_register);
  // The AND comes first, so the second mask can set bits that the first has cleared: 0xF0 with
  // masks 0x3C and 0x01 gives 0x31.
  processor_.WriteRegister(target.index, (registers[target.index] & and_mask) | or_mask);
  return true;
}

bool CommandProcessor::PacketExecutor::SetConstants(const Packet& packet) {
  if (const auto first = FirstRegisterOf(packet.Read<ConstantPlace>())) {
    // The count includes the word for the place, so a count of 5 writes 4 registers.
    processor_.WriteRegisterRangeFromRing(packet.reader, *first, packet.count - 1);
  } else {
    packet.Skip(packet.count - 1);
  }
  return true;
}

bool CommandProcessor::PacketExecutor::SetRegisters(const Packet& packet) {
  // Here the word gives the register's index directly, without a bank.
  const uint32_t first = packet.Read() & 0xFFFF;
  processor_.WriteRegisterRangeFromRing(packet.reader, first, packet.count - 1);
  return true;
}

bool CommandProcessor::PacketExecutor::LoadConstants(const Packet& packet) {
  const uint32_t address = packet.Read() % memory::Memory::kPhysicalSize;
  const auto first = FirstRegisterOf(packet.Read<ConstantPlace>());
  const uint32_t word_count = packet.Read() & 0xFFF;
  // An unknown bank is passed over without an error. All three words have been read by now, so the
  // next packet is found.
  if (!first) return true;
  const uint8_t* const values = CheckedRange(packet, address, word_count * kWordSize);
  if (!values) return false;
  // The values lie outside the packet, so the trace has to be told of them separately.
  processor_.trace_writer_.WriteMemoryRead(address, word_count * kWordSize);
  processor_.WriteRegistersFromMem(*first, reinterpret_cast<const be_u32*>(values), word_count);
  return true;
}

bool CommandProcessor::PacketExecutor::LoadShader(const Packet& packet) {
  const uint32_t address_and_type = packet.Read();
  const uint32_t word_count = packet.Read() & kShaderSizeMask;
  // The two low bits of the address hold the type: 0x1001 is type 1 at 0x1000. The address keeps
  // its window for ActivateShader, while the trace gets the physical one.
  const uint32_t type = address_and_type % kWordSize;
  const uint32_t address = address_and_type - type;
  if (!IsShaderType(packet.name, type)) return false;
  const uint8_t* const microcode = CheckedRange(packet, address, word_count * kWordSize);
  if (!microcode) return false;
  processor_.trace_writer_.WriteMemoryRead(address % memory::Memory::kPhysicalSize,
                                           word_count * kWordSize);
  ActivateShader(ShaderType{type}, address, reinterpret_cast<const uint32_t*>(microcode),
                 word_count);
  return true;
}

bool CommandProcessor::PacketExecutor::LoadImmediateShader(const Packet& packet) {
  const uint32_t type = packet.Read();
  const uint32_t word_count = packet.Read() & kShaderSizeMask;
  const RingBuffer& reader = *packet.reader;
  // The table vouches only for the two words above, so the microcode is checked here, before it is
  // peeked at.
  if (!IsShaderType(packet.name, type) || !CanRead(reader, packet.name, word_count)) return false;
  ActivateShader(ShaderType{type}, GuestAddressOf(reader), PeekWords(reader, word_count),
                 word_count);
  // Only now, because the address and the words above are both taken from the reader's position.
  packet.Skip(word_count);
  return true;
}

// The reference picks the slot to replace, so a new vertex shader leaves the active pixel shader
// alone. The microcode is passed on in the guest's byte order and may lie in joined_words_, which
// the next PeekWords overwrites.
void CommandProcessor::PacketExecutor::ActivateShader(ShaderType type, uint32_t address,
                                                      const uint32_t* microcode,
                                                      uint32_t word_count) {
  Shader*& active = type == ShaderType::kVertex ? processor_.active_vertex_shader_
                                                : processor_.active_pixel_shader_;
  active = processor_.LoadShader(type, address, microcode, word_count);
}

}  // namespace orvane::graphics
