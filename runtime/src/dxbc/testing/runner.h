// For tests: runs a shader on the processor, for sixteen vertices, pixels or threads at once.
//
//   ShaderRunner runner(container);
//   runner.constants[0] = {...};                        // b0
//   runner.Input(OperandType::kInput, 0, 1, lane) = 5;  // v0.y
//   runner.Run();
//   runner.Output(OperandType::kOutput, 0, 0, lane)     // o0.x
#pragma once

#include <compat/testing/shader_runner.h>
#include <orvane/dxbc/operand.h>

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <vector>

namespace orvane::graphics::dxbc {

class ShaderRunner {
 public:
  static constexpr uint32_t kLaneCount = 16;
  static constexpr uint32_t kAllLanes = (1u << kLaneCount) - 1;

  struct Buffer {
    std::vector<uint32_t> words;
    uint32_t element_size = 4;  // Of typed views.
  };

  // A container that cannot be run fails the test and runs as nothing.
  explicit ShaderRunner(std::span<const uint8_t> container);
  ~ShaderRunner();

  // Bits for the lanes that were discarded. Lanes outside `writing` only help their neighbours.
  uint32_t Run(uint32_t lanes = kAllLanes, uint32_t writing = kAllLanes);

  // What the shader does not declare can be written, and reads as 0.
  // Domain and geometry shaders have the inputs of several vertices.
  uint32_t& Input(OperandType type, uint32_t register_index, uint32_t component, uint32_t lane,
                  uint32_t vertex = 0);
  uint32_t Output(OperandType type, uint32_t register_index, uint32_t component,
                  uint32_t lane) const;

  // By register: b#, t# and u#, the last two as buffers.
  std::map<uint32_t, std::vector<uint32_t>> constants;
  std::map<uint32_t, Buffer> resources;
  std::map<uint32_t, Buffer> views;
  // Asked for every texel; without it they are 0.
  using TextureRead = compat::ShaderRunner::TextureRead;
  std::function<std::array<uint32_t, 4>(const TextureRead&)> textures;

 private:
  struct Machine;
  std::unique_ptr<Machine> machine_;
};

}  // namespace orvane::graphics::dxbc
