// The packets of command buffers: their headers, and the words of their payloads that hold fields.
// Fields lie from bit 0 upwards.
#pragma once

#include <cstdint>

namespace orvane::graphics::pm4 {

enum class PacketType : uint32_t {
  kRegisterRun = 0,
  kRegisterPair = 1,
  kFiller = 2,
  kOperation = 3,
};

constexpr PacketType GetPacketType(uint32_t header) {
  return header == 0 ? PacketType::kFiller : PacketType{header >> 30};
}

inline constexpr uint32_t kFillerPacket = 0x80000000;
// What debug builds of games fill new memory with.
inline constexpr uint32_t kUninitializedWord = 0xCDCDCDCD;

enum Opcode : uint32_t {
  PM4_NOP = 0x10,
  PM4_REG_RMW = 0x21,
  PM4_DRAW_INDX = 0x22,
  PM4_VIZ_QUERY = 0x23,
  PM4_WAIT_FOR_IDLE = 0x26,
  PM4_IM_LOAD = 0x27,
  PM4_IM_LOAD_IMMEDIATE = 0x2B,
  PM4_SET_CONSTANT = 0x2D,
  PM4_LOAD_ALU_CONSTANT = 0x2F,
  PM4_DRAW_INDX_2 = 0x36,
  PM4_INDIRECT_BUFFER_PFD = 0x37,
  PM4_INVALIDATE_STATE = 0x3B,
  PM4_WAIT_REG_MEM = 0x3C,
  PM4_MEM_WRITE = 0x3D,
  PM4_REG_TO_MEM = 0x3E,
  PM4_INDIRECT_BUFFER = 0x3F,
  PM4_COND_WRITE = 0x45,
  PM4_EVENT_WRITE = 0x46,
  PM4_ME_INIT = 0x48,
  PM4_SET_BIN_MASK = 0x50,
  PM4_SET_BIN_SELECT = 0x51,
  PM4_INTERRUPT = 0x54,
  PM4_SET_CONSTANT2 = 0x55,
  PM4_SET_SHADER_CONSTANTS = 0x56,
  PM4_EVENT_WRITE_SHD = 0x58,
  PM4_EVENT_WRITE_EXT = 0x5A,
  PM4_EVENT_WRITE_ZPD = 0x5B,
  PM4_CONTEXT_UPDATE = 0x5E,
  PM4_SET_BIN_MASK_LO = 0x60,
  PM4_SET_BIN_MASK_HI = 0x61,
  PM4_SET_BIN_SELECT_LO = 0x62,
  PM4_SET_BIN_SELECT_HI = 0x63,
  PM4_SWAP = 0x64,  // not the console's: only VdSwap writes it
};
inline constexpr uint32_t kOpcodeCount = 0x80;

struct RegisterRunHeader {
  uint32_t first_index : 15;
  bool is_one_register : 1;  // all values go to the first
  uint32_t count_m1 : 14;
  PacketType type : 2 = PacketType::kRegisterRun;
};

struct RegisterPairHeader {
  uint32_t first_index : 11;
  uint32_t second_index : 11;
  uint32_t unused_22 : 8;
  PacketType type : 2 = PacketType::kRegisterPair;
};

struct OperationHeader {
  bool is_predicated : 1;
  uint32_t unused_1 : 7;
  Opcode opcode : 7;
  uint32_t unused_15 : 1;
  uint32_t count_m1 : 14;
  PacketType type : 2 = PacketType::kOperation;
};

struct ReadModifyWrite {
  uint32_t index : 13;
  uint32_t unused_13 : 17;
  bool or_mask_is_register : 1;
  bool and_mask_is_register : 1;
};

struct VisibilityQuery {
  uint32_t id : 6;
  uint32_t unused_6 : 2;
  bool is_end : 1;
  uint32_t unused_9 : 23;
};

struct ConstantPlace {
  uint32_t index : 11;
  uint32_t unused_11 : 5;
  uint32_t bank : 8;
  uint32_t unused_24 : 8;
};

// Not in the order of the depth test's functions.
enum class Comparison : uint32_t {
  kNever,
  kLess,
  kLessEqual,
  kEqual,
  kNotEqual,
  kGreaterEqual,
  kGreater,
  kAlways,
};

// The first four words of a wait and of a conditional write.
struct Condition {
  Comparison comparison : 3;
  uint32_t unused_3 : 1;
  bool polls_memory : 1;
  uint32_t unused_5 : 3;
  bool writes_memory : 1;
  uint32_t unused_9 : 23;

  uint32_t source;  // a register's index, or an address with its byte order
  uint32_t reference;
  uint32_t mask;
};

struct EventInitiator {
  uint32_t event : 6;
  uint32_t unused_6 : 25;
  bool writes_swap_counter : 1;
};

struct SwapPayload {
  uint32_t marker = 0x53574150;  // "SWAP"; nobody checks it
  uint32_t front_buffer_address;
  uint32_t width;
  uint32_t height;
};

}  // namespace orvane::graphics::pm4
