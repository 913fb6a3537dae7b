// What the generated geometry and hull shaders have in common: the form of their container, and the
// system constants as their only resource. Stateless.
#pragma once

#include <orvane/dxbc/assembler.h>
#include <orvane/dxbc/container.h>
#include <orvane/graphics/pipeline/shader/system_constants.h>

#include <functional>
#include <vector>

namespace orvane::graphics::d3d12 {

inline constexpr std::string_view kSystemCbufferName = "br_system_cbuffer";

struct ShaderInterface {
  dxbc::ProgramType type{};
  // Those that the resource definitions name, in the order of the buffer. The last one ends it.
  std::vector<SystemConstant> constants = {};
  std::vector<dxbc::SignatureElement> inputs = {};
  std::vector<dxbc::SignatureElement> outputs = {};
  std::vector<dxbc::SignatureElement> patch_constants = {};
};

// Replaces the words by the container. `write_code` also writes the declarations.
void WriteGeneratedContainer(std::vector<uint32_t>& words, const ShaderInterface& interface,
                             const std::function<void(dxbc::Assembler&)>& write_code);

// Does nothing for a shader without constants.
void DeclareSystemConstants(dxbc::Assembler& assembler, const ShaderInterface& interface);
// Its components from x up.
dxbc::Src ReadSystemConstant(SystemConstant constant, uint32_t element = 0);

// An element of floats, as an input that is read or an output that is written.
dxbc::SignatureElement AsInput(dxbc::SignatureElement element);
dxbc::SignatureElement AsOutput(dxbc::SignatureElement element);

}  // namespace orvane::graphics::d3d12
