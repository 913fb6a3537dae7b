// What resolves write is tested on the device, with the render target cache.
#include <gmock/gmock.h>
#include <orvane/graphics/trace_writer.h>
#include <orvane/graphics/util/resolve_info.h>

#include <cmath>
#include <cstring>

#include "testing/captured_log.h"
#include "testing/guest_memory_test.h"

namespace orvane::graphics::draw_util {
namespace {

using namespace reg;
using Writes = std::vector<std::pair<uint32_t, uint32_t>>;
using Corners = std::array<float, 6>;

// Tests give only the registers in which they differ from a plain copy of the whole screen.
// Describe adds the others, puts the vertices into guest memory and returns what GetResolveInfo
// makes of it all.
class ResolveInfoTest : public memory::GuestMemoryTest {
 protected:
  // The corners are copied to this address and the fetch constant points to it, so both must use
  // the same value. Its two lowest bits have to be clear, as the constant keeps a 3 there.
  static constexpr uint32_t kVertices = 0x10000;
  // Three x, y pairs; the fourth corner of the rectangle, here 0, 720, follows from them.
  static constexpr Corners kScreen = {0, 0, 1280, 0, 1280, 720};

  // Of a k_8_8_8_8 surface of 1280 pixels into one like it, but for the writes.
  std::optional<ResolveInfo> Describe(Writes writes, const Corners& corners = kScreen,
                                      const ResolveOptions& options = {}) {
    // The defaults go to the front because the later of two writes to one register wins, which
    // lets a test replace any of them. The 6 in the second word agrees with the six floats in
    // Corners.
    writes.insert(writes.begin(), {{SHADER_CONSTANT_FETCH_00_0, 0xE0000000 | kVertices | 3},
                                   {SHADER_CONSTANT_FETCH_00_0 + 1, 6 << 2},
                                   {RB_SURFACE_INFO, 1280},
                                   {PA_SC_WINDOW_SCISSOR_BR, 0x20002000},
                                   {PA_SC_SCREEN_SCISSOR_BR, 0x20002000},
                                   {RB_COPY_DEST_BASE, 0x100000},
                                   {RB_COPY_DEST_PITCH, 720 << 16 | 1280},
                                   {RB_COPY_DEST_INFO, 6 << 7}});
    // One test calls this for many cases, and registers set by an earlier case would otherwise
    // still count in the next.
    registers_.Clear();
    for (const auto& [index, value] : writes) registers_.Set(index, value);
    std::memcpy(memory_->physical_membase() + kVertices, &corners, sizeof corners);
    return GetResolveInfo(registers_, *memory_, trace_writer_, options);
  }

  RegisterFile registers_;
  TraceWriter trace_writer_{nullptr};
};

TEST_F(ResolveInfoTest, RectangleAndTiles) {
  // Bounds are expected to widen to multiples of 8 pixels. In the fourth case x from 75 to 170
  // becomes 72 to 176 and y from 30 to 41 becomes 24 to 48, which makes 104 x 24. With tiles of 80
  // x 16 that touches columns 0 to 2 of rows 1 and 2, and the first tile is 2040 + 16 = 2056,
  // which wraps at 2048 to 8.
  const struct {
    int line;
    Writes writes;
    // By default -0.5 to 7.5 covers 8 pixels. With PA_SU_VTX_CNTL set to 1, a side at 8.5 still
    // leaves pixel 8 out, while one at 8.51 takes it in and so needs 16.
    Corners corners;
    uint32_t width, height;
    // First tile, tiles across, rows of tiles and tiles from one row to the next. In the fifth
    // case each pixel counts twice across: x = 120 is at 240 / 80 = 3, so the first tile is 100 +
    // 32 + 3 = 135.
    TileArea tiles;
  } cases[] = {
      {__LINE__, {}, kScreen, 1280, 720, {0, 16, 45, 16}},
      {__LINE__, {}, {-0.5f, -0.5f, 7.5f, -0.5f, 7.5f, 8.5f}, 8, 16, {0, 1, 1, 16}},
      {__LINE__, {{PA_SU_VTX_CNTL, 1}}, {0, 0, 8.5f, 0, 8.5f, 8.51f}, 8, 16, {0, 1, 1, 16}},
      {__LINE__, {{RB_COLOR_INFO, 2040}}, {170, 30, 75, 30, 75, 41}, 104, 24, {8, 3, 2, 16}},
      {__LINE__,
       {{RB_COLOR_INFO, 15 << 16 | 100}},
       {120, 16, 168, 16, 168, 24},
       48,
       8,
       {135, 2, 1, 32}},
      {__LINE__,
       {{RB_SURFACE_INFO, 2 << 16 | 640}},
       {48, 8, 88, 8, 88, 24},
       40,
       16,
       {17, 2, 2, 16}},
      {__LINE__,
       {{PA_SU_SC_MODE_CNTL, 1 << 16}, {PA_SC_WINDOW_OFFSET, 0x7E000000}},
       kScreen,
       1280,
       208,
       {0, 16, 13, 16}},
      {__LINE__, {{PA_SC_WINDOW_SCISSOR_TL, 33 << 16 | 90}}, kScreen, 1192, 688, {33, 15, 43, 16}}};
  for (const auto& c : cases) {
    const std::optional<ResolveInfo> info = Describe(c.writes, c.corners);
    ASSERT_TRUE(info) << c.line;
    EXPECT_EQ(info->coordinates.width_div_8 * 8u, c.width) << c.line;
    EXPECT_EQ(info->height_div_8 * 8, c.height) << c.line;
    EXPECT_EQ(ComputeResolveTileSpan(info->color_edram, info->coordinates, info->height_div_8),
              c.tiles)
        << c.line;
  }
}

TEST_F(ResolveInfoTest, SaysWhatIsWrong) {
  // Numbers in the messages are those after rounding: a pitch of 1007 goes down to 1000, and a
  // bottom of 16383 goes up to 16384, past the limit of 2047 * 8 = 16376.
  const struct {
    int line;
    Writes writes;
    Corners corners;
    // True where a message is logged but a result is still returned.
    bool goes_on;
    std::string message;
  } cases[] = {
      {__LINE__,
       {{RB_COPY_CONTROL, 2 << 20}},
       kScreen,
       false,
       "error: Unsupported resolve copy command 2."},
      {__LINE__,
       {{SHADER_CONSTANT_FETCH_00_0, kVertices | 2}},
       kScreen,
       false,
       "vertex buffer format"},
      {__LINE__,
       {{SHADER_CONSTANT_FETCH_00_0 + 1, 8 << 2}},
       kScreen,
       false,
       "vertex buffer format"},
      {__LINE__,
       {{SHADER_CONSTANT_FETCH_00_0, 0x1FFFFFFF}},
       kScreen,
       false,
       "vertex buffer format"},
      {__LINE__, {{RB_SURFACE_INFO, 3 << 16 | 1280}}, kScreen, false, "error: 8x MSAA requested"},
      {__LINE__,
       {{RB_SURFACE_INFO, 1007}},
       kScreen,
       true,
       "0 <= x < 1280 is outside the surface pitch 1000"},
      {__LINE__, {}, {NAN, NAN, NAN, NAN, NAN, NAN}, false, "error: Resolve region is empty"},
      {__LINE__,
       {{PA_SC_WINDOW_SCISSOR_BR, 0x3FFF3FFF}, {PA_SC_SCREEN_SCISSOR_BR, 0x3FFF3FFF}},
       {0, 0, 8, 0, 8, INFINITY},
       true,
       "0 <= y < 16384 is taller than 16376"},
      {__LINE__,
       {{RB_SURFACE_INFO, 1 << 16 | 1280}, {RB_COPY_CONTROL, 3 << 4}},
       kScreen,
       true,
       "warning: Incorrect resolve sample selected for 2-sample color: 3, treating like 1"},
      {__LINE__,
       {{RB_SURFACE_INFO, 2 << 16 | 1280}, {RB_COPY_CONTROL, 0x54}},
       kScreen,
       true,
       "4-sample depth: 5, treating like 2"},
      {__LINE__,
       {{RB_SURFACE_INFO, 2 << 16 | 1280}, {RB_COPY_CONTROL, 0x70}},
       kScreen,
       true,
       "4-sample color: 7, treating like 6"},
      {__LINE__,
       {{RB_COPY_DEST_INFO, 9 << 7}},
       kScreen,
       true,
       "format k_8_B, which is untested - treating like k_8."},
      {__LINE__,
       {{RB_COPY_DEST_INFO, 18 << 7}},
       kScreen,
       true,
       "error: Tried to resolve to format k_DXT1, which"}};
  for (const auto& c : cases) {
    // Has to exist before Describe runs; a new one for each case keeps their messages apart.
    const testing::CapturedLog log(log::gpu_category());
    EXPECT_EQ(Describe(c.writes, c.corners).has_value(), c.goes_on) << c.line;
    // A single matcher in ElementsAre also demands that nothing else was logged.
    EXPECT_THAT(log.lines(), ::testing::ElementsAre(::testing::HasSubstr(c.message))) << c.line;
  }
}

TEST_F(ResolveInfoTest, ChoosesTheShader) {
  using enum CopyShaderIndex;
  const struct {
    int line;
    Writes writes;
    CopyShaderIndex shader;
    // A group spans 1280 / 20 = 64 pixels in the first case but only 1280 / 80 = 16 in the last.
    // Down the screen it is 720 / 90 = 8 in each case.
    uint32_t groups_across;
  } cases[] = {
      {__LINE__, {}, kFast32bpp1x2xMsaa, 20},
      {__LINE__,
       {{RB_COPY_CONTROL, 4}, {RB_COPY_DEST_INFO, 3 << 16 | 2 << 7}},
       kFast32bpp1x2xMsaa,
       20},
      {__LINE__, {{RB_COPY_DEST_INFO, 1 << 16 | 6 << 7}}, kFull32bpp, 40},
      {__LINE__,
       {{RB_SURFACE_INFO, 2 << 16 | 1280}, {RB_COPY_CONTROL, 0x30}},
       kFast32bpp4xMsaa,
       20},
      {__LINE__, {{RB_SURFACE_INFO, 2 << 16 | 1280}, {RB_COPY_CONTROL, 0x60}}, kFull32bpp, 40},
      {__LINE__, {{RB_COLOR_INFO, 7 << 16}, {RB_COPY_DEST_INFO, 32 << 7}}, kFast64bpp1x2xMsaa, 40},
      {__LINE__, {{RB_COLOR_INFO, 5 << 16}, {RB_COPY_DEST_INFO, 26 << 7}}, kFull64bpp, 40},
      {__LINE__, {{RB_COPY_DEST_INFO, 38 << 7}}, kFull128bpp, 80}};
  for (const auto& c : cases) {
    const CopyDispatch dispatch = Describe(c.writes)->GetCopyShader();
    EXPECT_EQ(dispatch.shader, c.shader) << c.line;
    EXPECT_EQ(dispatch.groups, (GroupCount{c.groups_across, 90})) << c.line;
  }
}

TEST_F(ResolveInfoTest, ExtentBeginsWhereTheFirstElementIsStored) {
  const std::optional<ResolveInfo> info = Describe({{RB_COPY_DEST_BASE, 0x10001F}});
  EXPECT_EQ(info->copy_dest_extent_start, 0x100010u);
  // The 720 rows count as 736, the next multiple of 32.
  EXPECT_EQ(info->copy_dest_extent_length, 1280u * 736 * 4);
}

TEST_F(ResolveInfoTest, TruncatedTargetsAreNotMultipliedBy32) {
  // The bias is a signed field of six bits, hence the mask: -30 is written as 34.
  const auto bias = [&](uint32_t format, int32_t asked) -> int32_t {
    return Describe(
               {{RB_COLOR_INFO, format << 16}, {RB_COPY_DEST_INFO, (asked & 63) << 16 | 6 << 7}},
               kScreen, {.rg16_truncated = true})
        ->copy_dest_info.exponent_bias;
  };
  // A factor of 32 is 5 in the exponent, so 30 becomes 25. From -30 it would be -35, which stops
  // at -32, the least that six bits hold.
  EXPECT_EQ(bias(4, 30), 25);
  EXPECT_EQ(bias(4, -30), -32);
  EXPECT_EQ(bias(5, 30), 30);
}

}  // namespace
}  // namespace orvane::graphics::draw_util
