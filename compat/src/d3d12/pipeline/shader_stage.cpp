/*
 * Turns shader bytecode into a stage: the program is obtained, compared with the wanted type, and
 * each of its resource ranges is looked up in the root signature. The bytecode overload ends in
 * the other one, which takes a program that exists already, as the phases of a hull shader do.
 * Sources are appended in the order of the program's resource ranges, and ShaderResources relies
 * on that order to get from a range to its source.
 */
#include "shader_stage.h"

#include "d3d12/dump.h"

namespace compat::d3d12 {
namespace {

// Compute has no visibility of its own in D3D12, so it leaves the switch and gets ALL.
D3D12_SHADER_VISIBILITY VisibilityOf(dxbc::ProgramType type) {
  switch (type) {
    case dxbc::ProgramType::kPixel:
      return D3D12_SHADER_VISIBILITY_PIXEL;
    case dxbc::ProgramType::kVertex:
      return D3D12_SHADER_VISIBILITY_VERTEX;
    case dxbc::ProgramType::kGeometry:
      return D3D12_SHADER_VISIBILITY_GEOMETRY;
    case dxbc::ProgramType::kHull:
      return D3D12_SHADER_VISIBILITY_HULL;
    case dxbc::ProgramType::kDomain:
      return D3D12_SHADER_VISIBILITY_DOMAIN;
    case dxbc::ProgramType::kCompute:
      break;
  }
  return D3D12_SHADER_VISIBILITY_ALL;
}

struct RegisterKind {
  D3D12_DESCRIPTOR_RANGE_TYPE type;
  char letter;
};

RegisterKind KindOf(dxbc::OperandType type) {
  switch (type) {
    case dxbc::OperandType::kConstantBuffer:
      return {D3D12_DESCRIPTOR_RANGE_TYPE_CBV, 'b'};
    case dxbc::OperandType::kSampler:
      return {D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 's'};
    case dxbc::OperandType::kUnorderedAccessView:
      return {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 'u'};
    default:
      return {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 't'};
  }
}

}  // namespace

bool LoadStage(const D3D12_SHADER_BYTECODE& code, dxbc::ProgramType type,
               const RootSignature& signature, ShaderStage& stage, std::string& error) {
  const std::span container(static_cast<const uint8_t*>(code.pShaderBytecode), code.BytecodeLength);
  auto program = shader::ShareProgram(container, error);
  if (!program) return false;
  DumpShader(container);
  if (program->declarations.type != type) {
    error = "a shader for another stage";
    return false;
  }
  return LoadStage(std::move(program), signature, stage, error);
}

bool LoadStage(std::shared_ptr<const shader::Program> program, const RootSignature& signature,
               ShaderStage& stage, std::string& error) {
  // The stage takes the program before the lookups, so a failure leaves it set with fewer sources
  // than ranges. Go by the result then, not by the stage's bool.
  stage.program = std::move(program);
  const shader::ShaderCode& declarations = stage.program->declarations;
  for (const shader::ResourceRange& range : declarations.resources) {
    const auto [kind, letter] = KindOf(range.type);
    const RegisterSource source =
        signature.Find(kind, range.first, range.last, range.space, VisibilityOf(declarations.type));
    // The message names the register as HLSL does, such as b2 for a constant buffer range that
    // begins at 2.
    if (source.kind == RegisterSource::Kind::kNone) {
      error = "register " + std::string(1, letter) + std::to_string(range.first) + " of space " +
              std::to_string(range.space) + ", which the root signature does not feed";
      return false;
    }
    stage.sources.push_back(source);
  }
  return true;
}

}  // namespace compat::d3d12
