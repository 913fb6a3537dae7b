/*
 * Builds a shader instruction by instruction while the caller evaluates expressions. Operations
 * append tokens to code_ at once, while inputs, outputs, buffers and views gather in interface_
 * and are indexed from there by id. An Expression names an operand and, where a temporary register
 * is involved, counts its use in temp_uses_, so that NewTemp can hand out registers again. Reading
 * an operand goes through MarkRead, which records the input components that are used. Finish must
 * come last and once: it closes the code, completes interface_ and lets WriteShader turn both into
 * the bytes of the shader.
 */
#include <orvane/dxbc/shader_writer.h>

#include <algorithm>
#include <cstring>

#include "shader_writer_support.h"

namespace orvane::graphics::dxbc {
namespace {

// Follows the first size positions of the swizzle only, since the others do not belong to the
// value. Positions z and x with size 2 give bits 2 and 0, that is 0b0101.
uint32_t ReadComponents(const Src& source, uint32_t size) {
  uint32_t mask = 0;
  for (uint32_t i = 0; i < size; ++i) mask |= 1u << Swizzle(source.swizzle)[i];
  return mask;
}

struct SystemName {
  std::string_view name;
  SystemValue value;
};
// Names are compared exactly, case included. SV_Target and the depth, coverage and stencil outputs
// are absent because AddOutput handles them for pixel shaders before it would look here.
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

// A name without the prefix is an ordinary semantic and gives kUndefined, but a prefixed name that
// the table lacks fails instead of passing as an ordinary one.
SystemValue SystemValueOf(std::string_view name) {
  if (!name.starts_with("SV_")) return SystemValue::kUndefined;
  const auto* known = std::ranges::find(kSystemNames, name, &SystemName::name);
  Require(known != std::end(kSystemNames), "A system value without a meaning here.");
  return known->value;
}

// Outputs of pixel shaders that lie in no register.
OperandType SpecialOutput(std::string_view name) {
  // kNull is the answer for every other name, SV_Target included, and tells AddOutput that the
  // output lies in a register.
  return name == "SV_Depth"            ? OperandType::kOutputDepth
         : name == "SV_DepthLessEqual" ? OperandType::kOutputDepthLessEqual
         : name == "SV_Coverage"       ? OperandType::kOutputCoverageMask
         : name == "SV_StencilRef"     ? OperandType::kOutputStencilRef
                                       : OperandType::kNull;
}

VariableType VariableTypeOf(ComponentType type) {
  return type == ComponentType::kUInt32   ? VariableType::kUInt
         : type == ComponentType::kSInt32 ? VariableType::kInt
                                          : VariableType::kFloat;
}

// The slice of an array counts as a coordinate: a 1D array takes x and slice, a cube array a
// direction of three and the slice. The default covers 3D textures, cubes and 2D arrays. Mip
// levels and sample indices are not counted; LoadTexture takes them separately.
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

}  // namespace

ShaderWriter::ShaderWriter(ProgramType type)
    : interface_{.type = type}, assembler_(code_, statistics_) {
  Require(type != ProgramType::kHull && type != ProgramType::kDomain,
          "Shaders of patches are written with the assembler.");
}

// Takes the lowest register whose use count is 0 and grows the list only if there is none: counts
// of 1, 0, 2 give register 1. The count itself rises when the Expression is constructed, so two
// calls whose results are both alive get different registers.
Expression ShaderWriter::NewTemp(uint32_t size) {
  const auto free = std::ranges::find(temp_uses_, 0u);
  // The index is computed before push_back, which may move the elements and leave the iterator
  // dangling.
  const auto temp = static_cast<int32_t>(free - temp_uses_.begin());
  if (free == temp_uses_.end()) temp_uses_.push_back(0);
  return Expression(this, Src::R(static_cast<uint32_t>(temp), ComponentsFrom(0, size)), size, temp);
}

// True if this expression is the sole holder of its register and reads it plainly from x on. The
// operand type is tested first because an array element with a relative index also carries a
// temp_, the register of its index, and is not itself a temporary.
bool ShaderWriter::IsUnshared(const Expression& value) const {
  return value.source_.type == OperandType::kTemp &&
         temp_uses_[static_cast<size_t>(value.temp_)] == 1 && !value.source_.abs &&
         !value.source_.negate && value.source_.swizzle == ComponentsFrom(0, value.size_);
}

// The comparison with code_.size() fails as soon as another instruction follows, so callers may
// change the tokens of the last instruction knowing that nothing has yet used its result.
bool ShaderWriter::IsLastResult(const Expression& value) const {
  return IsUnshared(value) && last_result_.temp == value.temp_ &&
         last_result_.size == value.size_ && last_result_.end == code_.size();
}

// A value that nobody else holds gives its register to the variable without an instruction.
// Otherwise a copy is needed, or a later assignment to the variable would also change the
// expressions that share the register.
Expression ShaderWriter::NewVariable(const Expression& value) {
  if (IsUnshared(value)) return value;
  const Expression variable = NewTemp(value.size_);
  variable.Assign(value);
  return variable;
}

// Expression::source() calls this for each operand it gives out. The masks decide later which
// inputs are declared, so an operand used without it could read an undeclared register.
void ShaderWriter::MarkRead(const Src& source, uint32_t size) {
  const uint32_t mask = ReadComponents(source, size);
  if (source.type == OperandType::kInput) {
    // The register is the last index: geometry shaders address inputs by vertex and register, the
    // other stages by register alone.
    const uint32_t register_index = source.index[source.index_dimension - 1].immediate;
    for (Element& input : interface_.inputs) {
      // Several inputs may share a register, so each takes only the bits that lie in its own mask.
      if (input.register_index == register_index) input.read_mask |= input.mask & mask;
    }
  }
  for (Element& input : thread_inputs_) {
    if (input.special == source.type) input.read_mask |= mask;
  }
}

// Only vertex 0 declares the input. Other vertices refer to the element added last, so their calls
// must directly follow the one for vertex 0, before another input is added.
Expression ShaderWriter::AddInput(const Semantic& semantic, ComponentType type, uint32_t vertex) {
  if (!vertex) {
    const bool is_integer = type != ComponentType::kFloat32;
    const SystemValue value = SystemValueOf(semantic.name);
    uint32_t register_index =
        interface_.inputs.empty() ? 0 : interface_.inputs.back().register_index;
    // An input that starts at component 0 opens a new register, and one that starts later shares
    // the last. Two components at 0 and then two at 2 lie in one register with masks 0b0011 and
    // 0b1100.
    if (!interface_.inputs.empty() && !semantic.first_component) ++register_index;
    // Integers cannot be interpolated, so they default to constant. An explicit mode in the
    // semantic takes precedence over all of these defaults.
    const InterpolationMode usual = is_integer ? InterpolationMode::kConstant
                                    : value == SystemValue::kPosition
                                        ? InterpolationMode::kLinearNoPerspective
                                        : InterpolationMode::kLinear;
    interface_.inputs.push_back({.name = std::string(semantic.name),
                                 .semantic_index = semantic.index,
                                 .system_value = value,
                                 .component_type = type,
                                 .register_index = register_index,
                                 .mask = LowComponents(semantic.size) << semantic.first_component,
                                 .interpolation = semantic.interpolation.value_or(usual)});
  }
  const uint32_t register_index = interface_.inputs.back().register_index;
  const Swizzle swizzle = ComponentsFrom(semantic.first_component, semantic.size);
  return Expression(this,
                    interface_.type == ProgramType::kGeometry
                        ? Src::V(vertex, register_index, swizzle)
                        : Src::V(register_index, swizzle),
                    semantic.size);
}

// The returned expression can only be assigned to, since source() refuses operands of type
// kOutput. Registers are packed in the order of the calls, as for inputs, except in pixel shaders.
Expression ShaderWriter::AddOutput(const Semantic& semantic, ComponentType type) {
  const OperandType special =
      interface_.type == ProgramType::kPixel ? SpecialOutput(semantic.name) : OperandType::kNull;
  // These outputs are single values named by their operand type, so they get kNoRegister and do
  // not take part in the numbering.
  if (special != OperandType::kNull) {
    interface_.outputs.push_back({.name = std::string(semantic.name),
                                  .semantic_index = semantic.index,
                                  .component_type = type,
                                  .register_index = kNoRegister,
                                  .mask = 0b0001,
                                  .special = special});
    return Expression(this, Src::Of(special, 0u), 1);
  }
  uint32_t register_index = 0;
  SystemValue value = SystemValue::kUndefined;
  if (interface_.type == ProgramType::kPixel) {
    Require(semantic.name == "SV_Target", "An output that a pixel shader does not have.");
    // The semantic index is the render target and therefore the register: index 3 writes o3,
    // whatever was declared before it.
    register_index = semantic.index;
  } else {
    value = SystemValueOf(semantic.name);
    if (!interface_.outputs.empty()) {
      register_index =
          interface_.outputs.back().register_index + (semantic.first_component ? 0 : 1);
    }
  }
  interface_.outputs.push_back({.name = std::string(semantic.name),
                                .semantic_index = semantic.index,
                                .system_value = value,
                                .component_type = type,
                                .register_index = register_index,
                                .mask = LowComponents(semantic.size) << semantic.first_component});
  // Src::R supplies the index and swizzle, and the type is then changed to an output. Assign reads
  // the register and the target components back from this operand.
  Src source = Src::R(register_index, ComponentsFrom(semantic.first_component, semantic.size));
  source.type = OperandType::kOutput;
  return Expression(this, source, semantic.size);
}

// Repeated calls for one type share a single element, so the components read through any of them
// gather in one read_mask.
UInt ShaderWriter::ThreadInput(OperandType type, uint32_t size) {
  if (std::ranges::find(thread_inputs_, type, &Element::special) == thread_inputs_.end()) {
    thread_inputs_.push_back({.mask = LowComponents(size), .special = type});
  }
  return UInt(Expression(this, Src::Of(type, ComponentsFrom(0, size)), size));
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
  // The id is the position in interface_.buffers, which AddConstant and ArrayElement use as an
  // index, so buffers must keep their order once added. Samplers follow the same scheme.
  const auto id = static_cast<uint32_t>(interface_.buffers.size());
  interface_.buffers.push_back(
      {.name = std::string(name), .id = id, .register_index = register_index});
  return ConstantBuffer(*this, id);
}

// Without a byte offset the constant goes after what the buffer already holds. An empty name
// reserves the space and yields the operand but lists no constant in the interface.
Expression ShaderWriter::AddConstant(uint32_t buffer, std::optional<uint32_t> byte_offset,
                                     std::string_view name, ComponentType type, uint32_t size,
                                     uint32_t elements) {
  ShaderInterface::Buffer& owner = interface_.buffers[buffer];
  // Array elements start 16 bytes apart, but the last one takes only its own size: three elements
  // of two components need 2 * 16 + 8 = 40 bytes.
  const uint32_t byte_size = elements ? (elements - 1) * 16 + size * 4 : size * 4;
  uint32_t start = byte_offset.value_or(owner.size);
  // A constant may not straddle a 16-byte register, and arrays start on one. After 12 bytes, one
  // component still fits at 12, while two would end at 20 and so move to 16. Explicit offsets are
  // taken as they are.
  if (!byte_offset && (elements || start % 16 + byte_size > 16)) start = (start + 15) & ~15u;
  // An explicit offset may lie before the end of the buffer, so the size must not shrink to it.
  owner.size = std::max(owner.size, start + byte_size);
  if (!name.empty()) {
    owner.constants.push_back(
        {std::string(name), start, byte_size,
         interface_.FindOrAddType(DescribeType(VariableTypeOf(type), size, elements))});
  }
  // Byte 24 becomes register 1, component z: 24 / 16 = 1 and 24 % 16 / 4 = 2.
  return Expression(
      this, Src::CB(buffer, owner.register_index, start / 16, ComponentsFrom(start % 16 / 4, size)),
      size);
}

dxbc::Sampler ShaderWriter::Sampler(std::string_view name, uint32_t register_index) {
  const auto id = static_cast<uint32_t>(interface_.samplers.size());
  interface_.samplers.push_back(
      {.name = std::string(name), .register_index = register_index, .id = id});
  return {id, register_index};
}

// The first index of the operand that AddResource returns is the id, by which the sampling and
// loading methods find the view again.
uint32_t ShaderWriter::AddTexture(std::string_view name, ResourceDimension dimension,
                                  uint32_t register_index, ReturnType type, uint32_t components) {
  return interface_.AddResource({std::string(name), register_index, dimension, type, components})
      .index[0]
      .immediate;
}

uint32_t ShaderWriter::AddUav(std::string_view name, ResourceDimension dimension,
                              uint32_t register_index, ReturnType type, uint32_t components) {
  return interface_.AddUav({std::string(name), register_index, dimension, type, components})
      .index[0]
      .immediate;
}

RawBuffer ShaderWriter::ReadOnlyBytes(std::string_view name, uint32_t register_index) {
  return RawBuffer(
      *this, AddTexture(name, ResourceDimension::kRawBuffer, register_index, ReturnType::kMixed, 1),
      false);
}

RawBuffer ShaderWriter::WritableBytes(std::string_view name, uint32_t register_index) {
  return RawBuffer(
      *this, AddUav(name, ResourceDimension::kRawBuffer, register_index, ReturnType::kMixed, 1),
      true);
}

// Counts in whole registers from the first element. An immediate index is added to the operand
// right here and costs no instruction.
Expression ShaderWriter::ArrayElement(const Src& first, uint32_t size, const Expression& index) {
  Src element = first;
  Index& last = element.index[element.index_dimension - 1];
  if (!index.writer_) {
    last.immediate += index.source_.immediate[Swizzle(index.source_.swizzle)[0]];
    return Expression(this, element, size);
  }
  // The flag must be set before the shader is written, because the buffer's declaration states how
  // it is accessed.
  if (element.type == OperandType::kConstantBuffer) {
    interface_.buffers[element.index[0].immediate].is_dynamically_indexed = true;
  }
  // A relative index has to come from a temporary register, so an input or a constant is first
  // moved into one.
  const bool is_plain = index.source_.type == OperandType::kTemp;
  const Expression held = is_plain ? index : index.Copied();
  // The old immediate stays as the fixed part of the address: an array from register 4 on, indexed
  // by r1.x, reads register r1.x + 4.
  last = Index::Relative(held.temp(), Swizzle(held.source_.swizzle)[0], last.immediate);
  // Handing over the index's temp_ keeps that register taken as long as the element exists.
  // Otherwise NewTemp could reuse it before the element is read.
  return Expression(this, element, size, held.temp_);
}

Expression ShaderWriter::SampleTexture(uint32_t id, const dxbc::Sampler& sampler,
                                       const Expression& coordinates, const Expression& lod) {
  const View& view = interface_.resources[id];
  const uint32_t count = CoordinateCount(view.dimension);
  Require(coordinates.size_ == count, "Coordinates for another kind of texture.");
  Expression result = NewTemp(view.components);
  assembler_.OpSampleL(Dest::R(result.temp(), LowComponents(view.components)), coordinates.source(),
                       count, Src::T(id, view.register_index),
                       Src::S(sampler.id, sampler.register_index), lod.source());
  return result;
}

Expression ShaderWriter::SampleTexture(uint32_t id, const dxbc::Sampler& sampler,
                                       const Expression& coordinates, const Expression& x_gradient,
                                       const Expression& y_gradient) {
  const View& view = interface_.resources[id];
  const uint32_t count = CoordinateCount(view.dimension);
  Require(coordinates.size_ == count, "Coordinates for another kind of texture.");
  Expression result = NewTemp(view.components);
  // The gradients' own size is passed along because they have no slice, so for an array texture it
  // is smaller than the number of coordinates.
  assembler_.OpSampleD(Dest::R(result.temp(), LowComponents(view.components)), coordinates.source(),
                       count, Src::T(id, view.register_index),
                       Src::S(sampler.id, sampler.register_index), x_gradient.source(),
                       y_gradient.source(), x_gradient.size_);
  return result;
}

// A sample index selects the multisample load, and typed buffers are loaded without a mip level.
// In the remaining case mip is dereferenced and must not be null.
Expression ShaderWriter::LoadTexture(uint32_t id, const Expression& coordinates,
                                     const Expression* mip, const Expression* sample) {
  const View& view = interface_.resources[id];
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
  // Zeros fill the gap between coordinates and mip level: a 2D texture is addressed with x, y, 0,
  // mip and a 1D texture with x, 0, 0, mip.
  const Expression address = count == 3 ? Expression::EmitJoined({&coordinates, mip})
                                        : Expression::EmitJoined({&coordinates, &zeros, mip});
  Expression result = NewTemp(view.components);
  assembler_.OpLd(Dest::R(result.temp(), mask), address.source(), 4, resource);
  return result;
}

Expression ShaderWriter::LoadUav(uint32_t id, const Expression& element) {
  const View& view = interface_.uavs[id];
  Expression result = NewTemp(view.components);
  assembler_.OpLdUAVTyped(Dest::R(result.temp(), LowComponents(view.components)), element.source(),
                          CoordinateCount(view.dimension), Src::U(id, view.register_index));
  return result;
}

void ShaderWriter::StoreUav(uint32_t id, const Expression& element, const Expression& value) {
  const View& view = interface_.uavs[id];
  Require(value.size_ == view.components, "A value of another size than the buffer's elements.");
  // The store writes bits as they are, so a pending negation or absolute value is first carried
  // out by a move.
  const Expression bits = value.AsBits();
  assembler_.OpStoreUAVTyped(Dest::U(id, view.register_index), element.source(),
                             CoordinateCount(view.dimension),
                             bits.source()(ComponentsFrom(0, value.size_)));
}

UInt RawBuffer::Load(const UInt& byte_address, uint32_t words) const {
  // Ids are counted separately for resources and UAVs, so is_writable_ must choose the list before
  // id_ means anything.
  const auto& view =
      is_writable_ ? writer_.interface_.uavs[id_] : writer_.interface_.resources[id_];
  Expression result = writer_.NewTemp(words);
  writer_.assembler_.OpLdRaw(
      Dest::R(result.temp(), LowComponents(words)), byte_address.source(),
      is_writable_ ? Src::U(id_, view.register_index) : Src::T(id_, view.register_index));
  return UInt(std::move(result));
}

void RawBuffer::Store(const UInt& byte_address, const UInt& value) const {
  Require(is_writable_, "A store to a buffer that can only be read.");
  // The write mask follows from the size of the value: three components store three consecutive
  // words from the byte address on.
  writer_.assembler_.OpStoreRaw(
      Dest::U(id_, writer_.interface_.uavs[id_].register_index, LowComponents(value.size())),
      byte_address.source(), value.source());
}

// A second call would append another return and insert the thread inputs again, so the writer is
// spent afterwards.
std::vector<uint8_t> ShaderWriter::Finish() {
  assembler_.OpRet();
  // Thread inputs are kept apart until now because AddInput derives the next register from the
  // last element of interface_.inputs, and they have no register.
  interface_.inputs.insert(interface_.inputs.begin(), thread_inputs_.begin(), thread_inputs_.end());
  // The list grows only when all its registers are in use, so its size is the number of registers
  // to declare, not the number of values made.
  interface_.temp_count = static_cast<uint32_t>(temp_uses_.size());
  std::vector<uint32_t> words;
  WriteShader(words, interface_, code_, statistics_);
  std::vector<uint8_t> bytes(words.size() * 4);
  std::memcpy(bytes.data(), words.data(), bytes.size());
  return bytes;
}

}  // namespace orvane::graphics::dxbc
