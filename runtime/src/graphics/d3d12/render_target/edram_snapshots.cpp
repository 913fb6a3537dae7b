/*
 * Copies the EDRAM to and from CPU memory for traces, by commands recorded into the context's
 * list. A download goes through PrepareDownload, SubmitDownload and CompleteDownload, which hand
 * over one readback buffer. A restore takes room from RequestUpload and gives it to RestoreBuffer
 * or RestoreTarget, depending on where the EDRAM contents live. The upload pool appears with the
 * first request and gets its pages back through CompletedSubmissionUpdated.
 */
#include "edram_snapshots.h"

#include <orvane/graphics/trace_writer.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <cstring>
#include <utility>

#include "host/host_targets.h"

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;

namespace {
constexpr size_t kSize = TraceWriter::kEdramSize;
}

void EdramSnapshots::CompletedSubmissionUpdated() {
  if (upload_pool_) upload_pool_->Reclaim(context_.services.GetCompletedSubmission());
}

bool EdramSnapshots::PrepareDownload() {
  // A buffer left from an earlier call is used again. Readback heaps must stay in the copy
  // destination state, so SubmitDownload has no barrier for this buffer.
  if (!download_buffer_) {
    download_buffer_ =
        util::CreateResource(context_.provider(), util::kReadbackHeapProperties,
                             util::DescribeBuffer(kSize), D3D12_RESOURCE_STATE_COPY_DEST);
  }
  return download_buffer_ || Fail("Failed to create a EDRAM snapshot download buffer");
}

void EdramSnapshots::SubmitDownload() {
  context_.edram.TransitionEdramBuffer(D3D12_RESOURCE_STATE_COPY_SOURCE);
  // The transition is only queued until here; the copy must come after it in the list.
  context_.services.SubmitBarriers();
  context_.list().CopyBufferRegion(download_buffer_.Get(), 0, context_.edram.resource(), 0, kSize);
}

void EdramSnapshots::CompleteDownload(TraceWriter& trace_writer) {
  // Taking the buffer out of the member releases it on every way out, and the next PrepareDownload
  // makes a new one. Map does not wait for the GPU, hence the need for a completed submission.
  const ComPtr<ID3D12Resource> buffer = std::exchange(download_buffer_, nullptr);
  if (!buffer) return;
  void* snapshot;
  if (FAILED(buffer->Map(0, nullptr, &snapshot))) {
    Fail("Failed to map the EDRAM snapshot download buffer");
    return;
  }
  trace_writer.WriteEdramSnapshot(snapshot);
  // An empty range tells the driver that the CPU changed nothing.
  const D3D12_RANGE nothing_written = {};
  buffer->Unmap(0, &nothing_written);
}

EdramSnapshots::Upload EdramSnapshots::RequestUpload() {
  if (!upload_pool_) upload_pool_.emplace(context_.provider(), kSize);
  // The submission number keeps the page from being reclaimed while the GPU may still read it.
  const Upload upload = upload_pool_->Request(context_.services.GetCurrentSubmission(), kSize, 1);
  if (!upload) Fail("Failed to get a buffer for restoring a EDRAM snapshot");
  return upload;
}

void EdramSnapshots::RestoreBuffer(const void* snapshot, const Upload& upload) {
  std::memcpy(upload.data, snapshot, kSize);
  context_.edram.TransitionEdramBuffer(D3D12_RESOURCE_STATE_COPY_DEST);
  context_.services.SubmitBarriers();
  context_.list().CopyBufferRegion(context_.edram.resource(), 0, upload.buffer, upload.offset,
                                   kSize);
}

void EdramSnapshots::RestoreTarget(const void* snapshot, const Upload& upload,
                                   D3D12RenderTarget& target) {
  constexpr size_t kTileRowSize = kEdramTileWidth * sizeof(uint32_t);
  // A snapshot fills its page, so it begins where the footprint does.
  const D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout =
      util::GetFootprint(context_.provider().GetDevice(), target.resource()).layout;
  const uint32_t pitch_tiles = target.key().pitch_tiles;
  const auto* source = static_cast<const uint8_t*>(snapshot);
  // The snapshot holds one whole tile after another, while the texture has them in a grid, so the
  // source runs straight on and the destination jumps.
  for (uint32_t tile = 0; tile < kEdramTileCount; ++tile) {
    for (uint32_t row = 0; row < kEdramTileHeight; ++row, source += kTileRowSize) {
      // With a pitch of 16 tiles, tile 35 is in tile row 35 / 16 = 2 and column 35 % 16 = 3. Rows
      // step by the footprint's pitch, which D3D12 aligns and which can exceed the texels' own
      // bytes.
      const size_t y = tile / pitch_tiles * kEdramTileHeight + row;
      std::memcpy(upload.data + y * layout.Footprint.RowPitch + tile % pitch_tiles * kTileRowSize,
                  source, kTileRowSize);
    }
  }
  target.Transition(context_.services, D3D12_RESOURCE_STATE_COPY_DEST);
  context_.services.SubmitBarriers();
  const D3D12_TEXTURE_COPY_LOCATION to = util::InTexture(target.resource());
  const D3D12_TEXTURE_COPY_LOCATION from = util::InBuffer(upload.buffer, layout);
  context_.list().CopyTextureRegion(&to, &from);
}

}  // namespace orvane::graphics::d3d12
