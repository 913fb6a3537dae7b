#include "graphics/d3d12/commands/swap/swapper.h"

#include <orvane/core/cvar.h>
#include <orvane/graphics/video_mode.h>

#include <algorithm>

#include "graphics/d3d12/services/fail.h"

ORVANE_CVAR(int32_t, d3d12_debug_swap_trace_interval, 0, "GPU/D3D12",
            "Log every Nth guest swap for a renderer diagnostic run")
    .range(0, 1000000);

namespace orvane::graphics::d3d12 {

uint32_t GetSwapOutputExtent(uint32_t packet_extent, uint32_t guest_extent, uint32_t host_extent) {
  const uint32_t wanted = packet_extent ? packet_extent : guest_extent;
  if (host_extent == 0) return wanted;
  if (wanted == 0) return host_extent;
  if (guest_extent == 0) return std::min(host_extent, wanted);
  const uint64_t share =
      (uint64_t{host_extent} * std::min(wanted, guest_extent) + guest_extent / 2) / guest_extent;
  return std::max(static_cast<uint32_t>(share), 1u);
}

void Swapper::Swap(const SwapRequest& request, CommandProcessor::SwapPostEffect effect,
                   ui::Presenter& presenter) {
  if (!services_.BeginSubmission(true)) {
    Fail("IssueSwap: BeginSubmission failed");
    return;
  }
  const std::optional<SwapTexture> source = textures_.RequestSwapTexture();
  if (!source) {
    const auto words = registers_.GetTextureFetch(0).words();
    log::Error(
        log::gpu_category(),
        "IssueSwap: RequestSwapTexture failed - fetch0: {:08X} {:08X} {:08X} {:08X} {:08X} {:08X}",
        words[0], words[1], words[2], words[3], words[4], words[5]);
    // For want of memory, perhaps, which the caches give back when the frame ends.
    if (services_.cache_clear_requested()) services_.EndSubmission(true);
    return;
  }
  const D3D12_RESOURCE_DESC host = source->resource->GetDesc();
  const uint32_t width =
      GetSwapOutputExtent(request.width, source->width, static_cast<uint32_t>(host.Width));
  const uint32_t height = GetSwapOutputExtent(request.height, source->height, host.Height);
  LogDiagnostics(request, *source, width, height);

  // Nobody sees it now. Should the game rest from here on, the window comes back with this picture,
  // and its edges are rough until the next.
  if (presenter.IsWindowMinimized()) effect = CommandProcessor::SwapPostEffect::kNone;
  // The game draws for one of two screens. The mode's sides may have any other ratio, since they
  // follow the window's.
  const bool is_wide = QueryVideoMode().is_widescreen != 0;
  presenter.RefreshGuestOutput(width, height, is_wide ? 16 : 4, is_wide ? 9 : 3,
                               [&](ui::Presenter::GuestOutputRefreshContext& context) {
                                 auto& output = static_cast<OutputPasses::RefreshContext&>(context);
                                 if (!passes_.Record(*source, effect, output)) return false;
                                 capture_.Record(*source);
                                 // The presenter's own commands come after these.
                                 if (services_.EndSubmission(true)) return true;
                                 // They are sent later than the presenter thinks, which may have
                                 // let go of the texture by then.
                                 services_.QueueForDeletion(output.texture());
                                 return false;
                               });
  services_.EndSubmission(true);
  capture_.Finish();
}

void Swapper::LogDiagnostics(const SwapRequest& request, const SwapTexture& source, uint32_t width,
                             uint32_t height) {
  constexpr uint64_t kSwapsAlwaysTraced = 3;
  const D3D12_RESOURCE_DESC host = source.resource->GetDesc();
  const auto interval = static_cast<uint64_t>(cvars::d3d12_debug_swap_trace_interval());
  if (interval && (++traced_swaps_ <= kSwapsAlwaysTraced || traced_swaps_ % interval == 0)) {
    log::Info(log::gpu_category(),
              "IssueSwap #{}: packet={}x{} ptr={:08X}, source={}x{} native={}x{}, output={}x{}, "
              "xenos_format={}, dxgi_format={}",
              traced_swaps_, request.width, request.height, request.address, host.Width,
              host.Height, source.width, source.height, width, height,
              static_cast<uint32_t>(source.format), static_cast<uint32_t>(source.view.Format));
  }
  if (textures_.IsDrawResolutionScaled() && host.Width == source.width &&
      host.Height == source.height && !std::exchange(has_warned_of_unscaled_source_, true)) {
    log::Warn(log::gpu_category(),
              "D3D12 draw resolution scaling is enabled, but the swap source is unscaled ({}x{}). "
              "This title may be presenting from an unscaled resolve path.",
              width, height);
  }
}

}  // namespace orvane::graphics::d3d12
