// One shader of a pipeline: the decoded program, and where its registers come from.
#pragma once

#include <d3d12.h>

#include <memory>
#include <string>
#include <vector>

#include "d3d12/shader/program/program.h"
#include "root_signature.h"

namespace compat::d3d12 {

struct ShaderStage {
  explicit operator bool() const { return program != nullptr; }

  std::shared_ptr<const shader::Program> program;
  std::vector<RegisterSource> sources;  // By the program's resource ranges.
};

// False, with the reason in `error`, for code that is damaged, of another kind, or reads registers
// that the signature does not feed. Pipelines with the same shader share its program.
bool LoadStage(const D3D12_SHADER_BYTECODE& code, dxbc::ProgramType type,
               const RootSignature& signature, ShaderStage& stage, std::string& error);
// The same for a program that is there already.
bool LoadStage(std::shared_ptr<const shader::Program> program, const RootSignature& signature,
               ShaderStage& stage, std::string& error);

}  // namespace compat::d3d12
