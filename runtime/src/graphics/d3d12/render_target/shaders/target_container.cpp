/*
 * Collects the bindings and signatures of a shader and then writes them, with its code, as a DXBC
 * container. Each Add method for a binding returns an operand that carries the binding's index in
 * its list, and the definitions and declarations number the lists in the same way. Everything
 * therefore has to be added, and features required, before Write runs. Write changes nothing in
 * the object and appends all chunks to one vector of words.
 */
#include "target_container.h"

namespace orvane::graphics::d3d12 {

namespace {

using dxbc::BindingDimension;
using dxbc::OperandType;
using dxbc::ResourceDimension;
using dxbc::Src;

dxbc::BindingDescription Describe(const TargetContainer::View& view, dxbc::BindingType type,
                                  uint32_t id) {
  // Only multisampled views get a count of 0 below; buffers and plain textures share the other
  // value.
  const bool has_samples = view.dimension == ResourceDimension::kTexture2DMs;
  return {.name = view.name,
          .type = type,
          .return_type = static_cast<uint32_t>(view.type),
          .dimension = has_samples ? BindingDimension::kTexture2DMs
                       : view.dimension == ResourceDimension::kBuffer
                           ? BindingDimension::kBuffer
                           : BindingDimension::kTexture2D,
          .sample_count = has_samples ? 0 : 0xFFFFFFFF,
          .bind_point = view.register_index,
          .flags = dxbc::BindingComponents(view.components),
          .id = id};
}

}  // namespace

Src TargetContainer::AddConstant(std::string_view name, uint32_t register_index) {
  // Only a view of the name is kept, so its characters must outlive the call to Write. The same
  // goes for the names in views.
  constants_.push_back({name, register_index});
  return Src::CB(static_cast<uint32_t>(constants_.size() - 1), register_index, 0).x();
}

Src TargetContainer::AddTexture(const View& view) {
  textures_.push_back(view);
  // Constants, textures and UAVs are numbered separately, each from 0, so ids may repeat between
  // kinds but not within one.
  return Src::T(static_cast<uint32_t>(textures_.size() - 1), view.register_index);
}

dxbc::Dest TargetContainer::AddUav(const View& view) {
  uavs_.push_back(view);
  return dxbc::Dest::U(static_cast<uint32_t>(uavs_.size() - 1), view.register_index);
}

void TargetContainer::WriteDefinitions(std::vector<uint32_t>& words) const {
  std::vector<dxbc::BindingDescription> bindings;
  for (uint32_t i = 0; i < textures_.size(); ++i) {
    bindings.push_back(Describe(textures_[i], dxbc::BindingType::kTexture, i));
  }
  for (uint32_t i = 0; i < uavs_.size(); ++i) {
    bindings.push_back(Describe(uavs_[i], dxbc::BindingType::kTypedUav, i));
  }
  std::vector<dxbc::VariableDescription> variables;
  std::vector<dxbc::ConstantBufferDescription> buffers;
  for (uint32_t i = 0; i < constants_.size(); ++i) {
    const auto [name, register_index] = constants_[i];
    variables.push_back({.name = name, .size = sizeof(uint32_t)});
    // Each buffer owns the one variable with its own index. The variable takes 4 bytes, but the
    // buffer is sized as a whole register of 16.
    buffers.push_back({.name = name, .variable_count = 1, .first_variable = i, .size = 16});
    bindings.push_back(
        {.name = name, .bind_point = register_index, .flags = dxbc::kBindingUserPacked, .id = i});
  }

  // The flag for bound resources agrees with the global flag that DeclareBindings puts into the
  // code.
  dxbc::ResourceDefinitionWriter writer(
      words, type_, dxbc::kCompiledForStrictFloats | dxbc::kCompiledForAllResourcesBound);
  const dxbc::TypeDescription word = {.name = "dword", .type = dxbc::VariableType::kUInt};
  writer.Types({&word, 1});
  writer.Variables(variables);
  writer.ConstantBuffers(buffers);
  writer.Bindings(bindings);
}

void TargetContainer::DeclareBindings(dxbc::Assembler& assembler) const {
  const auto range = [](OperandType type, uint32_t id, const auto& binding) {
    // Both ends of the range are the same register, as a binding never spans several.
    return Src::Range(type, id, binding.register_index, binding.register_index);
  };
  assembler.OpDclGlobalFlags(::dxbc::kGlobalFlagAllResourcesBound);
  for (uint32_t i = 0; i < constants_.size(); ++i) {
    // The size is in registers of four components. One is enough, because the operand from
    // AddConstant reads only x of element 0.
    assembler.OpDclConstantBuffer(range(OperandType::kConstantBuffer, i, constants_[i]), 1);
  }
  for (uint32_t i = 0; i < textures_.size(); ++i) {
    const View& view = textures_[i];
    assembler.OpDclResource(view.dimension, range(OperandType::kResource, i, view),
                            dxbc::ReturnTypeToken(view.type));
  }
  for (uint32_t i = 0; i < uavs_.size(); ++i) {
    const View& view = uavs_[i];
    assembler.OpDclUnorderedAccessViewTyped(view.dimension, 0,
                                            range(OperandType::kUnorderedAccessView, i, view),
                                            dxbc::ReturnTypeToken(view.type));
  }
}

void TargetContainer::Write(std::vector<uint32_t>& words,
                            const std::function<void(dxbc::Assembler&)>& write_code) const {
  // The number of chunks is given in advance: definitions, two signatures, code and statistics
  // make five, and the features add a sixth. A chunk added below must be counted here.
  dxbc::ContainerWriter container(words, features_ ? 6 : 5);
  const auto chunk = [&](uint32_t four_cc, auto&& write) {
    container.BeginChunk(four_cc);
    write();
    container.EndChunk();
  };
  chunk(dxbc::kChunkResourceDefinitions, [&] { WriteDefinitions(words); });
  chunk(dxbc::kChunkInputSignature, [&] { dxbc::WriteSignature(words, inputs_); });
  chunk(dxbc::kChunkOutputSignature, [&] { dxbc::WriteSignature(words, outputs_); });
  // The assembler is handed these while it emits the code, so their chunk can be written only
  // after that of the code.
  dxbc::Statistics statistics{};
  chunk(dxbc::kChunkCode, [&] {
    const size_t start = dxbc::BeginCode(words, type_);
    dxbc::Assembler assembler(words, statistics);
    DeclareBindings(assembler);
    write_code(assembler);
    // The final return is added here, so the callback need not end with one.
    assembler.OpRet();
    dxbc::EndCode(words, start);
  });
  // The flags take two words, of which features_ fills the low one.
  if (features_) container.Chunk(dxbc::kChunkFeatures, std::array{features_, 0u});
  container.Chunk(dxbc::kChunkStatistics, statistics.words());
  container.Finish();
}

}  // namespace orvane::graphics::d3d12
