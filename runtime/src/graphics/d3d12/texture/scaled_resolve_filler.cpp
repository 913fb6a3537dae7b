/*
 * Copies guest memory into scaled resolve memory on the GPU, with a compute shader that repeats
 * each guest pixel. Initialize has to make the pipeline before Fill, which cuts its range into
 * pieces and stops at the first that fails, with the earlier ones already recorded. For each
 * piece, both memories are made ready and viewed as raw buffers before one dispatch.
 */
#include "graphics/d3d12/texture/scaled_resolve_filler.h"

#include <orvane/platform/bits.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <algorithm>

#include "graphics/d3d12/services/fail.h"
#include "graphics/d3d12/texture/scaled_copy_shaders.h"

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;

bool ScaledResolveFiller::Initialize() {
  if (pass_.CreateRootSignature(
          sizeof(ScaledCopyConstants) / sizeof(uint32_t),
          {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 0}, {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 0}})) {
    pipeline_ = pass_.CreatePipeline(WriteUpscaleShader());
  }
  return pipeline_ ||
         Fail("D3D12TextureCache: Failed to create the pipeline that scales the guest's textures");
}

bool ScaledResolveFiller::Fill(SharedMemory::Range pages, uint32_t pixel_size_log2) {
  // As much as one dispatch and one window take at any scale.
  constexpr uint32_t kLongestPiece = 16 << 20;
  for (uint32_t done = 0; done < pages.length; done += kLongestPiece) {
    // A range of 40 MiB takes pieces of 16, 16 and 8 MiB. A full piece needs 4096 groups in x,
    // below the 65535 that Direct3D 12 allows.
    const uint32_t length = std::min(pages.length - done, kLongestPiece);
    if (!FillPiece({pages.start + done, length}, pixel_size_log2)) return false;
  }
  return true;
}

bool ScaledResolveFiller::FillPiece(SharedMemory::Range pages, uint32_t pixel_size_log2) {
  DescriptorHandles views[2];
  // Commit has to come before Select, which fails while its window has no buffer. An alignment of
  // 0 leaves the length as it is.
  if (!shared_memory_.RequestRange(pages.start, pages.length) ||
      !scaled_memory_.Commit(pages.start, pages.length, 0) ||
      !scaled_memory_.Select(pages.start, pages.length, 0) ||
      !services_.RequestOneUseViewDescriptors(2, views)) {
    return false;
  }
  ID3D12Device* const device = services_.GetD3D12Provider().GetDevice();
  util::CreateBufferRawSRV(device, views[0].cpu, shared_memory_.GetBuffer(), pages.length,
                           pages.start);
  const D3D12TextureCache::ScaledResolveRange scaled = scaled_memory_.current_range();
  util::CreateBufferRawUAV(device, views[1].cpu, scaled.window,
                           static_cast<uint32_t>(scaled.length), scaled.offset);

  shared_memory_.UseAs(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  scaled_memory_.Transition(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  const ScaledCopyConstants constants = {.scale_x = scale_x_,
                                         .scale_y = scale_y_,
                                         .pixel_size_log2 = pixel_size_log2,
                                         .word_count = pages.length / 4};
  // At a scale of 2 x 2, a page of 4 KiB has 1024 words and takes one group in x and 4 in y.
  pass_.Dispatch(pipeline_.Get(), &constants, {views[0], views[1]},
                 DivideRoundingUp(constants.word_count, kScaledCopyGroupWords),
                 scale_x_ * scale_y_);
  scaled_memory_.MarkWritten();
  return true;
}

}  // namespace orvane::graphics::d3d12
