// For tests: runs compiled shaders without a device.
//
//   ShaderRunner runner(container);
//   runner.SetConstants(0, system_constants);
//   runner.SetBuffer('u', 1, edram);
//   runner.SetInput(lane, "SV_VertexID", 0, {7});
//   runner.Run(1);
//   runner.Output(lane, "SV_Position", 0)
#pragma once

#include <dxbc.h>

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace compat {

class ShaderRunner {
 public:
  // As many vertices, pixels or threads run at once. Pixels come in quads of four lanes: upper
  // left, upper right, lower left, lower right.
  static constexpr int kLaneCount = 16;

  // The bits of a register's components, whatever the type.
  using Register = std::array<uint32_t, 4>;

  // What one lane asks of a texture. Samples have floating-point coordinates; texels have integers,
  // with the mip level in the fourth.
  struct TextureRead {
    enum class Kind { kSampleLevel, kSampleGradient, kQueryLevel, kTexel };

    Kind kind = Kind::kTexel;
    uint32_t space = 0;
    uint32_t texture = 0;  // The register, with what a bindless shader adds to it.
    uint32_t sampler = 0;
    Register coordinates{};
    Register x_gradient{};
    Register y_gradient{};
    uint32_t level = 0;  // Or the number of the sample.
  };

  struct Result {
    uint32_t discarded = 0;       // Lanes.
    bool is_over_budget = false;  // A loop did not end.
  };

  explicit ShaderRunner(std::span<const uint8_t> container);
  ~ShaderRunner();

  // Why the shader cannot run; empty for a sound one.
  const std::string& error() const;

  // The memory stays the caller's. Buffers are views of kind 't' or 'u' in space 0; an element of a
  // typed one is as many words as given.
  void SetConstants(uint32_t register_index, std::span<const uint32_t> words);
  void SetBuffer(char kind, uint32_t register_index, std::span<uint32_t> words,
                 uint32_t words_per_element = 1);
  void SetTextures(std::function<Register(const TextureRead&)> read);

  // By the names of the shader's signature, and "vCoverage" and "vDomain", which are in none. Names
  // that the shader does not read are fine. Geometry and domain shaders have inputs per vertex.
  void SetInput(int lane, std::string_view semantic, uint32_t semantic_index, const Register& value,
                uint32_t vertex = 0);
  Register Output(int lane, std::string_view semantic, uint32_t semantic_index) const;

  // By the registers of the code. Null where the shader declares no such component.
  uint32_t* Input(dxbc::OperandType type, uint32_t register_index, int component, int lane,
                  uint32_t vertex = 0);
  const uint32_t* Output(dxbc::OperandType type, uint32_t register_index, int component,
                         int lane) const;

  // Of a geometry shader.
  uint32_t EmittedVertexCount(int lane) const;
  Register EmittedOutput(int lane, uint32_t vertex, std::string_view semantic,
                         uint32_t semantic_index) const;

  // Runs the lanes of the first mask. Those outside of the second change no memory; they are there
  // for their neighbours.
  Result Run(uint32_t lanes, uint32_t writing = ~0u);
  Result RunThreadGroup(const std::array<uint32_t, 3>& group);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace compat
