// The arithmetic operations of the console GPU's shader microcode. Each instruction pairs a vector
// operation with a scalar one.
#pragma once

#include <cstdint>

namespace orvane::graphics {

enum class AluVectorOpcode : uint32_t {
  kAdd = 0,
  kMul = 1,
  kMax = 2,
  kMin = 3,
  kSetEqual = 4,
  kSetGreater = 5,
  kSetGreaterEqual = 6,
  kSetNotEqual = 7,
  kFraction = 8,
  kTruncate = 9,
  kFloor = 10,
  kMad = 11,
  kSelectEqual = 12,
  kSelectGreaterEqual = 13,
  kSelectGreater = 14,
  kDot4 = 15,
  kDot3 = 16,
  kDot2Add = 17,
  kCube = 18,
  kMax4 = 19,
  kPredicateEqualPush = 20,
  kPredicateNotEqualPush = 21,
  kPredicateGreaterPush = 22,
  kPredicateGreaterEqualPush = 23,
  kKillEqual = 24,
  kKillGreater = 25,
  kKillGreaterEqual = 26,
  kKillNotEqual = 27,
  kDistance = 28,
  kMaxAddress = 29,
  // 30 and 31 are unused.
};

enum class AluScalarOpcode : uint32_t {
  kAdd = 0,
  kAddPrevious = 1,
  kMul = 2,
  kMulPrevious = 3,
  kMulPrevious2 = 4,
  kMax = 5,
  kMin = 6,
  kSetEqual = 7,
  kSetGreater = 8,
  kSetGreaterEqual = 9,
  kSetNotEqual = 10,
  kFraction = 11,
  kTruncate = 12,
  kFloor = 13,
  kExp = 14,
  kLogClamped = 15,
  kLog = 16,
  kReciprocalClamped = 17,
  kReciprocalZeroed = 18,
  kReciprocal = 19,
  kReciprocalRootClamped = 20,
  kReciprocalRootZeroed = 21,
  kReciprocalRoot = 22,
  kMaxAddress = 23,
  kMaxAddressFloor = 24,
  kSub = 25,
  kSubPrevious = 26,
  kPredicateEqual = 27,
  kPredicateNotEqual = 28,
  kPredicateGreater = 29,
  kPredicateGreaterEqual = 30,
  kPredicateInvert = 31,
  kPredicatePop = 32,
  kPredicateClear = 33,
  kPredicateRestore = 34,
  kKillEqual = 35,
  kKillGreater = 36,
  kKillGreaterEqual = 37,
  kKillNotEqual = 38,
  kKillOne = 39,
  kSquareRoot = 40,
  // 41 is unused.
  kMulConstant0 = 42,  // The lowest bit of the second operand's register is part of the opcode.
  kMulConstant1 = 43,
  kAddConstant0 = 44,
  kAddConstant1 = 45,
  kSubConstant0 = 46,
  kSubConstant1 = 47,
  kSin = 48,
  kCos = 49,
  kRetainPrevious = 50,
  // 51 to 63 are unused.
};

// What an operation changes besides its result.
enum class AluEffect : uint8_t {
  kNone = 0,
  kAddressRegister = 1,
  kPredicate = 2,
  kKill = 4,
};

struct AluVectorOpcodeInfo {
  const char* name;
  uint8_t operand_components[3];  // Which components of each operand can matter, as masks.
  AluEffect effect = AluEffect::kNone;
};

enum class AluScalarOperands : uint8_t {
  kNone,
  kOne,                  // From the third source.
  kConstantAndRegister,  // One component of each.
};

struct AluScalarOpcodeInfo {
  const char* name;
  AluScalarOperands operands = AluScalarOperands::kNone;
  uint8_t component_count = 0;  // Of one operand.
  AluEffect effect = AluEffect::kNone;
};

// Five and six bits of the instruction: every value has an entry.
const AluVectorOpcodeInfo& GetAluOpcodeInfo(AluVectorOpcode opcode);
const AluScalarOpcodeInfo& GetAluOpcodeInfo(AluScalarOpcode opcode);

}  // namespace orvane::graphics
