// Small shaders that several tests draw with.
#pragma once

#include <orvane/dxbc/shader_writer.h>

#include <array>
#include <bit>
#include <cstdint>
#include <vector>

#include "test_device.h"

namespace orvane::graphics::d3d12 {

// What tests write further shaders with.
using dxbc::ConstantBuffer;
using dxbc::Float;
using dxbc::ProgramType;
using dxbc::RawBuffer;
using dxbc::Sampler;
using dxbc::ShaderWriter;
using dxbc::Texture;
using dxbc::TypedBuffer;
using dxbc::UInt;
using dxbc::Variable;

// A vertex of what the shaders below draw. Positions are in pixels, the depth and w as they are.
struct TestVertex {
  float x = 0;
  float y = 0;
  float z = 0;
  float w = 1;
  std::array<float, 4> value{};  // Colour or coordinates.
};

// Reads vertices from the raw buffer at t7; the first two constants are the picture's size.
Shader VertexShader();
// Draws the value as the colour.
Shader ColorShader();

Resource CreateVertices(TestDevice& device, const std::vector<TestVertex>& vertices);

inline std::vector<uint32_t> Floats(std::initializer_list<float> values) {
  std::vector<uint32_t> words(16);
  size_t i = 0;
  for (const float value : values) words[i++] = std::bit_cast<uint32_t>(value);
  return words;
}

}  // namespace orvane::graphics::d3d12
