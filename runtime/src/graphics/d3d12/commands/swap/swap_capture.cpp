/*
 * Copies a front buffer into memory the CPU can read and writes it as a BMP file, in two halves.
 * Record decides whether the swap is due and puts the copy into the deferred command list; Finish
 * waits for the GPU and only then reads the bytes. Between the two, recorded_ holds the single
 * pending capture, so Finish has to run before another Record can replace it.
 */
#include "graphics/d3d12/commands/swap/swap_capture.h"

#include <orvane/core/cvar.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/platform/filesystem.h>
#include <orvane/ui/d3d12/d3d12_provider.h>

#include "graphics/d3d12/services/fail.h"
#include "ui/presenter/diagnostic_capture.h"

ORVANE_CVAR(std::string, d3d12_debug_swap_capture_path, "", "GPU/D3D12",
            "Write one pre-presentation R8G8B8A8 guest swap source to this BMP path");
ORVANE_CVAR(int32_t, d3d12_debug_swap_capture_after, 0, "GPU/D3D12",
            "Capture the pre-presentation guest swap source after this many swaps")
    .range(0, 1000000);
ORVANE_CVAR(int32_t, d3d12_debug_swap_capture_interval, 0, "GPU/D3D12",
            "Capture additional pre-presentation guest swap sources every N swaps")
    .range(0, 1000000);
ORVANE_CVAR(int32_t, d3d12_debug_swap_capture_limit, 1, "GPU/D3D12",
            "Maximum number of pre-presentation guest swap sources to capture")
    .range(1, 1000);

namespace orvane::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// The pixels reach WriteBmpFile without a format, so both the guest format and the host view must
// be four byte channels.
bool HasByteChannels(const D3D12TextureCache::SwapTexture& source) {
  return source.format == xenos::TextureFormat::k_8_8_8_8 &&
         (source.view.Format == DXGI_FORMAT_R8G8B8A8_TYPELESS ||
          source.view.Format == DXGI_FORMAT_R8G8B8A8_UNORM ||
          source.view.Format == DXGI_FORMAT_R8G8B8A8_UNORM_SRGB);
}

// With numbering, "shot.bmp" and 2 become "shot_2.bmp".
std::filesystem::path BuildSwapCapturePath(std::filesystem::path path, int32_t number,
                                           bool is_numbered) {
  if (!is_numbered) return path;
  std::filesystem::path name = path.stem();
  name += fmt::format("_{}", number);
  name += path.extension();
  return path.replace_filename(name);
}

}  // namespace

void SwapCapture::Record(const D3D12TextureCache::SwapTexture& source) {
  const std::string path = cvars::d3d12_debug_swap_capture_path();
  // IsDue comes last because it counts: swaps without a path or with another format don't advance
  // eligible_swaps_.
  if (path.empty() || !HasByteChannels(source) || !IsDue()) return;
  const ui::d3d12::D3D12Provider& provider = services_.GetD3D12Provider();
  const util::Footprint footprint = util::GetFootprint(provider.GetDevice(), source.resource);
  ReadbackBuffer buffer = ReadbackBuffer::Create(provider, footprint.buffer_size);
  if (!buffer.bytes) {
    // Neither due_swap_ nor capture_count_ has changed yet, so the next eligible swap tries again.
    Fail("IssueSwap: Failed to allocate the pre-presentation diagnostic readback");
    return;
  }

  constexpr auto kRead = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
  const D3D12_TEXTURE_COPY_LOCATION to = util::InBuffer(buffer.resource.Get(), footprint.layout);
  const D3D12_TEXTURE_COPY_LOCATION from = util::InTexture(source.resource);
  // The source must arrive in kRead and is put back into it, so later passes can go on reading it.
  services_.PushTransitionBarrier(source.resource, kRead, D3D12_RESOURCE_STATE_COPY_SOURCE);
  services_.SubmitBarriers();
  services_.GetDeferredCommandList().CopyTextureRegion(&to, &from);
  services_.PushTransitionBarrier(source.resource, D3D12_RESOURCE_STATE_COPY_SOURCE, kRead);
  services_.SubmitBarriers();
  services_.QueueForDeletion(buffer.resource);

  const int32_t interval = cvars::d3d12_debug_swap_capture_interval();
  // After 100 with an interval of 50 captures eligible swaps 100, 150, 200 and so on up to the
  // limit. Without an interval, UINT64_MAX leaves it at one capture.
  due_swap_ = interval > 0 ? eligible_swaps_ + static_cast<uint64_t>(interval) : UINT64_MAX;
  recorded_ = {std::move(buffer), footprint.layout,
               BuildSwapCapturePath(filesystem::PathFromUtf8(path), ++capture_count_,
                                    interval > 0 && cvars::d3d12_debug_swap_capture_limit() > 1)};
}

void SwapCapture::Finish() {
  // Emptied first, so a capture whose wait fails is dropped and not written by a later call.
  const std::optional<Capture> capture = std::exchange(recorded_, std::nullopt);
  if (!capture || !services_.AwaitAllQueueOperationsCompletion()) return;
  const D3D12_SUBRESOURCE_FOOTPRINT& size = capture->layout.Footprint;
  const ui::CapturedImage image = {size.Width,
                                   size.Height,
                                   size.RowPitch,
                                   {capture->buffer.bytes + capture->layout.Offset,
                                    capture->buffer.bytes + capture->buffer.capacity}};
  const std::string path = filesystem::PathToUtf8(capture->path);
  if (ui::WriteBmpFile(image, capture->path)) {
    log::Info(log::gpu_category(),
              "IssueSwap: Wrote {}x{} pre-presentation diagnostic capture to {}", image.width,
              image.height, path);
  } else {
    log::Error(log::gpu_category(),
               "IssueSwap: Failed to write the pre-presentation diagnostic capture {}", path);
  }
}

bool SwapCapture::IsDue() {
  // The start is read once, at the first eligible swap; later changes to it have no effect. Since
  // the counter is raised before the comparison, 0 and 1 both capture that first swap.
  if (!due_swap_) due_swap_ = cvars::d3d12_debug_swap_capture_after();
  return ++eligible_swaps_ >= *due_swap_ &&
         capture_count_ < cvars::d3d12_debug_swap_capture_limit();
}

}  // namespace orvane::graphics::d3d12
