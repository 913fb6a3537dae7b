// Random draws and clears against an array with the owners of every tile.
#include <map>
#include <random>
#include <set>

#include "graphics/pipeline/render_target/testing/fake_cache.h"
#include "testing/guest_memory_test.h"
#include "testing/long_tests.h"

namespace orvane::graphics {
namespace {

using Path = RenderTargetCache::Path;
using Claim = RenderTargetCache::Claim;

// owners_ models the EDRAM with one entry for each of its 2048 tiles. CheckAndClaim compares a
// claim with the owners before it and then updates the model, so it must run once for every claim
// and in the order the cache made them. CheckSpans and CheckDump only read the model.
class OwnershipTest : public memory::GuestMemoryTest {
 protected:
  // limit must not be zero, since it is the divisor.
  uint32_t Below(uint32_t limit) { return random_() % limit; }

  // Into one target, near the end of the EDRAM.
  FakeDraw RandomDraw() {
    FakeDraw draw = {.pitch = 80 * (1 + Below(3)),
                     .height = 1 + Below(100),
                     .msaa = xenos::MsaaSamples{Below(3)}};
    // The bases are 2000, 2020, 2040, 12 and 32, so neighbouring draws overlap, and tall ones
    // starting near 2048 run over the end to tile 0.
    const uint32_t base = (2000 + 20 * Below(5)) % 2048;
    if (Below(2)) {
      draw.depth_base = base;
      draw.depth_format = DepthRenderTargetFormat{Below(2)};
    } else {
      draw.colors[0] = {base, ColorRenderTargetFormat{5 * Below(2)}};
    }
    return draw;
  }

  // Of the 8 by 8 pixels there.
  static uint32_t TileAt(RenderTargetKey key, uint32_t x, uint32_t y) {
    // Samples across a pixel, counted in 32-bit words. A tile is 80 words wide, so at 4X with 64
    // bits a pixel takes 4 words and x = 40 lies 40 * 4 / 80 = 2 tiles in.
    const uint32_t words = (key.msaa == xenos::MsaaSamples::k4X ? 2 : 1) * (key.is_64bpp() ? 2 : 1);
    // 2X and 4X both double the samples downwards, so a tile there is 8 pixels high instead of 16.
    const uint32_t row = y * (key.msaa == xenos::MsaaSamples::k1X ? 1 : 2) / 16;
    return (key.base_tile + row * key.pitch_tiles * (key.is_64bpp() ? 2 : 1) + x * words / 80) %
           2048;
  }

  static std::set<uint32_t> TilesOf(RenderTargetKey key, uint32_t height) {
    std::set<uint32_t> tiles;
    // Steps of 4 by 8 pixels land on every tile edge: the smallest tile, at 4X with 64 bits, is 20
    // pixels wide and 8 high.
    for (uint32_t y = 0; y < height; y += 8) {
      for (uint32_t x = 0; x < key.width(); x += 4) tiles.insert(TileAt(key, x, y));
    }
    return tiles;
  }

  // The transfers bring every pixel of the tiles that others own, once, but for the cutout.
  void CheckAndClaim(const Claim& claim, const std::set<uint32_t>& tiles,
                     const TransferRectangle& cutout) {
    const RenderTargetKey key = claim.target->key();
    // A nonzero depth format is the one whose host depth the model follows, in
    // host_depth_owner_float24.
    const bool has_host_depth = key.is_depth && key.resource_format;
    using Sources = std::pair<uint32_t, uint32_t>;
    std::map<std::pair<uint32_t, uint32_t>, Sources> expected, drawn;
    // 256 rows reach past every claim, as clears end by y = 88 + 64 = 152. They also span at most
    // 32 * 12 = 384 tiles, so no tile comes up at two places through the wrap.
    for (uint32_t y = 0; y < 256; y += 8) {
      for (uint32_t x = 0; x < key.width(); x += 4) {
        const TileOwners& owners = owners_[TileAt(key, x, y)];
        const bool is_cut =
            x >= cutout.x && x < cutout.right() && y >= cutout.y && y < cutout.bottom();
        // Nothing is to be brought for pixels the clear overwrites, tiles outside the claim, tiles
        // without an owner, or tiles this key already holds.
        if (is_cut || !tiles.contains(TileAt(key, x, y)) || owners.owner.empty() ||
            owners.owner == key)
          continue;
        const RenderTargetKey host_depth = owners.host_depth_owner_float24;
        // Zero stands for no separate host depth. When the owner of the tile is also the owner of
        // its host depth, one source serves for both.
        expected[{x, y}] = {owners.owner.word(),
                            has_host_depth && host_depth != owners.owner ? host_depth.word() : 0};
      }
    }
    for (const auto& [start, end, source, host_depth] : claim.transfers) {
      for (const TransferRectangle& part : GetTransferRectangles(start, end, key, cutout)) {
        for (uint32_t y = part.y; y < part.bottom(); y += 8) {
          for (uint32_t x = part.x; x < part.right(); x += 4) {
            const Sources sources = {source->key().word(),
                                     host_depth ? host_depth->key().word() : 0};
            // emplace fails if two rectangles cover the same block, which the comparison of the
            // maps alone would not show.
            ASSERT_TRUE(drawn.emplace(std::pair(x, y), sources).second);
          }
        }
      }
    }
    ASSERT_EQ(drawn, expected);
    // The owners change only after the comparison, which needs the previous ones. A claim without
    // host depth leaves the host depth owner as it stands.
    for (const uint32_t tile : tiles) {
      owners_[tile].owner = key;
      if (has_host_depth) owners_[tile].host_depth_owner_float24 = key;
    }
  }

  void ClearInside(FakeCache& cache, RenderTargetKey key) {
    const uint32_t x = 8 * Below(key.width() / 8), y = 8 * Below(12);
    // x is at most width - 8, so at least one step of 8 is left and Below never gets zero. The
    // area never passes the right edge.
    const TransferRectangle area = {x, y, 8 + 8 * Below((key.width() - x) / 8), 8 + 8 * Below(8)};
    const uint32_t tile_width = GetTileWidth(key.msaa);
    draw_util::ResolveInfo resolve;
    resolve.copy_control = reg::FromWord<reg::CopyControl>(key.is_depth ? 0x204 : 0x100);
    // x is rounded down to a whole 32-bit tile width, so with 64 bits this is the first tile of a
    // pair. At 1X, x = 48 alone would give tile 48 * 2 / 80 = 1 instead of 0.
    const uint32_t first = TileAt(key, x / tile_width * tile_width, y);
    auto& edram = key.is_depth ? resolve.depth_edram : resolve.color_edram;
    edram.pitch_tiles = key.stride_tiles();
    edram.msaa = key.msaa;
    edram.base_tile = first;
    edram.format = key.resource_format;
    edram.is_64bpp = key.is_64bpp();
    resolve.depth_surface_base = resolve.color_surface_base = key.base_tile;
    // The tile gives the coarse position and these offsets the rest within it, in units of 8
    // pixels. The cache has to put both together into the same area again.
    resolve.coordinates = {x % tile_width / 8, y % GetTileHeight(key.msaa) / 8, area.width / 8};
    resolve.height_div_8 = area.height / 8;
    Claim depth, color;
    ASSERT_EQ(cache.PrepareHostRenderTargetsResolveClear(resolve, depth, color), area);

    const uint32_t last = TileAt(key, area.right() - 1, area.bottom() - 1);
    std::set<uint32_t> tiles = {last};
    // Walks around the end of the EDRAM, so from 2046 to 1 it takes 2046, 2047, 0 and 1.
    for (uint32_t tile = first; tile != last; tile = (tile + 1) % 2048) tiles.insert(tile);
    // Tiles of 64 bits are claimed in pairs.
    if (key.is_64bpp() && tiles.size() % 2) tiles.insert((last + 1) % 2048);
    // The area is the cutout: its pixels are cleared anyway, while the rest of the touched tiles
    // must still be brought over.
    CheckAndClaim(key.is_depth ? depth : color, tiles, area);
  }

  void CheckSpans(const FakeCache& cache) {
    uint32_t tile = 0;
    for (const OwnershipSpan& span : cache.ownership().spans()) {
      // Spans must follow each other without gaps from tile 0 to 2048, and neighbours must differ,
      // or they should have been one span.
      ASSERT_EQ(span.start_tile, tile);
      ASSERT_TRUE(tile == 0 || owners_[tile - 1] != span.owners) << "not merged at " << tile;
      for (; tile < span.end_tile; ++tile) ASSERT_EQ(span.owners, owners_[tile]) << tile;
    }
    ASSERT_EQ(tile, 2048u);
  }

  void CheckDump(const FakeCache& cache) {
    const uint32_t pitch = 1 + Below(20);
    // The base goes up to 2049 and the rows beyond that, so dumps across the wrap are covered too.
    const draw_util::TileArea area = {1980 + Below(70), 1 + Below(pitch), 1 + Below(10), pitch};
    std::map<uint32_t, uint32_t> expected, dumped;
    for (uint32_t i = 0; i < area.rows * pitch; ++i) {
      const RenderTargetKey owner = owners_[(area.base_tile + i) % 2048].owner;
      // Columns from row_length up to the pitch are gaps between the rows and must not be dumped,
      // nor must tiles without an owner.
      if (i % pitch < area.row_length && !owner.empty()) expected[i] = owner.word();
    }
    std::vector<RenderTargetCache::DumpRectangle> rectangles;
    cache.GetDumpRectangles(area, rectangles);
    for (const auto& [target, rows] : rectangles) {
      for (const TransferRectangle& part : SplitTileRows(rows, area.row_length)) {
        for (uint32_t i = 0; i < part.width * part.height; ++i) {
          const uint32_t offset = (part.y + i / part.width) * pitch + part.x + i % part.width;
          ASSERT_TRUE(dumped.emplace(offset, target->key().word()).second);
        }
      }
    }
    ASSERT_EQ(dumped, expected);
  }

  // The seed is fixed, so a round that fails comes up again in the next run.
  std::mt19937 random_{14};
  std::vector<TileOwners> owners_ = std::vector<TileOwners>(2048);
};

TEST_F(OwnershipTest, TransfersAndDumpsCoverExactlyTheirTiles) {
  FakeCache cache(*memory_, Path::kHostRenderTargets);
  // An ASSERT inside a helper leaves only that helper, so the loop has to look for failures
  // itself.
  for (int round = 0; round < testing::Rounds(2000, 100000) && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    const FakeDraw draw = RandomDraw();
    ASSERT_TRUE(cache.Draw(draw));
    // Claim 0 is for depth and claim 1 for the first color target; a random draw has just one of
    // them.
    const Claim& claim = cache.last_update_claims()[draw.depth_base ? 0 : 1];
    const RenderTargetKey key = claim.target->key();
    CheckAndClaim(claim, TilesOf(key, draw.height), {});
    if (Below(2)) ClearInside(cache, key);
    // Clearing the cache now and then must not drop targets that still own tiles, or later claims
    // would lack their sources.
    if (!Below(50)) cache.ClearCache();
    CheckSpans(cache);
    CheckDump(cache);
  }
}

TEST_F(OwnershipTest, BarriersStandExactlyBetweenDrawsThroughOtherKeys) {
  FakeCache cache(*memory_, Path::kPixelShaderInterlock);
  std::map<uint32_t, uint32_t> written;  // Since the last barrier.
  for (int round = 0; round < 2000; ++round) {
    const FakeDraw draw = RandomDraw();
    // Depth gets format 0 whatever the draw asks for, so a change of depth format alone does not
    // count as another key on this path.
    const RenderTargetKey key =
        RenderTargetKey{.pitch_tiles = GetPitchTiles(draw.pitch, draw.msaa), .msaa = draw.msaa}.At(
            draw.depth_base ? *draw.depth_base : draw.colors[0]->base, draw.depth_base.has_value(),
            draw.depth_base ? 0 : static_cast<uint32_t>(draw.colors[0]->format));
    const std::set<uint32_t> tiles = TilesOf(key, draw.height);
    // Tiles written through the same key need no barrier; only another key over them does.
    const bool collides = std::ranges::any_of(tiles, [&](uint32_t tile) {
      return written.contains(tile) && written[tile] != key.word();
    });
    cache.barriers = 0;
    cache.Draw(draw);
    // The second, identical draw must not add a barrier, so the count stays at 0 or 1.
    cache.Draw(draw);
    ASSERT_EQ(cache.barriers, collides) << round;
    // A barrier covers everything written before it, so only the tiles of this draw count from
    // here on.
    if (collides) written.clear();
    for (const uint32_t tile : tiles) written[tile] = key.word();
  }
  EXPECT_EQ(cache.creations, 0);
}

}  // namespace
}  // namespace orvane::graphics
