/*
 * Writes the vertex and pixel shader that the tests draw with. CreateVertices binds its buffer to
 * raw slot 7, the slot that VertexShader loads from by vertex number, so the two must change
 * together.
 */
#include "test_shaders.h"

namespace orvane::graphics::d3d12 {

using namespace dxbc;  // NOLINT

Shader VertexShader() {
  ShaderWriter shader(ProgramType::kVertex);
  ConstantBuffer constants = shader.Constants("constants", 0);
  const Float size = constants.Add<float>("size", 2);
  const RawBuffer vertices = shader.ReadOnlyBytes("vertices", 7);
  const UInt id = shader.Input<uint32_t>({"SV_VertexID", 0, 1});
  Variable<float> value = shader.Output<float>({"VALUE"});
  Variable<float> position = shader.Output<float>({"SV_Position"});
  // A TestVertex has 32 bytes, so vertex 2 starts at byte 64 and its value at byte 80.
  const UInt address = id * static_cast<uint32_t>(sizeof(TestVertex));
  const Float place = AsFloat(vertices.Load(address, 4));
  value = AsFloat(vertices.Load(address + 16, 4));
  // From pixels to the square between -1 and 1, before the division by w.
  const Float unit = place("xy") / size * 2.0f - 1.0f;
  // Multiplying by w undoes the division that follows the shader. At x = 25 of 100 pixels the unit
  // is -0.5. Pixel rows count downwards, so y changes its sign.
  position("x") = unit.x() * place.w();
  position("y") = -unit.y() * place.w();
  position("z") = place.z() * place.w();
  position("w") = place.w();
  return shader.Finish();
}

Shader ColorShader() {
  ShaderWriter shader(ProgramType::kPixel);
  const Float value = shader.Input<float>({"VALUE"});
  Variable<float> color = shader.Output<float>({"SV_Target"});
  color = value;
  return shader.Finish();
}

Resource CreateVertices(TestDevice& device, const std::vector<TestVertex>& vertices) {
  Resource buffer = device.CreateBuffer(vertices);
  device.SetRawBuffer(7, buffer.Get());
  return buffer;
}

}  // namespace orvane::graphics::d3d12
