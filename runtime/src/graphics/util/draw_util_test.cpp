/*
 * Feeds register values to the draw helpers and compares the results with numbers that follow from
 * the bits. Registers sets up a plain draw and then applies a case's own writes, so a case names
 * just what differs; the scissor and viewport tests put a second layer of defaults in between.
 * Cases are tables with the line of each row, which is printed on failure. The tests share no
 * state, as every register file is built anew.
 */
#include <gmock/gmock.h>
#include <orvane/graphics/util/draw_util.h>

#include <cmath>

#include "graphics/pipeline/shader/testing/analyzed_shader.h"
#include "testing/captured_log.h"

namespace orvane::graphics::draw_util {
namespace {

using ::testing::ElementsAre;
using namespace reg;
using Writes = std::vector<std::pair<uint32_t, uint32_t>>;

constexpr uint32_t Bits(float value) {
  return std::bit_cast<uint32_t>(value);
}

// Those of a plain draw with color and depth, and then the given ones.
std::unique_ptr<RegisterFile> Registers(const Writes& writes) {
  auto registers = std::make_unique<RegisterFile>();
  registers->Set(RB_MODECONTROL, 4);
  registers->Set(RB_SURFACE_INFO, 1280);
  // Applied last and in order, so a later write to the same register wins over the defaults and
  // over earlier writes.
  for (const auto& [index, value] : writes) registers->Set(index, value);
  return registers;
}

// Writing 2 << 16 to RB_SURFACE_INFO replaces the default pitch of 1280 by 0, which is what stops
// that draw. With both faces culled, only the polygons are gone.
TEST(DrawUtil, WhetherAnythingIsRasterized) {
  const struct {
    int line;
    Writes writes;
    bool polygons, points;
  } cases[] = {{__LINE__, {}, true, true},
               {__LINE__, {{RB_MODECONTROL, 5}}, true, true},
               {__LINE__, {{RB_MODECONTROL, 6}}, false, false},
               {__LINE__, {{SQ_PROGRAM_CNTL, 7 << 24}}, false, false},
               {__LINE__, {{RB_SURFACE_INFO, 2 << 16}}, false, false},
               {__LINE__, {{PA_SU_SC_MODE_CNTL, 0b01}}, true, true},
               {__LINE__, {{PA_SU_SC_MODE_CNTL, 0b11}}, false, true}};
  for (const auto& c : cases) {
    EXPECT_EQ(IsRasterizationPotentiallyDone(*Registers(c.writes), true), c.polygons) << c.line;
    EXPECT_EQ(IsRasterizationPotentiallyDone(*Registers(c.writes), false), c.points) << c.line;
  }
}

TEST(DrawUtil, DepthTestWithoutEffectIsOff) {
  // Without a depth write, a function of 7 lets everything pass, so bit 1 is cleared. In 0x76 the
  // write bit keeps the test on, and in 0x12 the function does.
  EXPECT_EQ(GetNormalizedDepthControl(*Registers({{RB_DEPTHCONTROL, 0x773}})), 0x771u);
  EXPECT_EQ(GetNormalizedDepthControl(*Registers({{RB_DEPTHCONTROL, 0x76}})), 0x76u);
  EXPECT_EQ(GetNormalizedDepthControl(*Registers({{RB_DEPTHCONTROL, 0x12}})), 0x12u);
  EXPECT_EQ(GetNormalizedDepthControl(*Registers({{RB_DEPTHCONTROL, 0x77}, {RB_MODECONTROL, 0}})),
            0u);
}

// In the first row, 0xF5 also enables target 1, but the shader writes only target 0, so 0x5 is
// left. 0xC0 selects just components that target 1's format lacks and gives 0. In target 3, the
// only component is written, and the three absent ones fill the mask up to 0xF000.
TEST(DrawUtil, ColorMaskAndNeedOfThePixelShader) {
  const struct {
    int line;
    Writes writes;
    ShaderUsage usage;
    uint32_t mask;
    bool is_needed;
  } cases[] = {{__LINE__, {{RB_COLOR_MASK, 0xF5}}, {.color_targets_written = 1}, 0x5, true},
               {__LINE__,
                {{RB_COLOR_MASK, 0xC0}, {RB_COLOR1_INFO, 4 << 16}},
                {.color_targets_written = 2},
                0,
                false},
               {__LINE__,
                {{RB_COLOR_MASK, 0x1000}, {RB_COLOR3_INFO, 14 << 16}},
                {.color_targets_written = 8},
                0xF000,
                true},
               {__LINE__,
                {{RB_COLOR_MASK, 0xF}, {RB_COLOR_INFO, 9 << 16}},
                {.color_targets_written = 1},
                0,
                false},
               {__LINE__,
                {{RB_COLOR_MASK, 0xF}, {RB_MODECONTROL, 5}},
                {.color_targets_written = 1, .kills_pixels = true},
                0,
                false},
               {__LINE__, {}, {.kills_pixels = true}, 0, true},
               {__LINE__, {}, {.writes_depth = true}, 0, true},
               {__LINE__, {}, {.export_data_written = 1}, 0, true},
               {__LINE__, {{RB_COLORCONTROL, 0x10}}, {.color_targets_written = 1}, 0, true},
               {__LINE__, {{RB_COLORCONTROL, 0x10}}, {.color_targets_written = 2}, 0, false},
               {__LINE__, {{RB_COLORCONTROL, 0x0C}}, {.color_targets_written = 1}, 0, true},
               {__LINE__, {{RB_COLORCONTROL, 0x0F}}, {.color_targets_written = 1}, 0, false}};
  for (const auto& c : cases) {
    const auto registers = Registers(c.writes);
    EXPECT_EQ(GetNormalizedColorMask(*registers, c.usage.color_targets_written), c.mask) << c.line;
    // The last argument keeps its default, which the row with export_data_written needs to be
    // true. With RB_MODECONTROL at 5, even a shader that kills pixels isn't needed.
    EXPECT_EQ(IsPixelShaderNeededWithRasterization(AnalyzedShader(ShaderType::kPixel, c.usage),
                                                   *registers),
              c.is_needed)
        << c.line;
  }
}

// The front's scale is 1 unless a row changes it and the back's is 3, so the result tells which
// face was chosen. A front scale of -0.0 equals zero and gives way to the back.
TEST(DrawUtil, PolygonOffsetOfTheFaceThatIsDrawn) {
  constexpr uint32_t kFront = 1 << 11, kBack = 1 << 12, kPara = 1 << 13;
  const struct {
    int line;
    uint32_t mode;
    bool is_polygonal;
    float front_scale;
    float expected_scale;
  } cases[] = {
      {__LINE__, kFront | kBack, true, 1, 1},     {__LINE__, kFront | kBack | 1, true, 1, 3},
      {__LINE__, kFront | kBack, true, -0.0f, 3}, {__LINE__, kBack | 2, true, 1, 0},
      {__LINE__, kFront | kBack, false, 1, 0},    {__LINE__, kPara | 3, false, 1, 1}};
  for (const auto& c : cases) {
    const auto registers = Registers({{PA_SU_SC_MODE_CNTL, c.mode},
                                      {PA_SU_POLY_OFFSET_FRONT_SCALE, Bits(c.front_scale)},
                                      {PA_SU_POLY_OFFSET_BACK_SCALE, Bits(3)}});
    EXPECT_EQ(GetPreferredFacePolygonOffset(*registers, c.is_polygonal).scale, c.expected_scale)
        << c.line;
  }
}

TEST(DrawUtil, Scissor) {
  const auto scissor = [](Writes writes, bool clamp) {
    // Inserted in front, so that a case's writes override these. In 15-bit fields, 0x7F00 is -256,
    // so the screen scissor starts outside the surface and leaves the left and top to the window
    // scissor.
    writes.insert(writes.begin(), {{PA_SC_WINDOW_SCISSOR_TL, 20 << 16 | 10},
                                   {PA_SC_WINDOW_SCISSOR_BR, 720 << 16 | 2000},
                                   {PA_SC_SCREEN_SCISSOR_TL, 0x7F007F00},
                                   {PA_SC_SCREEN_SCISSOR_BR, 600 << 16 | 8192}});
    return GetScissor(*Registers(writes), clamp);
  };
  // The width is 2000 - 10 = 1990 and the height, ended by the screen scissor, 600 - 20 = 580.
  EXPECT_EQ(scissor({}, false), (Scissor{10, 20, 1990, 580}));
  EXPECT_EQ(scissor({}, true), (Scissor{10, 20, 1270, 580}));
  const uint32_t up_and_left = 0x7F38'7FEC;  // By 200 and by 20.
  // The left side moves to -10 and the top to -180, both raised to 0, while the right and bottom
  // end at 2000 - 20 = 1980 and 720 - 200 = 520.
  EXPECT_EQ(scissor({{PA_SC_WINDOW_OFFSET, up_and_left}}, false), (Scissor{0, 0, 1980, 520}));
  // The write to the top left register sets the bit that disables the offset, but also replaces
  // the corner (10, 20) by (0, 0).
  EXPECT_EQ(
      scissor({{PA_SC_WINDOW_OFFSET, up_and_left}, {PA_SC_WINDOW_SCISSOR_TL, 0x80000000}}, false),
      (Scissor{0, 0, 2000, 600}));
  // Both sides are cut to the pitch of 1280, and the top of 700 is below the bottom of 600, so
  // neither size may turn negative.
  EXPECT_EQ(scissor({{PA_SC_WINDOW_SCISSOR_TL, 700 << 16 | 1500}}, true),
            (Scissor{1280, 700, 0, 0}));
}

HostViewport Viewport(Writes writes, HostViewportOptions options = {}) {
  // With the half pixel of centers at integers, x has its middle at 639.5 + 0.5 = 640 and reaches
  // from 0 to 1280.
  writes.insert(writes.begin(), {{PA_CL_VTE_CNTL, 0x3F},
                                 {PA_CL_CLIP_CNTL, 1 << 19},
                                 {PA_CL_VPORT_XSCALE, Bits(640)},
                                 {PA_CL_VPORT_XOFFSET, Bits(639.5f)},
                                 {PA_CL_VPORT_YSCALE, Bits(-360)},
                                 {PA_CL_VPORT_YOFFSET, Bits(359.5f)},
                                 {PA_CL_VPORT_ZSCALE, Bits(1)}});
  options.max_width = options.max_height = 16384;
  return GetHostViewportInfo(*Registers(writes), options);
}

// The first row puts 0.5 at 640 + 0.5 * 640 = 960. With an offset of 99.5 the middle is at 100, so
// the part left of 0 is cut off and 100 + 640 = 740 pixels remain. With a scale of -9000 the
// viewport is cut to 8192, yet the position must still land at 640 - 4500 = -3860.
TEST(DrawUtil, ViewportPutsPositionsWhereTheGuestWantsThem) {
  const struct {
    int line;
    Writes writes;
    uint32_t x, width;  // In guest pixels.
    float guest_pixel;  // Of 0.5 in clip space.
  } cases[] = {
      {__LINE__, {}, 0, 1280, 960},
      {__LINE__, {{PA_SU_VTX_CNTL, 1}}, 0, 1279, 959.5f},
      {__LINE__, {{PA_CL_VPORT_XOFFSET, Bits(99.5f)}}, 0, 740, 420},
      {__LINE__, {{PA_SU_SC_MODE_CNTL, 1 << 16}, {PA_SC_WINDOW_OFFSET, 100}}, 100, 1280, 1060},
      {__LINE__, {{PA_CL_VPORT_XSCALE, Bits(-9000)}}, 0, 8192, -3860},
      {__LINE__, {{PA_CL_CLIP_CNTL, 1 << 16}, {PA_CL_VTE_CNTL, 0}}, 0, 8192, 1}};
  for (const auto& c : cases) {
    const HostViewport viewport = Viewport(c.writes, {.draw_resolution_scale_x = 2});
    EXPECT_EQ(viewport.x, 2 * c.x) << c.line;
    EXPECT_EQ(viewport.width, 2 * c.width) << c.line;
    const float ndc = 0.5f * viewport.ndc_scale[0] + viewport.ndc_offset[0];
    // Maps the corrected position from -1 to 1 onto the viewport, as the host does. However the
    // viewport was cut, scale and offset must make up for it.
    EXPECT_NEAR(viewport.x + (ndc + 1) / 2 * viewport.width, 2 * c.guest_pixel, 0.01) << c.line;
  }
  // An empty viewport must come with a neutral scale and offset, even if y is to be flipped.
  for (const float scale : {0.0f, NAN}) {
    const HostViewport empty = Viewport({{PA_CL_VPORT_XSCALE, Bits(scale)}}, {.flip_y = true});
    EXPECT_EQ(empty.width, 0u);
    EXPECT_THAT(empty.ndc_scale, ElementsAre(1, 1, 1));
    EXPECT_THAT(empty.ndc_offset, ElementsAre(0, 0, 0));
  }
}

// In the second row z runs from -1 to 1, so 0.25 * z + 0.5 spans 0.25 to 0.75. The reversed
// viewport spans 0.75 to 0.25; unless a reversed range is allowed, its ends are swapped and z is
// mirrored as 1 - z.
TEST(DrawUtil, ViewportDepth) {
  const Writes reversed = {{PA_CL_VPORT_ZSCALE, Bits(-0.5f)}, {PA_CL_VPORT_ZOFFSET, Bits(0.75f)}};
  // 0x3EAAAAAB is the float nearest to 1/3. The last row expects half of it with 20 bits of
  // fraction, 0x1.55555p-3, while the row before, without depth control, keeps 1/3.
  const Writes third = {{RB_DEPTH_INFO, 1 << 16}, {PA_CL_VPORT_ZSCALE, 0x3EAAAAAB}};
  const struct {
    int line;
    Writes writes;
    HostViewportOptions options;
    std::array<float, 4> range_scale_offset;
  } cases[] = {
      {__LINE__, {}, {}, {0, 1, 1, 0}},
      {__LINE__,
       {{PA_CL_CLIP_CNTL, 0}, {PA_CL_VPORT_ZSCALE, Bits(0.25f)}, {PA_CL_VPORT_ZOFFSET, Bits(0.5f)}},
       {},
       {0.25f, 0.75f, 0.5f, 0.5f}},
      {__LINE__, reversed, {}, {0.25f, 0.75f, -1, 1}},
      {__LINE__, reversed, {.reverse_depth_allowed = true}, {0.75f, 0.25f, 1, 0}},
      {__LINE__, reversed, {.shader_writes_depth = true}, {0, 1, 1, 0}},
      {__LINE__, {{PA_CL_CLIP_CNTL, 1 << 16}, reversed[0], reversed[1]}, {}, {0, 1, -0.5f, 0.75f}},
      {__LINE__, third, {.halve_depth_range = true}, {0, 1.0f / 3, 1, 0}},
      {__LINE__,
       third,
       {.normalized_depth_control = 2, .round_depth_to_float24 = true, .halve_depth_range = true},
       {0, 0x1.55555p-3f, 1, 0}}};
  for (const auto& c : cases) {
    const HostViewport v = Viewport(c.writes, c.options);
    EXPECT_EQ((std::array{v.z_min, v.z_max, v.ndc_scale[2], v.ndc_offset[2]}), c.range_scale_offset)
        << c.line;
  }
}

TEST(DrawUtil, MemoryExportRanges) {
  const auto registers = Registers({{SQ_PS_CONST, 256}});
  // Each row is address, format and count. The first two share an address and the third is a
  // single byte per element. The rest yield no range: an unsupported format, a count of 0, a
  // missing address mark and a wrong count mark.
  const uint32_t streams[][3] = {{0x40001000, 6, 0x4B000010}, {0x40001000, 38, 0x4B000008},
                                 {0x40002000, 8, 0x4B000003}, {0x40003000, 18, 0x4B000001},
                                 {0x40004000, 6, 0x4B000000}, {0x00005000, 6, 0x4B000001},
                                 {0x40006000, 6, 0x4B800001}};
  ShaderUsage usage = {.export_data_written = 1};
  for (uint32_t i = 0; i < std::size(streams); ++i) {
    // The streams lie from constant 256 on, the base of the pixel shader's constants.
    const uint32_t x = SHADER_CONSTANT_000_X + 4 * (256 + i);
    registers->Set(x, streams[i][0]);
    registers->Set(x + 2, 0x4B000000 | streams[i][1] << 8);
    registers->Set(x + 3, streams[i][2]);
    usage.memexport_stream_constants.insert(i);
  }
  const testing::CapturedLog log(log::gpu_category());
  std::vector<MemExportRange> ranges;
  AddMemExportRanges(*registers, AnalyzedShader(ShaderType::kVertex, usage), ranges);
  // For a vertex shader the base is 0, where the constants are empty and have no marks, so nothing
  // is found or logged.
  EXPECT_TRUE(ranges.empty());
  AddMemExportRanges(*registers, AnalyzedShader(ShaderType::kPixel, usage), ranges);
  // Of the two ranges at 0x1000 the larger size is kept.
  EXPECT_THAT(ranges, ElementsAre(MemExportRange{0x1000, 128}, MemExportRange{0x2000, 3}));
  EXPECT_THAT(log.lines(), ElementsAre(::testing::HasSubstr("unresearched format k_8_A,"),
                                       "error: Unsupported memexport format k_DXT1"));
}

}  // namespace
}  // namespace orvane::graphics::draw_util
