#include "graphics/d3d12/commands/readback/resolve_readback.h"

#include <orvane/graphics/d3d12/deferred_command_list.h>
#include <orvane/graphics/flags.h>
#include <orvane/platform/bits.h>
#include <orvane/system/memory.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <cstring>

#include "graphics/d3d12/commands/caches.h"
#include "graphics/d3d12/services/fail.h"
#include "graphics/d3d12/texture/scaled_copy_shaders.h"

namespace orvane::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr auto kUnorderedAccess = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
constexpr auto kCopySource = D3D12_RESOURCE_STATE_COPY_SOURCE;
constexpr uint32_t kRawViewAlignment = 16;
constexpr uint32_t kMaxGroupCount = 65535;

}  // namespace

ResolveReadback::ResolveReadback(D3D12CommandServices& services, Caches& caches,
                                 memory::Memory& memory)
    : services_(services),
      caches_(caches),
      memory_(memory),
      resolve_readback_cache_(services),
      downscale_pass_(services) {
  if (downscale_pass_.CreateRootSignature(
          sizeof(ScaledCopyConstants) / 4,
          {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 0}, {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 0}})) {
    downscale_pipeline_ = downscale_pass_.CreatePipeline(WriteDownscaleShader());
  }
  if (!downscale_pipeline_) {
    log::Warn(log::gpu_category(),
              "Failed to initialize D3D12 resolve-downscale readback pipeline");
  }
}

void ResolveReadback::ReadBack(const draw_util::ResolveInfo& resolve, ReadbackResolveMode mode) {
  const uint32_t start = resolve.copy_dest_extent_start, length = resolve.copy_dest_extent_length;
  ReadbackCacheEntry& entry = resolve_readback_cache_.Use(start, length);
  ReadbackCacheEntry::Slot& slot = entry.current();
  if (!slot.buffer.bytes && !CreateBuffer(slot.buffer, length)) return;
  if (!RecordCopy(resolve, slot.buffer.resource.Get())) return;
  slot.submission = services_.GetCurrentSubmission();

  const ReadbackCacheEntry::Slot& previous = entry.previous();
  const bool has_previous = previous.submission != 0;
  if (mode == ReadbackResolveMode::kSome && has_previous) return entry.Flip();
  const bool takes_previous = mode == ReadbackResolveMode::kFast && has_previous &&
                              previous.submission <= services_.GetCompletedSubmission();
  if (!takes_previous && !services_.AwaitAllQueueOperationsCompletion()) return;
  const uint8_t* const from = (takes_previous ? previous : slot).buffer.bytes;
  uint8_t* const to = memory_.TranslatePhysical(memory::PhysicalAddress{start});
  resolve.ForEachWrittenPiece([&](uint32_t address, uint32_t size) {
    std::memcpy(to + (address - start), from + (address - start), size);
  });
  entry.Flip();
}

bool ResolveReadback::CreateBuffer(ReadbackBuffer& buffer, uint32_t length) {
  const uint64_t size = RoundReadbackSize(length);
  buffer = ReadbackBuffer::Create(services_.GetD3D12Provider(), size);
  if (!buffer.resource) {
    log::Error(log::gpu_category(), "Failed to create a {} MB readback buffer", size >> 20);
    return false;
  }
  return buffer.bytes || Fail("Failed to persistently map resolve readback buffer");
}

bool ResolveReadback::RecordCopy(const draw_util::ResolveInfo& resolve,
                                 ID3D12Resource* destination) {
  DeferredCommandList& list = services_.GetDeferredCommandList();
  if (!caches_.textures->IsDrawResolutionScaled()) {
    caches_.shared_memory->UseAs(kCopySource);
    services_.SubmitBarriers();
    list.CopyBufferRegion(destination, 0, caches_.shared_memory->GetBuffer(),
                          resolve.copy_dest_extent_start, resolve.copy_dest_extent_length);
    return true;
  }
  if (!RecordDownscale(resolve)) return false;
  services_.PushTransitionBarrier(resolve_downscale_buffer_.Get(), kUnorderedAccess, kCopySource);
  services_.SubmitBarriers();
  list.CopyBufferRegion(destination, 0, resolve_downscale_buffer_.Get(), 0,
                        resolve.copy_dest_extent_length);
  services_.PushTransitionBarrier(resolve_downscale_buffer_.Get(), kCopySource, kUnorderedAccess);
  caches_.textures->TransitionCurrentScaledResolveRange(kUnorderedAccess);
  services_.SubmitBarriers();
  return true;
}

bool ResolveReadback::RecordDownscale(const draw_util::ResolveInfo& resolve) {
  D3D12TextureCache& textures = *caches_.textures;
  const uint32_t start = resolve.copy_dest_extent_start, length = resolve.copy_dest_extent_length;
  const uint32_t pixel_bits = xenos::GetFormatInfo(resolve.copy_dest_info.format).bits_per_pixel;
  const uint32_t word_count = DivideRoundingUp(length, 4u);
  const uint32_t group_count = DivideRoundingUp(word_count, kScaledCopyGroupWords);
  DescriptorHandles views[2];
  // The resolve's own range starts at the texture's base, which may lie before what it wrote.
  if (!downscale_pipeline_ || !std::has_single_bit(pixel_bits) || pixel_bits < 8 ||
      pixel_bits > 64 || group_count > kMaxGroupCount ||
      !textures.SelectScaledResolveWindow(start, length) || !RequestDownscaleBuffer(length) ||
      !services_.RequestOneUseViewDescriptors(2, views)) {
    return false;
  }
  ID3D12Device* const device = services_.GetD3D12Provider().GetDevice();
  const D3D12TextureCache::ScaledResolveRange source = textures.GetCurrentScaledResolveRange();
  util::CreateBufferRawSRV(device, views[0].cpu, source.window,
                           AlignUp(static_cast<uint32_t>(source.length), kRawViewAlignment),
                           source.offset - source.offset % kRawViewAlignment);
  util::CreateBufferRawUAV(device, views[1].cpu, resolve_downscale_buffer_.Get(),
                           AlignUp(length, kRawViewAlignment));

  textures.TransitionCurrentScaledResolveRange(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  const ScaledCopyConstants constants = {
      .scale_x = textures.draw_resolution_scale_x(),
      .scale_y = textures.draw_resolution_scale_y(),
      .pixel_size_log2 = tzcnt(pixel_bits / 8),
      .word_count = word_count,
      .take_middle = cvars::readback_resolve_half_pixel_offset()};
  downscale_pass_.Dispatch(downscale_pipeline_.Get(), &constants, {views[0], views[1]}, group_count,
                           1);
  return true;
}

bool ResolveReadback::RequestDownscaleBuffer(uint32_t length) {
  const uint64_t size = RoundReadbackSize(length);
  if (resolve_downscale_buffer_size_ >= size) return true;
  ComPtr<ID3D12Resource> buffer = util::CreateResource(
      services_.GetD3D12Provider(), util::kDefaultHeapProperties,
      util::DescribeBuffer(size, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS), kUnorderedAccess);
  if (!buffer) {
    log::Error(log::gpu_category(), "Failed to create a {} MB resolve downscale buffer",
               size >> 20);
    return false;
  }
  services_.QueueForDeletion(std::exchange(resolve_downscale_buffer_, std::move(buffer)));
  resolve_downscale_buffer_size_ = size;
  return true;
}

}  // namespace orvane::graphics::d3d12
