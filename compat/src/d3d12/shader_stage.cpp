/*
 * Prepares one stage of a pipeline: turns shader bytecode into a decoded program and finds what in
 * the root signature feeds each register range it declares. Decoded programs are shared through
 * one process-wide table keyed by checksum, which holds weak references, so a program lives as
 * long as somebody outside the table holds it. LoadStage asks that table first, then compares the
 * stage type, then resolves the registers as that stage sees them.
 */
#include "shader_stage.h"

#include <array>
#include <cstring>
#include <map>
#include <mutex>

#include "dump.h"

namespace compat::d3d12 {
namespace {

// By the checksums of their containers.
class Programs {
 public:
  std::shared_ptr<const shader::Program> Find(std::span<const uint8_t> container,
                                              std::string& error) {
    constexpr size_t kChecksumStart = 4;
    std::array<uint32_t, 4> checksum{};
    // The checksum is the 16 bytes after the first 4, so anything under 20 bytes is refused before
    // it is read.
    if (container.size() < kChecksumStart + sizeof checksum) {
      error = "too short for a shader";
      return nullptr;
    }
    std::memcpy(checksum.data(), container.data() + kChecksumStart, sizeof checksum);
    {
      // Held for the lookup alone, so a slow decode does not block other threads. Two threads may
      // then decode the same container at once; the later one replaces the entry, and both
      // programs stay valid through their own references.
      std::lock_guard guard(lock_);
      if (const auto found = programs_.find(checksum); found != programs_.end()) {
        // The checksum is checked when a program is decoded; here it may still be a wrong one.
        const Known& known = found->second;
        if (auto program = known.program.lock();
            program && std::equal(known.container.begin(), known.container.end(),
                                  container.begin(), container.end())) {
          return program;
        }
      }
    }
    auto program = shader::DecodeProgram(container, error);
    if (!program) return nullptr;
    DumpShader(container);
    std::lock_guard guard(lock_);
    // Dead entries are swept at a limit that grows with the survivors, which keeps sweeps rare:
    // with 10 left, the next comes at 84 entries.
    if (programs_.size() >= next_cleaning_) {
      std::erase_if(programs_, [](const auto& entry) { return entry.second.program.expired(); });
      next_cleaning_ = programs_.size() * 2 + 64;
    }
    programs_[checksum] = {{container.begin(), container.end()}, program};
    return program;
  }

 private:
  struct Known {
    std::vector<uint8_t> container;
    std::weak_ptr<const shader::Program> program;
  };

  std::mutex lock_;
  std::map<std::array<uint32_t, 4>, Known> programs_;
  size_t next_cleaning_ = 64;
};

Programs& programs() {
  // Never destroyed, so code that runs during process exit can still use the table.
  static Programs& instance = *new Programs;
  return instance;
}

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

// Appends one source per declared range, in the order of the declarations, so the stage has to
// arrive without sources. On failure it may be left partly filled.
bool LoadStage(const D3D12_SHADER_BYTECODE& code, dxbc::ProgramType type,
               const RootSignature& signature, ShaderStage& stage, std::string& error) {
  const auto* bytes = static_cast<const uint8_t*>(code.pShaderBytecode);
  stage.program = programs().Find({bytes, code.BytecodeLength}, error);
  if (!stage.program) return false;
  if (stage.program->declarations.type != type) {
    error = "a shader for another stage";
    return false;
  }
  for (const shader::ResourceRange& range : stage.program->declarations.resources) {
    const auto [kind, letter] = KindOf(range.type);
    const RegisterSource source =
        signature.Find(kind, range.first, range.last, range.space, VisibilityOf(type));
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
