// Arithmetic. Most instructions are an operation of their own; some have a faster form for operands
// that are plain numbers.
#include "program_builder.h"

#include <bit>

namespace compat::shader {

using dxbc::Opcode;

namespace {

// Marks a row without a modified operation. Being the count, it equals no real operation.
constexpr Operation kNone = Operation::kCount;

// An opcode that maps straight to an operation. BuildSimple takes the modified one only when a
// source does carry a modifier.
struct SimpleRow {
  Opcode opcode;
  Operation operation;
  Operation modified;  // For operands with a sign change, where that is an operation of its own.
};

using enum Operation;

// The split between the tables goes by what the sources are, not the result: conversions from
// float are here though they give integers. The rows for kMin and kMax catch what BuildLimit turns
// down.
constexpr SimpleRow kFloatRows[] = {
    {Opcode::kAdd, kAdd, kAddModified},
    {Opcode::kMad, kMultiplyAdd, kMultiplyAddModified},
    {Opcode::kMin, kMin, kMinModified},
    {Opcode::kMax, kMax, kMaxModified},
    {Opcode::kEq, kEqual, kEqualModified},
    {Opcode::kNe, kNotEqual, kNotEqualModified},
    {Opcode::kLt, kLess, kLessModified},
    {Opcode::kGe, kGreaterEqual, kGreaterEqualModified},
    {Opcode::kMovC, kChoose, kNone},
    {Opcode::kDiv, kDivide, kNone},
    {Opcode::kFrc, kFraction, kNone},
    {Opcode::kRoundNe, kRoundNearest, kNone},
    {Opcode::kRoundNi, kRoundDown, kNone},
    {Opcode::kRoundPi, kRoundUp, kNone},
    {Opcode::kRoundZ, kRoundToZero, kNone},
    {Opcode::kSqrt, kSquareRoot, kNone},
    {Opcode::kRcp, kReciprocal, kNone},
    {Opcode::kRsq, kReciprocalSquareRoot, kNone},
    {Opcode::kExp, kExp, kNone},
    {Opcode::kLog, kLog, kNone},
    {Opcode::kDerivRtxCoarse, kDerivativeXCoarse, kDerivativeXCoarseModified},
    {Opcode::kDerivRtxFine, kDerivativeXFine, kDerivativeXFineModified},
    {Opcode::kDerivRtyCoarse, kDerivativeYCoarse, kDerivativeYCoarseModified},
    {Opcode::kDerivRtyFine, kDerivativeYFine, kDerivativeYFineModified},
    {Opcode::kFToI, kFloatToInt, kNone},
    {Opcode::kFToU, kFloatToUInt, kNone},
    {Opcode::kF32ToF16, kFloatToHalf, kNone},
};

// Conversions to float belong here, since their sources are integers or the bits of a half. kIMad
// and kUMad share an operation, as the low 32 bits of the result are the same for signed and
// unsigned factors.
constexpr SimpleRow kIntegerRows[] = {
    {Opcode::kF16ToF32, kHalfToFloat, kNone},
    {Opcode::kIToF, kIntToFloat, kNone},
    {Opcode::kUToF, kUIntToFloat, kNone},
    {Opcode::kAnd, kAnd, kNone},
    {Opcode::kOr, kOr, kNone},
    {Opcode::kXor, kXor, kNone},
    {Opcode::kNot, kNot, kNone},
    {Opcode::kIAdd, kIntAdd, kNone},
    {Opcode::kINeg, kIntNegate, kNone},
    {Opcode::kIMad, kIntMultiplyAdd, kNone},
    {Opcode::kUMad, kIntMultiplyAdd, kNone},
    {Opcode::kIEq, kIntEqual, kNone},
    {Opcode::kINe, kIntNotEqual, kNone},
    {Opcode::kILt, kIntLess, kNone},
    {Opcode::kIGe, kIntGreaterEqual, kNone},
    {Opcode::kULt, kUIntLess, kNone},
    {Opcode::kUGe, kUIntGreaterEqual, kNone},
    {Opcode::kIMin, kIntMin, kNone},
    {Opcode::kIMax, kIntMax, kNone},
    {Opcode::kUMin, kUIntMin, kNone},
    {Opcode::kUMax, kUIntMax, kNone},
    {Opcode::kIShl, kShiftLeft, kNone},
    {Opcode::kUShr, kShiftRight, kNone},
    {Opcode::kIShr, kShiftRightSigned, kNone},
    {Opcode::kUBfe, kExtractBits, kNone},
    {Opcode::kIBfe, kExtractBitsSigned, kNone},
    {Opcode::kBfi, kInsertBits, kNone},
    {Opcode::kFirstBitHi, kFirstBitHigh, kNone},
    {Opcode::kFirstBitLo, kFirstBitLow, kNone},
    {Opcode::kBfRev, kReverseBits, kNone},
};

}  // namespace

// Tries the most special builder first and the tables last. An opcode that nothing takes fails the
// build.
void ProgramBuilder::BuildArithmetic(const Instruction& instruction) {
  switch (instruction.opcode) {
    case Opcode::kMov:
      return BuildMove(instruction);
    case Opcode::kMul:
      return BuildProduct(instruction);
    case Opcode::kDp2:
      return BuildDotProduct(instruction, 2);
    case Opcode::kDp3:
      return BuildDotProduct(instruction, 3);
    case Opcode::kDp4:
      return BuildDotProduct(instruction, 4);
    case Opcode::kSinCos:
      return BuildPair(instruction, kSine, kCosine, Kind::kFloat);
    case Opcode::kIMul:
      return BuildPair(instruction, kIntMultiplyHigh, kIntMultiply, Kind::kInteger);
    case Opcode::kUMul:
      // The low half of a product has the same bits for signed and unsigned factors, so only the
      // high half needs an operation of its own.
      return BuildPair(instruction, kUIntMultiplyHigh, kIntMultiply, Kind::kInteger);
    case Opcode::kUDiv:
      return BuildDivision(instruction);
    default:
      break;
  }
  // These come before the tables, which hold some of the same opcodes in their general form. A
  // builder that returns false must not have emitted anything, or the instruction would be built
  // twice.
  if (BuildTest(instruction) || BuildLimit(instruction) || BuildDifference(instruction) ||
      BuildShift(instruction) || BuildExtract(instruction) || BuildInsert(instruction)) {
    return;
  }
  for (const SimpleRow& row : kFloatRows) {
    if (row.opcode != instruction.opcode) continue;
    return BuildSimple(instruction, row.operation, row.modified, Kind::kFloat);
  }
  for (const SimpleRow& row : kIntegerRows) {
    if (row.opcode != instruction.opcode) continue;
    return BuildSimple(instruction, row.operation, row.modified, Kind::kInteger);
  }
  Fail("an unsupported opcode");
}

// Emits one operation from the sources that follow operand 0. Where a modified form exists, the
// sources are read as they are and their modifiers go into a word of the operation; otherwise Read
// has to deal with them according to the kind.
void ProgramBuilder::BuildSimple(const Instruction& instruction, Operation operation,
                                 Operation modified, Kind kind) {
  const Destination destination = Write(instruction.operands[0]);
  Sources sources;
  int modifiers = 0;
  for (int i = 1; i < instruction.operand_count; ++i) {
    const Operand& source = instruction.operands[i];
    if (modified == kNone) {
      sources.Add(Read(source, destination.mask, kind));
    } else {
      // A derivative also needs the source's value in the other pixels of the quad, so it is read
      // in a way of its own.
      sources.Add(ReadsNeighbours(operation) ? ReadAsNeighbour(source, destination.mask)
                                             : ReadUnmodified(source, destination.mask));
      // Two bits for each source, the first source lowest. A negated second source gives 2 << 2 =
      // 8; a third that is both absolute and negated gives 3 << 4 = 48.
      modifiers |= (source.absolute * kAbsolute | source.negate * kNegate) << (2 * (i - 1));
    }
  }
  if (modifiers) {
    Emit(modified, destination.mask, destination.places, sources, modifiers);
  } else {
    Emit(operation, destination.mask, destination.places, sources);
  }
  FinishWrite(destination, instruction.saturate);
}

void ProgramBuilder::BuildMove(const Instruction& instruction) {
  if (instruction.operands[1].IsModified() || !instruction.saturate) {
    return BuildSimple(instruction, kMove, kMoveModified, Kind::kFloat);
  }
  // Copy and clamp are one operation here, so FinishWrite gets false and does not saturate again.
  const Destination destination = Write(instruction.operands[0]);
  const Places values = ReadUnmodified(instruction.operands[1], destination.mask);
  Emit(kSaturate, destination.mask, destination.places, {values});
  FinishWrite(destination, false);
}

// NaN and the signs of zeros cost most of a min or max; a limit known to be neither saves that.
bool ProgramBuilder::BuildLimit(const Instruction& instruction) {
  const bool is_max = instruction.opcode == Opcode::kMax;
  if (!is_max && instruction.opcode != Opcode::kMin) return false;
  const uint8_t mask = instruction.operands[0].mask;
  // Min and max may swap their operands, so either can be the limit; 3 - limit is the other one.
  for (int limit = 1; limit <= 2; ++limit) {
    const Operand& other = instruction.operands[3 - limit];
    bool is_simple = !other.IsModified();
    for (int i = 0; i < 4; ++i) {
      uint32_t value = 0;
      if (!(mask >> i & 1)) continue;
      // Each written component needs a constant that passes. max(x, +0) does; min(x, +0) does not
      // and is left to the general kMin, while min(x, 1) passes.
      is_simple = is_simple && Constant(instruction.operands[limit], i, value) &&
                  IsPlainLimit(value, is_max);
    }
    if (!is_simple) continue;
    const Destination destination = Write(instruction.operands[0]);
    const Places values = Read(other, destination.mask, Kind::kFloat);
    const Places limits = Read(instruction.operands[limit], destination.mask, Kind::kFloat);
    // The limit goes second, whichever operand it was, because these operations allow the constant
    // only there.
    Emit(is_max ? kMaxNumber : kMinNumber, destination.mask, destination.places, {values, limits});
    FinishWrite(destination, instruction.saturate);
    return true;
  }
  return false;
}

// Adds up the products in a scratch place and copies the sum out at the end. Writing to the
// destination earlier could destroy components still to be read, as when a register receives the
// dot product of itself.
void ProgramBuilder::BuildDotProduct(const Instruction& instruction, int component_count) {
  const Destination destination = Write(instruction.operands[0]);
  if (destination.mask == 0) return;
  // The components read depend on the instruction and not on the write mask: for three components
  // this is 7, even if only one is written.
  const uint8_t read = static_cast<uint8_t>((1 << component_count) - 1);
  const Places a = Read(instruction.operands[1], read, Kind::kFloat);
  const Places b = Read(instruction.operands[2], read, Kind::kFloat);
  Places sum;
  // All four entries name the same place, so the final move spreads the one sum over every written
  // component.
  sum.fill(PlaceWord(NextScratch()));
  for (int i = 0; i < component_count; ++i) {
    // Component i goes into slot 0, the one that a mask of 1 selects.
    const Places left = {a[i]};
    const Places right = {b[i]};
    if (i == 0) {
      Emit(kMultiply, 1, sum, {left, right});
    } else {
      Emit(kMultiplyAdd, 1, sum, {left, right, sum});
    }
  }
  Emit(kMove, destination.mask, destination.places, {sum});
  FinishWrite(destination, instruction.saturate);
}

// An addition of a negated value.
bool ProgramBuilder::BuildDifference(const Instruction& instruction) {
  if (instruction.opcode != Opcode::kIAdd) return false;
  // A negated absolute value does not count: the subtracted operand is read unmodified, which
  // would lose the absolute.
  const auto is_negative = [&](int i) {
    return instruction.operands[i].negate && !instruction.operands[i].absolute;
  };
  // If both are negated, the second is subtracted and the first keeps its sign change through
  // Read: -a + -b becomes (-a) - b.
  const int negative = is_negative(2) ? 2 : is_negative(1) ? 1 : 0;
  if (!negative) return false;
  const Destination destination = Write(instruction.operands[0]);
  const Places value = Read(instruction.operands[3 - negative], destination.mask, Kind::kInteger);
  const Places subtracted = ReadUnmodified(instruction.operands[negative], destination.mask);
  Emit(kIntSubtract, destination.mask, destination.places, {value, subtracted});
  FinishWrite(destination, false);
  return true;
}

// Takes shifts whose count is a constant in each written component. A single count that is not
// leaves the whole instruction to the table.
bool ProgramBuilder::BuildShift(const Instruction& instruction) {
  Operation operation;
  switch (instruction.opcode) {
    case Opcode::kIShl:
      operation = kShiftLeftBy;
      break;
    case Opcode::kUShr:
      operation = kShiftRightBy;
      break;
    case Opcode::kIShr:
      operation = kShiftRightSignedBy;
      break;
    default:
      return false;
  }
  Places counts{};
  for (int i = 0; i < 4; ++i) {
    uint32_t count = 0;
    if (!(instruction.operands[0].mask >> i & 1)) continue;
    if (!Constant(instruction.operands[2], i, count)) return false;
    // Counts go into the operation as bare numbers, not places. Only their low five bits matter,
    // so 33 shifts by 1.
    counts[i] = count & 31;
  }
  const Destination destination = Write(instruction.operands[0]);
  const Places values = Read(instruction.operands[1], destination.mask, Kind::kInteger);
  Emit(operation, destination.mask, destination.places, {values, counts});
  FinishWrite(destination, false);
  return true;
}

// Cuts out a field of bits with two shifts: left to drop what is above it, then right to bring it
// down. For kIBfe the right shift repeats the field's top bit instead of filling with zeros.
bool ProgramBuilder::BuildExtract(const Instruction& instruction) {
  const bool is_signed = instruction.opcode == Opcode::kIBfe;
  if (!is_signed && instruction.opcode != Opcode::kUBfe) return false;
  Places left{};
  Places right{};
  uint8_t empty = 0;
  for (int i = 0; i < 4; ++i) {
    uint32_t width = 0;
    uint32_t offset = 0;
    if (!(instruction.operands[0].mask >> i & 1)) continue;
    if (!Constant(instruction.operands[1], i, width) ||
        !Constant(instruction.operands[2], i, offset)) {
      return false;
    }
    // A width of 32 becomes 0 here and so means an empty field.
    width &= 31;
    offset &= 31;
    const bool reaches_top = width + offset >= 32;
    // Width 8 at offset 4 gives left 20 and right 24. A field that reaches the top has nothing
    // above it to drop: width 8 at offset 28 is just a right shift by 28, where 32 - 8 - 28 would
    // be negative.
    left[i] = width == 0 || reaches_top ? 0 : 32 - width - offset;
    right[i] = width == 0 ? 0 : reaches_top ? offset : 32 - width;
    // Shifts cannot make an empty field, as 32 - 0 is more than a 32-bit value can be shifted by.
    // The source is replaced by the constant 0 below, with both shifts 0.
    if (width == 0) empty |= 1 << i;
  }
  const Destination destination = Write(instruction.operands[0]);
  Places values = Read(instruction.operands[3], destination.mask, Kind::kInteger);
  for (int i = 0; i < 4; ++i) {
    if (empty >> i & 1) values[i] = ImmediatePlace(0);
  }
  Emit(is_signed ? kExtractBitsSignedBy : kExtractBitsBy, destination.mask, destination.places,
       {values, left, right});
  FinishWrite(destination, false);
  return true;
}

// Inserts a field of constant width and offset. The instruction has width, offset, value, base;
// the operation wants value, base, mask, shift.
bool ProgramBuilder::BuildInsert(const Instruction& instruction) {
  if (instruction.opcode != Opcode::kBfi) return false;
  Places masks{};
  Places shifts{};
  for (int i = 0; i < 4; ++i) {
    uint32_t width = 0;
    uint32_t offset = 0;
    if (!(instruction.operands[0].mask >> i & 1)) continue;
    if (!Constant(instruction.operands[1], i, width) ||
        !Constant(instruction.operands[2], i, offset)) {
      return false;
    }
    // Width 8 at offset 4 gives 0xFF0. Width 0 gives an empty mask, which inserts nothing, and
    // bits past the top drop out: width 8 at offset 28 gives 0xF0000000. The mask is a constant
    // with a place, the shift a bare number.
    masks[i] = ImmediatePlace(((1u << (width & 31)) - 1) << (offset & 31));
    shifts[i] = offset & 31;
  }
  const Destination destination = Write(instruction.operands[0]);
  const Places values = Read(instruction.operands[3], destination.mask, Kind::kInteger);
  const Places base = Read(instruction.operands[4], destination.mask, Kind::kInteger);
  Emit(kInsertBitsBy, destination.mask, destination.places, {values, base, masks, shifts});
  FinishWrite(destination, false);
  return true;
}

// Most divisors are numbers, by which a multiplication divides much faster.
void ProgramBuilder::BuildDivision(const Instruction& instruction) {
  // Quotient and remainder may go to different components, so the divisor has to be known for
  // those of both.
  const uint8_t mask = instruction.operands[0].mask | instruction.operands[1].mask;
  Places factors{};
  Places shifts{};
  for (int i = 0; i < 4; ++i) {
    uint32_t divisor = 0;
    if (!(mask >> i & 1)) continue;
    // A divisor of 1 would give a shift of -1, and 0 would divide by zero below. One such
    // component, or one that is not constant, sends the whole instruction to the general
    // operations.
    if (!Constant(instruction.operands[3], i, divisor) || divisor < 2) {
      return BuildPair(instruction, kUIntDivide, kUIntRemainder, Kind::kInteger);
    }
    // The smallest exponent with 2^bits >= divisor. The multiplier 2^(32 + bits) / divisor is then
    // at least 2^32, too large for a word, so the factor keeps only the part above 2^32, rounded
    // down, plus one. For 7: bits 3, excess 1, factor 613566757, shift 2.
    const int bits = std::bit_width(divisor - 1);
    const uint64_t excess = (uint64_t{1} << bits) - divisor;
    // The excess is always less than the divisor, so it can move up by 32 bits in 64, and the
    // factor fits in 32.
    factors[i] = ImmediatePlace(static_cast<uint32_t>((excess << 32) / divisor + 1));
    shifts[i] = static_cast<uint16_t>(bits - 1);
  }
  const Places values = Read(instruction.operands[2], mask, Kind::kInteger);
  const Places divisors = Read(instruction.operands[3], mask, Kind::kInteger);
  EmitPair(instruction, kDivideBy, {values, factors, shifts}, kRemainderBy,
           {values, divisors, factors, shifts});
}

// Two results from the same sources.
void ProgramBuilder::BuildPair(const Instruction& instruction, Operation first, Operation second,
                               Kind kind) {
  // Both results share one read of the sources, which must therefore cover the components of both
  // destinations.
  const uint8_t mask = instruction.operands[0].mask | instruction.operands[1].mask;
  Sources sources;
  for (int i = 2; i < instruction.operand_count; ++i) {
    sources.Add(Read(instruction.operands[i], mask, kind));
  }
  EmitPair(instruction, first, sources, second, sources);
}

void ProgramBuilder::EmitPair(const Instruction& instruction, Operation first,
                              const Sources& first_sources, Operation second,
                              const Sources& second_sources) {
  const Destination destinations[2] = {Write(instruction.operands[0]),
                                       Write(instruction.operands[1])};
  // The first result must not overwrite what the second is still to be made of.
  Places held = destinations[0].places;
  bool is_held = false;
  // Compares each written component of the first destination, i / 4, with what the second
  // operation reads for each component it writes, i % 4. When a quotient goes to the register of
  // its dividend, the remainder would otherwise be made from the quotient.
  for (int i = 0; i < 16; ++i) {
    const uint16_t place = destinations[0].places[i / 4];
    for (int j = 0; j < second_sources.count; ++j) {
      is_held =
          is_held || (destinations[0].mask >> (i / 4) & 1 && destinations[1].mask >> (i % 4) & 1 &&
                      second_sources.places[j][i % 4] == place);
    }
  }
  for (int i = 0; i < 4; ++i) {
    // A single clash holds back the whole first result, with a scratch place for each written
    // component.
    if (is_held && destinations[0].mask >> i & 1) held[i] = PlaceWord(NextScratch());
  }
  Emit(first, destinations[0].mask, held, first_sources);
  Emit(second, destinations[1].mask, destinations[1].places, second_sources);
  // The second operation has read its sources by now, so the first result can go to its
  // destination. This must precede FinishWrite, which is given the destination and knows nothing
  // of the held places.
  if (is_held) Emit(kMove, destinations[0].mask, destinations[0].places, {held});
  FinishWrite(destinations[0], instruction.saturate);
  FinishWrite(destinations[1], instruction.saturate);
}

}  // namespace compat::shader
