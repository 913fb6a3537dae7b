/*
 * Builds the shaders of the render target cache on the CPU and passes each container to
 * CheckContainer, which must return an empty list of complaints. Fixed shaders are built once per
 * variant, while dump and transfer shaders are generated from keys that AllKinds enumerates.
 * Nothing is executed on a GPU, so this shows that the containers are well formed, not that they
 * compute the right values.
 */
#include <gmock/gmock.h>

#include "dxbc/testing/checker.h"
#include "edram_shaders.h"
#include "graphics/d3d12/render_target/fixed_objects.h"
#include "graphics/d3d12/render_target/testing/edram_model.h"
#include "target_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

using dxbc::CheckContainer;
using ::testing::IsEmpty;
using xenos::MsaaSamples;

// Gives 3 * 2 = 6 keys for depth or 3 * 10 = 30 for color. For depth, the first two entries of
// kColorFormats serve only as format numbers.
std::vector<RenderTargetKey> AllKinds(bool is_depth) {
  std::vector<RenderTargetKey> kinds;
  for (uint32_t msaa = 0; msaa < 3; ++msaa) {
    for (const ColorRenderTargetFormat format : std::span(kColorFormats).first(is_depth ? 2 : 10)) {
      kinds.push_back(RenderTargetKey{.msaa = MsaaSamples{msaa}}.At(0, is_depth,
                                                                    static_cast<uint32_t>(format)));
    }
  }
  return kinds;
}

TEST(RenderTargetShaders, FixedOnesAreValid) {
  for (const bool is_scaled : {false, true}) {
    for (uint32_t i = 0; i < draw_util::kCopyShaderCount; ++i) {
      EXPECT_THAT(CheckContainer(BuildResolveCopyShader(draw_util::CopyShaderIndex{i}, is_scaled)),
                  IsEmpty())
          << i;
    }
    for (const bool is_64bpp : {false, true}) {
      EXPECT_THAT(CheckContainer(BuildResolveClearShader(is_64bpp, is_scaled)), IsEmpty());
    }
  }
  for (uint32_t msaa = 0; msaa < 3; ++msaa) {
    EXPECT_THAT(CheckContainer(BuildHostDepthStoreShader(MsaaSamples{msaa})), IsEmpty());
  }
  for (const auto build :
       {BuildClearVertexShader, BuildClearPixelShader, BuildTransferVertexShader}) {
    EXPECT_THAT(CheckContainer(build()), IsEmpty());
  }
}

TEST(RenderTargetShaders, DumpsAndTransfersAreValid) {
  std::vector<uint32_t> words;
  // The default settings, then a scaled layout with the optional features switched on.
  for (const RenderTargetSettings& settings : {RenderTargetSettings{},
                                               {.edram = {2, 3},
                                               .use_stencil_reference_output = true,
                                               .depth_float24_round = true,
                                               .msaa_2x_supported = true}}) {
    for (const bool is_depth : {false, true}) {
      for (const RenderTargetKey source : AllKinds(is_depth)) {
        BuildDumpShader(source, settings, words);
        ASSERT_THAT(CheckContainer(AsBytes(words)), IsEmpty()) << source.word();
      }
    }
    for (uint32_t mode = 0; mode < 8; ++mode) {
      TransferShaderKey key{};
      // The mode has to be set first, because source() and dest() derive from it whether each side
      // is depth, and that selects the kinds to loop over.
      key.mode = TransferMode{mode};
      for (const RenderTargetKey source : AllKinds(key.source().is_depth)) {
        for (const RenderTargetKey dest : AllKinds(key.dest().is_depth)) {
          key.source_msaa_samples = source.msaa;
          key.source_resource_format = source.resource_format;
          key.dest_msaa_samples = key.host_depth_source_msaa_samples = dest.msaa;
          key.dest_resource_format = dest.resource_format;
          // True for 3 of the 9 pairs of sample counts, so both forms are built.
          key.host_depth_source_is_copy = source.msaa == dest.msaa;
          BuildTransferShader(key, settings, words);
          ASSERT_THAT(CheckContainer(AsBytes(words)), IsEmpty()) << std::hex << key.word();
        }
      }
    }
  }
}

}  // namespace
}  // namespace orvane::graphics::d3d12
