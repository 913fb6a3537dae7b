/*
 * Runs the compute shaders that copy whole pages between guest pixels and scaled resolve memory.
 * Fill and BringDown reach Copy through CopyInSharedMemory, which first puts shared memory in the
 * right state; Download hands Copy a scratch buffer instead. Copy cuts the range into pieces, and
 * CopyPiece binds and dispatches each. The size of the pixels that a page holds is kept in pages_,
 * which Fill updates and BringDown goes by. Initialize has to succeed before any copy.
 */
#include "graphics/d3d12/texture/scaled_copies.h"

#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/graphics/flags.h>
#include <orvane/graphics/pipeline/texture/texture_key.h>
#include <orvane/platform/bits.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <algorithm>

#include "graphics/d3d12/services/fail.h"
#include "graphics/d3d12/texture/scaled_copy_shaders.h"

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;

namespace {
constexpr auto kRead = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
constexpr auto kWritten = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
}  // namespace

ScaledCopies::ScaledCopies(D3D12CommandServices& services, D3D12SharedMemory& shared_memory,
                           ScaledResolveMemory& scaled_memory, ScaledResolvePages& pages,
                           uint32_t scale_x, uint32_t scale_y)
    : services_(services),
      shared_memory_(shared_memory),
      scaled_memory_(scaled_memory),
      pages_(pages),
      scale_x_(scale_x),
      scale_y_(scale_y),
      pass_(services) {
  shared_memory.SetBringHere([this](SharedMemory::Range range) { return BringDown(range); });
}

ScaledCopies::~ScaledCopies() {
  // The function holds a pointer to this object, so it must not outlive it.
  shared_memory_.SetBringHere(nullptr);
}

bool ScaledCopies::Initialize() {
  if (pass_.CreateRootSignature(
          sizeof(ScaledCopyConstants) / sizeof(uint32_t),
          {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 0}, {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 0}})) {
    pipelines_[kUp] = pass_.CreatePipeline(WriteUpscaleShader());
    pipelines_[kDown] = pass_.CreatePipeline(WriteDownscaleShader());
  }
  // Without a root signature both pipelines are still null, so this one test covers each failure.
  return (pipelines_[kUp] && pipelines_[kDown]) ||
         Fail("D3D12TextureCache: Failed to create the pipelines that scale the guest's textures");
}

bool ScaledCopies::Fill(SharedMemory::Range range, uint32_t pixel_size_log2) {
  for (const SharedMemory::Range pages : pages_.GetMissing(range, pixel_size_log2)) {
    // This brings down what was resolved with pixels of another size.
    if (!shared_memory_.RequestRange(pages.start, pages.length)) return false;
    // Before the data is read, so that no write of the CPU is missed.
    pages_.MarkFilled(pages, pixel_size_log2);
    // BringDown goes by the sizes in pages_, so the first request had to come before the mark.
    // This second one catches what the CPU wrote between the two.
    if (!shared_memory_.RequestRange(pages.start, pages.length) ||
        !CopyInSharedMemory(kUp, pages, pixel_size_log2)) {
      // Otherwise the pages would count as filled, and the next Fill would skip them though
      // nothing was copied.
      pages_.Forget(pages);
      return false;
    }
  }
  return true;
}

bool ScaledCopies::BringDown(SharedMemory::Range range) {
  // Each run is copied with its own pixel size. If no page is held, there is nothing to copy and
  // the result is true.
  return std::ranges::all_of(pages_.GetHeld(range), [&](const ScaledResolvePages::Run& run) {
    return CopyInSharedMemory(kDown, run.pages, run.pixel_size_log2);
  });
}

bool ScaledCopies::Download(SharedMemory::Range range, uint32_t pixel_size_log2,
                            ID3D12Resource* destination) {
  constexpr uint32_t kPageSize = 1 << TextureKey::kPageSizeLog2;
  const uint32_t offset = range.start % kPageSize;
  // For 512 bytes from 7936 the offset is 3840, so two pages from 4096 are copied, and the 512
  // bytes are then taken from 3840 in the buffer.
  const SharedMemory::Range pages = {range.start - offset,
                                     AlignUp(offset + range.length, kPageSize)};
  D3D12_RESOURCE_STATES state = kWritten;
  ID3D12Resource* const buffer = services_.RequestScratchGPUBuffer(pages.length, state);
  if (!buffer) return false;
  const bool is_copied = Copy(kDown, pages, pixel_size_log2, buffer, 0);
  if (is_copied) {
    services_.PushTransitionBarrier(buffer, state, D3D12_RESOURCE_STATE_COPY_SOURCE);
    state = D3D12_RESOURCE_STATE_COPY_SOURCE;
    services_.SubmitBarriers();
    services_.GetDeferredCommandList().CopyBufferRegion(destination, 0, buffer, offset,
                                                        range.length);
  }
  // Reached after a failed copy too, with the buffer still in the state for writing; the variable
  // follows it either way.
  services_.ReleaseScratchGPUBuffer(buffer, state);
  return is_copied;
}

bool ScaledCopies::CopyInSharedMemory(Direction direction, SharedMemory::Range pages,
                                      uint32_t pixel_size_log2) {
  shared_memory_.UseAs(direction == kUp ? kRead : kWritten);
  // Guest addresses serve as offsets in shared memory's buffer, hence pages.start for both.
  const bool is_copied =
      Copy(direction, pages, pixel_size_log2, shared_memory_.GetBuffer(), pages.start);
  shared_memory_.MarkUAVWritesCommitNeeded();
  return is_copied;
}

bool ScaledCopies::Copy(Direction direction, SharedMemory::Range pages, uint32_t pixel_size_log2,
                        ID3D12Resource* guest, uint32_t guest_offset) {
  // As much as one dispatch and one window take at any scale.
  constexpr uint32_t kLongestPiece = 16 << 20;
  // 40 MiB go as 16, 16 and 8. If a piece fails, the ones before it have already been recorded.
  for (uint32_t done = 0; done < pages.length; done += kLongestPiece) {
    const uint32_t length = std::min(pages.length - done, kLongestPiece);
    if (!CopyPiece(direction, {pages.start + done, length}, pixel_size_log2, guest,
                   guest_offset + done)) {
      return false;
    }
  }
  return true;
}

bool ScaledCopies::CopyPiece(Direction direction, SharedMemory::Range pages,
                             uint32_t pixel_size_log2, ID3D12Resource* guest,
                             uint32_t guest_offset) {
  DescriptorHandles views[2];
  // All that can fail comes before the first command of the piece, so a failure leaves no
  // half-recorded dispatch.
  if (!scaled_memory_.Commit(pages.start, pages.length, 0) ||
      !scaled_memory_.Select(pages.start, pages.length, 0) ||
      !services_.RequestOneUseViewDescriptors(2, views)) {
    return false;
  }
  ID3D12Device* const device = services_.GetD3D12Provider().GetDevice();
  const ScaledResolveMemory::Selection scaled = scaled_memory_.current_range();
  const auto scaled_length = static_cast<uint32_t>(scaled.length);
  const ScaledCopyConstants constants = {
      .scale_x = scale_x_,
      .scale_y = scale_y_,
      .pixel_size_log2 = pixel_size_log2,
      .word_count = pages.length / 4,
      .take_middle = cvars::readback_resolve_half_pixel_offset()};
  // Rounded up, as the shader's threads past word_count return at once.
  const uint32_t groups_x = DivideRoundingUp(constants.word_count, kScaledCopyGroupWords);

  if (direction == kUp) {
    util::CreateBufferRawSRV(device, views[0].cpu, guest, pages.length, guest_offset);
    util::CreateBufferRawUAV(device, views[1].cpu, scaled.window, scaled_length, scaled.offset);
    scaled_memory_.Transition(kWritten);
    // One row of groups for each host element that a guest element becomes, so 6 at 3x2. The views
    // are in the order of the root signature's ranges.
    pass_.Dispatch(pipelines_[kUp].Get(), &constants, {views[0], views[1]}, groups_x,
                   scale_x_ * scale_y_);
    scaled_memory_.MarkWritten();
  } else {
    util::CreateBufferRawSRV(device, views[0].cpu, scaled.window, scaled_length, scaled.offset);
    util::CreateBufferRawUAV(device, views[1].cpu, guest, pages.length, guest_offset);
    scaled_memory_.Transition(kRead);
    // A single row of groups, because each guest word is written once, whatever the scale.
    pass_.Dispatch(pipelines_[kDown].Get(), &constants, {views[0], views[1]}, groups_x, 1);
  }
  return true;
}

}  // namespace orvane::graphics::d3d12
