// The file form of a shader: a header with a checksum, and chunks. Only the signatures and the code
// matter to a device that runs the shader.
#pragma once

#include <dxbc.h>

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace compat::shader {

// One register, or a part of one, that passes between two stages.
struct SignatureElement {
  std::string name;
  uint32_t semantic_index = 0;
  dxbc::SystemValue system_value = dxbc::SystemValue::kUndefined;
  dxbc::ComponentType component_type = dxbc::ComponentType::kUnknown;
  uint32_t register_index = 0;  // 0xFFFFFFFF for values without one: depth, coverage.
  uint8_t mask = 0;
  uint8_t stream = 0;
};

// Stages are linked by name and index, whatever the registers. Letter case does not count.
const SignatureElement* FindElement(std::span<const SignatureElement> signature,
                                    std::string_view name, uint32_t semantic_index);

struct Container {
  std::vector<SignatureElement> inputs;
  std::vector<SignatureElement> outputs;
  std::vector<SignatureElement> patch_constants;
  std::vector<uint32_t> code;
};

// False, with the reason in `error`, for anything but an undamaged container with code.
bool ReadContainer(std::span<const uint8_t> bytes, Container& container, std::string& error);

// The four words that belong into the header of the container, which is at least 20 bytes long.
using Checksum = std::array<uint32_t, 4>;
Checksum ContainerChecksum(std::span<const uint8_t> bytes);

}  // namespace compat::shader
