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

#include "dxbc/testing/runner.h"

#include <array>
#include <bit>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace orvane::graphics {

// How many steps it is from one number to the other. Zeros are two, and numbers that are too small
// to count are zeros.
int64_t GetDistance(float a, float b);

class GuestShaderRunner {
 public:
  using Vector = std::array<float, 4>;
  static constexpr uint32_t kLaneCount = dxbc::ShaderRunner::kLaneCount;

  struct Options {
    uint32_t vendor_id = 0;
    bool bindless = true;
    bool edram_rov = false;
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
  // What a texture is read through, for the host's `textures`.
  HostTextureBinding FindView(const dxbc::ShaderRunner::TextureRead& read) const;
  HostSamplerBinding FindSampler(const dxbc::ShaderRunner::TextureRead& read) const;

  dxbc::ShaderRunner& host() { return host_; }
  const dxbc::ShaderRunner& host() const { return host_; }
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
  GuestShaderRunner(DxbcShader& shader, uint64_t modification, Options options);

 private:
  DxbcShader& shader_;
  std::vector<uint8_t> container_;
  dxbc::ShaderRunner host_;
};

class VertexShaderRunner : public GuestShaderRunner {
 public:
  // Each lane begins with its number as the vertex index.
  VertexShaderRunner(DxbcShader& shader, VertexShaderModification modification, Options options);
  VertexShaderRunner(DxbcShader& shader, VertexShaderModification modification)
      : VertexShaderRunner(shader, modification, Options()) {}

  Vector Interpolator(uint32_t index, uint32_t lane) const;
  Vector Position(uint32_t lane) const;

 private:
  const VertexShaderModification modification_;
};

// Alpha lets all pixels pass at first, and colors come out as the guest exported them.
class PixelShaderRunner : public GuestShaderRunner {
 public:
  PixelShaderRunner(DxbcShader& shader, PixelShaderModification modification, Options options = {});

  void SetInput(uint32_t lane, uint32_t input, uint32_t component, float value);
  void SetPosition(uint32_t lane, uint32_t x, uint32_t y, float depth = 0.0f);
  void SetFace(uint32_t lane, bool is_front);

  uint32_t Coverage(uint32_t lane) const;
  float Depth(uint32_t lane, dxbc::OperandType output = dxbc::OperandType::kOutputDepth) const;

  // The input after the interpolators. The next one has the face and, in y, the sample.
  uint32_t position_input() const { return position_input_; }

 private:
  const uint32_t position_input_;
};

}  // namespace orvane::graphics
