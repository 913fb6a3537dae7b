/*
 * Turns a ShaderInterface and assembled code into a complete DXBC container. The same description
 * feeds the resource definitions, the signatures and the declarations placed ahead of the code, so
 * these stay consistent with each other. Views are kept in the order they were added but are
 * declared and bound in the order of their ids, while names are stored in other orders so that the
 * text has its own layout. WriteShader drives it: it counts the chunks, writes them one after
 * another into the caller's vector and leaves the statistics until the declarations have been
 * assembled.
 */
#include <orvane/dxbc/shader_interface.h>

#include <algorithm>
#include <string_view>

namespace orvane::graphics::dxbc {
namespace {

using Element = ShaderInterface::Element;
using View = ShaderInterface::View;

// How signatures name tessellation factors; declarations have a number for each single one.
constexpr auto kQuadEdgeFactor = static_cast<SystemValue>(11);
constexpr auto kQuadInsideFactor = static_cast<SystemValue>(12);
constexpr auto kTriangleEdgeFactor = static_cast<SystemValue>(13);
constexpr auto kTriangleInsideFactor = static_cast<SystemValue>(14);

// What the hardware makes, in contrast to what the stage before passes on.
bool IsGenerated(SystemValue value) {
  return value == SystemValue::kVertexId || value == SystemValue::kPrimitiveId ||
         value == SystemValue::kInstanceId || value == SystemValue::kIsFrontFace ||
         value == SystemValue::kSampleIndex;
}

// Raw and typed buffers are described alike here; DescribeView's caller tells them apart by
// binding type. Dimensions without a case of their own count as 2D textures.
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

// The pointers refer to elements of views, so the result is valid as long as that vector lives and
// does not change size.
std::vector<const View*> SortById(const std::vector<View>& views) {
  std::vector<const View*> sorted;
  for (const View& view : views) sorted.push_back(&view);
  std::ranges::sort(sorted, {}, [](const View* view) { return view->id; });
  return sorted;
}

// Declarations.

void DeclareResources(Assembler& a, const ShaderInterface& interface) {
  const auto range = [](OperandType type, const View& view) {
    // The upper bound is inclusive: register 3 with a count of 4 covers 3 to 6. A count of 0 means
    // an array without an upper bound, which also keeps the subtraction from wrapping.
    return Src::Range(type, view.id, view.register_index,
                      view.count ? view.register_index + view.count - 1 : ::dxbc::kUnboundedRange);
  };
  for (const ShaderInterface::Buffer& buffer : interface.buffers) {
    // The size is declared in 16-byte registers, rounded up: 20 bytes take 2. Unlike views,
    // buffers are declared in list order and take one register each.
    a.OpDclConstantBuffer(Src::Range(OperandType::kConstantBuffer, buffer.id, buffer.register_index,
                                     buffer.register_index),
                          (buffer.size + 15) / 16, 0, buffer.is_dynamically_indexed);
  }
  for (const View* sampler : SortById(interface.samplers)) {
    a.OpDclSampler(range(OperandType::kSampler, *sampler));
  }
  for (const View* view : SortById(interface.resources)) {
    const Src operand = range(OperandType::kResource, *view);
    if (view->dimension == ResourceDimension::kRawBuffer) {
      a.OpDclResourceRaw(operand);
    } else {
      a.OpDclResource(view->dimension, operand, ReturnTypeToken(view->return_type), view->space);
    }
  }
  for (const View* view : SortById(interface.uavs)) {
    const Src operand = range(OperandType::kUnorderedAccessView, *view);
    if (view->dimension == ResourceDimension::kRawBuffer) {
      a.OpDclUnorderedAccessViewRaw(view->uav_flags, operand);
    } else {
      a.OpDclUnorderedAccessViewTyped(view->dimension, view->uav_flags, operand,
                                      ReturnTypeToken(view->return_type));
    }
  }
}

void DeclarePixelInput(Assembler& a, const Element& input) {
  const Dest operand = Dest::V(input.register_index, input.read_mask);
  // Has to be tested first, because generated values are system values too and would otherwise
  // fall into the next branch. Their declaration takes no interpolation mode.
  if (IsGenerated(input.system_value)) {
    a.OpDclInputPSSGV(operand, input.system_value);
  } else if (input.system_value != SystemValue::kUndefined) {
    a.OpDclInputPSSIV(input.interpolation, operand, input.system_value);
  } else {
    a.OpDclInputPS(input.interpolation, operand);
  }
}

// The order of the branches matters: special registers are handled before any stage, since they
// have no register index, and the stages with per-vertex or per-control-point inputs come before
// the plain ones.
void DeclareInput(Assembler& a, const ShaderInterface& interface, const Element& input) {
  // An input that is never read gets no declaration, though WriteElements still lists it in the
  // signature if it has a name.
  if (!input.read_mask) return;
  if (input.special != OperandType::kNull) {
    a.OpDclInput(Dest::Of(input.special, input.read_mask));
  } else if (interface.type == ProgramType::kPixel) {
    DeclarePixelInput(a, input);
  } else if (interface.type == ProgramType::kDomain) {
    // Inputs of this stage are arrays over the control points of the patch, so the point count
    // becomes an extra dimension of the operand.
    a.OpDclInput(Dest::ControlPoint(interface.patches.input_point_count, input.register_index,
                                    input.read_mask));
  } else if (interface.type == ProgramType::kGeometry) {
    const Dest operand =
        Dest::V(interface.primitives.vertex_count(), input.register_index, input.read_mask);
    if (input.system_value == SystemValue::kPosition) {
      a.OpDclInputSIV(operand, input.system_value);
    } else {
      a.OpDclInput(operand);
    }
  } else if (IsGenerated(input.system_value)) {
    a.OpDclInputSGV(Dest::V(input.register_index, input.read_mask), input.system_value);
  } else {
    a.OpDclInput(Dest::V(input.register_index, input.read_mask));
  }
}

void DeclareOutputs(Assembler& a, const ShaderInterface& interface) {
  for (const Element& output : interface.outputs) {
    // Special outputs such as depth are named by their operand type alone; the others need a
    // register and a mask.
    const Dest operand = output.special == OperandType::kNull
                             ? Dest::O(output.register_index, output.mask)
                             : Dest::Of(output.special);
    if (output.system_value == SystemValue::kUndefined) {
      a.OpDclOutput(operand);
    } else {
      a.OpDclOutputSIV(operand, output.system_value);
    }
  }
}

void DeclarePatches(Assembler& a, const ShaderInterface& interface) {
  const ShaderInterface::Patches& patches = interface.patches;
  const bool is_hull = interface.type == ProgramType::kHull;
  // Opens the declaration phase of a hull shader, so it precedes the other declarations. A domain
  // shader gets just the input point count and the domain.
  if (is_hull) a.OpHsDecls();
  a.OpDclInputControlPointCount(patches.input_point_count);
  if (is_hull) a.OpDclOutputControlPointCount(patches.output_point_count);
  a.OpDclTessDomain(patches.domain);
  if (!is_hull) return;
  a.OpDclTessPartitioning(patches.partitioning);
  a.OpDclTessOutputPrimitive(patches.output);
}

void WriteDeclarations(Assembler& a, const ShaderInterface& interface) {
  const bool is_geometry = interface.type == ProgramType::kGeometry;
  const bool is_hull = interface.type == ProgramType::kHull;
  if (is_hull || interface.type == ProgramType::kDomain) DeclarePatches(a, interface);
  a.OpDclGlobalFlags(interface.global_flags);
  if (!interface.immediate_constants.empty()) {
    a.DclImmediateConstantBuffer(interface.immediate_constants);
  }
  DeclareResources(a, interface);
  // Each phase of a hull shader declares its own inputs, outputs and temps, so these have to be
  // part of the code that WriteShader appends.
  if (is_hull) return;

  for (const Element& input : interface.inputs) DeclareInput(a, interface, input);
  // For a geometry shader the outputs wait until its stream is declared below, because output
  // declarations belong to the stream declared before them.
  if (!is_geometry) DeclareOutputs(a, interface);
  if (interface.temp_count) a.OpDclTemps(interface.temp_count);
  // A single indexable array with index 0 and four components per register.
  if (interface.indexable_temp_count) a.OpDclIndexableTemp(0, interface.indexable_temp_count, 4);
  if (interface.type == ProgramType::kCompute) {
    const auto [x, y, z] = interface.thread_group;
    a.OpDclThreadGroup(x, y, z);
  }
  if (is_geometry) {
    a.OpDclGsInputPrimitive(interface.primitives.input);
    a.OpDclStream(Dest::Stream(0));
    a.OpDclGsOutputTopology(interface.primitives.output);
    DeclareOutputs(a, interface);
    a.OpDclMaxOutputVertexCount(interface.primitives.max_vertex_count);
  }
}

// Resource definitions.

struct UsedBuffer {
  // Points into interface.buffers, so sorting moves these small records and leaves the interface
  // itself untouched.
  const ShaderInterface::Buffer* buffer;
  ConstantBufferDescription description;
};

// Returns the buffers in the order of their ids.
std::vector<UsedBuffer> DefineBuffers(ResourceDefinitionWriter& writer,
                                      const ShaderInterface& interface) {
  std::vector<UsedBuffer> buffers;
  for (const ShaderInterface::Buffer& buffer : interface.buffers) buffers.push_back({&buffer, {}});
  // Without buffers the types and variables are left out too, and the count and offset in the
  // header stay zero.
  if (buffers.empty()) return buffers;

  // Two orders are in play. Variables and names are laid out by register; the buffer table,
  // written after the second sort, goes by id.
  std::ranges::sort(buffers, {},
                    [](const UsedBuffer& used) { return used.buffer->register_index; });
  std::vector<VariableDescription> variables;
  for (auto& [buffer, description] : buffers) {
    // first_variable is the number of variables collected so far, so it stays right when the
    // buffers are sorted again. The size is rounded up to whole registers: 20 becomes 32.
    description = {buffer->name, static_cast<uint32_t>(buffer->constants.size()),
                   static_cast<uint32_t>(variables.size()), (buffer->size + 15) & ~15u};
    for (const ShaderInterface::Constant& constant : buffer->constants) {
      variables.push_back(
          {constant.name, constant.start, constant.size, constant.is_used, constant.type});
    }
  }
  writer.Types(interface.types);
  writer.Variables(variables);
  // Fixes the text order by register. ConstantBuffers would otherwise add the names by id; now it
  // finds them already stored.
  for (const UsedBuffer& used : buffers) writer.Name(used.description.name);

  std::ranges::sort(buffers, {}, [](const UsedBuffer& used) { return used.buffer->id; });
  std::vector<ConstantBufferDescription> descriptions;
  for (const UsedBuffer& used : buffers) descriptions.push_back(used.description);
  writer.ConstantBuffers(descriptions);
  return buffers;
}

BindingDescription DescribeView(const View& view, BindingType type) {
  BindingDescription binding = {.name = view.name,
                                .type = type,
                                .bind_point = view.register_index,
                                .bind_count = view.count,
                                .space = view.space,
                                .id = view.id};
  // Samplers have no return type, dimension or sample count, so those fields keep their defaults.
  if (type == BindingType::kSampler) return binding;
  binding.return_type = static_cast<uint32_t>(view.return_type);
  binding.dimension = DescribeDimension(view.dimension);
  // Raw buffers have no component format, so the sample count and the component flags keep their
  // defaults as well.
  if (view.dimension == ResourceDimension::kRawBuffer) return binding;
  // Multisampled textures are given 0; for the other typed views the field is filled with ones.
  binding.sample_count = view.dimension == ResourceDimension::kTexture2DMs ? 0 : 0xFFFFFFFF;
  binding.flags = BindingComponents(view.components);
  return binding;
}

void WriteDefinitions(std::vector<uint32_t>& words, const ShaderInterface& interface) {
  ResourceDefinitionWriter writer(words, interface.type, interface.compiled_for);
  const std::vector<UsedBuffer> buffers = DefineBuffers(writer, interface);

  std::vector<BindingDescription> bindings;
  const auto add_views = [&](const std::vector<View>& views, BindingType type,
                             BindingType raw_type) {
    // Names are stored in list order, before the bindings are collected in id order. Bindings then
    // finds them instead of adding text of its own.
    for (const View& view : views) writer.Name(view.name);
    for (const View* view : SortById(views)) {
      const bool is_raw = view->dimension == ResourceDimension::kRawBuffer;
      bindings.push_back(DescribeView(*view, is_raw ? raw_type : type));
    }
  };
  add_views(interface.samplers, BindingType::kSampler, BindingType::kSampler);
  add_views(interface.resources, BindingType::kTexture, BindingType::kRawBuffer);
  add_views(interface.uavs, BindingType::kTypedUav, BindingType::kRawUav);
  // Constant buffers come last, after samplers, resources and UAVs. DefineBuffers returned them by
  // id, so no sorting is needed here.
  for (const UsedBuffer& used : buffers) {
    bindings.push_back({.name = used.buffer->name,
                        .bind_point = used.buffer->register_index,
                        .flags = kBindingUserPacked,
                        .id = used.buffer->id});
  }
  // With nothing bound, the count and offset in the header stay zero.
  if (!bindings.empty()) writer.Bindings(bindings);
}

// The other chunks.

enum class Direction { kInput, kOutput };

void WriteElements(std::vector<uint32_t>& words, const std::vector<Element>& elements,
                   Direction direction, bool has_streams = false) {
  std::vector<SignatureElement> signature;
  for (const Element& element : elements) {
    // Elements without a name don't take part in the signature; they may still be declared.
    if (element.name.empty()) continue;
    signature.push_back(
        {element.name, element.semantic_index, element.system_value, element.component_type,
         element.register_index, element.mask,
         direction == Direction::kInput ? element.read_mask : element.mask ^ LowComponents(4)});
  }
  WriteSignature(words, signature, has_streams);
}

// Collects the optional features that the interface itself reveals: UAVs outside pixel and compute
// shaders, rasterizer ordered views and a stencil reference output. Features used just by
// instructions in the code are not detected.
uint64_t FindFeatures(const ShaderInterface& interface) {
  uint64_t features = 0;
  if (!interface.uavs.empty() && interface.type != ProgramType::kPixel &&
      interface.type != ProgramType::kCompute) {
    features |= ::dxbc::kFeatureUavsAtEveryStage;
  }
  for (const View& view : interface.uavs) {
    if (view.uav_flags & ::dxbc::kUavRasterizerOrdered) {
      features |= ::dxbc::kFeatureRasterizerOrderedViews;
    }
  }
  for (const Element& output : interface.outputs) {
    if (output.special == OperandType::kOutputStencilRef) features |= ::dxbc::kFeatureStencilRef;
  }
  return features;
}

}  // namespace

// Adjacency primitives count their neighbouring vertices too, hence 4 for a line and 6 for a
// triangle. An input without a case yields 0.
uint32_t ShaderInterface::Primitives::vertex_count() const {
  switch (input) {
    case ::dxbc::GsInputPrimitive::kPoint:
      return 1;
    case ::dxbc::GsInputPrimitive::kLine:
      return 2;
    case ::dxbc::GsInputPrimitive::kTriangle:
      return 3;
    case ::dxbc::GsInputPrimitive::kLineAdjacency:
      return 4;
    case ::dxbc::GsInputPrimitive::kTriangleAdjacency:
      return 6;
  }
  return 0;
}

// Returns the index that a constant's type field refers to. Equal descriptions share one entry.
uint32_t ShaderInterface::FindOrAddType(const TypeDescription& wanted) {
  const auto found = std::ranges::find(types, wanted);
  // Taken before push_back, which can invalidate the iterator. When nothing is found this is the
  // old size, which is exactly where the new entry goes.
  const auto index = static_cast<uint32_t>(found - types.begin());
  if (found == types.end()) types.push_back(wanted);
  return index;
}

// Overwrites any id the caller set with the position in the list, so ids run from 0 in the order
// of adding. The returned operand carries that id, which ties the code using it to the declaration
// written later. UAVs are numbered separately in the same way.
Src ShaderInterface::AddResource(View view) {
  view.id = static_cast<uint32_t>(resources.size());
  resources.push_back(view);
  return Src::T(view.id, view.register_index);
}

Dest ShaderInterface::AddUav(View view) {
  view.id = static_cast<uint32_t>(uavs.size());
  uavs.push_back(view);
  return Dest::U(view.id, view.register_index);
}

// columns must be 1 to 4, as it indexes the name tables directly. Types other than float and int
// get the unsigned names, where a single column is called "dword" and not "uint". An elements
// value of 2 with one unsigned column describes an array of two dwords.
TypeDescription DescribeType(VariableType type, uint32_t columns, uint32_t elements) {
  static constexpr std::string_view kFloatNames[] = {"float", "float2", "float3", "float4"};
  static constexpr std::string_view kIntNames[] = {"int", "int2", "int3", "int4"};
  static constexpr std::string_view kUIntNames[] = {"dword", "uint2", "uint3", "uint4"};
  const auto& names = type == VariableType::kFloat ? kFloatNames
                      : type == VariableType::kInt ? kIntNames
                                                   : kUIntNames;
  return {names[columns - 1], columns == 1 ? VariableClass::kScalar : VariableClass::kVector, type,
          static_cast<uint16_t>(columns), static_cast<uint16_t>(elements)};
}

// Gives each factor a register of its own and uses just its first component. Edges come first and
// the inside factors continue the numbering: a quad has edges in registers 0 to 3 and insides in 4
// and 5, otherwise the edges take 0 to 2 and the inside factor 3.
std::vector<Element> TessellationFactors(::dxbc::TessDomain domain) {
  const bool is_quad = domain == ::dxbc::TessDomain::kQuad;
  const uint32_t edge_count = is_quad ? 4 : 3, inside_count = is_quad ? 2 : 1;
  std::vector<Element> factors;
  for (uint32_t i = 0; i < edge_count; ++i) {
    factors.push_back({.name = "SV_TessFactor",
                       .semantic_index = i,
                       .system_value = is_quad ? kQuadEdgeFactor : kTriangleEdgeFactor,
                       .register_index = i,
                       .mask = 0b0001});
  }
  for (uint32_t i = 0; i < inside_count; ++i) {
    factors.push_back({.name = "SV_InsideTessFactor",
                       .semantic_index = i,
                       .system_value = is_quad ? kQuadInsideFactor : kTriangleInsideFactor,
                       .register_index = edge_count + i,
                       .mask = 0b0001});
  }
  return factors;
}

// words is cleared first, so code must not point into it. statistics must already cover code; it
// is taken by value so that the declarations can be assembled against this copy.
void WriteShader(std::vector<uint32_t>& words, const ShaderInterface& interface,
                 std::span<const uint32_t> code, Statistics statistics) {
  const bool is_hull = interface.type == ProgramType::kHull;
  const bool is_domain = interface.type == ProgramType::kDomain;
  const bool has_streams = interface.type == ProgramType::kGeometry;
  const uint64_t features = FindFeatures(interface);
  const bool lists_features = features || interface.always_lists_features;
  // Five chunks are written for every shader: definitions, input and output signatures, code and
  // statistics. The two conditions add one each, so a hull shader that lists features has seven.
  // This sum has to change along with the chunks below, as the offset table is sized from it.
  ContainerWriter container(words, 5 + (is_hull || is_domain) + lists_features);
  const auto chunk = [&](uint32_t four_cc, auto&& write) {
    container.BeginChunk(four_cc);
    write();
    container.EndChunk();
  };
  const auto write_patch_constants = [&](Direction direction) {
    chunk(kChunkPatchConstantSignature,
          [&] { WriteElements(words, interface.patch_constants, direction); });
  };

  chunk(kChunkResourceDefinitions, [&] { WriteDefinitions(words, interface); });
  chunk(kChunkInputSignature, [&] { WriteElements(words, interface.inputs, Direction::kInput); });
  // Patch constants flow from hull to domain shader, so they are an input here and an output for
  // the hull. The chunk follows the signature of the same direction.
  if (is_domain) write_patch_constants(Direction::kInput);
  chunk(has_streams ? kChunkOutputSignatureWithStreams : kChunkOutputSignature,
        [&] { WriteElements(words, interface.outputs, Direction::kOutput, has_streams); });
  if (is_hull) write_patch_constants(Direction::kOutput);
  chunk(kChunkCode, [&] {
    const size_t start = BeginCode(words, interface.type);
    Assembler declarations(words, statistics);
    WriteDeclarations(declarations, interface);
    words.insert(words.end(), code.begin(), code.end());
    // The length covers the declarations as well as the code, since both belong to one program.
    EndCode(words, start);
  });
  if (lists_features) {
    // The 64 bits are split with the low word first. If features are always listed, both words may
    // be zero.
    container.Chunk(kChunkFeatures, std::array{static_cast<uint32_t>(features),
                                               static_cast<uint32_t>(features >> 32)});
  }
  // Has to follow the code chunk, because assembling the declarations there works on the same
  // statistics.
  container.Chunk(kChunkStatistics, statistics.words());
  container.Finish();
}

// Runs write_code into a separate vector before reading the interface. A callback that adds
// resources or types to that same object therefore still gets them declared and described. An
// empty function throws std::bad_function_call.
void WriteShader(std::vector<uint32_t>& words, const ShaderInterface& interface,
                 const std::function<void(Assembler&)>& write_code) {
  std::vector<uint32_t> code;
  Statistics statistics{};
  Assembler assembler(code, statistics);
  write_code(assembler);
  WriteShader(words, interface, code, statistics);
}

}  // namespace orvane::graphics::dxbc
