/*
 * Builds vertices, command streams and a shader for the tests to draw with. BeginScene gives a
 * stream to chain further commands onto. ExportingVertexShader and SetExportStream belong
 * together: the shader computes its export addresses from constants that the other sets.
 */
#include "graphics/d3d12/commands/testing/scene_parts.h"

#include "graphics/pipeline/shader/testing/microcode_assembler.h"

namespace orvane::graphics::d3d12 {

std::vector<cmd::Vertex> Box(const cmd::Rectangle& area, const cmd::Float4& value, float depth,
                             uint32_t size) {
  // Pixels count down from the top and clip space goes up, hence the flipped y. With a size of 64,
  // pixel (16, 16) becomes (-0.5, 0.5).
  const auto corner = [&](int32_t x, int32_t y) {
    const float pixel = 2.0f / static_cast<float>(size);
    return cmd::Vertex{
        {static_cast<float>(x) * pixel - 1, 1 - static_cast<float>(y) * pixel, depth, 1}, value};
  };
  return {corner(area.left, area.top), corner(area.right, area.top),
          corner(area.left, area.bottom)};
}

cmd::Stream BeginScene(cmd::Arena& arena, const cmd::Target& target) {
  cmd::Stream stream(arena);
  stream.Set(target)
      .Clear(0xFF000000)
      .LoadShaders(cmd::PlainVertexShader(), cmd::PlainPixelShader());
  return stream;
}

cmd::Words ExportingVertexShader(uint32_t stream_count) {
  using namespace ucode;
  constexpr uint32_t kStride = sizeof(cmd::Vertex) / 4;
  std::vector<ControlFlow> program = {Exec(
      {VertexFetch(R(1), R(0, "x"), cmd::kDefaultVertexSlot, {.stride = kStride}),
       VertexFetch(R(2), R(0, "x"), cmd::kDefaultVertexSlot, {.stride = kStride, .offset = 4})})};
  // The address is index * C9 + C(10 + i). As C9 is (0, 1, 0, 0), vertex 5 adds 5 to the y of the
  // stream's constant. The fetches above leave R0 alone because the index is needed here.
  for (uint32_t i = 0; i < stream_count; ++i) {
    program.push_back(Alloc(AllocKind::kMemExport));
    program.push_back(Exec({Alu(Vector(AluVectorOpcode::kMad, ExportAddress(), R(0, "x"),
                                       C(kFirstExportStream - 1), C(kFirstExportStream + i))),
                            Move(ExportData(0), R(2))}));
  }
  program.insert(program.end(),
                 {Alloc(AllocKind::kPosition), Exec({Move(Position(), R(1))}),
                  Alloc(AllocKind::kInterpolators), ExecEnd({Move(Interpolator(0), R(2))})});
  return Program(program);
}

cmd::Stream& SetExportStream(cmd::Stream& stream, uint32_t number, uint32_t address,
                             uint32_t element_count) {
  const auto words = cmd::ExportStream{address, element_count}.Words();
  // The multiplier is shared by all streams and set each time. The bank counts in words, four to a
  // constant, so stream 1 starts at word 44.
  return stream.SetConstants(ShaderType::kVertex, kFirstExportStream - 1, {{0, 1, 0, 0}})
      .SetConstants(cmd::Bank::kFloat, (kFirstExportStream + number) * 4,
                    {words.begin(), words.end()});
}

}  // namespace orvane::graphics::d3d12
