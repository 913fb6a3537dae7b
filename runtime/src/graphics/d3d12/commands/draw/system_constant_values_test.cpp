/*
 * Sets a few guest registers, has UpdateSystemConstantValues fill a SystemConstants from them, and
 * compares words of the result bit for bit. The cases stand in one table, and a single loop runs
 * them with a new register file and new constants for each row, so that no row sees what another
 * has set. A row names the constant it looks at, and only as many words from there on as it lists
 * are compared.
 */
#include "graphics/d3d12/commands/draw/system_constant_values.h"

#include <gtest/gtest.h>

#include <memory>

namespace orvane::graphics::d3d12 {
namespace {

using enum SystemConstant;

// Lets floats stand in the table beside integers. They are compared by their bits, F(1) being
// 0x3F800000, so a result that is off by the least rounding fails.
uint32_t F(float value) {
  return std::bit_cast<uint32_t>(value);
}

// Inputs for the rows where the interlock is on, at a scale of 2x2. The mask has four bits for
// each render target, so 0xF0 writes target 1 only: the row that sets the bases 9 and 2 expects 0
// for target 0, which is left alone, and 2 * 5120 = 10240 for target 1.
SystemConstantInputs Interlock(uint32_t depth_control = 0, uint32_t color_mask = 0,
                               bool is_polygonal = true) {
  return {.edram = {2, 2},
          .uses_interlock = true,
          .is_polygonal = is_polygonal,
          .depth_control = reg::FromWord<reg::DepthControl>(depth_control),
          .color_mask = color_mask};
}

TEST(SystemConstantValues, FollowFromTheRegisters) {
  const uint32_t ucp = reg::PA_CL_UCP_0_X;
  // Several rows set more than the result may use, to see it left out. The index limit 0xAB000001
  // comes out as 1, since only 24 bits count. Clip planes are packed without gaps: with planes 1
  // and 4 on, plane 1 takes the first four words, so the first word of plane 4, here 6, comes
  // fifth.
  const struct {
    // All rows share one EXPECT_EQ, so this is what leads from a failure back to its row.
    int line;
    std::vector<std::pair<uint32_t, uint32_t>> registers;
    SystemConstantInputs inputs;
    SystemConstant constant;
    // The stencil rows list four words for the front face, then four for the back. Of 0xABCDEF81,
    // bits 8 to 19 give the front 0xDEF and bits 20 to 31 give the back 0xABC. A draw that is not
    // polygonal has the front's values in both places.
    std::vector<uint32_t> words;
  } cases[] = {
      {__LINE__, {}, {.exports_memory = true, .is_polygonal = true}, br_flags, {0x391}},
      {__LINE__,
       {{reg::PA_CL_VTE_CNTL, 0x500}, {reg::RB_COLORCONTROL, 8 | 6}, {reg::RB_DEPTH_INFO, 1 << 16}},
       {},
       br_flags,
       {0x34A}},
      {__LINE__, {{reg::VGT_DRAW_INITIATOR, 16}}, {}, br_flags, {0x380}},
      {__LINE__,
       {{reg::VGT_DRAW_INITIATOR, 16}, {reg::VGT_OUTPUT_PATH_CNTL, 1}},
       {},
       br_flags,
       {0x3A0}},
      {__LINE__, {{reg::RB_COLOR2_INFO, 1 << 16}}, {}, br_flags, {0x1380}},
      {__LINE__, {{reg::RB_COLOR2_INFO, 1 << 16}}, {.gamma_as_unorm16 = true}, br_flags, {0x380}},
      {__LINE__, {}, Interlock(0x36), br_flags, {0x15C390}},
      {__LINE__, {{reg::RB_COLORCONTROL, 16}}, Interlock(0x05), br_flags, {0x0BC390}},
      {__LINE__, {}, Interlock(0x36, 0xF0), br_flags, {0x390}},
      {__LINE__,
       {{reg::VGT_HOS_MIN_TESS_LEVEL, F(1)}, {reg::VGT_HOS_MAX_TESS_LEVEL, F(7)}},
       {},
       br_tessellation_factor_range,
       {F(2), F(8)}},
      {__LINE__,
       {{reg::VGT_MIN_VTX_INDX, 0xAB000001}, {reg::VGT_MAX_VTX_INDX, ~0u}},
       {},
       br_vertex_index_min_max,
       {1, 0xFFFFFF}},
      {__LINE__,
       {{reg::PA_CL_CLIP_CNTL, 0b10010}, {ucp + 7, 5}, {ucp + 16, 6}},
       {},
       br_user_clip_planes,
       {0, 0, 0, 5, 6}},
      {__LINE__, {{reg::PA_CL_CLIP_CNTL, 0x10001}, {ucp, 5}}, {}, br_user_clip_planes, {0}},
      {__LINE__,
       {{reg::VGT_DRAW_INITIATOR, 1}, {reg::PA_SU_POINT_SIZE, 0x00100004}},
       {.edram = {2, 3}, .viewport = {.width = 8}},
       br_point_constant_diameter,
       {F(2), F(0.5f), F(0.25f), F(3)}},
      {__LINE__, {{reg::PA_SU_POINT_SIZE, 0x00100004}}, {}, br_point_constant_diameter, {0, 0}},
      {__LINE__, {{reg::RB_SURFACE_INFO, 1 << 16}}, {}, br_sample_count_log2, {0, 1}},
      {__LINE__, {{reg::RB_COLORCONTROL, 0x87000010}}, {}, br_alpha_to_mask, {0x187}},
      {__LINE__,
       {{reg::RB_COLOR_INFO, 4 << 16}, {reg::RB_COLOR1_INFO, 0x3E << 20}},
       {},
       br_color_exp_bias,
       {F(0.03125f), F(0.25f), F(1)}},
      {__LINE__, {{reg::RB_COLOR_INFO, 4 << 16}}, Interlock(), br_color_exp_bias, {F(1)}},
      {__LINE__,
       {{reg::RB_SURFACE_INFO, 2 << 16 | 1280}, {reg::RB_DEPTH_INFO, 3}},
       Interlock(),
       br_edram_32bpp_tile_pitch_dwords_scaled,
       {163840, 15360}},
      {__LINE__,
       {{reg::RB_COLOR_INFO, 9}, {reg::RB_COLOR1_INFO, 5 << 16 | 2}},
       Interlock(0, 0xF0),
       br_edram_rt_base_dwords_scaled,
       {0, 10240, 0, 0, 0, 0x75}},
      {__LINE__,
       {{reg::RB_COLOR1_INFO, 5 << 16}},
       Interlock(0, 0xC0),
       br_edram_rt_keep_mask,
       {~0u, ~0u, ~0u, 0, ~0u}},
      {__LINE__,
       {{reg::RB_BLENDCONTROL1, ~0u}},
       Interlock(0, 0xF0),
       br_edram_rt_blend_factors_ops,
       {0, 0x1FFF1FFF}},
      {__LINE__,
       {{reg::PA_SU_SC_MODE_CNTL, 3 << 12},
        {reg::PA_SU_POLY_OFFSET_FRONT_SCALE, F(8)},
        {reg::PA_SU_POLY_OFFSET_BACK_OFFSET, F(3)}},
       Interlock(),
       br_edram_poly_offset_front,
       {0, 0, 0, F(3)}},
      {__LINE__,
       {{reg::PA_SU_SC_MODE_CNTL, 3 << 12}, {reg::PA_SU_POLY_OFFSET_FRONT_SCALE, F(8)}},
       Interlock(0, 0, false),
       br_edram_poly_offset_front,
       {F(1), 0, F(1), 0}},
      {__LINE__,
       {{reg::RB_STENCILREFMASK, 0x030201}, {reg::RB_STENCILREFMASK_BF, 0x060504}},
       Interlock(0xABCDEF81),
       br_edram_stencil,
       {1, 2, 3, 0xDEF, 4, 5, 6, 0xABC}},
      {__LINE__,
       {{reg::RB_STENCILREFMASK, 0x030201}},
       Interlock(0xABCDEF81, 0, false),
       br_edram_stencil,
       {1, 2, 3, 0xDEF, 1, 2, 3, 0xDEF}},
  };
  for (const auto& row : cases) {
    const auto registers = std::make_unique<RegisterFile>();
    for (const auto& [index, value] : row.registers) registers->Set(index, value);
    SystemConstants constants;
    UpdateSystemConstantValues(constants, *registers, row.inputs);
    // This compiles only while the struct is trivially copyable and its size is a multiple of four
    // bytes.
    const auto words = std::bit_cast<std::array<uint32_t, sizeof constants / 4>>(constants);
    // The offset is in bytes, the array in words. A row must not list more words than are left
    // from here to the end of the constants.
    const auto first = words.begin() + GetSystemConstantInfo(row.constant).offset / 4;
    EXPECT_EQ(std::vector(first, first + row.words.size()), row.words) << "line " << row.line;
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
