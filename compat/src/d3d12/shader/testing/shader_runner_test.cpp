/*
 * Builds small shaders with TestShader and passes their containers to the runner and the
 * disassembler. The runner's tests follow values from named inputs, constants, a buffer and a
 * texture callback to the outputs, and check that a failed decode leaves an error and zero
 * outputs. The disassembler's test compares its whole text.
 */
#include "d3d12/shader/testing/test_shader.h"

#include <compat/shader.h>
#include <compat/testing/shader_runner.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>

namespace compat::shader::testing {
namespace {

constexpr OperandType kView = OperandType::kUnorderedAccessView;

// Registers hold raw words, so floats are passed and compared by their bits.
uint32_t F(float value) {
  return std::bit_cast<uint32_t>(value);
}

TEST(ShaderRunner, LinksByName) {
  TestShader shader(dxbc::ProgramType::kPixel);
  shader.Input(2).Output(0).Temps(1).ConstantBuffer(0);
  // Two names share v2: TEXCOORD3 owns x and y by mask 0x3, SV_IsFrontFace owns z by mask 0x4. The
  // depth output has no register number.
  shader.Resource(kView, 1, dxbc::ResourceDimension::kBuffer)
      .Resource(OperandType::kResource, 4, dxbc::ResourceDimension::kTexture2D)
      .Resource(OperandType::kSampler, 5)
      .Declare(Opcode::kDclInput, 0, MakeOperand(OperandType::kInputCoverageMask, {}, "x"))
      .Declare(Opcode::kDclOutput, 0, MakeOperand(OperandType::kOutputDepth, {}, "x"))
      .Signature(false, "TEXCOORD", 3, 2, 0x3)
      .Signature(false, "SV_IsFrontFace", 0, 2, 0x4)
      .Signature(true, "SV_Target", 0, 0)
      .Signature(true, "SV_Depth", 0, 0xFFFFFFFF, 1);
  // The sample takes its level from cb0[0].y, the depth is v2.z, and the coverage mask is stored
  // at element 1 of u1.
  shader
      .Add(Opcode::kSampleL, {Out(0), In(2), View(OperandType::kResource, 4),
                              View(OperandType::kSampler, 5, ""), Constant(0, {0}, "y")})
      .Add(Opcode::kMov, {MakeOperand(OperandType::kOutputDepth, {}, "x"), In(2, "z")})
      .Add(Opcode::kStoreUavTyped,
           {View(kView, 1), Value(1u), MakeOperand(OperandType::kInputCoverageMask, {}, "x")})
      .Add(Opcode::kRet);

  ShaderRunner runner(shader.Container());
  ASSERT_EQ("", runner.error());
  const std::vector<uint32_t> constants = {0, F(1.5f)};
  std::vector<uint32_t> memory(2);
  runner.SetConstants(0, constants);
  runner.SetBuffer('u', 1, memory);
  // The texel returned is made of the request itself, so the colour output shows what the callback
  // was asked.
  runner.SetTextures([](const ShaderRunner::TextureRead& read) {
    EXPECT_EQ(ShaderRunner::TextureRead::Kind::kSampleLevel, read.kind);
    return ShaderRunner::Register{read.texture, read.sampler, read.coordinates[1], read.level};
  });
  // The lower-case name must still match. The 99s lie outside mask 0x3 and are not written.
  runner.SetInput(2, "texcoord", 3, {F(0.25f), F(0.5f), 99, 99});
  // Only z is written. Were the mask ignored, the zeros would overwrite the coordinates set just
  // before.
  runner.SetInput(2, "SV_IsFrontFace", 0, {0, 0, 7, 0});
  runner.SetInput(2, "vCoverage", 0, {0xB});
  runner.SetInput(2, "SV_Position", 0, {1, 2, 3, 4});  // Not read.
  EXPECT_EQ(0u, runner.Run(0b100).discarded);
  // Texture register 4, sampler register 5, the y coordinate and the level, in the callback's
  // order.
  EXPECT_EQ((ShaderRunner::Register{4, 5, F(0.5f), F(1.5f)}), runner.Output(2, "SV_Target", 0));
  EXPECT_EQ(7u, runner.Output(2, "SV_Depth", 0)[0]);
  EXPECT_EQ(0xBu, memory[1]);
}

TEST(ShaderRunner, SaysWhyAShaderCannotRun) {
  // An empty container leaves no program, and the calls below must cope with that.
  ShaderRunner runner({});
  EXPECT_EQ("not a shader container", runner.error());
  runner.SetInput(0, "SV_VertexID", 0, {});
  runner.Run(1);
  EXPECT_EQ(ShaderRunner::Register{}, runner.Output(0, "SV_Position", 0));
}

TEST(Disassembler, WritesTheCustomaryNotation) {
  TestShader shader(dxbc::ProgramType::kVertex);
  shader.ConstantBuffer(0, 29).Input(0).Temps(2).ArrayOf(0, 8);
  TestInstruction saturated{Opcode::kMad,
                            {Temp(0, "xz"), -Absolute(Temp(1, "y")), Value(0.5f), In(0)}};
  saturated.saturate = true;
  shader.Add(Opcode::kIf, {Temp(0, "x")})
      .Add(saturated)
      .Add(Opcode::kEndIf)
      .Add(Opcode::kMov, {Array(0, {4, 1, 2}), Constant(0, {0, 0, 3}, "wzyx")})
      .Add(Opcode::kAnd, {Temp(0, "xyzw"), Temp(0, "x"), Values(1, 0xFFFFFFFF, 0xFF00FF00, 0)});
  // Sources show just the components the destination mask uses, so v0 appears as v0.xz. The array
  // index {4, 1, 2} reads as r1.z + 4, and 0xFFFFFFFF is written as -1.
  EXPECT_EQ(
      "vs_5_1\n"
      "dcl cb0[0:0][29], space 0\n"
      "dcl_input v0\n"
      "dcl_temps 2\n"
      "dcl_indexableTemp x0[8], 4\n"
      "   0: if_nz r0.x\n"
      "   1:   mad_sat r0.xz, -|r1.y|, l(0.5), v0.xz\n"
      "   2: endif\n"
      "   3: mov x0[r1.z + 4], cb0[0][r0.w].wzyx\n"
      "   4: and r0, r0.x, l(1, -1, 0xFF00FF00, 0)\n",
      DisassembleShader(shader.Container()));
  EXPECT_THAT(DisassembleShader({}), ::testing::StartsWith("Not a readable shader: "));
}

}  // namespace
}  // namespace compat::shader::testing
