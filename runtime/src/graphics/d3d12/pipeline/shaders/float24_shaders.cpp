#include "float24_shaders.h"

#include <orvane/dxbc/shader_writer.h>
#include <orvane/graphics/pipeline/shader/dxbc_shader_translator.h>

namespace orvane::graphics::d3d12 {
namespace {

using namespace dxbc;

// At each sample, as translated shaders take it: a later draw may test for equal depth.
Float ReadGuestDepth(ShaderWriter& shader) {
  const Float position = shader.Input<float>(
      {.name = "SV_Position", .interpolation = InterpolationMode::kLinearNoPerspectiveSample});
  return Saturated(position.z() * 2.0f);
}

}  // namespace

std::vector<uint8_t> WriteFloat24TruncatingPixelShader() {
  constexpr float kSmallest = 0x1p-34f;
  constexpr int32_t kSurplusBits = 23 - 20;
  // Each binade below this one is a denormal of the guest's and has a bit less.
  constexpr int32_t kLowestNormalExponent = 127 - 14;

  ShaderWriter shader(ProgramType::kPixel);
  const Float depth = ReadGuestDepth(shader);
  const Int exponent = AsInt(ExtractBits(AsUInt(depth), 23u, 8u));
  const Int lost_bits = Max(Int(kLowestNormalExponent + kSurplusBits) - exponent, kSurplusBits);
  const Float truncated = AsFloat(InsertBits(AsUInt(depth), 0u, 0u, AsUInt(lost_bits)));
  shader.Output<float>({.name = "SV_DepthLessEqual", .size = 1}) =
      Select(depth < kSmallest, Float(0.0f), truncated) * 0.5f;
  return shader.Finish();
}

std::vector<uint8_t> WriteFloat24RoundingPixelShader() {
  ShaderWriter shader(ProgramType::kPixel);
  // The depth, and scratch space beside it.
  const Variable<float> work = shader.Var(ReadGuestDepth(shader)("xxx"));
  const Scalar depth(work.temp(), 0);
  const Scalar scratch = depth.Next();
  DxbcShaderTranslator::PreClampedDepthTo20e4(shader.assembler(), depth, depth, scratch,
                                              /*round_to_nearest_even=*/true,
                                              /*remap_from_0_to_0_5=*/false);
  DxbcShaderTranslator::Depth20e4To32(shader.assembler(), depth, depth, 0, scratch, scratch.Next(),
                                      /*remap_to_0_to_0_5=*/true);
  shader.Output<float>({.name = "SV_Depth", .size = 1}) = work.x();
  return shader.Finish();
}

}  // namespace orvane::graphics::d3d12
