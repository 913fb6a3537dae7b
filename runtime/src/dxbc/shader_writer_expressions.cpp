// The values that shaders are written with: each operation on them becomes an instruction.
#include <algorithm>

#include "shader_writer_support.h"

namespace orvane::graphics::dxbc {
namespace {

// A value of one component stands for as many as are wanted.
Src Spread(const Expression& value, uint32_t size) {
  // The single component is repeated in all positions, so the operand fits whatever components the
  // destination writes.
  Require(value.size() == 1 || value.size() == size, "Values of different sizes in one operation.");
  return value.size() == 1 ? value.source().x() : value.source();
}

}  // namespace

// A temp_ of -1 means that no register is counted. Otherwise each expression holds one use, given
// back by the destructor, and the register is free for NewTemp when the last use ends.
Expression::Expression(ShaderWriter* writer, const Src& source, uint32_t size, int32_t temp)
    : writer_(writer), source_(source), size_(size), temp_(temp) {
  if (temp_ >= 0) writer_->Keep(temp_);
}

// Delegating to the main constructor counts the register once more, so copy and original can end
// in either order.
Expression::Expression(const Expression& other)
    : Expression(other.writer_, other.source_, other.size_, other.temp_) {}

Expression::Expression(Expression&& other) noexcept
    : writer_(other.writer_),
      source_(other.source_),
      size_(other.size_),
      temp_(std::exchange(other.temp_, -1)) {}

Expression::~Expression() {
  if (temp_ >= 0) writer_->Release(temp_);
}

// Fetch operands for instructions through here and not from source_, or the input components they
// read go unrecorded. Changing the swizzle or sign alone reads nothing and does not need it.
const Src& Expression::source() const {
  Require(source_.type != OperandType::kOutput, "An output cannot be read.");
  if (writer_) writer_->MarkRead(source_, size_);
  return source_;
}

uint32_t Expression::temp() const {
  Require(source_.type == OperandType::kTemp, "This value is in no temporary register.");
  return source_.index[0].immediate;
}

// The result has the size of the largest operand, and single components are spread to it. At least
// one operand must belong to a writer, because immediate values have none to emit with.
Expression Expression::Emit(Opcode opcode, std::initializer_list<const Expression*> operands) {
  ShaderWriter* writer = nullptr;
  uint32_t size = 1;
  for (const Expression* operand : operands) {
    if (!writer) writer = operand->writer_;
    size = std::max(size, operand->size_);
  }
  Require(writer, "An operation on immediate values alone.");

  const OpcodeInfo& info = GetOpcodeInfo(opcode);
  // The operands still hold their registers, so the result lands in a different one.
  Expression result = writer->NewTemp(size);
  const Dest dest = Dest::R(result.temp(), LowComponents(size));
  const size_t start = writer->code_.size();
  const auto* const* operand = operands.begin();
  const auto next = [&] { return Spread(**operand++, size); };
  Assembler& assembler = writer->assembler_;
  switch (operands.size()) {
    case 1:
      assembler.EmitAluOp1Src(opcode, info.integer_sources, dest, next());
      break;
    case 2: {
      // Operands are fetched in separate statements because next() advances a pointer and C++ does
      // not fix the order in which arguments are evaluated. With two calls in one argument list a
      // and b could change places.
      const Src a = next();
      assembler.EmitAluOp2Src(opcode, info.integer_sources, dest, a, next());
      break;
    }
    case 3: {
      const Src a = next(), b = next();
      assembler.EmitAluOp3Src(opcode, info.integer_sources, dest, a, b, next());
      break;
    }
    default: {
      const Src a = next(), b = next(), c = next();
      assembler.EmitAluOp4Src(opcode, info.integer_sources, dest, a, b, c, next());
      break;
    }
  }
  assembler.CountClass(opcode);
  // Remembers where the instruction starts and ends, so that EmitSaturated and AssignTemporary can
  // alter it while it is still the last one.
  writer->last_result_ = {start, writer->code_.size(), result.temp_, result.size_};
  return result;
}

// Separate from Emit because the result has one component whatever the size of the operands, which
// must match exactly and are not spread. Opcodes other than kDp2 and kDp3 are emitted as a product
// of four components.
Expression Expression::EmitScalar(Opcode opcode,
                                  std::initializer_list<const Expression*> operands) {
  const Expression& a = **operands.begin();
  const Expression& b = **(operands.end() - 1);
  ShaderWriter* writer = a.writer_ ? a.writer_ : b.writer_;
  Require(writer, "An operation on immediate values alone.");
  Require(a.size_ > 1 && a.size_ == b.size_, "A dot product of values of different sizes.");

  Expression result = writer->NewTemp(1);
  const Dest dest = Dest::R(result.temp(), 0b0001);
  const size_t start = writer->code_.size();
  if (opcode == Opcode::kDp2) {
    writer->assembler_.OpDP2(dest, a.source(), b.source());
  } else if (opcode == Opcode::kDp3) {
    writer->assembler_.OpDP3(dest, a.source(), b.source());
  } else {
    writer->assembler_.OpDP4(dest, a.source(), b.source());
  }
  writer->last_result_ = {start, writer->code_.size(), result.temp_, result.size_};
  return result;
}

Expression Expression::EmitSaturated(const Expression& value) {
  ShaderWriter* writer = value.writer_;
  Require(writer, "An immediate value is saturated where it is written down.");
  Expression result = writer->NewTemp(value.size_);
  writer->assembler_.OpMov(Dest::R(result.temp(), LowComponents(value.size_)), value.source(),
                           Saturate::kYes);
  return result;
}

// For a value that is about to vanish, the saturate bit can be set in the instruction that made
// it, which saves a move. This needs a float instruction that is still the last; anything else
// takes the path with the move.
Expression Expression::EmitSaturated(Expression&& value) {
  if (value.writer_ && value.writer_->IsLastResult(value)) {
    uint32_t& token = value.writer_->code_[value.writer_->last_result_.instruction];
    const auto opcode = static_cast<Opcode>(token & ::dxbc::kOpcodeMask);
    if (GetOpcodeInfo(opcode).instruction_class == InstructionClass::kFloat) {
      token |= ::dxbc::kSaturateBit;
      return std::move(value);
    }
  }
  return EmitSaturated(static_cast<const Expression&>(value));
}

// Folds the components from the left: four of them become x op y, then op z, then op w, in three
// instructions. One component is returned as it is.
Expression Expression::EmitReduced(Opcode opcode, const Expression& value) {
  if (value.size_ == 1) return value;
  const Expression first = value.Select("x"), second = value.Select("y");
  Expression folded = Emit(opcode, {&first, &second});
  for (uint32_t i = 2; i < value.size_; ++i) {
    const Expression next(value.writer_, value.source_.Select(i), 1, value.temp_);
    // Accumulates in the register of folded instead of taking a new one per step. The added code
    // also means that folded no longer counts as the last result.
    value.writer_->assembler_.EmitAluOp2Src(opcode, 0b11, Dest::R(folded.temp(), 0b0001),
                                            folded.source(), next.source());
    value.writer_->assembler_.CountClass(opcode);
  }
  return folded;
}

Expression Expression::EmitJoined(std::initializer_list<const Expression*> parts) {
  ShaderWriter* writer = nullptr;
  uint32_t size = 0;
  for (const Expression* part : parts) {
    if (!writer) writer = part->writer_;
    size += part->size_;
  }
  Require(size <= 4, "A value has four components at most.");

  // All immediate values come with one instruction.
  Src immediate = Src::L(0u);
  uint32_t immediate_mask = 0;
  uint32_t first = 0;
  for (const Expression* part : parts) {
    if (!part->writer_) {
      for (uint32_t i = 0; i < part->size_; ++i) {
        // The swizzle of an immediate part is resolved here, so the joined constant can be read in
        // plain order.
        immediate.immediate[first + i] = part->source_.immediate[Swizzle(part->source_.swizzle)[i]];
        immediate_mask |= 1u << (first + i);
      }
    }
    first += part->size_;
  }
  // Immediate parts alone stay an immediate value and cost no instruction.
  if (!writer) return Expression(nullptr, immediate, size);

  Expression result = writer->NewTemp(size);
  first = 0;
  for (const Expression* part : parts) {
    if (part->writer_) {
      uint32_t swizzle = 0;
      // A move takes each destination component from the same position of the source swizzle, so
      // the part is shifted to where it lands. Two components at first = 2 give 1 << 6, by which z
      // reads x and w reads y.
      for (uint32_t i = 0; i < part->size_; ++i) swizzle |= i << (2 * (first + i));
      writer->assembler_.OpMov(Dest::R(result.temp(), LowComponents(part->size_) << first),
                               part->source()(Swizzle(swizzle)));
    }
    first += part->size_;
  }
  if (immediate_mask) writer->assembler_.OpMov(Dest::R(result.temp(), immediate_mask), immediate);
  return result;
}

// One instruction yields both results. One that is not wanted goes to the null operand, takes no
// register and is returned as an immediate 0.
std::pair<Expression, Expression> Expression::EmitDivision(const Expression& a, const Expression& b,
                                                           bool quotient, bool remainder) {
  ShaderWriter* writer = a.writer_ ? a.writer_ : b.writer_;
  Require(writer, "An operation on immediate values alone.");
  const uint32_t size = std::max(a.size_, b.size_);
  const Expression nothing(nullptr, Src::L(0u), 1);
  const Expression first = quotient ? writer->NewTemp(size) : nothing;
  const Expression second = remainder ? writer->NewTemp(size) : nothing;
  const auto dest = [&](bool wanted, const Expression& result) {
    return wanted ? Dest::R(result.temp(), LowComponents(size)) : Dest::Null();
  };
  writer->assembler_.OpUDiv(dest(quotient, first), dest(remainder, second), Spread(a, size),
                            Spread(b, size));
  return {first, second};
}

Expression Expression::Select(const Components& components) const {
  for (uint32_t i = 0; i < components.size; ++i) {
    Require(components.swizzle[i] < size_, "A component that the value does not have.");
  }
  // Refers to the same register with a rearranged swizzle and counts it once more, without an
  // instruction. Negated and Absolute work the same way.
  return Expression(writer_, source_(components.swizzle), components.size, temp_);
}

Expression Expression::Negated() const {
  return Expression(writer_, -source_, size_, temp_);
}

Expression Expression::Absolute() const {
  return Expression(writer_, source_.Abs(), size_, temp_);
}

Expression Expression::Folded(Expression value) {
  if (value.writer_) return value;
  Src& source = value.source_;
  for (uint32_t& bits : source.immediate) {
    // Applies the modifiers to the bits of a float, absolute value before negation as in an
    // operand: -2.0 is 0xC0000000, becomes 0x40000000 and then 0xC0000000 again.
    if (source.abs) bits &= 0x7FFFFFFF;
    if (source.negate) bits ^= 0x80000000;
  }
  source.abs = source.negate = false;
  return value;
}

Expression Expression::AsBits() const {
  // Forgetting the last result keeps its instruction from being saturated or redirected later,
  // once the bits have been taken as they are.
  if (writer_) writer_->last_result_.temp = -1;
  if (!source_.abs && !source_.negate) return *this;
  // The move carries out the modifiers as float operations, before the bits are read as another
  // type.
  return Copied();
}

Expression Expression::Copied() const {
  Require(writer_, "An immediate value needs no copy.");
  Expression copy = writer_->NewTemp(size_);
  writer_->assembler_.OpMov(Dest::R(copy.temp(), LowComponents(size_)), source());
  return copy;
}

void Expression::Assign(const Expression& value) const {
  Require(value.size_ == 1 || value.size_ == size_, "A variable and its value differ in size.");
  // Component i of the value goes where position i of this variable points.
  uint32_t mask = 0;
  uint32_t swizzle = 0;
  for (uint32_t i = 0; i < size_; ++i) {
    // For a variable that stands for zw and a value of two components, the targets are 2 and 3:
    // the mask becomes 0b1100, and the swizzle lets z read x and w read y.
    const uint32_t target = Swizzle(source_.swizzle)[i];
    mask |= 1u << target;
    swizzle |= (value.size_ == 1 ? 0 : i) << (2 * target);
  }
  const uint32_t register_index = source_.index[0].immediate;
  const Dest dest = source_.type == OperandType::kTemp     ? Dest::R(register_index, mask)
                    : source_.type == OperandType::kOutput ? Dest::O(register_index, mask)
                                                           : Dest::Of(source_.type);
  writer_->assembler_.OpMov(dest, value.source()(Swizzle(swizzle)));
}

// Saves the move by making the last instruction write straight into the variable. The value must
// not be read afterwards, as its own register is then never written.
void Expression::AssignTemporary(const Expression& value) const {
  const bool has_register =
      source_.type == OperandType::kTemp || source_.type == OperandType::kOutput;
  // Operands were read for these very components, or for a single one, which fits everywhere.
  const bool fits =
      size_ == value.size_ && (size_ == 1 || source_.swizzle == ComponentsFrom(0, size_));
  if (!writer_->IsLastResult(value) || !has_register || !fits) {
    Assign(value);
    return;
  }
  const uint32_t mask = size_ == 1 ? 1u << Swizzle(source_.swizzle)[0] : LowComponents(size_);
  // The destination follows the opcode token directly. It is overwritten in place, so the new
  // operand must take as many tokens as the old one.
  uint32_t* dest = &writer_->code_[writer_->last_result_.instruction + 1];
  (source_.type == OperandType::kTemp ? Dest::R(temp(), mask)
                                      : Dest::O(source_.index[0].immediate, mask))
      .Write(dest);
  // The instruction now belongs to the variable, so it must not be redirected or saturated again
  // through the old value.
  writer_->last_result_.temp = -1;
}

}  // namespace orvane::graphics::dxbc
