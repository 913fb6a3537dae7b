/*
 * Copies the host depth of a claimed target into the EDRAM buffer by compute, for transfers whose
 * host depth source is that target. Store walks the transfers of a claim, calls Bind when the
 * first such transfer comes up, and then dispatches once for each rectangle. Bind sets what stays
 * the same for the target, and the loop changes only the rectangle's constant. Initialize must
 * have filled the pipelines, which are indexed by the value of the sample enum.
 */
#include "host_depth_store.h"

#include <orvane/platform/bits.h>

#include "graphics/d3d12/render_target/shaders/edram_shaders.h"

namespace orvane::graphics::d3d12 {

namespace {

// The order is that of the bindings in Initialize.
enum RootParameter : uint32_t { kConstants, kSource, kDest };
// Word offsets within the root constants. Each structure fills one word, so the rectangle can
// change without setting the target again.
enum Constant : uint32_t { kRectangle, kTarget, kConstantCount };

// Widths round up to whole groups, but heights are divided exactly and must be multiples of 8
// samples. A rectangle of 80 by 16 at scale 1, with both sample shifts 1, is 160 by 32 samples and
// takes 3 by 4 groups.
draw_util::GroupCount ComputeHostDepthStoreDispatch(const TransferRectangle& rectangle,
                                                    xenos::MsaaSamples msaa,
                                                    const EdramLayout& edram) {
  // In samples.
  constexpr uint32_t kGroupWidth = 64, kGroupHeight = 8;
  return {
      DivideRoundingUp(rectangle.width * edram.scale_x << GetSampleColumnsLog2(msaa), kGroupWidth),
      (rectangle.height * edram.scale_y << GetSampleRowsLog2(msaa)) / kGroupHeight};
}

}  // namespace

bool HostDepthStore::Initialize() {
  root_signature_ =
      CreateRootSignature(context_.provider(), {{RootBinding::kConstants, 0, kConstantCount},
                                                {RootBinding::kSrv, 0},
                                                {RootBinding::kUav, 0}});
  if (!root_signature_) return Fail("Failed to create the host depth storing root signature");
  for (uint32_t i = 0; i < pipelines_.size(); ++i) {
    const xenos::MsaaSamples msaa{i};
    pipelines_[i] = CreateComputePipeline(
        context_.provider(), BuildHostDepthStoreShader(msaa), root_signature_.Get(),
        fmt::format("Host Depth Store {}xMSAA", GetSampleCount(msaa)));
    if (!pipelines_[i]) {
      return Fail("Failed to create the {}-sample host depth storing pipeline",
                  GetSampleCount(msaa));
    }
  }
  return true;
}

bool HostDepthStore::Bind(D3D12RenderTarget& target) {
  ViewBatch& views = context_.views;
  views.Clear();
  views.Add(target.shader_view());
  views.Add(EdramView::kUint128Uav);
  // Failing here leaves the list and the target's state as they were.
  if (!views.MakeVisible()) return false;

  const RenderTargetSettings& settings = context_.settings;
  const HostDepthStoreTarget constant = {.pitch_tiles = target.key().pitch_tiles,
                                         .scale_x = settings.edram.scale_x,
                                         .scale_y = settings.edram.scale_y,
                                         .msaa_2x_supported = settings.msaa_2x_supported};
  DeferredCommandList& list = context_.list();
  list.SetComputeRootSignature(root_signature_.Get());
  list.SetComputeRootDescriptorTable(kDest, views[EdramView::kUint128Uav]);
  list.SetComputeRootDescriptorTable(kSource, views[target.shader_view()]);
  list.SetComputeRoot32BitConstants(kConstants, 1, &constant, kTarget);
  // Writes that earlier passes marked on the buffer are committed before the dispatches that
  // follow write it again.
  context_.edram.CommitEdramBufferUAVWrites();
  target.Transition(context_.services, D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  context_.services.SetExternalPipeline(pipelines_[static_cast<size_t>(target.key().msaa)].Get());
  return true;
}

void HostDepthStore::Store(const RenderTargetCache::Claim& claim, const TransferRectangle& cutout) {
  // Binding waits for a transfer that needs it, so a claim without one records nothing. After a
  // failed Bind the transfer is skipped, and the next matching one tries again.
  bool is_bound = false;
  for (const RenderTargetCache::Transfer& transfer : claim.transfers) {
    // Any other source can be read directly while this target is drawn to.
    if (transfer.host_depth_source != claim.target) continue;
    is_bound = is_bound || Bind(AsHost(*claim.target));
    if (!is_bound) continue;

    const RenderTargetKey key = claim.target->key();
    for (const TransferRectangle& rectangle :
         GetTransferRectangles(transfer.start_tile, transfer.end_tile, key, cutout)) {
      // Positions and sizes are in units of 8 pixels, and the width is stored less one: x 80 and
      // width 160 become 10 and 19. The rectangle must therefore be at least 8 wide and aligned to
      // 8.
      const HostDepthStoreRectangle constant = {rectangle.x / 8, rectangle.y / 8,
                                                rectangle.width / 8 - 1};
      context_.list().SetComputeRoot32BitConstants(kConstants, 1, &constant, kRectangle);
      const auto [x, y] =
          ComputeHostDepthStoreDispatch(rectangle, key.msaa, context_.settings.edram);
      context_.Dispatch(x, y);
    }
    context_.edram.MarkEdramBufferModified(EdramWriteState::kComputeWrites);
  }
}

}  // namespace orvane::graphics::d3d12
