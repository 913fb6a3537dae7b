/*
 * Interprets a shader on the CPU for one lane, to give results that others can be compared with.
 * The ReferenceLane constructor scans the instructions once and records where blocks begin and
 * end, and Run then steps through them using those tables to jump. Run hands whatever isn't
 * control flow to Execute, which reads operands through Load, computes each component with
 * Evaluate and writes through Target or Memory. Registers hold raw 32-bit words, which become
 * floats just for the arithmetic. The code here reads inputs and constants but never writes them,
 * so they have to be set before Run. Agree decides whether an expected and an actual word count as
 * the same result.
 */
#include "reference.h"

#include "d3d12/shader/shader_code.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace compat::shader::testing {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// Arithmetic takes and gives zeros for denormals.
float Flush(float value) {
  // The zero keeps the sign of the denormal, so dividing by a flushed negative value still gives
  // negative infinity.
  return std::fpclassify(value) == FP_SUBNORMAL ? std::copysign(0.0f, value) : value;
}
float F(uint32_t bits) {
  return Flush(std::bit_cast<float>(bits));
}
// Takes a double so that functions computed in double are rounded to float just once, here, before
// the flush.
uint32_t Bits(double value) {
  return std::bit_cast<uint32_t>(Flush(static_cast<float>(value)));
}
uint32_t Mask(bool value) {
  return value ? 0xFFFFFFFF : 0;
}

bool IsNan(uint32_t bits) {
  return std::isnan(std::bit_cast<float>(bits));
}

// Half denormals become normal floats, since the smallest, 2^-24, is well within float range, so a
// later Flush leaves them alone. A NaN loses its sign and payload.
float HalfToFloat(uint32_t half) {
  const int exponent = half >> 10 & 31;
  const int mantissa = half & 1023;
  const float sign = half & 0x8000 ? -1.0f : 1.0f;
  if (exponent == 31) return mantissa ? std::nanf("") : sign * kInfinity;
  if (exponent == 0) return sign * std::ldexp(static_cast<float>(mantissa), -24);
  // The added 1024 is the implicit leading bit. For 0x3C00 the exponent is 15 and the mantissa 0,
  // which gives 1024 * 2^-10 = 1.
  return sign * std::ldexp(static_cast<float>(mantissa + 1024), exponent - 25);
}

// The half closest to the value, found by search; of two the even one.
uint32_t FloatToHalf(float value) {
  const uint32_t sign = std::signbit(value) ? 0x8000 : 0;
  // NaN has to leave before the search, where its comparisons would all be false.
  if (std::isnan(value)) return sign | 0x7E00;
  const double magnitude = std::fabs(value);
  // 65520 lies halfway between the largest half, 65504, and 65536, where the next one would be.
  // The tie goes to the even side, which is infinity.
  if (magnitude >= 65520.0) return sign | 0x7C00;
  uint32_t low = 0;
  // Without the sign, the bit patterns of finite halves ascend with their values, so a binary
  // search over the patterns finds the largest half not above the magnitude.
  uint32_t high = 0x7BFF;
  while (low < high) {
    // Rounding the middle up is what ends the loop: with low 0 and high 1, rounding down would
    // pick 0 again and leave low unchanged.
    const uint32_t middle = (low + high + 1) / 2;
    (HalfToFloat(middle) <= magnitude ? low : high) =
        HalfToFloat(middle) <= magnitude ? middle : middle - 1;
  }
  // The pattern after 0x7BFF is infinity, so there is no finite upper neighbour to measure
  // against. The check for 65520 has already settled that this value rounds down.
  if (low == 0x7BFF) return sign | low;
  const double below = magnitude - HalfToFloat(low);
  const double above = HalfToFloat(low + 1) - magnitude;
  // An odd low on a tie moves up to the even neighbour. 1 + 2^-11 is midway between 0x3C00 and
  // 0x3C01 and stays at 0x3C00.
  return sign | (above < below || (above == below && low % 2) ? low + 1 : low);
}

// Truncates toward zero and clamps to the range. The clamps come before the cast because
// converting an out-of-range float is undefined in C++.
uint32_t ToUnsigned(float value) {
  // Written as a negation so that NaN gives 0 too, along with zero and negative values.
  if (!(value > 0)) return 0;
  return value >= 4294967296.0f ? 0xFFFFFFFF : static_cast<uint32_t>(value);
}

// Truncates toward zero and clamps at both ends, with NaN giving 0. The upper bound is 2^31
// because 2^31 - 1 has no exact float.
uint32_t ToSigned(float value) {
  if (std::isnan(value)) return 0;
  if (value >= 2147483648.0f) return 0x7FFFFFFF;
  if (value <= -2147483648.0f) return 0x80000000;
  return static_cast<uint32_t>(static_cast<int32_t>(value));
}

// Width and offset use their low five bits, so a width of 32 counts as 0 and gives 0. Bits past
// the top of the value read as zero. Width 8 at offset 28 of 0xF0000000 finds four bits, 0xF;
// signed, bit 3 is the sign and the result is 0xFFFFFFFF.
uint32_t Extract(uint32_t width, uint32_t offset, uint32_t value, bool is_signed) {
  width &= 31;
  offset &= 31;
  uint32_t result = 0;
  for (uint32_t i = 0; i < width; ++i) {
    if (offset + i < 32) result |= (value >> (offset + i) & 1) << i;
  }
  // The sign is the field's highest bit that exists.
  const uint32_t top = std::min(width, 32 - offset);
  // A zero width makes top zero as well, and top - 1 would wrap, so width is tested first.
  if (is_signed && width && result >> (top - 1) & 1) {
    for (uint32_t i = top; i < 32; ++i) result |= 1u << i;
  }
  return result;
}

// Replaces a field of the base with the low bits of the value and drops what would go past bit 31.
// Width 4, offset 8, value 0xAB and base 0xFFFFFFFF give 0xFFFFFBFF.
uint32_t Insert(uint32_t width, uint32_t offset, uint32_t value, uint32_t base) {
  width &= 31;
  offset &= 31;
  for (uint32_t i = 0; i < width && offset + i < 32; ++i) {
    base = (base & ~(1u << (offset + i))) | (value >> i & 1) << (offset + i);
  }
  return base;
}

// Zero means the opcode isn't a dot product, which lets Execute use the length as its condition.
int DotProductLength(Opcode opcode) {
  switch (opcode) {
    case Opcode::kDp2:
      return 2;
    case Opcode::kDp3:
      return 3;
    case Opcode::kDp4:
      return 4;
    default:
      return 0;
  }
}

// Gives the larger or smaller operand. One NaN yields the other operand, and NaN comes out if both
// are.
float Limit(float a, float b, bool greater) {
  if (std::isnan(a)) return b;
  if (std::isnan(b)) return a;
  // Zeros compare equal but differ in sign: the maximum of -0 and +0 is +0 and the minimum is -0,
  // in either order.
  if (a == b) return std::signbit(a) == greater ? b : a;
  return (a > b) == greater ? a : b;
}

}  // namespace

// Computes one component from up to four source words. The second result is for opcodes with two
// destinations and is zero otherwise. Float opcodes use the flushed x, y and z, while moves and
// integer opcodes use the raw words, so denormals and NaN payloads pass through those unchanged.
std::array<uint32_t, 2> Evaluate(Opcode opcode, const std::array<uint32_t, 4>& sources) {
  const auto [a, b, c, d] = sources;
  const float x = F(a);
  const float y = F(b);
  const float z = F(c);
  const auto s = [](uint32_t value) { return static_cast<int32_t>(value); };
  switch (opcode) {
    case Opcode::kMov:
      return {a};
    case Opcode::kMovC:
      // The test is on the bits, so negative zero, 0x80000000, selects b.
      return {a ? b : c};
    case Opcode::kAdd:
      return {Bits(x + y)};
    case Opcode::kMul:
      return {Bits(x * y)};
    case Opcode::kMad: {
      // The volatile store forces the product to be rounded to float and keeps the compiler from
      // fusing it with the addition, which would round once instead of twice.
      const volatile float product = Flush(x * y);
      return {Bits(product + z)};
    }
    case Opcode::kDiv:
      return {Bits(x / y)};
    case Opcode::kMin:
      return {Bits(Limit(x, y, false))};
    case Opcode::kMax:
      return {Bits(Limit(x, y, true))};
    case Opcode::kEq:
      return {Mask(x == y)};
    case Opcode::kNe:
      return {Mask(!(x == y))};
    case Opcode::kLt:
      return {Mask(x < y)};
    case Opcode::kGe:
      return {Mask(x >= y)};
    case Opcode::kFrc:
      return {Bits(x - std::floor(x))};
    case Opcode::kRoundNe:
      // In the default rounding mode ties go to even: 2.5 becomes 2 and 3.5 becomes 4.
      return {Bits(std::nearbyint(x))};
    case Opcode::kRoundNi:
      return {Bits(std::floor(x))};
    case Opcode::kRoundPi:
      return {Bits(std::ceil(x))};
    case Opcode::kRoundZ:
      return {Bits(std::trunc(x))};
    case Opcode::kSqrt:
      return {Bits(std::sqrt(x))};
    case Opcode::kRsq:
      return {Bits(1.0 / std::sqrt(double{x}))};
    case Opcode::kRcp:
      return {Bits(1.0f / x)};
    case Opcode::kExp:
      return {Bits(std::exp2(double{x}))};
    case Opcode::kLog:
      return {Bits(std::log2(double{x}))};
    case Opcode::kSinCos:
      return {Bits(std::sin(double{x})), Bits(std::cos(double{x}))};
    case Opcode::kFToI:
      return {ToSigned(x)};
    case Opcode::kFToU:
      return {ToUnsigned(x)};
    case Opcode::kIToF:
      return {Bits(static_cast<float>(s(a)))};
    case Opcode::kUToF:
      return {Bits(static_cast<float>(a))};
    case Opcode::kF32ToF16:
      return {FloatToHalf(x)};
    case Opcode::kF16ToF32:
      return {Bits(HalfToFloat(a & 0xFFFF))};
    case Opcode::kAnd:
      return {a & b};
    case Opcode::kOr:
      return {a | b};
    case Opcode::kXor:
      return {a ^ b};
    case Opcode::kNot:
      return {~a};
    case Opcode::kIAdd:
      return {a + b};
    case Opcode::kINeg:
      return {0 - a};
    case Opcode::kIMad:
    case Opcode::kUMad:
      // The low 32 bits are the same for signed and unsigned operands, so both opcodes share this.
      return {a * b + c};
    case Opcode::kIMul: {
      const auto product = static_cast<uint64_t>(int64_t{s(a)} * s(b));
      // The high word comes first. For 0xFFFFFFFF times 2 this gives 0xFFFFFFFF and 0xFFFFFFFE,
      // the product being -2, while the unsigned case gives 1 and 0xFFFFFFFE.
      return {static_cast<uint32_t>(product >> 32), static_cast<uint32_t>(product)};
    }
    case Opcode::kUMul: {
      const uint64_t product = uint64_t{a} * b;
      return {static_cast<uint32_t>(product >> 32), static_cast<uint32_t>(product)};
    }
    case Opcode::kUDiv:
      // Quotient first, then remainder. A zero divisor gives all ones for both instead of a CPU
      // trap.
      return b ? std::array{a / b, a % b} : std::array{0xFFFFFFFF, 0xFFFFFFFF};
    case Opcode::kIEq:
      return {Mask(a == b)};
    case Opcode::kINe:
      return {Mask(a != b)};
    case Opcode::kILt:
      return {Mask(s(a) < s(b))};
    case Opcode::kIGe:
      return {Mask(s(a) >= s(b))};
    case Opcode::kULt:
      return {Mask(a < b)};
    case Opcode::kUGe:
      return {Mask(a >= b)};
    case Opcode::kIMin:
      return {s(a) < s(b) ? a : b};
    case Opcode::kIMax:
      return {s(a) > s(b) ? a : b};
    case Opcode::kUMin:
      return {std::min(a, b)};
    case Opcode::kUMax:
      return {std::max(a, b)};
    case Opcode::kIShl:
      // Shift counts use their low five bits, so 33 shifts by 1. C++ leaves larger counts
      // undefined.
      return {a << (b & 31)};
    case Opcode::kUShr:
      return {a >> (b & 31)};
    case Opcode::kIShr:
      return {static_cast<uint32_t>(s(a) >> (b & 31))};
    case Opcode::kUBfe:
      return {Extract(a, b, c, false)};
    case Opcode::kIBfe:
      return {Extract(a, b, c, true)};
    case Opcode::kBfi:
      return {Insert(a, b, c, d)};
    case Opcode::kFirstBitHi:
      for (uint32_t i = 0; i < 32; ++i) {
        // Counts from the top bit, so an input of 1 gives 31. If no bit is set, the result is all
        // ones.
        if (a >> (31 - i) & 1) return {i};
      }
      return {0xFFFFFFFF};
    case Opcode::kFirstBitLo:
      for (uint32_t i = 0; i < 32; ++i) {
        if (a >> i & 1) return {i};
      }
      return {0xFFFFFFFF};
    case Opcode::kBfRev: {
      uint32_t result = 0;
      for (uint32_t i = 0; i < 32; ++i) result |= (a >> i & 1) << (31 - i);
      return {result};
    }
    default:
      std::abort();
  }
}

// Equal bits agree for any opcode. Beyond that, float results may be differently encoded NaNs, and
// a few functions may also differ slightly. Opcodes not listed need equal bits.
bool Agree(Opcode opcode, uint32_t expected, uint32_t actual) {
  if (expected == actual) return true;
  switch (opcode) {
    case Opcode::kF32ToF16:
      // A half is NaN if its bits without the sign exceed those of infinity, 0x7C00.
      return (expected & 0x7FFF) > 0x7C00 && (actual & 0x7FFF) > 0x7C00;
    case Opcode::kExp:
    case Opcode::kLog:
    case Opcode::kRsq:
    case Opcode::kSinCos:
      // Neighbouring floats of one sign have consecutive bit patterns, so this allows two steps:
      // 0x3F800000 agrees with 0x3F800002. Zeros of opposite sign are far apart and don't agree.
      // The subtraction is done in 64 bits because it could overflow 32.
      if (std::abs(static_cast<int64_t>(static_cast<int32_t>(expected)) -
                   static_cast<int32_t>(actual)) <= 2) {
        return true;
      }
      [[fallthrough]];
    case Opcode::kAdd:
    case Opcode::kMul:
    case Opcode::kMad:
    case Opcode::kDiv:
    case Opcode::kMin:
    case Opcode::kMax:
    case Opcode::kFrc:
    case Opcode::kRoundNe:
    case Opcode::kRoundNi:
    case Opcode::kRoundPi:
    case Opcode::kRoundZ:
    case Opcode::kSqrt:
    case Opcode::kRcp:
    case Opcode::kF16ToF32:
      return IsNan(expected) && IsNan(actual);
    default:
      return false;
  }
}

// Resolves the block structure in one pass, with a stack of the open blocks' indices. end_ leads
// from an opening instruction to its else or end, and start_ leads from an end, break or continue
// back to a block's opening. Blocks have to be properly nested, since the stack is used without
// checks.
ReferenceLane::ReferenceLane(const TestShader& shader)
    : instructions_(shader.instructions()),
      end_(instructions_.size()),
      start_(instructions_.size()),
      labels_(instructions_.size()),
      default_label_(instructions_.size()),
      temps_(shader.temp_count()) {
  std::vector<size_t> blocks;
  // A break leaves the nearest loop or switch, while a continue skips over switches to the loop
  // around them. Ifs are passed over in both cases.
  const auto innermost = [&](bool loops_only) {
    for (size_t i = blocks.size(); i-- > 0;) {
      const Opcode opcode = instructions_[blocks[i]].opcode;
      if (opcode == Opcode::kLoop || (!loops_only && opcode == Opcode::kSwitch)) return blocks[i];
    }
    return size_t{0};
  };
  for (size_t i = 0; i < instructions_.size(); ++i) {
    switch (instructions_[i].opcode) {
      case Opcode::kIf:
      case Opcode::kLoop:
      case Opcode::kSwitch:
        blocks.push_back(i);
        break;
      case Opcode::kElse:
        // A false if jumps to its else. The else then takes the if's place on the stack, so that
        // the closing instruction becomes its own end.
        end_[blocks.back()] = i;
        blocks.back() = i;
        break;
      case Opcode::kCase:
        labels_[blocks.back()].emplace(instructions_[i].operands[0].values[0], i);
        break;
      case Opcode::kDefault:
        default_label_[blocks.back()] = i;
        break;
      case Opcode::kBreak:
        // The end of the block isn't known yet at this point of the scan, so the opening is stored
        // and Run looks up its end later.
        start_[i] = innermost(false);
        break;
      case Opcode::kContinue:
        start_[i] = innermost(true);
        break;
      case Opcode::kEndIf:
      case Opcode::kEndLoop:
      case Opcode::kEndSwitch:
        end_[blocks.back()] = i;
        start_[i] = blocks.back();
        blocks.pop_back();
        break;
      default:
        break;
    }
  }
}

// A negative relative register means the index is a plain constant. Otherwise a register component
// is added, and the sum wraps at 32 bits.
uint32_t ReferenceLane::IndexOf(const TestIndex& index) const {
  if (index.relative_register < 0) return index.value;
  return index.value + temps_[index.relative_register][index.relative_component];
}

// Fetches one component of an operand as raw bits and applies its modifiers. Elements past the end
// of the array or the constants read as zero, and so do operand types not listed.
uint32_t ReferenceLane::Load(const TestOperand& operand, int component, bool is_integer) const {
  const int from = operand.Read(component);
  uint32_t value = 0;
  switch (operand.type) {
    case OperandType::kTemp:
      value = temps_[operand.indices[0].value][from];
      break;
    case OperandType::kInput:
      value = inputs[operand.indices[0].value][from];
      break;
    case OperandType::kImmediate32:
      value = operand.values[from];
      break;
    case OperandType::kIndexableTemp: {
      const uint32_t element = IndexOf(operand.indices[1]);
      value = element < array.size() ? array[element][from] : 0;
      break;
    }
    case OperandType::kConstantBuffer: {
      const auto words = constants[operand.indices[1].value];
      // The 64-bit product keeps a huge index out of range: 0x40000000 * 4 would wrap to 0 in 32
      // bits and read the first register.
      const uint64_t word = uint64_t{IndexOf(operand.indices[2])} * 4 + from;
      value = word < words.size() ? words[word] : 0;
      break;
    }
    default:
      break;
  }
  if (is_integer) {
    // Absolute comes before negate, so the two together give the negated magnitude. 0x80000000 has
    // no positive counterpart and stays as it is.
    if (operand.absolute && value >> 31) value = 0 - value;
    return operand.negate ? 0 - value : value;
  }
  if (operand.absolute) value &= 0x7FFFFFFF;
  return operand.negate ? value ^ 0x80000000 : value;
}

// Never returns null. A write out of range or to another operand type goes to dropped_, which Load
// doesn't read, so callers can write without a check.
ReferenceLane::Register* ReferenceLane::Target(const TestOperand& operand) {
  switch (operand.type) {
    case OperandType::kTemp:
      return &temps_[operand.indices[0].value];
    case OperandType::kOutput:
      return &outputs[operand.indices[0].value];
    case OperandType::kIndexableTemp: {
      const uint32_t element = IndexOf(operand.indices[1]);
      return element < array.size() ? &array[element] : &dropped_;
    }
    default:
      return &dropped_;
  }
}

// Takes a word index, not a byte address, and returns null past the end, which callers have to
// test. The 64-bit index lets them add an offset to a large address without wrapping.
uint32_t* ReferenceLane::Memory(uint64_t word) {
  return word < memory.size() ? &memory[word] : nullptr;
}

// Memory opcodes are handled first and return early. The rest go through Evaluate for all four
// components, and the write masks are applied when storing.
void ReferenceLane::Execute(const TestInstruction& instruction) {
  const auto& operands = instruction.operands;
  const int destination_count = GetOpcodeInfo(instruction.opcode).destination_count;
  switch (instruction.opcode) {
    case Opcode::kLdRaw:
    case Opcode::kLdUavTyped: {
      // Read once before the loop, since the target may be the very register that holds the
      // address.
      const uint64_t address = Load(operands[1], 0, true);
      const bool is_raw = instruction.opcode == Opcode::kLdRaw;
      Register& target = *Target(operands[0]);
      for (int i = 0; i < 4; ++i) {
        if (!(operands[0].Mask() >> i & 1)) continue;
        const int component = operands[2].Read(i);
        const uint32_t* word = Memory(is_raw ? address / 4 + component : address);
        // Raw addresses are in bytes and cover four consecutive words. A typed element is a single
        // word, so its components read as the word, 0, 0 and 1. Out of range, all four read as 0,
        // the last one too.
        target[i] = !word ? 0 : is_raw || component == 0 ? *word : component == 3;
      }
      return;
    }
    case Opcode::kStoreRaw:
    case Opcode::kStoreUavTyped: {
      const uint64_t address = Load(operands[1], 0, true);
      const bool is_raw = instruction.opcode == Opcode::kStoreRaw;
      // A typed element has one component, so there is a single word to store.
      for (int i = 0; i < (is_raw ? 4 : 1); ++i) {
        uint32_t* word = Memory(is_raw ? address / 4 + i : address);
        if (word && operands[0].Mask() >> i & 1) *word = Load(operands[2], i, true);
      }
      return;
    }
    default:
      break;
  }
  // Modifiers of these work on the number, not on the sign bit.
  const bool is_integer =
      instruction.opcode != Opcode::kMov && instruction.opcode != Opcode::kMovC &&
      (instruction.opcode == Opcode::kIAdd || instruction.opcode == Opcode::kIMad ||
       instruction.opcode == Opcode::kIMax || instruction.opcode == Opcode::kIMin ||
       instruction.opcode == Opcode::kIEq || instruction.opcode == Opcode::kILt);
  // Results are gathered before any register is written, because a destination can also be a
  // source. Swapping two components of one register would otherwise read a value already
  // overwritten.
  std::array<std::array<uint32_t, 2>, 4> results{};
  if (const int length = DotProductLength(instruction.opcode)) {
    uint32_t sum = 0;
    for (int i = 0; i < length; ++i) {
      const uint32_t product =
          Evaluate(Opcode::kMul, {Load(operands[1], i, false), Load(operands[2], i, false)})[0];
      // The sum starts from the first product, not from zero, as adding +0 would turn a product of
      // -0 into +0. Going through Evaluate rounds and flushes after each step.
      sum = i ? Evaluate(Opcode::kAdd, {sum, product})[0] : product;
    }
    // A dot product has one result, which goes to all four components.
    results.fill({sum});
  } else {
    for (int i = 0; i < 4; ++i) {
      std::array<uint32_t, 4> sources{};
      for (size_t j = destination_count; j < operands.size(); ++j) {
        // Destinations come first in the operand list, so sources are numbered from the first
        // operand after them.
        sources[j - destination_count] = Load(operands[j], i, is_integer);
      }
      results[i] = Evaluate(instruction.opcode, sources);
    }
  }
  for (int j = 0; j < destination_count; ++j) {
    Register& target = *Target(operands[j]);
    for (int i = 0; i < 4; ++i) {
      if (!(operands[j].Mask() >> i & 1)) continue;
      uint32_t value = results[i][j];
      // NaN fails the comparison and becomes 0, as negative values do.
      if (instruction.saturate) value = Bits(F(value) > 0 ? std::min(F(value), 1.0f) : 0.0f);
      target[i] = value;
    }
  }
}

// Runs until a return or the end of the list. Jumps set i to the target and the loop's increment
// then steps past it, so the target itself is neither run nor counted. Registers and
// instruction_count aren't reset, so a second call goes on from what the first left.
void ReferenceLane::Run() {
  for (size_t i = 0; i < instructions_.size(); ++i) {
    const TestInstruction& instruction = instructions_[i];
    const auto condition = [&] {
      // Tests the bits, so negative zero counts as nonzero.
      return (Load(instruction.operands[0], 0, false) != 0) == instruction.test_nonzero;
    };
    ++instruction_count;
    switch (instruction.opcode) {
      case Opcode::kIf:
        if (!condition()) i = end_[i];
        break;
      case Opcode::kElse:
        // Reached just by running off the end of the true branch, since a false if lands on the
        // else and is moved past it.
        i = end_[i];
        break;
      case Opcode::kSwitch: {
        const auto label = labels_[i].find(Load(instruction.operands[0], 0, true));
        // Without a matching case this goes to the default, or else to the end of the switch. Zero
        // can stand for no default because the switch itself comes before its default, which
        // therefore can't be at index 0.
        i = label != labels_[i].end() ? label->second
            : default_label_[i]       ? default_label_[i]
                                      : end_[i];
        break;
      }
      case Opcode::kBreak:
        i = end_[start_[i]];
        break;
      case Opcode::kContinue:
      case Opcode::kEndLoop:
        // Both go back to the loop instruction, and the increment continues with the first one in
        // its body.
        i = start_[i];
        break;
      case Opcode::kRet:
        return;
      case Opcode::kRetC:
        if (condition()) return;
        break;
      // These just mark positions, so execution falls from one case into the next unless a break
      // intervenes.
      case Opcode::kLoop:
      case Opcode::kCase:
      case Opcode::kDefault:
      case Opcode::kEndIf:
      case Opcode::kEndSwitch:
        break;
      default:
        Execute(instruction);
    }
  }
}

}  // namespace compat::shader::testing
