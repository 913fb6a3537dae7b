// What surrounds a shader's instructions: its declarations, signatures and resource definitions.
#include <algorithm>
#include <cstring>

#include "shader_writer_support.h"

namespace orvane::graphics::dxbc {
namespace {

// What the hardware makes, in contrast to what the stage before passes on.
bool IsGenerated(SystemValue value) {
  // The choice matters for declarations: generated values use the SGV forms, which carry no
  // interpolation mode in a pixel shader, while position or clip distances arrive from an earlier
  // stage.
  return value == SystemValue::kVertexId || value == SystemValue::kPrimitiveId ||
         value == SystemValue::kInstanceId || value == SystemValue::kIsFrontFace ||
         value == SystemValue::kSampleIndex;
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

// Runs after all instructions are made, because read masks, buffer sizes, dynamic indexing and the
// number of temporaries are known only then.
void ShaderWriter::WriteDeclarations(Assembler& assembler) {
  assembler.OpDclGlobalFlags(::dxbc::kGlobalFlagAllResourcesBound);
  if (!table_.empty()) assembler.DclImmediateConstantBuffer(table_);
  // Each binding covers one register, so lower and upper bound are equal. The id is the position
  // in its list and has to match the id in the operands of the instructions.
  const auto range = [](OperandType type, size_t id, uint32_t register_index) {
    return Src::Range(type, static_cast<uint32_t>(id), register_index, register_index);
  };
  for (size_t i = 0; i < buffers_.size(); ++i) {
    // The size is declared in registers of 16 bytes, rounded up: 20 bytes give (20 + 15) / 16 = 2.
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
    // Raw views are addressed by bytes, so their declaration has neither a dimension nor a return
    // type.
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
    // An input that no instruction reads is left out here but stays in the signature, which must
    // still agree with the outputs of the stage before.
    if (!input.read_mask) continue;
    const SystemValue value = input.system_value;
    if (type_ == ProgramType::kGeometry) {
      // Geometry inputs are arrays over the vertices of the primitive, so the first index declares
      // the vertex count rather than picking a vertex.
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
      // Three forms exist for pixel shaders: generated values, system values that are
      // interpolated, and ordinary inputs, which have an interpolation mode but no system value.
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
      // Outside pixel shaders a system value passed on by an earlier stage is declared like any
      // other input.
      assembler.OpDclInput(dest);
    }
  }

  // A lambda because the place differs by stage: geometry shaders declare their outputs after the
  // stream and topology they belong to, the others ahead of the temporaries.
  const auto declare_outputs = [&] {
    for (const Element& output : outputs_) {
      // Outputs without a register, such as depth, are named by their operand type alone.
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

// The tables refer to each other by position: a buffer names its first variable and their count,
// and a variable names its type. They are therefore collected completely before anything is
// written.
void ShaderWriter::WriteDefinitions(std::vector<uint32_t>& words) {
  ResourceDefinitionWriter writer(words, type_,
                                  kCompiledForStrictFloats | kCompiledForAllResourcesBound);
  std::vector<TypeDescription> types;
  std::vector<VariableDescription> variables;
  std::vector<ConstantBufferDescription> buffers;
  for (const Buffer& buffer : buffers_) {
    // variables.size() is read before the inner loop adds to it, so it is the position of this
    // buffer's first variable. The size is rounded up to whole registers, 20 bytes to 32.
    buffers.push_back({buffer.name, static_cast<uint32_t>(buffer.constants.size()),
                       static_cast<uint32_t>(variables.size()), (buffer.size + 15) & ~15u});
    for (const Constant& constant : buffer.constants) {
      const auto type = std::ranges::find(types, constant.type);
      // For a new type the search ends at types.end(), and the difference equals the position that
      // push_back gives it below. The index must be taken first, since push_back may invalidate
      // the iterator.
      variables.push_back({constant.name, constant.start, constant.size, true,
                           static_cast<uint32_t>(type - types.begin())});
      if (type == types.end()) types.push_back(constant.type);
    }
  }

  std::vector<BindingDescription> bindings;
  // Ids restart at 0 for each kind, matching the ids in the declarations. Constant buffers follow
  // in a loop of their own, as they are not views.
  for (const std::vector<View>* views : {&samplers_, &resources_, &uavs_}) {
    for (size_t i = 0; i < views->size(); ++i) {
      const View& view = (*views)[i];
      BindingDescription& binding = bindings.emplace_back();
      binding = {.name = view.name,
                 .type = view.type,
                 .bind_point = view.register_index,
                 .id = static_cast<uint32_t>(i)};
      // Samplers keep the defaults for all that follows, and raw buffers stop after the dimension
      // because they have no samples or typed components.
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

  // Types and variables exist only through buffers, so all three tables are left out together.
  // Bindings may still be present without them.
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
    // The last field differs by direction: for inputs the components that are read, for outputs
    // those that are not written. An output mask of 0b0011 gives 0b1100.
    signature.push_back({element.name, element.semantic_index, element.system_value,
                         element.component_type, element.register_index, element.mask,
                         is_input ? element.read_mask : element.mask ^ 0b1111});
  }
  WriteSignature(words, signature, !is_input && type_ == ProgramType::kGeometry);
}

std::vector<uint8_t> ShaderWriter::Finish() {
  assembler_.OpRet();

  uint64_t features = 0;
  // Pixel and compute shaders may use UAVs without this feature flag; at the other stages the
  // shader has to announce it.
  if (!uavs_.empty() && type_ != ProgramType::kPixel && type_ != ProgramType::kCompute) {
    features |= ::dxbc::kFeatureUavsAtEveryStage;
  }
  if (std::ranges::find(outputs_, OperandType::kOutputStencilRef, &Element::operand) !=
      outputs_.end()) {
    features |= ::dxbc::kFeatureStencilRef;
  }

  std::vector<uint32_t> words;
  // The number of chunks is fixed up front: definitions, two signatures, code and statistics make
  // five, and the feature flags a sixth. A chunk added below must be counted here too.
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
  // Declarations stand before the instructions but depend on them, so they go straight into the
  // container and code_ is appended after them. They share statistics_ with the instructions,
  // which is why the statistics chunk is written later.
  Assembler declarations(words, statistics_);
  WriteDeclarations(declarations);
  words.insert(words.end(), code_.begin(), code_.end());
  EndCode(words, code_start);
  container.EndChunk();
  if (features) {
    // The 64 flags are stored as two words, the low one first.
    const uint32_t feature_words[] = {static_cast<uint32_t>(features),
                                      static_cast<uint32_t>(features >> 32)};
    container.Chunk(kChunkFeatures, feature_words);
  }
  container.Chunk(kChunkStatistics, statistics_.words());
  container.Finish();

  std::vector<uint8_t> bytes(words.size() * 4);
  std::memcpy(bytes.data(), words.data(), bytes.size());
  return bytes;
}

}  // namespace orvane::graphics::dxbc
