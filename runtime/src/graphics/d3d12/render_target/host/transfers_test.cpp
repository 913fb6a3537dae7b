/*
 * Checks transfers from outside, by claiming overlapping parts of EDRAM for different kinds of
 * render targets through EdramRig. One test compares raw memory after many changes of owner, one
 * checks that host depth is still exact enough for an equal comparison afterwards, and one checks
 * how a pipeline that cannot be made is reported. Each claim takes tiles from their former owners,
 * so the order of claims decides which transfers are drawn.
 */
#include <gmock/gmock.h>

#include "graphics/d3d12/render_target/testing/edram_rig.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"

namespace orvane::graphics::d3d12 {
namespace {

using enum ColorRenderTargetFormat;
using enum DepthRenderTargetFormat;
using enum xenos::MsaaSamples;
using xenos::MsaaSamples;

std::vector<uint32_t> RandomSnapshot() {
  // Arbitrary words make a lost bit or a misplaced tile likely to show, which a uniform fill would
  // hide.
  std::vector<uint32_t> words(EdramLayout().size());
  std::ranges::generate(words, [dice = Dice(5)]() mutable { return dice.Word(); });
  return words;
}

// For a color target the depth format keeps its default and is merely passed along to Claim.
struct Kind {
  ModelTarget target;
  DepthRenderTargetFormat depth_format = kD24S8;
};

// Each begins at another of the last tiles, and has the first two.
std::vector<Kind> AllKinds() {
  std::vector<Kind> kinds;
  for (const MsaaSamples msaa : {k1X, k2X, k4X}) {
    const auto next = [&] {
      // Taken before the new kind is pushed, so it is that kind's index. Kind 0 is two tiles wide
      // from tile 2047, kind 1 three wide from 2046, kind 2 two wide from 2045. Three rows of two
      // tiles carry even kind 2 past the end, into the first tiles.
      const auto number = static_cast<uint32_t>(kinds.size());
      return ModelTarget{{(2 + number % 2) * GetTileWidth(msaa), msaa}, 2047 - number % 3};
    };
    for (const DepthRenderTargetFormat format : {kD24S8, kD24FS8})
      kinds.push_back({next(), format});
    for (const ColorRenderTargetFormat format : kColorFormats) {
      // Only formats that are their own storage format are listed.
      if (format != GetStorageFormat(format)) continue;
      kinds.push_back({next()});
      kinds.back().target.color = format;
    }
  }
  return kinds;
}

TEST(Transfers, KeepEveryBit) {
  const std::vector<uint32_t> snapshot = RandomSnapshot();
  const std::vector<Kind> kinds = AllKinds();
  uint32_t modes = 0;
  // The second run takes away stencil reference output, without which the stencil bit modes would
  // not be drawn, and two-sample targets. The modes of both runs are gathered for the check at the
  // end.
  for (const bool is_native : {true, false}) {
    SCOPED_TRACE(is_native);
    EdramRig gpu({.bindless = is_native,
                  .faults = {.no_stencil_reference = !is_native, .no_two_samples = !is_native}});
    gpu.RestoreSnapshot(snapshot);
    for (size_t i = 0; i < kinds.size(); ++i) {
      // To every later kind and back.
      for (size_t j = i + 1; j < kinds.size(); ++j) {
        // Going from i to j and back to i covers both directions of the pair.
        for (const Kind* kind : {&kinds[i], &kinds[j], &kinds[i]}) {
          const auto rows = static_cast<int32_t>(3 * GetTileHeight(kind->target.surface.samples));
          ASSERT_TRUE(gpu.Claim(kind->target, kind->depth_format, rows));
        }
      }
      // The download is skipped in some rounds, but never in the last. The kind named in a failure
      // is therefore the one at which the loss was noticed; it may have happened in an earlier
      // round.
      if (i + 1 < kinds.size() && !testing::Rounds(i % 12 == 0, true)) continue;
      const std::vector<uint32_t> found = gpu.DownloadSnapshot();
      // A result equal to the size means no difference; found[at] is read only when the assertion
      // fails.
      const size_t at = FindDifference(found, snapshot);
      ASSERT_EQ(at, snapshot.size())
          << std::hex << found[at] << " for " << snapshot[at] << " by kind " << std::dec << i;
    }
    modes |= gpu.cache().drawn_transfer_modes();
  }
  // One bit for each of the eight transfer modes, so a mode that was never drawn fails the test.
  EXPECT_EQ(modes, 0xFFu);
}

TEST(Transfers, FineDepthSurvivesOtherOwners) {
  const cmd::Rectangle area = {0, 0, 160, 16};
  for (const BackendOptions& options :
       {BackendOptions{},
        {.bindless = false, .scale_x = 3, .scale_y = 2, .faults = {.no_two_samples = true}}}) {
    EdramRig gpu(options);
    const cmd::Texture frame = gpu.arena().Allocate({.width = 160, .height = 32});
    for (const MsaaSamples msaa : {k1X, k2X, k4X}) {
      const ModelTarget depth = {{160, msaa}, 2046}, color = {{160, msaa}, 100, k_8_8_8_8};
      const Kind other_color = {{{240, k2X}, 2040, k_16_16_16_16}},
                 other_depth = {{{80, k1X}, 2045}};
      // The sample count after that of the depth target, going round from 4x to 1x, so the two
      // always differ.
      const Kind third = {{{120, MsaaSamples{(static_cast<uint32_t>(msaa) + 1) % 3}}, 2043},
                          kD24FS8};
      // The tiles pass through color, through depth, and through chains of both, before the depth
      // target claims them again.
      const std::vector<Kind> routes[] = {
          {other_color}, {other_depth}, {other_color, third, other_color}, {third, other_depth}};
      for (const std::vector<Kind>& route : routes) {
        SCOPED_TRACE(fmt::format("scale {}, {}x, route {}", options.scale_x, GetSampleCount(msaa),
                                 &route - routes));
        const auto draw = [&](xenos::CompareFunction function, float red) {
          cmd::Stream stream = gpu.NewDrawing();
          SetTarget(SetTarget(stream, color), depth, kD24FS8).Set(cmd::Scissor{area});
          // The depth arguments are the same in every draw, so kEqual passes only where the stored
          // depth has come back unchanged.
          stream.Set(cmd::DepthStencil{.depth = function})
              .SetConstants(ShaderType::kPixel, 0, {{red, red, red, red}});
          gpu.Run(DrawBox(stream, area, 0.3f, 0.00123f)
                      .Resolve(frame, {.area = area, .samples = xenos::CopySampleSelect::k0123}));
          return gpu.DownloadResolved(frame.address, 160 * 32 * 4).bytes;
        };
        const std::vector<uint8_t> white = draw(xenos::CompareFunction::kAlways, 1);
        // Leaves black behind and proves that it reads back differently. Without this, the last
        // check could pass even if the kEqual draw had drawn nothing.
        ASSERT_NE(draw(xenos::CompareFunction::kAlways, 0), white);
        for (const Kind& kind : route) ASSERT_TRUE(gpu.Claim(kind.target, kind.depth_format, 256));
        // Comparing inside EXPECT_TRUE keeps a failure from printing the whole buffers.
        EXPECT_TRUE(draw(xenos::CompareFunction::kEqual, 1) == white);
      }
    }
  }
}

TEST(Transfers, PipelinesThatFailAreReportedOnce) {
  EdramRig gpu({.settings = {{"d3d12_submit_on_primary_buffer_end", "false"}}});
  const ModelTarget first = {{80, k2X}, 0, k_8_8_8_8}, second = {{80}, 0};
  // These two claims come before the failure is set up, so that the targets exist and the transfer
  // from depth to color already has its pipeline. What is left to fail is the way back to depth.
  ASSERT_TRUE(gpu.Claim(second, kD24FS8, 16));
  ASSERT_TRUE(gpu.Claim(first, kD24S8, 16));
  const testing::CapturedLog log(log::gpu_category(), LogLevel::kError);
  gpu.Record([&] { compat::FailDeviceCreation(1); });
  // The second round asks for the same failed key again; the claims still succeed and no second
  // line may appear.
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(gpu.Claim(second, kD24FS8, 16));
    EXPECT_TRUE(gpu.Claim(first, kD24S8, 16));
  }
  EXPECT_THAT(
      log.lines(),
      ::testing::ElementsAre(
          "error: D3D12RenderTargetCache: Failed to create a render target ownership transfer "
          "pipeline for 2-sample k_8_8_8_8 + 1-sample host depth copy -> 1-sample kD24FS8 for mode "
          "6"));
}

}  // namespace
}  // namespace orvane::graphics::d3d12
