/*
 * Builds DXBC shaders from C++ expressions. An operation on an Expression appends its instruction
 * to code_ at once and returns a value in a temporary register, which becomes free again when the
 * last Expression that holds it is gone. Inputs, outputs, constants and resources are recorded in
 * tables as they are added, and reading a value marks the input components it uses. Finish comes
 * last: it writes the definitions, signatures and declarations from these tables and puts the
 * collected code behind the declarations. Saturation and assignment may rewrite the newest
 * instruction instead of adding a move, which last_result_ makes possible.
 */
#include <orvane/core/log.h>
#include <orvane/graphics/dxbc/shader_writer.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace orvane::graphics::dxbc {

namespace {

// A shader that is written wrongly is an error of ours, found the first time that it is built.
void Require(bool holds, const char* what) {
  if (holds) return;
  log::Critical(log::gpu_category(), "ShaderWriter: {}", what);
  std::abort();
}

// The components from the given one up, repeated where there are no more.
Swizzle ComponentsFrom(uint32_t first, uint32_t size) {
  // A swizzle holds two bits for each of four positions. ComponentsFrom(1, 2) gives the components
  // 1, 2, 2, 2, thus 0xA9. The sum of first and size must not pass four, or a component number
  // would spill into the bits of the next position.
  uint32_t swizzle = 0;
  for (uint32_t i = 0; i < 4; ++i) swizzle |= (first + std::min(i, size - 1)) << (2 * i);
  return swizzle;
}

// Translates positions into the components behind them: two positions through the swizzle yzzz
// give 0b0110. A component that is named twice sets its bit once.
uint32_t ReadComponents(const Src& source, uint32_t size) {
  uint32_t mask = 0;
  for (uint32_t i = 0; i < size; ++i) mask |= 1u << Swizzle(source.swizzle)[i];
  return mask;
}

struct SystemName {
  std::string_view name;
  SystemValue value;
};
constexpr SystemName kSystemNames[] = {
    {"SV_Position", SystemValue::kPosition},
    {"SV_ClipDistance", SystemValue::kClipDistance},
    {"SV_CullDistance", SystemValue::kCullDistance},
    {"SV_RenderTargetArrayIndex", SystemValue::kRenderTargetArrayIndex},
    {"SV_ViewportArrayIndex", SystemValue::kViewportArrayIndex},
    {"SV_VertexID", SystemValue::kVertexId},
    {"SV_PrimitiveID", SystemValue::kPrimitiveId},
    {"SV_InstanceID", SystemValue::kInstanceId},
    {"SV_IsFrontFace", SystemValue::kIsFrontFace},
    {"SV_SampleIndex", SystemValue::kSampleIndex},
};

SystemValue SystemValueOf(std::string_view name) {
  // The comparison is exact, so a name in another case passes as an ordinary semantic. An unknown
  // name with the prefix aborts, so a new system value needs a row in the table first.
  if (!name.starts_with("SV_")) return SystemValue::kUndefined;
  const auto* known = std::ranges::find(kSystemNames, name, &SystemName::name);
  Require(known != std::end(kSystemNames), "A system value without a meaning here.");
  return known->value;
}

// What the hardware makes, in contrast to what the stage before passes on.
bool IsGenerated(SystemValue value) {
  return value == SystemValue::kVertexId || value == SystemValue::kPrimitiveId ||
         value == SystemValue::kInstanceId || value == SystemValue::kIsFrontFace ||
         value == SystemValue::kSampleIndex;
}

// Outputs of pixel shaders that lie in no register.
OperandType SpecialOutput(std::string_view name) {
  // Anything else yields kOutput, which AddOutput takes to mean that the output needs a register.
  return name == "SV_Depth"            ? OperandType::kOutputDepth
         : name == "SV_DepthLessEqual" ? OperandType::kOutputDepthLessEqual
         : name == "SV_Coverage"       ? OperandType::kOutputCoverageMask
         : name == "SV_StencilRef"     ? OperandType::kOutputStencilRef
                                       : OperandType::kOutput;
}

TypeDescription DescribeType(ComponentType type, uint32_t size, uint32_t elements) {
  static constexpr std::string_view kNames[3][4] = {{"dword", "uint2", "uint3", "uint4"},
                                                    {"int", "int2", "int3", "int4"},
                                                    {"float", "float2", "float3", "float4"}};
  // Any type other than the two integer ones is described as a float. The size must lie between 1
  // and 4, since it picks the column: a float of size 3 becomes "float3" and a vector, an unsigned
  // integer of size 1 becomes "dword" and a scalar.
  const uint32_t row = type == ComponentType::kUInt32 ? 0 : type == ComponentType::kSInt32 ? 1 : 2;
  constexpr VariableType kTypes[] = {VariableType::kUInt, VariableType::kInt, VariableType::kFloat};
  return {kNames[row][size - 1], size == 1 ? VariableClass::kScalar : VariableClass::kVector,
          kTypes[row], static_cast<uint16_t>(size), static_cast<uint16_t>(elements)};
}

// The slice of an array counts as a coordinate: a 2D array takes three and a cube array four. Mip
// level and sample index are not included, because the callers pass them separately.
uint32_t CoordinateCount(ResourceDimension dimension) {
  switch (dimension) {
    case ResourceDimension::kBuffer:
    case ResourceDimension::kRawBuffer:
    case ResourceDimension::kTexture1D:
      return 1;
    case ResourceDimension::kTexture2D:
    case ResourceDimension::kTexture2DMs:
    case ResourceDimension::kTexture1DArray:
      return 2;
    case ResourceDimension::kTextureCubeArray:
      return 4;
    default:
      return 3;
  }
}

BindingDimension DescribeDimension(ResourceDimension dimension) {
  switch (dimension) {
    case ResourceDimension::kBuffer:
    case ResourceDimension::kRawBuffer:
      return BindingDimension::kBuffer;
    case ResourceDimension::kTexture2DArray:
      return BindingDimension::kTexture2DArray;
    case ResourceDimension::kTexture2DMs:
      return BindingDimension::kTexture2DMs;
    case ResourceDimension::kTexture3D:
      return BindingDimension::kTexture3D;
    case ResourceDimension::kTextureCube:
      return BindingDimension::kTextureCube;
    default:
      return BindingDimension::kTexture2D;
  }
}

}  // namespace

// Expressions.

Expression::Expression(ShaderWriter* writer, const Src& source, uint32_t size, int32_t temp)
    : writer_(writer), source_(source), size_(size), temp_(temp) {
  // A temp_ of -1 stands for a value that holds no register, such as an input or an immediate
  // value. For all others this is the claim that keeps NewTemp from handing out the register
  // again.
  if (temp_ >= 0) writer_->Keep(temp_);
}

// Goes through the main constructor so that the copy makes a claim of its own; its destructor will
// give one back.
Expression::Expression(const Expression& other)
    : Expression(other.writer_, other.source_, other.size_, other.temp_) {}

// Takes over the claim without changing the count. The -1 left behind keeps the destructor of the
// other expression from releasing a register that it no longer holds.
Expression::Expression(Expression&& other) noexcept
    : writer_(other.writer_),
      source_(other.source_),
      size_(other.size_),
      temp_(std::exchange(other.temp_, -1)) {}

// A Src taken from an expression carries no claim. It must be written into an instruction before
// the expression dies, since the next NewTemp may reuse the register.
Expression::~Expression() {
  if (temp_ >= 0) writer_->Release(temp_);
}

// Instructions have to take their operands from here and not from source_. Without MarkRead an
// input keeps an empty read mask, and WriteDeclarations then leaves it undeclared although the
// code reads it.
const Src& Expression::source() const {
  Require(source_.type != OperandType::kOutput, "An output cannot be read.");
  if (writer_) writer_->MarkRead(source_, size_);
  return source_;
}

uint32_t Expression::temp() const {
  // The operand is asked, not temp_: an array element with a computed index holds the register of
  // that index in temp_, while its own value lies in a constant buffer.
  Require(source_.type == OperandType::kTemp, "This value is in no temporary register.");
  return source_.index[0].immediate;
}

namespace {

// A value of one component stands for as many as are wanted.
Src Spread(const Expression& value, uint32_t size) {
  Require(value.size() == 1 || value.size() == size, "Values of different sizes in one operation.");
  return value.size() == 1 ? value.source().x() : value.source();
}

}  // namespace

// Immediate values have no writer, so the first computed operand supplies it and at least one is
// needed. The result is as wide as the widest operand: a value of three components times a scalar
// fills xyz, with the scalar repeated.
Expression Expression::Emit(Opcode opcode, std::initializer_list<const Expression*> operands) {
  ShaderWriter* writer = nullptr;
  uint32_t size = 1;
  for (const Expression* operand : operands) {
    if (!writer) writer = operand->writer_;
    size = std::max(size, operand->size_);
  }
  Require(writer, "An operation on immediate values alone.");

  const OpcodeInfo& info = GetOpcodeInfo(opcode);
  // The operands still hold their registers here, so the result cannot land in one of them.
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
      // C++ does not fix the order in which arguments are evaluated. Each call may therefore
      // contain one next() at most, and the operands before it are fetched into locals.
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
  // Remembers where the instruction starts and where the code ended after it. EmitSaturated and
  // AssignTemporary may change it in place until anything else is appended.
  writer->last_result_ = {start, writer->code_.size(), result.temp_, result.size_};
  return result;
}

// Unlike in Emit, the result has one component whatever the operands' size, and a scalar operand
// is refused instead of being repeated. The caller must pass the opcode that matches the size,
// because any other than kDp2 and kDp3 is written as a product of four components.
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

// Other holders may still want the unsaturated value, so this form leaves it alone and saturates
// in a move to a new register.
Expression Expression::EmitSaturated(const Expression& value) {
  ShaderWriter* writer = value.writer_;
  Require(writer, "An immediate value is saturated where it is written down.");
  Expression result = writer->NewTemp(value.size_);
  writer->assembler_.OpMov(Dest::R(result.temp(), LowComponents(value.size_)), value.source(),
                           Saturate::kYes);
  return result;
}

// The value is given up by its owner, so the instruction that made it can saturate by itself,
// which saves a move. IsLastResult makes sure that nobody else holds the register and that the
// instruction is still the newest.
Expression Expression::EmitSaturated(Expression&& value) {
  if (value.writer_ && value.writer_->IsLastResult(value)) {
    uint32_t& token = value.writer_->code_[value.writer_->last_result_.instruction];
    const auto opcode = static_cast<Opcode>(token & ::dxbc::kOpcodeMask);
    // The saturate bit is set on floating-point instructions alone; results of other classes take
    // the move below.
    if (GetOpcodeInfo(opcode).instruction_class == InstructionClass::kFloat) {
      token |= ::dxbc::kSaturateBit;
      return std::move(value);
    }
  }
  return EmitSaturated(static_cast<const Expression&>(value));
}

// Folds the components into one: for four of them x op y goes to a new register, then z and w are
// folded into that same register, three instructions in all. A single component comes back as it
// is, without code.
Expression Expression::EmitReduced(Opcode opcode, const Expression& value) {
  if (value.size_ == 1) return value;
  const Expression first = value.Select("x"), second = value.Select("y");
  Expression folded = Emit(opcode, {&first, &second});
  for (uint32_t i = 2; i < value.size_; ++i) {
    const Expression next(value.writer_, value.source_.Select(i), 1, value.temp_);
    // Both sources are marked as integers here, whatever the opcode, so only integer and bitwise
    // operations may be reduced this way.
    value.writer_->assembler_.EmitAluOp2Src(opcode, 0b11, Dest::R(folded.temp(), 0b0001),
                                            folded.source(), next.source());
    value.writer_->assembler_.CountClass(opcode);
  }
  return folded;
}

// Works in two passes. The first collects the immediate parts into one literal, each at its final
// position; the second moves each computed part into place. For a computed pair followed by 0 and
// 1, one move writes xy and another writes zw with the mask 0b1100.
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
        // Read through the swizzle, since an immediate value may have had its components selected
        // or reordered. Only the bits are copied, so pending signs must have been worked into them
        // by Folded.
        immediate.immediate[first + i] = part->source_.immediate[Swizzle(part->source_.swizzle)[i]];
        immediate_mask |= 1u << (first + i);
      }
    }
    first += part->size_;
  }
  // Parts that are all immediate need no register and no code; the result is again an immediate
  // value.
  if (!writer) return Expression(nullptr, immediate, size);

  Expression result = writer->NewTemp(size);
  first = 0;
  for (const Expression* part : parts) {
    if (part->writer_) {
      uint32_t swizzle = 0;
      // Position first + i reads component i of the part. A pair that starts at y is written with
      // the mask 0b0110, and there y reads its first and z its second component. Positions outside
      // the mask are not written, so their entries do not matter.
      for (uint32_t i = 0; i < part->size_; ++i) swizzle |= i << (2 * (first + i));
      writer->assembler_.OpMov(Dest::R(result.temp(), LowComponents(part->size_) << first),
                               part->source()(Swizzle(swizzle)));
    }
    first += part->size_;
  }
  if (immediate_mask) writer->assembler_.OpMov(Dest::R(result.temp(), immediate_mask), immediate);
  return result;
}

// One unsigned division yields both results. The one that is not wanted goes to the null
// destination, and its place in the pair is taken by an immediate zero that must not be mistaken
// for a result.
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
    // The swizzle repeats the last component in the positions beyond the size. Without this check,
    // z of a pair would quietly read y.
    Require(components.swizzle[i] < size_, "A component that the value does not have.");
  }
  // Adds no instruction: the selection is a new view of the same register and claims it as well,
  // so it stays valid after the whole value is gone.
  return Expression(writer_, source_(components.swizzle), components.size, temp_);
}

// Only sets a modifier on the operand, which the instruction that reads it will apply. IsUnshared
// refuses such values, because the register itself still holds the unmodified one.
Expression Expression::Negated() const {
  return Expression(writer_, -source_, size_, temp_);
}

Expression Expression::Absolute() const {
  return Expression(writer_, source_.Abs(), size_, temp_);
}

// Works the modifiers of an immediate float into its bits, the absolute value before the sign, so
// that both together give -|x|: -2.0 is 0xC0000000, becomes 0x40000000 and then 0xC0000000 again.
// Computed values pass unchanged.
Expression Expression::Folded(Expression value) {
  if (value.writer_) return value;
  Src& source = value.source_;
  for (uint32_t& bits : source.immediate) {
    if (source.abs) bits &= 0x7FFFFFFF;
    if (source.negate) bits ^= 0x80000000;
  }
  source.abs = source.negate = false;
  return value;
}

Expression Expression::AsBits() const {
  // Ends the rewriting of the newest instruction: a later saturation or assignment of the
  // reinterpreted value then adds a move of its own.
  if (writer_) writer_->last_result_.temp = -1;
  // What a modifier does depends on the type that an instruction reads, so a pending one is
  // carried out by a move before the type changes. An immediate value has to go through Folded
  // first, as Copied does not take it.
  if (!source_.abs && !source_.negate) return *this;
  return Copied();
}

// The move carries out swizzle and modifiers, so the copy is a plain value that starts at x and
// that only the caller holds.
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
    // Assigning a pair to zx sends its first component to z and its second to x: the mask is
    // 0b0101, and in the swizzle x reads component 1 and z reads component 0. The entries are
    // combined with OR, so a variable must not name a component twice.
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

// Saves the move where it can, by letting the newest instruction write straight into the variable.
// Since the value's temporary then never receives the result, the value must not be read
// afterwards.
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
  // The destination operand directly follows the opcode token. Temporaries and outputs are both
  // written as one token and one index, so the new operand covers the old one exactly and the
  // sources after it stay in place.
  uint32_t* dest = &writer_->code_[writer_->last_result_.instruction + 1];
  (source_.type == OperandType::kTemp ? Dest::R(temp(), mask)
                                      : Dest::O(source_.index[0].immediate, mask))
      .Write(dest);
  writer_->last_result_.temp = -1;
}

// The writer.

ShaderWriter::ShaderWriter(ProgramType type) : type_(type), assembler_(code_, statistics_) {
  Require(type != ProgramType::kHull && type != ProgramType::kDomain,
          "Shaders of patches are written with the assembler.");
}

// Takes the lowest register without a holder: with the counts 1, 0, 2 that is register 1. The list
// grows only if all are held, so its length is the largest number in use at one time, which
// WriteDeclarations declares.
Expression ShaderWriter::NewTemp(uint32_t size) {
  const auto free = std::ranges::find(temp_uses_, 0u);
  const auto temp = static_cast<int32_t>(free - temp_uses_.begin());
  // The index is worked out before this line, since push_back may invalidate the iterator. The
  // count starts at zero and the new Expression makes the first claim.
  if (free == temp_uses_.end()) temp_uses_.push_back(0);
  return Expression(this, Src::R(static_cast<uint32_t>(temp), ComponentsFrom(0, size)), size, temp);
}

bool ShaderWriter::IsUnshared(const Expression& value) const {
  // The type has to be tested first: inputs and immediate values have a temp_ of -1, which would
  // index outside the list.
  return value.source_.type == OperandType::kTemp &&
         temp_uses_[static_cast<size_t>(value.temp_)] == 1 && !value.source_.abs &&
         !value.source_.negate && value.source_.swizzle == ComponentsFrom(0, value.size_);
}

bool ShaderWriter::IsLastResult(const Expression& value) const {
  // The size matters too: x selected from a result of three components looks like a plain scalar
  // once the whole is gone, yet the instruction writes three. Comparing the end with the code's
  // length rules out results that were followed by other instructions.
  return IsUnshared(value) && last_result_.temp == value.temp_ &&
         last_result_.size == value.size_ && last_result_.end == code_.size();
}

Expression ShaderWriter::NewVariable(const Expression& value) {
  // A temporary without other holders becomes the variable itself. Otherwise a copy is made, so
  // that assigning to the variable later cannot change what the other holders see.
  if (IsUnshared(value)) return value;
  const Expression variable = NewTemp(value.size_);
  variable.Assign(value);
  return variable;
}

void ShaderWriter::MarkRead(const Src& source, uint32_t size) {
  const uint32_t mask = ReadComponents(source, size);
  if (source.type == OperandType::kInput) {
    // Inputs of geometry shaders have the vertex as first index and the register as last, the
    // others have the register alone.
    const uint32_t register_index = source.index[source.index_dimension - 1].immediate;
    for (Element& input : inputs_) {
      // Several inputs can share a register, so each takes only the bits of its own components.
      // With the masks 0b0011 and 0b0100 in one register, reading z marks the second alone.
      if (input.register_index == register_index) input.read_mask |= input.mask & mask;
    }
  }
  for (Element& input : thread_inputs_) {
    if (input.operand == source.type) input.read_mask |= mask;
  }
}

// Only vertex 0 records the input; further vertices look up the register of the input added last.
// All vertices of one semantic must therefore be asked for before the next semantic is added.
Expression ShaderWriter::AddInput(const Semantic& semantic, ComponentType type, uint32_t vertex) {
  if (!vertex) {
    const bool is_integer = type != ComponentType::kFloat32;
    const SystemValue value = SystemValueOf(semantic.name);
    uint32_t register_index = inputs_.empty() ? 0 : inputs_.back().register_index;
    // A first component other than zero packs the input into the register of the one before it.
    // Three components at x, followed by one with first component 3, share a register with the
    // masks 0b0111 and 0b1000.
    if (!inputs_.empty() && !semantic.first_component) ++register_index;
    inputs_.push_back({std::string(semantic.name), semantic.index, value, type,
                       semantic.interpolation.value_or(is_integer ? InterpolationMode::kConstant
                                                       : value == SystemValue::kPosition
                                                           ? InterpolationMode::kLinearNoPerspective
                                                           : InterpolationMode::kLinear),
                       OperandType::kInput, register_index,
                       LowComponents(semantic.size) << semantic.first_component});
  }
  const uint32_t register_index = inputs_.back().register_index;
  const Swizzle swizzle = ComponentsFrom(semantic.first_component, semantic.size);
  return Expression(this,
                    type_ == ProgramType::kGeometry ? Src::V(vertex, register_index, swizzle)
                                                    : Src::V(register_index, swizzle),
                    semantic.size);
}

Expression ShaderWriter::AddOutput(const Semantic& semantic, ComponentType type) {
  const OperandType operand =
      type_ == ProgramType::kPixel ? SpecialOutput(semantic.name) : OperandType::kOutput;
  // These have one component and are addressed by their type alone, hence no register number.
  if (operand != OperandType::kOutput) {
    outputs_.push_back({std::string(semantic.name), semantic.index, SystemValue::kUndefined, type,
                        InterpolationMode::kUndefined, operand, kNoRegister, 0b0001});
    return Expression(this, Src::Of(operand, 0u), 1);
  }
  uint32_t register_index = 0;
  SystemValue value = SystemValue::kUndefined;
  if (type_ == ProgramType::kPixel) {
    Require(semantic.name == "SV_Target", "An output that a pixel shader does not have.");
    // The number of the target is the register, whatever the order in which outputs are added. In
    // the other stages outputs follow one another and pack as inputs do.
    register_index = semantic.index;
  } else {
    value = SystemValueOf(semantic.name);
    if (!outputs_.empty()) {
      register_index = outputs_.back().register_index + (semantic.first_component ? 0 : 1);
    }
  }
  outputs_.push_back({std::string(semantic.name), semantic.index, value, type,
                      InterpolationMode::kUndefined, operand, register_index,
                      LowComponents(semantic.size) << semantic.first_component});
  Src source = Src::R(register_index, ComponentsFrom(semantic.first_component, semantic.size));
  // The operand names a place to write to. Its type makes Expression::source refuse to read it and
  // makes Assign choose an output register.
  source.type = OperandType::kOutput;
  return Expression(this, source, semantic.size);
}

UInt ShaderWriter::ThreadInput(OperandType type, uint32_t size) {
  // Asking again for the same input adds no second entry, and reads from all requests gather in
  // one mask. These inputs stay out of inputs_, so they are declared but do not appear in the
  // signature.
  if (std::ranges::find(thread_inputs_, type, &Element::operand) == thread_inputs_.end()) {
    thread_inputs_.push_back({{},
                              0,
                              SystemValue::kUndefined,
                              ComponentType::kUInt32,
                              InterpolationMode::kUndefined,
                              type,
                              0,
                              LowComponents(size)});
  }
  return UInt(Expression(this, Src::Of(type, ComponentsFrom(0, size)), size));
}

// A geometry shader needs this before Finish, which declares each input once for vertex_count_
// vertices. Adjacent vertices count as well: a line then has 4 and a triangle 6.
void ShaderWriter::SetPrimitives(::dxbc::GsInputPrimitive input, ::dxbc::PrimitiveTopology output,
                                 uint32_t max_vertex_count) {
  input_primitive_ = input;
  output_topology_ = output;
  max_vertex_count_ = max_vertex_count;
  switch (input) {
    case ::dxbc::GsInputPrimitive::kPoint:
      vertex_count_ = 1;
      break;
    case ::dxbc::GsInputPrimitive::kLine:
      vertex_count_ = 2;
      break;
    case ::dxbc::GsInputPrimitive::kTriangle:
      vertex_count_ = 3;
      break;
    case ::dxbc::GsInputPrimitive::kLineAdjacency:
      vertex_count_ = 4;
      break;
    case ::dxbc::GsInputPrimitive::kTriangleAdjacency:
      vertex_count_ = 6;
      break;
  }
}

void ShaderWriter::BeginIf(const Expression& condition) {
  Require(condition.writer_ && condition.size_ == 1, "A condition is one computed value.");
  assembler_.OpIf(When::kNonZero, condition.source());
}

void ShaderWriter::ReturnIf(const Bool& condition) {
  assembler_.OpRetC(When::kNonZero, condition.source());
}

void ShaderWriter::DiscardIf(const Bool& condition) {
  assembler_.OpDiscard(When::kNonZero, condition.source());
}

// Resources.

ConstantBuffer ShaderWriter::Constants(std::string_view name, uint32_t register_index) {
  buffers_.push_back({std::string(name), register_index, 0, false, {}});
  // The position in the list is the id by which instructions refer to the buffer, while the
  // register is where it is bound. Textures, samplers and writable views follow the same scheme,
  // so entries must not be removed or reordered.
  return ConstantBuffer(*this, static_cast<uint32_t>(buffers_.size() - 1));
}

Expression ShaderWriter::AddConstant(uint32_t buffer, std::optional<uint32_t> byte_offset,
                                     std::string_view name, ComponentType type, uint32_t size,
                                     uint32_t elements) {
  Buffer& owner = buffers_[buffer];
  // Each array element starts on a new 16-byte register and the last is not padded: four elements
  // of three components take 3 * 16 + 12 = 60 bytes. Zero elements mean that the constant is no
  // array.
  const uint32_t byte_size = elements ? (elements - 1) * 16 + size * 4 : size * 4;
  uint32_t start = byte_offset.value_or(owner.size);
  // Without a given offset a constant follows the previous end, unless it would cross a 16-byte
  // boundary. After 8 bytes a pair stays at 8, but three components would reach 20 and move to 16.
  // Arrays always start on a boundary, and given offsets are taken as they are.
  if (!byte_offset && (elements || start % 16 + byte_size > 16)) start = (start + 15) & ~15u;
  owner.size = std::max(owner.size, start + byte_size);
  // A constant without a name takes up space but is left out of the definitions.
  if (!name.empty()) {
    owner.constants.push_back(
        {std::string(name), start, byte_size, DescribeType(type, size, elements)});
  }
  return Expression(
      this, Src::CB(buffer, owner.register_index, start / 16, ComponentsFrom(start % 16 / 4, size)),
      size);
}

dxbc::Sampler ShaderWriter::Sampler(std::string_view name, uint32_t register_index) {
  samplers_.push_back({std::string(name),
                       BindingType::kSampler,
                       ResourceDimension::kUnknown,
                       register_index,
                       {},
                       0});
  return {static_cast<uint32_t>(samplers_.size() - 1), register_index};
}

uint32_t ShaderWriter::AddTexture(std::string_view name, ResourceDimension dimension,
                                  uint32_t register_index, ReturnType type, uint32_t components) {
  resources_.push_back(
      {std::string(name), BindingType::kTexture, dimension, register_index, type, components});
  return static_cast<uint32_t>(resources_.size() - 1);
}

uint32_t ShaderWriter::AddTypedUav(std::string_view name, ResourceDimension dimension,
                                   uint32_t register_index, ReturnType type, uint32_t components) {
  uavs_.push_back(
      {std::string(name), BindingType::kTypedUav, dimension, register_index, type, components});
  return static_cast<uint32_t>(uavs_.size() - 1);
}

RawBuffer ShaderWriter::ReadOnlyBytes(std::string_view name, uint32_t register_index) {
  resources_.push_back({std::string(name), BindingType::kRawBuffer, ResourceDimension::kRawBuffer,
                        register_index, ReturnType::kMixed, 1});
  return RawBuffer(*this, static_cast<uint32_t>(resources_.size() - 1), false);
}

RawBuffer ShaderWriter::WritableBytes(std::string_view name, uint32_t register_index) {
  uavs_.push_back({std::string(name), BindingType::kRawUav, ResourceDimension::kRawBuffer,
                   register_index, ReturnType::kMixed, 1});
  return RawBuffer(*this, static_cast<uint32_t>(uavs_.size() - 1), true);
}

// A known index is added to the register number here and costs no code: element 3 of an array at
// register 2 is register 5. A computed index becomes a register plus that number as a fixed
// offset.
Expression ShaderWriter::ArrayElement(const Src& first, uint32_t size, const Expression& index) {
  Src element = first;
  Index& last = element.index[element.index_dimension - 1];
  if (!index.writer_) {
    last.immediate += index.source_.immediate[Swizzle(index.source_.swizzle)[0]];
    return Expression(this, element, size);
  }
  if (element.type == OperandType::kConstantBuffer) {
    // The declaration of the buffer has to say that it is indexed by computed values, and this is
    // where that is found out.
    buffers_[element.index[0].immediate].is_dynamically_indexed = true;
  }
  const bool is_plain = index.source_.type == OperandType::kTemp;
  // The relative index is built from a temporary register, so one that lies in an input or a
  // constant buffer is moved there first.
  const Expression held = is_plain ? index : index.Copied();
  last = Index::Relative(held.temp(), Swizzle(held.source_.swizzle)[0], last.immediate);
  // The element claims the register of its index. Otherwise that register could be reused before
  // an instruction reads the element.
  return Expression(this, element, size, held.temp_);
}

Expression ShaderWriter::SampleTexture(uint32_t id, const dxbc::Sampler& sampler,
                                       const Expression& coordinates, const Expression& lod) {
  const View& view = resources_[id];
  const uint32_t count = CoordinateCount(view.dimension);
  Require(coordinates.size_ == count, "Coordinates for another kind of texture.");
  // The result is as wide as the components given for the texture. Sampling does not set
  // last_result_, so saturating or assigning the result takes a move.
  Expression result = NewTemp(view.components);
  assembler_.OpSampleL(Dest::R(result.temp(), LowComponents(view.components)), coordinates.source(),
                       count, Src::T(id, view.register_index),
                       Src::S(sampler.id, sampler.register_index), lod.source());
  return result;
}

Expression ShaderWriter::SampleTexture(uint32_t id, const dxbc::Sampler& sampler,
                                       const Expression& coordinates, const Expression& x_gradient,
                                       const Expression& y_gradient) {
  const View& view = resources_[id];
  const uint32_t count = CoordinateCount(view.dimension);
  Require(coordinates.size_ == count, "Coordinates for another kind of texture.");
  Expression result = NewTemp(view.components);
  assembler_.OpSampleD(Dest::R(result.temp(), LowComponents(view.components)), coordinates.source(),
                       count, Src::T(id, view.register_index),
                       Src::S(sampler.id, sampler.register_index), x_gradient.source(),
                       y_gradient.source(), x_gradient.size_);
  return result;
}

// There are three ways: multisampled textures take a sample index and no mip level, buffers take
// neither, and all others need mip to be given. The sample is checked first, so mip is ignored
// where both are present.
Expression ShaderWriter::LoadTexture(uint32_t id, const Expression& coordinates,
                                     const Expression* mip, const Expression* sample) {
  const View& view = resources_[id];
  const uint32_t count = CoordinateCount(view.dimension);
  Require(coordinates.size_ == count, "Coordinates for another kind of texture.");
  const Src resource = Src::T(id, view.register_index);
  const uint32_t mask = LowComponents(view.components);
  if (sample) {
    Expression result = NewTemp(view.components);
    assembler_.OpLdMS(Dest::R(result.temp(), mask), coordinates.source(), count, resource,
                      sample->source());
    return result;
  }
  if (view.dimension == ResourceDimension::kBuffer) {
    Expression result = NewTemp(view.components);
    assembler_.OpLd(Dest::R(result.temp(), mask), coordinates.source(), 1, resource);
    return result;
  }
  // The mip level is the fourth component of the address.
  const Expression zeros(nullptr, Src::L(0u), 3 - count);
  const Expression address = count == 3 ? Expression::EmitJoined({&coordinates, mip})
                                        : Expression::EmitJoined({&coordinates, &zeros, mip});
  Expression result = NewTemp(view.components);
  assembler_.OpLd(Dest::R(result.temp(), mask), address.source(), 4, resource);
  return result;
}

Expression ShaderWriter::LoadUav(uint32_t id, const Expression& element) {
  const View& view = uavs_[id];
  Expression result = NewTemp(view.components);
  assembler_.OpLdUAVTyped(Dest::R(result.temp(), LowComponents(view.components)), element.source(),
                          CoordinateCount(view.dimension), Src::U(id, view.register_index));
  return result;
}

void ShaderWriter::StoreUav(uint32_t id, const Expression& element, const Expression& value) {
  const View& view = uavs_[id];
  Require(value.size_ == view.components, "A value of another size than the buffer's elements.");
  // Pending modifiers are carried out first, so that the store finds the final bits in the
  // register.
  const Expression bits = value.AsBits();
  assembler_.OpStoreUAVTyped(Dest::U(id, view.register_index), element.source(),
                             CoordinateCount(view.dimension),
                             bits.source()(ComponentsFrom(0, value.size_)));
}

UInt RawBuffer::Load(const UInt& byte_address, uint32_t words) const {
  // Textures and writable views are numbered in separate lists, so the id means nothing without
  // is_writable_.
  const auto& view = is_writable_ ? writer_.uavs_[id_] : writer_.resources_[id_];
  Expression result = writer_.NewTemp(words);
  writer_.assembler_.OpLdRaw(
      Dest::R(result.temp(), LowComponents(words)), byte_address.source(),
      is_writable_ ? Src::U(id_, view.register_index) : Src::T(id_, view.register_index));
  return UInt(std::move(result));
}

void RawBuffer::Store(const UInt& byte_address, const UInt& value) const {
  Require(is_writable_, "A store to a buffer that can only be read.");
  writer_.assembler_.OpStoreRaw(
      Dest::U(id_, writer_.uavs_[id_].register_index, LowComponents(value.size())),
      byte_address.source(), value.source());
}

// The container.

void ShaderWriter::WriteDeclarations(Assembler& assembler) {
  assembler.OpDclGlobalFlags(::dxbc::kGlobalFlagAllResourcesBound);
  if (!table_.empty()) assembler.DclImmediateConstantBuffer(table_);
  const auto range = [](OperandType type, size_t id, uint32_t register_index) {
    // Each entry covers a single register, so the lower and the upper bound are equal.
    return Src::Range(type, static_cast<uint32_t>(id), register_index, register_index);
  };
  for (size_t i = 0; i < buffers_.size(); ++i) {
    assembler.OpDclConstantBuffer(
        range(OperandType::kConstantBuffer, i, buffers_[i].register_index),
        (buffers_[i].size + 15) / 16, 0, buffers_[i].is_dynamically_indexed);
  }
  for (size_t i = 0; i < samplers_.size(); ++i) {
    assembler.OpDclSampler(range(OperandType::kSampler, i, samplers_[i].register_index));
  }
  for (size_t i = 0; i < resources_.size(); ++i) {
    const View& view = resources_[i];
    const Src operand = range(OperandType::kResource, i, view.register_index);
    if (view.type == BindingType::kRawBuffer) {
      assembler.OpDclResourceRaw(operand);
    } else {
      assembler.OpDclResource(view.dimension, operand, ReturnTypeToken(view.return_type));
    }
  }
  for (size_t i = 0; i < uavs_.size(); ++i) {
    const View& view = uavs_[i];
    const Src operand = range(OperandType::kUnorderedAccessView, i, view.register_index);
    if (view.type == BindingType::kRawUav) {
      assembler.OpDclUnorderedAccessViewRaw(0, operand);
    } else {
      assembler.OpDclUnorderedAccessViewTyped(view.dimension, 0, operand,
                                              ReturnTypeToken(view.return_type));
    }
  }

  for (const Element& input : thread_inputs_) {
    if (input.read_mask) assembler.OpDclInput(Dest::Of(input.operand, input.read_mask));
  }
  for (const Element& input : inputs_) {
    // An input that is never read gets no declaration, but it stays in the signature with an empty
    // read mask, so the layout shared with the stage before does not change.
    if (!input.read_mask) continue;
    const SystemValue value = input.system_value;
    if (type_ == ProgramType::kGeometry) {
      // The input is declared for all vertices of the primitive at once, with the vertex count as
      // its first dimension.
      const Dest dest = Dest::V(vertex_count_, input.register_index, input.read_mask);
      if (value == SystemValue::kPosition) {
        assembler.OpDclInputSIV(dest, value);
      } else {
        assembler.OpDclInput(dest);
      }
      continue;
    }
    const Dest dest = Dest::V(input.register_index, input.read_mask);
    if (type_ == ProgramType::kPixel) {
      if (IsGenerated(value)) {
        assembler.OpDclInputPSSGV(dest, value);
      } else if (value != SystemValue::kUndefined) {
        assembler.OpDclInputPSSIV(input.interpolation, dest, value);
      } else {
        assembler.OpDclInputPS(input.interpolation, dest);
      }
    } else if (IsGenerated(value)) {
      assembler.OpDclInputSGV(dest, value);
    } else {
      assembler.OpDclInput(dest);
    }
  }

  // A function because the place differs: geometry shaders declare their outputs after the stream
  // and the topology, the other stages before the temporaries.
  const auto declare_outputs = [&] {
    for (const Element& output : outputs_) {
      const Dest dest = output.operand == OperandType::kOutput
                            ? Dest::O(output.register_index, output.mask)
                            : Dest::Of(output.operand);
      if (output.system_value == SystemValue::kUndefined) {
        assembler.OpDclOutput(dest);
      } else {
        assembler.OpDclOutputSIV(dest, output.system_value);
      }
    }
  };
  if (type_ != ProgramType::kGeometry) declare_outputs();
  if (!temp_uses_.empty()) assembler.OpDclTemps(static_cast<uint32_t>(temp_uses_.size()));
  if (type_ == ProgramType::kCompute) {
    assembler.OpDclThreadGroup(thread_group_[0], thread_group_[1], thread_group_[2]);
  }
  if (type_ == ProgramType::kGeometry) {
    assembler.OpDclGsInputPrimitive(input_primitive_);
    assembler.OpDclStream(Dest::Stream(0));
    assembler.OpDclGsOutputTopology(output_topology_);
    declare_outputs();
    assembler.OpDclMaxOutputVertexCount(max_vertex_count_);
  }
}

void ShaderWriter::WriteDefinitions(std::vector<uint32_t>& words) {
  ResourceDefinitionWriter writer(words, type_,
                                  kCompiledForStrictFloats | kCompiledForAllResourcesBound);
  std::vector<TypeDescription> types;
  std::vector<VariableDescription> variables;
  std::vector<ConstantBufferDescription> buffers;
  for (const Buffer& buffer : buffers_) {
    buffers.push_back({buffer.name, static_cast<uint32_t>(buffer.constants.size()),
                       static_cast<uint32_t>(variables.size()), (buffer.size + 15) & ~15u});
    for (const Constant& constant : buffer.constants) {
      // Constants of equal type share one description. If none is found, the distance to the end
      // is the index that the new type gets below, so it is taken before push_back can invalidate
      // the iterator.
      const auto type = std::ranges::find(types, constant.type);
      variables.push_back({constant.name, constant.start, constant.size, true,
                           static_cast<uint32_t>(type - types.begin())});
      if (type == types.end()) types.push_back(constant.type);
    }
  }

  std::vector<BindingDescription> bindings;
  for (const std::vector<View>* views : {&samplers_, &resources_, &uavs_}) {
    for (size_t i = 0; i < views->size(); ++i) {
      const View& view = (*views)[i];
      BindingDescription& binding = bindings.emplace_back();
      binding = {.name = view.name,
                 .type = view.type,
                 .bind_point = view.register_index,
                 .id = static_cast<uint32_t>(i)};
      if (view.type == BindingType::kSampler) continue;
      binding.return_type = static_cast<uint32_t>(view.return_type);
      binding.dimension = DescribeDimension(view.dimension);
      if (view.dimension == ResourceDimension::kRawBuffer) continue;
      binding.sample_count = view.dimension == ResourceDimension::kTexture2DMs ? 0 : 0xFFFFFFFF;
      binding.flags = BindingComponents(view.components);
    }
  }
  for (size_t i = 0; i < buffers_.size(); ++i) {
    bindings.push_back({.name = buffers_[i].name,
                        .bind_point = buffers_[i].register_index,
                        .flags = kBindingUserPacked,
                        .id = static_cast<uint32_t>(i)});
  }

  // Variables refer to types by index and buffers to variables, so the three tables belong
  // together and are left out together.
  if (!buffers.empty()) {
    writer.Types(types);
    writer.Variables(variables);
    writer.ConstantBuffers(buffers);
  }
  if (!bindings.empty()) writer.Bindings(bindings);
}

void ShaderWriter::WriteSignatureOf(std::vector<uint32_t>& words,
                                    const std::vector<Element>& elements, bool is_input) {
  std::vector<SignatureElement> signature;
  for (const Element& element : elements) {
    signature.push_back({element.name, element.semantic_index, element.system_value,
                         element.component_type, element.register_index, element.mask,
                         is_input ? element.read_mask : element.mask ^ 0b1111});
  }
  WriteSignature(words, signature, !is_input && type_ == ProgramType::kGeometry);
}

std::vector<uint8_t> ShaderWriter::Finish() {
  // Appends to code_, so Finish may be called only once for a writer.
  assembler_.OpRet();

  uint64_t features = 0;
  // Writable views in stages other than pixel and compute shaders, and the stencil reference as an
  // output, are optional features that the container must announce.
  if (!uavs_.empty() && type_ != ProgramType::kPixel && type_ != ProgramType::kCompute) {
    features |= ::dxbc::kFeatureUavsAtEveryStage;
  }
  if (std::ranges::find(outputs_, OperandType::kOutputStencilRef, &Element::operand) !=
      outputs_.end()) {
    features |= ::dxbc::kFeatureStencilRef;
  }

  std::vector<uint32_t> words;
  // The count has to match the chunks written below: definitions, two signatures, code and
  // statistics, and a sixth for the features if there are any.
  ContainerWriter container(words, features ? 6 : 5);
  container.BeginChunk(kChunkResourceDefinitions);
  WriteDefinitions(words);
  container.EndChunk();
  container.BeginChunk(kChunkInputSignature);
  WriteSignatureOf(words, inputs_, true);
  container.EndChunk();
  container.BeginChunk(type_ == ProgramType::kGeometry ? kChunkOutputSignatureWithStreams
                                                       : kChunkOutputSignature);
  WriteSignatureOf(words, outputs_, false);
  container.EndChunk();
  container.BeginChunk(kChunkCode);
  const size_t code_start = BeginCode(words, type_);
  // A second assembler writes the declarations straight into the container, ahead of the code that
  // was collected before them. It shares statistics_, so both parts are counted together.
  Assembler declarations(words, statistics_);
  WriteDeclarations(declarations);
  words.insert(words.end(), code_.begin(), code_.end());
  EndCode(words, code_start);
  container.EndChunk();
  if (features) {
    const uint32_t feature_words[] = {static_cast<uint32_t>(features),
                                      static_cast<uint32_t>(features >> 32)};
    container.Chunk(kChunkFeatures, feature_words);
  }
  // Comes after the code chunk, since the declarations are still written with these statistics
  // there.
  container.Chunk(kChunkStatistics, statistics_.words());
  container.Finish();

  std::vector<uint8_t> bytes(words.size() * 4);
  std::memcpy(bytes.data(), words.data(), bytes.size());
  return bytes;
}

}  // namespace orvane::graphics::dxbc
