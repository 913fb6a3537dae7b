// The operations of a decoded program. A program is a row of 16-bit words: the operation, then its
// operands, most of them places in the lane file.
//
// Arithmetic exists for one to four components: {place written, places read...} for each. All are
// read before the first is written.
#pragma once

#include <cstdint>

namespace compat::shader {

// Name and number of places read per component.
#define COMPAT_SHADER_ARITHMETIC(X)                                                    \
  X(Move, 1)                                                                           \
  X(Saturate, 1)                                                                       \
  X(Add, 2)                                                                            \
  X(Multiply, 2)                                                                       \
  X(Divide, 2)                                                                         \
  X(MultiplyAdd, 3)                                                                    \
  X(GuardedMultiply, 2) /* 0 where a factor is, whatever the other. */                 \
  X(GuardedMultiplyAdd, 3)                                                             \
  X(Min, 2)                                                                            \
  X(Max, 2)                                                                            \
  X(MinNumber, 2) /* The second operand is a constant that is neither NaN nor zero. */ \
  X(MaxNumber, 2) /* The second operand is a constant that is neither NaN nor -0. */   \
  X(Equal, 2)                                                                          \
  X(NotEqual, 2)                                                                       \
  X(Less, 2)                                                                           \
  X(GreaterEqual, 2)                                                                   \
  X(Fraction, 1)                                                                       \
  X(RoundNearest, 1)                                                                   \
  X(RoundDown, 1)                                                                      \
  X(RoundUp, 1)                                                                        \
  X(RoundToZero, 1)                                                                    \
  X(SquareRoot, 1)                                                                     \
  X(Reciprocal, 1)                                                                     \
  X(ReciprocalSquareRoot, 1)                                                           \
  X(FloatToInt, 1)                                                                     \
  X(FloatToUInt, 1)                                                                    \
  X(IntToFloat, 1)                                                                     \
  X(UIntToFloat, 1)                                                                    \
  X(FloatToHalf, 1)                                                                    \
  X(HalfToFloat, 1)                                                                    \
  X(DerivativeXCoarse, 1)                                                              \
  X(DerivativeXFine, 1)                                                                \
  X(DerivativeYCoarse, 1)                                                              \
  X(DerivativeYFine, 1)                                                                \
  X(And, 2)                                                                            \
  X(Or, 2)                                                                             \
  X(Xor, 2)                                                                            \
  X(Not, 1)                                                                            \
  X(Choose, 3) /* The second where any bit of the first is set, else the third. */     \
  X(IntAdd, 2)                                                                         \
  X(IntSubtract, 2)                                                                    \
  X(IntNegate, 1)                                                                      \
  X(IntAbsolute, 1)                                                                    \
  X(IntMultiply, 2)                                                                    \
  X(IntMultiplyAdd, 3)                                                                 \
  X(IntMultiplyHigh, 2)                                                                \
  X(UIntMultiplyHigh, 2)                                                               \
  X(UIntDivide, 2)                                                                     \
  X(UIntRemainder, 2)                                                                  \
  X(IntEqual, 2)                                                                       \
  X(IntNotEqual, 2)                                                                    \
  X(IntLess, 2)                                                                        \
  X(IntGreaterEqual, 2)                                                                \
  X(UIntLess, 2)                                                                       \
  X(UIntGreaterEqual, 2)                                                               \
  X(IntMin, 2)                                                                         \
  X(IntMax, 2)                                                                         \
  X(UIntMin, 2)                                                                        \
  X(UIntMax, 2)                                                                        \
  X(ShiftLeft, 2)                                                                      \
  X(ShiftRight, 2)                                                                     \
  X(ShiftRightSigned, 2)                                                               \
  X(ExtractBits, 3)       /* Width, offset, value. */                                  \
  X(ExtractBitsSigned, 3) /* Width, offset, value. */                                  \
  X(InsertBits, 4)        /* Width, offset, value, base. */

// The same as Min and Max, with a second operand that all lanes share.
#define COMPAT_SHADER_LIMITS(X) \
  X(MinUniform)                 \
  X(MaxUniform)

// The same with a number of bits, instead of a place, as the last operands.
#define COMPAT_SHADER_SHIFTS(X)                                                               \
  X(ShiftLeftBy, 2)                                                                           \
  X(ShiftRightBy, 2)                                                                          \
  X(ShiftRightSignedBy, 2)                                                                    \
  X(ExtractBitsBy, 3)       /* Value, shift left, then right. */                              \
  X(ExtractBitsSignedBy, 3) /* Value, shift left, then right. */                              \
  X(InsertBitsBy, 4)        /* Value, base, mask of the inserted bits, shift of the value. */ \
  X(DivideBy, 3)            /* Value, factor, shift. */                                       \
  X(RemainderBy, 4)         /* Value, divisor, factor, shift. */

// With a word before the places: a modifier of two bits for each of the places read, `kAbsolute`
// and `kNegate`.
#define COMPAT_SHADER_MODIFIED(X)  \
  X(MoveModified, 1)               \
  X(DerivativeXCoarseModified, 1)  \
  X(DerivativeXFineModified, 1)    \
  X(DerivativeYCoarseModified, 1)  \
  X(DerivativeYFineModified, 1)    \
  X(AddModified, 2)                \
  X(MultiplyModified, 2)           \
  X(MultiplyAddModified, 3)        \
  X(GuardedMultiplyModified, 2)    \
  X(GuardedMultiplyAddModified, 3) \
  X(MinModified, 2)                \
  X(MaxModified, 2)                \
  X(EqualModified, 2)              \
  X(NotEqualModified, 2)           \
  X(LessModified, 2)               \
  X(GreaterEqualModified, 2)

// Worked out value by value; one place read per component.
#define COMPAT_SHADER_FUNCTIONS(X) \
  X(Exp)                           \
  X(Log)                           \
  X(Sine)                          \
  X(Cosine)                        \
  X(FirstBitHigh)                  \
  X(FirstBitLow)                   \
  X(ReverseBits)

// Flow of control. Each kind of block has a level that holds the lanes waiting in it.
#define COMPAT_SHADER_FLOW(X) \
  X(Jump)                     \
  X(JumpIfUniformZero)        \
  X(JumpIfUniformNonZero)     \
  X(IfNonZero)                \
  X(IfAnyBit)                 \
  X(IfNoBit)                  \
  X(IfZero)                   \
  X(Else)                     \
  X(EndBlock)                 \
  X(Loop)                     \
  X(EndLoop)                  \
  X(Break)                    \
  X(Continue)                 \
  X(Switch)                   \
  X(Case)                     \
  X(Return)                   \
  X(ReturnIfNonZero)          \
  X(ReturnIfZero)             \
  X(DiscardIfNonZero)         \
  X(DiscardIfZero)            \
  X(End)

// Memory and textures. The word after the operation is the length of the whole.
#define COMPAT_SHADER_LOADS(X) \
  X(LoadConstant)              \
  X(LoadRaw)
#define COMPAT_SHADER_MEMORY(X) \
  X(LoadIndexed)                \
  X(StoreIndexed)               \
  X(StoreRaw)                   \
  X(LoadTyped)                  \
  X(StoreTyped)                 \
  X(AtomicAnd)                  \
  X(AtomicOr)                   \
  X(LoadTexel)                  \
  X(StoreTexel)                 \
  X(SampleLevel)                \
  X(SampleGradient)             \
  X(QueryLevel)                 \
  X(EmitVertex)                 \
  X(CutStrip)

enum class Operation : uint16_t {
#define X(name, ...) k##name,
  COMPAT_SHADER_ARITHMETIC(X) COMPAT_SHADER_LIMITS(X) COMPAT_SHADER_SHIFTS(X)
      COMPAT_SHADER_MODIFIED(X) COMPAT_SHADER_FUNCTIONS(X) COMPAT_SHADER_FLOW(X)
          COMPAT_SHADER_LOADS(X) COMPAT_SHADER_MEMORY(X)
#undef X
              kCount,
};

// How many of the last operands are numbers instead of places.
constexpr int NumberOperandCount(Operation operation) {
  switch (operation) {
    case Operation::kShiftLeftBy:
    case Operation::kShiftRightBy:
    case Operation::kShiftRightSignedBy:
    case Operation::kInsertBitsBy:
    case Operation::kDivideBy:
    case Operation::kRemainderBy:
      return 1;
    case Operation::kExtractBitsBy:
    case Operation::kExtractBitsSignedBy:
      return 2;
    default:
      return 0;
  }
}

// Whether MinNumber or MaxNumber may have this as its second operand.
constexpr bool IsPlainLimit(uint32_t value, bool is_max) {
  const uint32_t magnitude = value & 0x7FFFFFFF;
  const bool is_zero = magnitude < 0x00800000;  // Or taken for it by arithmetic.
  return is_zero ? is_max && value == 0 : magnitude <= 0x7F800000;
}

// Derivatives read the other pixels of the quad, too.
constexpr bool ReadsNeighbours(Operation operation) {
  return (operation >= Operation::kDerivativeXCoarse && operation <= Operation::kDerivativeYFine) ||
         (operation >= Operation::kDerivativeXCoarseModified &&
          operation <= Operation::kDerivativeYFineModified);
}

// Whether a word of modifiers precedes the places.
constexpr bool HasModifiers(Operation operation) {
  return operation >= Operation::kMoveModified && operation <= Operation::kGreaterEqualModified;
}

// Operations are in the program as this number, for 1 to 4 components.
constexpr uint16_t OperationWord(Operation operation, int component_count = 1) {
  return static_cast<uint16_t>(static_cast<int>(operation) * 4 + component_count - 1);
}
inline constexpr int kOperationWordCount = static_cast<int>(Operation::kCount) * 4;

// Places are in the code as multiples of this, which leaves their lowest bits for flags.
inline constexpr uint32_t kPlaceScale = 8;
constexpr uint16_t PlaceWord(uint32_t place) {
  return static_cast<uint16_t>(place * kPlaceScale);
}

// In the place of an index or selector: it differs from lane to lane.
inline constexpr uint16_t kVarying = 1;

inline constexpr uint16_t kAbsolute = 1;
inline constexpr uint16_t kNegate = 2;

// What a conditional return knows: whether other lanes wait anywhere, and who still reads registers
// of those that leave, if at most the other pixels of their quads do.
inline constexpr uint16_t kNobodyWaits = 1;
inline constexpr uint16_t kNobodyReads = 2;
inline constexpr uint16_t kOnlyQuadsRead = 4;

}  // namespace compat::shader
