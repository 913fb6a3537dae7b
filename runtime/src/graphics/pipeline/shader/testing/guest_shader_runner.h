// For tests: a guest shader, translated, checked and run on the processor for sixteen vertices or
// pixels at once.
//
//   AssembledShader shader(ShaderType::kVertex, {...});
//   VertexShaderRunner runner(shader, {.interpolator_mask = 0b1});
//   runner.floats[3] = {1.0f, 2.0f};
//   runner.Run();
//   runner.Interpolator(0, lane)  // What the guest exported.
//
// The host's part in the position does nothing at first, so it comes out as the guest exported it.
#pragma once

#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

#include "graphics/dxbc/testing/runner.h"

#include <array>
#include <bit>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace orvane::graphics {

class GuestShaderRunner {
 public:
  using Vector = std::array<float, 4>;
  static constexpr uint32_t kLaneCount = dxbc::ShaderRunner::kLaneCount;

  struct Options {
    uint32_t vendor_id = 0;
    bool bindless = true;
    bool edram_rov = true;
    uint32_t scale = 1;
    bool source_map = false;
    bool gamma_as_srgb = false;
    bool msaa_2x = true;
  };
  // The vendor for which there are no switches in the code.
  static constexpr uint32_t kVendorWithoutSwitch = 0x8086;

  // Lanes outside `writing` only help their neighbours. Returns those that were discarded.
  uint32_t Run(uint32_t lanes = dxbc::ShaderRunner::kAllLanes,
               uint32_t writing = dxbc::ShaderRunner::kAllLanes);

  Vector Output(uint32_t register_index, uint32_t lane) const;

  dxbc::ShaderRunner& host() { return host_; }
  const std::vector<uint8_t>& container() const { return container_; }
  // The instructions as text.
  std::vector<std::string> code() const;

  SystemConstants system;
  // The guest's constants, all of them.
  std::array<Vector, 256> floats{};
  std::array<uint32_t, 8> bools{};
  std::array<uint32_t, 32> loops{};
  std::array<uint32_t, 192> fetches{};

  // How often a loop runs, where its index starts and how it goes on.
  static constexpr uint32_t Loop(uint32_t count, uint32_t start = 0, int32_t step = 1) {
    return count | start << 8 | (static_cast<uint32_t>(step) & 0xFF) << 16;
  }

 protected:
  GuestShaderRunner(Shader& shader, uint64_t modification, Options options);

 private:
  Shader& shader_;
  std::vector<uint8_t> container_;
  dxbc::ShaderRunner host_;
};

class VertexShaderRunner : public GuestShaderRunner {
 public:
  // Each lane begins with its number as the vertex index.
  VertexShaderRunner(Shader& shader, VertexShaderModification modification, Options options);
  VertexShaderRunner(Shader& shader, VertexShaderModification modification)
      : VertexShaderRunner(shader, modification, Options()) {}

  Vector Interpolator(uint32_t index, uint32_t lane) const;
  Vector Position(uint32_t lane) const;

 private:
  const VertexShaderModification modification_;
};

class PixelShaderRunner : public GuestShaderRunner {
 public:
  PixelShaderRunner(Shader& shader, PixelShaderModification modification, Options options)
      : GuestShaderRunner(shader, modification.bits(), options) {}
};

}  // namespace orvane::graphics
