/*
 * Checks the translator's helpers from within: the packing of default modifications, the numbering
 * of temporaries, the operands of system constants, the choice of switches and the cap on code.
 * Most of this needs a translation under way, so the tests pass a lambda to Write and look at the
 * translator's state inside it. Expected code comes from a separate assembler. The switch test
 * changes a setting shared by the whole process and has to put it back.
 */
#include <orvane/core/cvar.h>

#include "graphics/pipeline/shader/testing/microcode_assembler.h"
#include "graphics/pipeline/shader/testing/test_translator.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace orvane::graphics {
namespace {

using testing::ElementsAreArray;
using testing::IsEmpty;

TEST(DxbcShaderTranslator, DefaultModifications) {
  TestTranslator translator;
  // The register count starts at bit 22 for vertex shaders and at bit 38 for pixel shaders, which
  // takes 64 bits.
  EXPECT_EQ(translator.GetDefaultVertexShaderModification(64, 0), 0xFFFFu | 64u << 22);
  EXPECT_EQ(translator.GetDefaultVertexShaderModification(300, 3),
            0xFFFFu | 44u << 22 | uint64_t{3} << 32);
  EXPECT_EQ(translator.GetDefaultPixelShaderModification(32), 0xFFFFu | uint64_t{32} << 38);
}

TEST(DxbcShaderTranslator, SystemTemps) {
  for (const bool is_dynamic : {false, true}) {
    ShaderUsage usage;
    // Registers 0 to 9 belong to the guest, so temporaries start at 10. With dynamic addressing
    // the guest registers are an array, and temporaries start at 0.
    usage.register_static_address_bound = 10;
    usage.register_dynamic_addressing = is_dynamic;
    AnalyzedShader shader(ShaderType::kPixel, usage);
    const uint32_t first = is_dynamic ? 0 : 10;
    TestTranslator t;
    t.Write(shader, 0, [&](TestTranslator&) {
      EXPECT_EQ(t.PushSystemTemp(0, 2), first);
      EXPECT_EQ(t.PushSystemTemp(0, 3), first + 2);
      // A zero mask must emit nothing; the mask 0b0101 below clears x and z with a single move.
      EXPECT_TRUE(t.shader_code_.empty());
      EXPECT_EQ(t.PushSystemTemp(0b0101), first + 5);
      std::vector<uint32_t> expected;
      dxbc::Statistics statistics{};
      dxbc::Assembler(expected, statistics).OpMov(dxbc::Dest::R(first + 5, "xz"), dxbc::Src::L(0));
      EXPECT_THAT(t.shader_code_, ElementsAreArray(expected));
      // Six are in use here. Popping three leaves three, and popping five more stops at zero.
      t.PopSystemTemp(3);
      EXPECT_EQ(t.temps_.system_temp_count_current, 3u);
      t.PopSystemTemp(5);
      EXPECT_EQ(t.temps_.system_temp_count_current, 0u);
    });
  }
}

TEST(DxbcShaderTranslator, SystemConstants) {
  const struct {
    int line;
    SystemConstant constant;
    // The bit is the constant's place in the enumeration; offset and size are in bytes. Offset 212
    // is row 13, byte 4, and size 8 is two components, so the operand is row 13 with yzzz.
    uint32_t bit, offset, size, element;
    dxbc::Src operand;
  } kCases[] = {
      {__LINE__, SystemConstant::br_flags, 0, 0, 4, 0, dxbc::Src::CB(0, 0, 0, "xxxx")},
      {__LINE__, SystemConstant::br_user_clip_planes, 6, 32, 96, 5, dxbc::Src::CB(0, 0, 7)},
      {__LINE__, SystemConstant::br_ndc_scale, 7, 128, 12, 0, dxbc::Src::CB(0, 0, 8, "xyzz")},
      {__LINE__, SystemConstant::br_point_screen_diameter_to_ndc_radius, 12, 168, 8, 0,
       dxbc::Src::CB(0, 0, 10, "zwww")},
      {__LINE__, SystemConstant::br_sample_count_log2, 15, 212, 8, 0,
       dxbc::Src::CB(0, 0, 13, "yzzz")},
      {__LINE__, SystemConstant::br_edram_depth_base_dwords_scaled, 19, 232, 4, 0,
       dxbc::Src::CB(0, 0, 14, "zzzz")},
      {__LINE__, SystemConstant::br_color_exp_bias, 20, 240, 16, 0, dxbc::Src::CB(0, 0, 15)},
      {__LINE__, SystemConstant::br_edram_blend_constant, 29, 448, 16, 0, dxbc::Src::CB(0, 0, 28)},
  };
  AnalyzedShader shader(ShaderType::kPixel, {});
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.line);
    EXPECT_EQ(GetSystemConstantInfo(test.constant).offset, test.offset);
    EXPECT_EQ(GetSystemConstantInfo(test.constant).size, test.size);
    // A new translator for each case, so that the mask of used constants holds the one bit
    // expected.
    TestTranslator t;
    t.Write(shader, 0, [&](TestTranslator&) {
      EXPECT_EQ(t.LoadSystemConstant(test.constant, test.element), test.operand);
      EXPECT_EQ(t.buffers_.system_constants_used, uint64_t{1} << test.bit);
    });
  }
}

TEST(DxbcShaderTranslator, SwitchIsDecidedOncePerTranslation) {
  AnalyzedShader shader(ShaderType::kPixel, {});
  TestTranslator intel({.vendor_id = 0x8086});
  intel.Write(shader, 0, [&](TestTranslator&) { EXPECT_FALSE(intel.UseSwitchForControlFlow()); });
  TestTranslator other({.vendor_id = 0x10DE});
  other.Write(shader, 0, [&](TestTranslator&) {
    EXPECT_TRUE(other.UseSwitchForControlFlow());
    // Changed in the middle of a translation, which must keep its first choice. The next Write has
    // to see the new value.
    cvar::SetFlagByName("dxbc_switch", "false");
    EXPECT_TRUE(other.UseSwitchForControlFlow());
  });
  other.Write(shader, 0, [&](TestTranslator&) { EXPECT_FALSE(other.UseSwitchForControlFlow()); });
  // Other tests in the process would otherwise run without switches.
  cvar::ResetFlag("dxbc_switch");
}

// Each kill exports what there is first, which takes more than a thousand instructions. Files may
// name such a shader for many pipelines, so it leaves nothing behind and ends early.
TEST(DxbcShaderTranslator, CodeIsCapped) {
  using namespace ucode;  // NOLINT: the program reads better.
  std::vector<Instruction> block;
  for (uint32_t i = 0; i < 5; ++i) block.push_back(Move(ExportData(i), R(0)));
  // The five exports stay in front and 145 kills follow. At about 3,616 words for each kill they
  // reach the cap of 524,288.
  block.resize(150, Alu(Scalar(AluScalarOpcode::kKillOne, R(0, ""), R(0, "x"))));
  AssembledShader shader(ShaderType::kPixel, Program({Alloc(AllocKind::kMemExport), Exec(block)}));
  DxbcShaderTranslator translator(0, true, false, false, true, 1, 1);
  Shader::Translation& translation = *shader.GetOrCreateTranslation(0);
  EXPECT_FALSE(translator.TranslateAnalyzedShader(translation));
  // A stopped translation must leave no binary at all, not one cut short.
  EXPECT_THAT(translation.translated_binary(), IsEmpty());
}

}  // namespace
}  // namespace orvane::graphics
