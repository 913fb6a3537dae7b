/*
 * Clears the EDRAM ranges of a resolve with compute dispatches that write the buffer through a
 * 128-bit view. Initialize has to succeed first: it makes the root signature and a pipeline for
 * each pixel size, which Clear picks by the size of the range. Clear only records into the
 * context's deferred list, and it empties and refills the view batch that other users of the
 * context share.
 */
#include "edram_clears.h"

#include "shaders/edram_shaders.h"

namespace orvane::graphics::d3d12 {

namespace {
// These are positions in the binding list given to CreateRootSignature, so both have to keep the
// same order.
enum RootParameter : uint32_t { kConstants, kEdram };
constexpr uint32_t kConstantCount = sizeof(ResolveClearConstants) / sizeof(uint32_t);
}  // namespace

bool EdramClears::Initialize() {
  root_signature_ = CreateRootSignature(
      context_.provider(), {{RootBinding::kConstants, 0, kConstantCount}, {RootBinding::kUav, 0}});
  if (!root_signature_) {
    return Fail("Failed to create the resolve EDRAM buffer clear root signature");
  }
  for (const bool is_64bpp : {false, true}) {
    const char* const size = is_64bpp ? "64bpp" : "32bpp";
    pipelines_[is_64bpp] = CreateComputePipeline(
        context_.provider(), BuildResolveClearShader(is_64bpp, context_.is_scaled()),
        root_signature_.Get(), fmt::format("Resolve Clear {}", size));
    if (!pipelines_[is_64bpp]) {
      return Fail("Failed to create the {} resolve EDRAM buffer clear pipeline", size);
    }
  }
  return true;
}

bool EdramClears::Clear(const draw_util::ResolveInfo& resolve) {
  context_.views.Clear();
  context_.views.Add(EdramView::kUint128Uav);
  // Nothing has been recorded yet, so false means that neither depth nor color was cleared.
  if (!context_.views.MakeVisible()) return false;

  context_.edram.CommitEdramBufferUAVWrites();
  DeferredCommandList& list = context_.list();
  list.SetComputeRootSignature(root_signature_.Get());
  list.SetComputeRootDescriptorTable(kEdram, context_.views[EdramView::kUint128Uav]);
  const draw_util::GroupCount groups = resolve.GetClearShaderGroupCount();
  // Both clears cover the same groups and coordinates; only the EDRAM range, the pixel size and
  // the two value words differ. Depth passes its single word twice.
  const auto clear = [&](draw_util::ResolveEdramDesc edram, uint32_t first, uint32_t second) {
    const ResolveClearConstants constants = {{first, second}, edram, resolve.coordinates};
    list.SetComputeRoot32BitConstants(kConstants, kConstantCount, &constants, 0);
    context_.services.SetExternalPipeline(pipelines_[edram.is_64bpp].Get());
    context_.Dispatch(groups.x, groups.y);
  };
  if (resolve.IsClearingDepth()) {
    clear(resolve.depth_edram, resolve.depth_clear, resolve.depth_clear);
  }
  if (resolve.IsClearingColor()) {
    clear(resolve.color_edram, resolve.color_clear, resolve.color_clear_lo);
  }
  context_.edram.MarkEdramBufferModified(EdramWriteState::kComputeWrites);
  return true;
}

}  // namespace orvane::graphics::d3d12
