/*
 * Assembles a complete DXBC container around code that a callback writes, for shaders generated at
 * run time. The caller describes the shader in a ShaderInterface, from which the resource
 * definitions and signatures are made; all chunks go into one word vector in order. The callback
 * can use the helpers for system constants, which take their layout from the same table as the
 * definitions, so reflection and code agree.
 */
#include "generated_container.h"

#include <algorithm>

namespace orvane::graphics::d3d12 {
namespace {

using namespace dxbc;

constexpr uint32_t kVectorSize = 16;

// The last constant has to be the one that reaches furthest, and there must be one. With offset 20
// and size 12 it ends at byte 31, which gives 31 / 16 + 1 = 2 vectors.
uint32_t CountVectors(const ShaderInterface& interface) {
  const SystemConstantInfo& last = GetSystemConstantInfo(interface.constants.back());
  return (last.offset + last.size - 1) / kVectorSize + 1;
}

// Components must be 1 to 4, as they index the names.
TypeDescription TypeOf(const SystemConstantInfo& constant) {
  constexpr std::string_view kFloatNames[] = {"float", "float2", "float3", "float4"};
  constexpr std::string_view kUIntNames[] = {"dword", "uint2", "uint3", "uint4"};
  return {(constant.is_float ? kFloatNames : kUIntNames)[constant.components - 1],
          constant.components == 1 ? VariableClass::kScalar : VariableClass::kVector,
          constant.is_float ? VariableType::kFloat : VariableType::kUInt,
          static_cast<uint16_t>(constant.components), static_cast<uint16_t>(constant.elements)};
}

void WriteDefinitions(std::vector<uint32_t>& words, const ShaderInterface& interface) {
  ResourceDefinitionWriter writer(words, interface.type,
                                  kCompiledForStrictFloats | kCompiledForAllResourcesBound);
  if (interface.constants.empty()) return;
  std::vector<TypeDescription> types;
  std::vector<VariableDescription> variables;
  for (const SystemConstant constant : interface.constants) {
    const SystemConstantInfo& info = GetSystemConstantInfo(constant);
    // Constants of equal type share an entry. An index equal to the size means that none was
    // found, and it becomes valid with the push: float4, dword, float4 get 0, 1, 0.
    const size_t type = static_cast<size_t>(std::ranges::find(types, TypeOf(info)) - types.begin());
    if (type == types.size()) types.push_back(TypeOf(info));
    variables.push_back({info.name, info.offset, info.size, true, static_cast<uint32_t>(type)});
  }
  const ConstantBufferDescription buffer = {kSystemCbufferName,
                                            static_cast<uint32_t>(variables.size()), 0,
                                            CountVectors(interface) * kVectorSize};
  const BindingDescription binding = {.name = kSystemCbufferName, .flags = kBindingUserPacked};
  writer.Types(types);
  writer.Variables(variables);
  writer.ConstantBuffers({&buffer, 1});
  writer.Bindings({&binding, 1});
}

}  // namespace

void WriteGeneratedContainer(std::vector<uint32_t>& words, const ShaderInterface& interface,
                             const std::function<void(Assembler&)>& write_code) {
  const bool has_patches = !interface.patch_constants.empty();
  const bool has_streams = interface.type == ProgramType::kGeometry;
  // The number of chunks is needed up front and must match those written below: definitions,
  // inputs, outputs, code and statistics, plus patch constants if there are any.
  ContainerWriter container(words, has_patches ? 6 : 5);
  const auto write_signature = [&](uint32_t four_cc, std::span<const SignatureElement> elements) {
    container.BeginChunk(four_cc);
    WriteSignature(words, elements, four_cc == kChunkOutputSignatureWithStreams);
    container.EndChunk();
  };

  container.BeginChunk(kChunkResourceDefinitions);
  WriteDefinitions(words, interface);
  container.EndChunk();
  write_signature(kChunkInputSignature, interface.inputs);
  write_signature(has_streams ? kChunkOutputSignatureWithStreams : kChunkOutputSignature,
                  interface.outputs);
  if (has_patches) write_signature(kChunkPatchConstantSignature, interface.patch_constants);

  container.BeginChunk(kChunkCode);
  const size_t start = BeginCode(words, interface.type);
  Statistics statistics{};
  Assembler assembler(words, statistics);
  write_code(assembler);
  EndCode(words, start);
  container.EndChunk();
  // Has to follow the code, because the assembler fills in the statistics while the callback runs.
  container.Chunk(kChunkStatistics, statistics.words());
  container.Finish();
}

// Belongs in the callback of a shader that reads constants. Declares buffer 0, which
// ReadSystemConstant addresses, at the size given in the definitions.
void DeclareSystemConstants(Assembler& assembler, const ShaderInterface& interface) {
  if (interface.constants.empty()) return;
  assembler.OpDclConstantBuffer(Src::Range(OperandType::kConstantBuffer, 0, 0, 0),
                                CountVectors(interface));
}

// An array element takes a whole vector, so `element` is added to the vector index; it is not
// checked against the array's length. A constant must not straddle two vectors. Two components at
// offset 24 are in vector 1 from component 2 on, and the last is repeated to fill the swizzle: z,
// w, w, w.
Src ReadSystemConstant(SystemConstant constant, uint32_t element) {
  const SystemConstantInfo& info = GetSystemConstantInfo(constant);
  const uint32_t first = info.offset % kVectorSize / sizeof(uint32_t);
  const auto component = [&](uint32_t i) { return first + std::min(i, info.components - 1); };
  return Src::CB(0, 0, info.offset / kVectorSize + element,
                 Swizzle::Of(component(0), component(1), component(2), component(3)));
}

// For an input the second mask names the components that are read, here all it has.
SignatureElement AsInput(SignatureElement element) {
  element.second_mask = element.mask;
  return element;
}

// For an output it names those that are never written: a mask of 0b0011 gives 0b1100.
SignatureElement AsOutput(SignatureElement element) {
  element.second_mask = element.mask ^ LowComponents(4);
  return element;
}

}  // namespace orvane::graphics::d3d12
