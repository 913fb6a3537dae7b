#include <orvane/dxbc/shader_writer.h>

#include <algorithm>

#include "shader_writer_support.h"

namespace orvane::graphics::dxbc {
namespace {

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
  if (!name.starts_with("SV_")) return SystemValue::kUndefined;
  const auto* known = std::ranges::find(kSystemNames, name, &SystemName::name);
  Require(known != std::end(kSystemNames), "A system value without a meaning here.");
  return known->value;
}

// Outputs of pixel shaders that lie in no register.
OperandType SpecialOutput(std::string_view name) {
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
  const uint32_t row = type == ComponentType::kUInt32 ? 0 : type == ComponentType::kSInt32 ? 1 : 2;
  constexpr VariableType kTypes[] = {VariableType::kUInt, VariableType::kInt, VariableType::kFloat};
  return {kNames[row][size - 1], size == 1 ? VariableClass::kScalar : VariableClass::kVector,
          kTypes[row], static_cast<uint16_t>(size), static_cast<uint16_t>(elements)};
}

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

ShaderWriter::ShaderWriter(ProgramType type) : type_(type), assembler_(code_, statistics_) {
  Require(type != ProgramType::kHull && type != ProgramType::kDomain,
          "Shaders of patches are written with the assembler.");
}

Expression ShaderWriter::NewTemp(uint32_t size) {
  const auto free = std::ranges::find(temp_uses_, 0u);
  const auto temp = static_cast<int32_t>(free - temp_uses_.begin());
  if (free == temp_uses_.end()) temp_uses_.push_back(0);
  return Expression(this, Src::R(static_cast<uint32_t>(temp), ComponentsFrom(0, size)), size, temp);
}

bool ShaderWriter::IsUnshared(const Expression& value) const {
  return value.source_.type == OperandType::kTemp &&
         temp_uses_[static_cast<size_t>(value.temp_)] == 1 && !value.source_.abs &&
         !value.source_.negate && value.source_.swizzle == ComponentsFrom(0, value.size_);
}

bool ShaderWriter::IsLastResult(const Expression& value) const {
  return IsUnshared(value) && last_result_.temp == value.temp_ &&
         last_result_.size == value.size_ && last_result_.end == code_.size();
}

Expression ShaderWriter::NewVariable(const Expression& value) {
  if (IsUnshared(value)) return value;
  const Expression variable = NewTemp(value.size_);
  variable.Assign(value);
  return variable;
}

void ShaderWriter::MarkRead(const Src& source, uint32_t size) {
  const uint32_t mask = ReadComponents(source, size);
  if (source.type == OperandType::kInput) {
    const uint32_t register_index = source.index[source.index_dimension - 1].immediate;
    for (Element& input : inputs_) {
      if (input.register_index == register_index) input.read_mask |= input.mask & mask;
    }
  }
  for (Element& input : thread_inputs_) {
    if (input.operand == source.type) input.read_mask |= mask;
  }
}

Expression ShaderWriter::AddInput(const Semantic& semantic, ComponentType type, uint32_t vertex) {
  if (!vertex) {
    const bool is_integer = type != ComponentType::kFloat32;
    const SystemValue value = SystemValueOf(semantic.name);
    uint32_t register_index = inputs_.empty() ? 0 : inputs_.back().register_index;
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
  if (operand != OperandType::kOutput) {
    outputs_.push_back({std::string(semantic.name), semantic.index, SystemValue::kUndefined, type,
                        InterpolationMode::kUndefined, operand, kNoRegister, 0b0001});
    return Expression(this, Src::Of(operand, 0u), 1);
  }
  uint32_t register_index = 0;
  SystemValue value = SystemValue::kUndefined;
  if (type_ == ProgramType::kPixel) {
    Require(semantic.name == "SV_Target", "An output that a pixel shader does not have.");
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
  source.type = OperandType::kOutput;
  return Expression(this, source, semantic.size);
}

UInt ShaderWriter::ThreadInput(OperandType type, uint32_t size) {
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
  return ConstantBuffer(*this, static_cast<uint32_t>(buffers_.size() - 1));
}

Expression ShaderWriter::AddConstant(uint32_t buffer, std::optional<uint32_t> byte_offset,
                                     std::string_view name, ComponentType type, uint32_t size,
                                     uint32_t elements) {
  Buffer& owner = buffers_[buffer];
  const uint32_t byte_size = elements ? (elements - 1) * 16 + size * 4 : size * 4;
  uint32_t start = byte_offset.value_or(owner.size);
  if (!byte_offset && (elements || start % 16 + byte_size > 16)) start = (start + 15) & ~15u;
  owner.size = std::max(owner.size, start + byte_size);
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

Expression ShaderWriter::ArrayElement(const Src& first, uint32_t size, const Expression& index) {
  Src element = first;
  Index& last = element.index[element.index_dimension - 1];
  if (!index.writer_) {
    last.immediate += index.source_.immediate[Swizzle(index.source_.swizzle)[0]];
    return Expression(this, element, size);
  }
  if (element.type == OperandType::kConstantBuffer) {
    buffers_[element.index[0].immediate].is_dynamically_indexed = true;
  }
  const bool is_plain = index.source_.type == OperandType::kTemp;
  const Expression held = is_plain ? index : index.Copied();
  last = Index::Relative(held.temp(), Swizzle(held.source_.swizzle)[0], last.immediate);
  return Expression(this, element, size, held.temp_);
}

Expression ShaderWriter::SampleTexture(uint32_t id, const dxbc::Sampler& sampler,
                                       const Expression& coordinates, const Expression& lod) {
  const View& view = resources_[id];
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
  const Expression bits = value.AsBits();
  assembler_.OpStoreUAVTyped(Dest::U(id, view.register_index), element.source(),
                             CoordinateCount(view.dimension),
                             bits.source()(ComponentsFrom(0, value.size_)));
}

UInt RawBuffer::Load(const UInt& byte_address, uint32_t words) const {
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

}  // namespace orvane::graphics::dxbc
