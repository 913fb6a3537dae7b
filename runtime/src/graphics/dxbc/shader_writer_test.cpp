/*
 * Builds a small pixel, compute and geometry shader through ShaderWriter and expects Finish() to
 * return something that is not empty. The result itself is not looked into. The program type is
 * fixed at construction, resources and inputs are declared before the code that uses them, and
 * Finish() comes last.
 */
#include <orvane/graphics/dxbc/shader_writer.h>

#include <gtest/gtest.h>

#include <cstring>

namespace orvane::graphics::dxbc {
namespace {

TEST(ShaderWriter, PixelShader) {
  ShaderWriter shader(ProgramType::kPixel);
  ConstantBuffer constants = shader.Constants("constants", 0);
  const Float scale = constants.Add<float>("scale", 2);
  const Texture<float> source = shader.Texture2D<float>("source", 0);
  const Sampler sampler = shader.Sampler("bilinear", 0);
  const Float position = shader.Input<float>({"SV_Position"});
  Variable<float> color = shader.Output<float>({"SV_Target"});
  color("xyz") = source.Sample(sampler, position("xy") * scale)("xyz");
  color("w") = 1.0f;
  EXPECT_FALSE(shader.Finish().empty());
}

TEST(ShaderWriter, ComputeShader) {
  ShaderWriter shader(ProgramType::kCompute);
  shader.SetThreadGroup(8, 8, 1);
  ConstantBuffer constants = shader.Constants("constants", 0);
  const UInt pitch = constants.Add<uint32_t>("pitch");
  const Array<uint32_t> offsets = constants.AddArray<uint32_t>("offsets", 2, 4);
  const TypedBuffer<uint32_t> target = shader.WritableBuffer<uint32_t>("target", 0, 4);
  const RawBuffer bytes = shader.ReadOnlyBytes("bytes", 0);
  const float kTable[] = {1.0f, 2.0f};
  const Array<float> table = shader.Table<float>(kTable);

  const UInt thread = shader.ThreadId();
  shader.ReturnIf(thread.x() >= pitch);
  // A pitch of 0 never gets here: an unsigned thread.x() is at least 0, so the return above is
  // taken first.
  const auto [row, column] = Divide(thread.x(), pitch);
  Variable<uint32_t> sum = shader.Var(UInt(0));
  Variable<uint32_t> i = shader.Var(column);
  // Counts down with the test on top: a column of 3 loads for i = 3, 2 and 1, a column of 0 not at
  // all.
  shader.Loop([&] {
    shader.BreakIf(i == 0);
    // The shift turns an index into a byte offset, and i & 3 stays within the four offsets.
    sum += bytes.Load((i << 2) + offsets[i & 3].y());
    i = i - 1;
  });
  const Float scaled = Saturated(ToFloat(sum) * table[row % 2] - 0.5f);
  shader.If(
      Any(Join(scaled, 1.0f) > 0.25f), [&] { sum = sum | 1; }, [&] { sum = ~sum; });
  const Int signed_sum = Min(AsInt(sum) >> 3, -1);
  target.Store(thread.x(), Join(sum, AsUInt(signed_sum), AsUInt(-scaled),
                                Select(scaled < 1.0f, ExtractBits(sum, 8, 4), 0)));
  EXPECT_FALSE(shader.Finish().empty());
}

TEST(ShaderWriter, GeometryShader) {
  ShaderWriter shader(ProgramType::kGeometry);
  shader.SetPrimitives(::dxbc::GsInputPrimitive::kTriangle,
                       ::dxbc::PrimitiveTopology::kTriangleStrip, 4);
  const std::vector<Float> position = shader.VertexInputs<float>({"SV_Position"});
  Variable<float> corner = shader.Output<float>({"SV_Position"});
  const Float edge = position[1]("xy") - position[0]("xy");
  shader.ReturnIf(Dot(edge, edge) == 0.0f);
  // This C++ loop runs while the shader is written, so its body is written out once per vertex.
  for (const Float& vertex : position) {
    corner = vertex;
    shader.EmitVertex();
  }
  // Completes a parallelogram: corners (0,0), (1,0) and (0,1) give (1,1). It is the fourth vertex,
  // which reaches the limit set above.
  corner = position[1] + position[2] - position[0];
  shader.EmitVertex();
  shader.CutStrip();
  EXPECT_FALSE(shader.Finish().empty());
}

}  // namespace
}  // namespace orvane::graphics::dxbc
