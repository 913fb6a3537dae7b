// A shader decoded for the executor: immutable, so that pipelines and threads share it.
//
// All values of an execution are in one row, the lane file; each place in it holds one component of
// a register for all lanes. Immediates and the constants that the shader names directly have places
// of their own, filled in when the program is bound. So an operand is always just a place.
#pragma once

#include "d3d12/shader/container.h"
#include "d3d12/shader/resources.h"
#include "d3d12/shader/shader_code.h"

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace compat::shader {

// The number of a place. Place 0 holds the mask of the running lanes and serves as "none".
using Place = uint16_t;

struct Program {
  // The number of the constant buffer that the shader carries itself.
  static constexpr uint16_t kImmediateBuffer = 0xFFFF;

  // A range, and the register in it that the program names.
  struct Binding {
    uint32_t range = 0;  // In code.resources.
    uint32_t register_index = 0;
  };

  struct Constant {
    Place place = 0;
    uint16_t buffer = 0;  // In constant_buffers.
    uint32_t word = 0;
  };

  struct Immediate {
    Place place = 0;
    uint32_t value = 0;
  };

  // Values of case labels in ascending order, and what runs for each.
  struct SwitchTable {
    struct Entry {
      uint32_t value = 0;
      uint32_t label = 0;
    };
    static constexpr uint32_t kNoLabel = 0xFFFF;

    std::vector<Entry> entries;
    uint32_t default_label = kNoLabel;
    std::vector<uint32_t> bodies;  // By label: where its code starts.

    uint32_t FindLabel(uint32_t value) const;
  };

  // Where a component is, or 0 when the program does not declare it. Inputs of geometry and domain
  // shaders exist for each vertex.
  Place FindInput(dxbc::OperandType type, uint32_t register_index, int component,
                  uint32_t vertex = 0) const;
  Place FindOutput(dxbc::OperandType type, uint32_t register_index, int component) const;

  // By the name in the signature, for stages to be linked: the first of a register's four places.
  // "vCoverage" and "vDomain" are inputs without an entry there.
  Place FindInput(std::string_view semantic, uint32_t semantic_index, uint32_t vertex = 0) const;
  Place FindOutput(std::string_view semantic, uint32_t semantic_index) const;

  // Where a geometry shader leaves an output of its n-th vertex.
  Place EmittedPlace(uint32_t vertex, Place output) const {
    return static_cast<Place>(first_emitted + vertex * (output_count + 1) + output - first_output);
  }
  // How many strips were cut before that vertex.
  Place StripPlace(uint32_t vertex) const {
    return EmittedPlace(vertex, static_cast<Place>(first_output + output_count));
  }

  std::vector<SignatureElement> inputs;
  std::vector<SignatureElement> outputs;
  std::vector<SignatureElement> patch_constants;
  ShaderCode declarations;  // Without instructions.
  Checksum checksum{};      // Of the container.

  // A hull shader has no code itself; each phase runs like a shader of its own. For those of the
  // constants the outputs are the patch constants.
  std::vector<std::shared_ptr<const Program>> phases;

  // What only depends on constants is worked out when the program is bound.
  std::vector<uint16_t> uniform_code;
  std::vector<uint16_t> code;
  std::vector<SwitchTable> switches;
  std::vector<Constant> constants;
  std::vector<Immediate> immediates;
  std::vector<Binding> constant_buffers;
  std::vector<Binding> buffers;

  uint32_t place_count = 0;
  Place first_input = 0;
  Place first_output = 0;
  uint32_t output_count = 0;
  std::vector<Place> cleared;  // What has to be 0 at the start.
  bool may_discard = false;
  uint32_t first_emitted = 0;

  // First of four places by {type, vertex, register}.
  std::map<std::array<uint32_t, 3>, Place> input_places;
  std::map<std::array<uint32_t, 3>, Place> output_places;
};

// Null, with the reason in `error`, for containers that are damaged or ask for what the system's
// shaders never do.
std::shared_ptr<const Program> DecodeProgram(std::span<const uint8_t> container,
                                             std::string& error);

// The same, but pipelines with equal shaders share one program for as long as any of them lives.
// From any thread.
std::shared_ptr<const Program> ShareProgram(std::span<const uint8_t> container, std::string& error);

}  // namespace compat::shader
