/*
 * Drives the cache through draws and resolve clears made up by a fake, then looks at which targets
 * are bound, how many tiles each base owns and how often a target was created. The expected tiles
 * follow from the pitch, the height and the distance between bases. Most cases use host render
 * targets, and the last test compares the clamp and keep masks with the constants of the pixel
 * output model.
 */
#include <gmock/gmock.h>

#include <cstring>
#include <map>

#include "graphics/pipeline/render_target/testing/fake_cache.h"
#include "graphics/pipeline/shader/testing/pixel_output_model.h"
#include "testing/captured_log.h"
#include "testing/guest_memory_test.h"

namespace orvane::graphics {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using Color = FakeDraw::Color;
using enum ColorRenderTargetFormat;
using enum xenos::MsaaSamples;
using TilesByBase = std::map<uint32_t, uint32_t>;

class RenderTargetCacheTest : public memory::GuestMemoryTest {
 protected:
  // Adds up the tiles of all spans by the base of their owner, so targets of different formats at
  // one base count together.
  static TilesByBase CountTiles(const FakeCache& cache) {
    TilesByBase tiles;
    for (const auto& [start, end, owners] : cache.ownership().spans()) {
      if (!owners.owner.empty()) tiles[owners.owner.base_tile] += end - start;
    }
    return tiles;
  }

  FakeCache cache_{*memory_, RenderTargetCache::Path::kHostRenderTargets};
};

TEST_F(RenderTargetCacheTest, TargetsOfOneDrawShareTheTiles) {
  // Bit 0 of slots is depth and bit i + 1 is color i. Where two targets share a base, color wins
  // over depth and the earlier color over the later. Otherwise each reaches up to the next base:
  // 12 lies (12 - 2000) % 2048 = 60 tiles after 2000, so both get 60. With 64-bit color, 100 color
  // tiles cover as many pixels as 50 tiles of depth.
  const struct {
    int line;
    FakeDraw draw;
    uint32_t slots;
    TilesByBase tiles;
  } cases[] = {
      {__LINE__, {.depth_base = 5, .colors = {Color{5}}}, 0b00010, {{5, 2}}},
      {__LINE__, {.colors = {Color{5}, Color{50}, Color{5}}}, 0b00110, {{5, 2}, {50, 2}}},
      {__LINE__, {.pitch = 0, .depth_base = 5}, 0, {}},
      {__LINE__, {.pitch = 1280, .height = 8192, .colors = {Color{100}}}, 0b10, {{100, 2048}}},
      {__LINE__,
       {.height = 8192, .depth_base = 100, .colors = {Color{0}}},
       0b11,
       {{0, 100}, {100, 100}}},
      {__LINE__,
       {.height = 8192, .depth_base = 100, .colors = {Color{0, k_32_32_FLOAT}}},
       0b11,
       {{0, 100}, {100, 50}}},
      {__LINE__,
       {.height = 8192, .depth_base = 2000, .colors = {Color{12}}},
       0b11,
       {{12, 60}, {2000, 60}}}};
  for (const auto& c : cases) {
    FakeCache cache(*memory_, RenderTargetCache::Path::kHostRenderTargets);
    EXPECT_TRUE(cache.Draw(c.draw)) << c.line;
    EXPECT_EQ(cache.GetLastUpdateBoundRenderTargets().mask, c.slots) << c.line;
    EXPECT_EQ(CountTiles(cache), c.tiles) << c.line;
  }
}

TEST_F(RenderTargetCacheTest, UnusedTargetsStayBoundWhileTheyFit) {
  const auto bound_after = [&](const FakeDraw& draw) {
    cache_.Draw(draw);
    return cache_.GetLastUpdateBoundRenderTargets().mask;
  };
  const FakeDraw first = {.colors = {Color{0, k_8_8_8_8_GAMMA}}};
  const FakeDraw both = {.colors = {first.colors[0], Color{9, k_2_10_10_10_AS_10_10_10_10}}};
  EXPECT_EQ(bound_after(both), 0b110u);
  // Formats are those of storage: gamma is held as format 0 and k_2_10_10_10_AS_10_10_10_10 as 2.
  EXPECT_THAT(cache_.GetLastUpdateBoundRenderTargets().formats, ElementsAre(0, 0, 2, 0, 0));
  EXPECT_EQ(bound_after(first), 0b110u);
  // A draw that uses no target at all leaves the earlier ones bound.
  EXPECT_EQ(bound_after({}), 0b110u);
  // Adding depth lets go of the unused color at base 9, while the color in use stays.
  EXPECT_EQ(bound_after({.depth_base = 20, .colors = first.colors}), 0b011u);
  // Bindings do not outlast the frame, so from here on only the target in use is bound.
  cache_.BeginFrame();
  EXPECT_EQ(bound_after(first), 0b010u);
  // Targets of another sample count cannot stay bound, and this draw brings none of its own.
  EXPECT_EQ(bound_after({.msaa = k2X}), 0u);
}

TEST_F(RenderTargetCacheTest, DrawsThatCannotBeAreDropped) {
  // The last argument is the resolution scale. A pitch of 5441 takes 69 tiles or 5520 pixels, and
  // three times that is the 16560 in the message.
  FakeCache cache(*memory_, RenderTargetCache::Path::kHostRenderTargets, 3);
  const testing::CapturedLog log(log::gpu_category());
  EXPECT_FALSE(cache.Draw({.msaa = xenos::MsaaSamples{3}}));
  EXPECT_FALSE(cache.Draw({.pitch = 16383}));
  EXPECT_FALSE(cache.Draw({.pitch = 5441}));
  cache.fails_to_create = true;
  EXPECT_FALSE(cache.Draw({.msaa = k4X, .depth_base = 7}));
  // The second attempt finds the failed entry, so there is still one creation and one line in the
  // log.
  EXPECT_FALSE(cache.Draw({.msaa = k4X, .depth_base = 7}));
  EXPECT_EQ(cache.creations, 1);
  EXPECT_EQ(CountTiles(cache), TilesByBase());
  EXPECT_THAT(
      log.lines(),
      ElementsAre(HasSubstr("error: 8x MSAA requested by the guest,"),
                  HasSubstr("Surface pitch 16383 larger than the maximum texture width 8192"),
                  HasSubstr("resolution-scaled 16560 larger than the maximum host"),
                  "error: Failed to create a 160x4096 4xMSAA depth render target with guest "
                  "format 0 at EDRAM base 7"));
}

TEST_F(RenderTargetCacheTest, HeightReachesEveryTileWithinTheLimits) {
  EXPECT_EQ(cache_.ComputeRenderTargetHeight(16, k1X), 2048u);
  // 2048 tiles at 205 a row need 10 rows, the last one partly filled, and a row is 8 pixels high
  // at 4X.
  EXPECT_EQ(cache_.ComputeRenderTargetHeight(205, k4X), 80u);
  EXPECT_EQ(cache_.ComputeRenderTargetHeight(1, k1X), 8192u);
  const FakeCache scaled(*memory_, RenderTargetCache::Path::kHostRenderTargets, 3);
  // At three times the resolution the host limit allows 341 whole tile rows of 16 pixels.
  EXPECT_EQ(scaled.ComputeRenderTargetHeight(1, k1X), 5456u);
}

TEST_F(RenderTargetCacheTest, ClearingTheCacheKeepsWhatHoldsTiles) {
  const FakeDraw lost = {.colors = {Color{0}}}, kept = {.colors = {Color{0, k_16_16}}};
  // This target is drawn first and then covered by both others, so it owns no tiles any more
  // except as the owner of their host depth. That alone must keep it in the cache.
  const FakeDraw host_depth = {.depth_base = 0, .depth_format = DepthRenderTargetFormat::kD24FS8};
  for (const FakeDraw& draw : {host_depth, lost, kept}) cache_.Draw(draw);
  cache_.ClearCache();
  // Counted anew, so that only targets made after the clearing show up.
  cache_.creations = 0;
  for (const FakeDraw& draw : {kept, host_depth}) cache_.Draw(draw);
  EXPECT_EQ(cache_.creations, 0);
  cache_.Draw(lost);
  EXPECT_EQ(cache_.creations, 1);
}

// 160 by 160 pixels at 2 tiles a row touch 10 rows or 20 tiles. Depth from 2040 meets color at 4
// after 12 tiles, while color has room for all 20.
TEST_F(RenderTargetCacheTest, ClearsOfDepthAndColorEndAtEachOther) {
  draw_util::ResolveInfo resolve;
  resolve.copy_control = reg::FromWord<reg::CopyControl>(0x300);
  resolve.coordinates.width_div_8 = 20;
  resolve.height_div_8 = 20;
  resolve.depth_edram = {.pitch_tiles = 2, .is_depth = true, .base_tile = 2040};
  resolve.depth_surface_base = 2040;
  resolve.color_edram = {.pitch_tiles = 2, .base_tile = 4};
  resolve.color_surface_base = 4;
  RenderTargetCache::Claim depth, color;
  EXPECT_TRUE(cache_.PrepareHostRenderTargetsResolveClear(resolve, depth, color));
  EXPECT_EQ(CountTiles(cache_), (TilesByBase{{4, 20}, {2040, 12}}));

  // With equal bases neither has any room before the other, so nothing is claimed and there is no
  // rectangle.
  resolve.color_edram.base_tile = resolve.color_surface_base = 2040;
  EXPECT_FALSE(cache_.PrepareHostRenderTargetsResolveClear(resolve, depth, color));
}

TEST(PsiColorFormatInfo, IsWhatTheShadersAreTestedWith) {
  for (uint32_t number = 0; number < 16; ++number) {
    for (uint32_t mask = 0; mask < 16; ++mask) {
      PixelOutputState state;
      state.targets[0] = {.format = ColorRenderTargetFormat{number}, .write_mask = mask};
      const SystemConstants expected = state.MakeConstants();
      const auto info = RenderTargetCache::GetPsiColorFormatInfo(state.targets[0].format, mask);
      EXPECT_THAT(info.keep_mask, ElementsAre(expected.br_edram_rt_keep_mask[0][0],
                                              expected.br_edram_rt_keep_mask[0][1]));
      // Formats without components have no clamp to compare, but their keep mask must still match.
      if (!GetComponentCount(state.targets[0].format)) continue;
      // Formats without limits hold NaN, which equals nothing under a plain comparison.
      EXPECT_THAT(info.clamp, ::testing::Pointwise(::testing::NanSensitiveFloatEq(),
                                                   expected.br_edram_rt_clamp[0]));
    }
  }
}

}  // namespace
}  // namespace orvane::graphics
