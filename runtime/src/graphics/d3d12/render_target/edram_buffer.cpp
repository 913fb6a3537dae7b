/*
 * Creates the EDRAM buffer with a descriptor for each way of viewing it, and queues the barriers
 * between its uses. State and pending writes are tracked together: whoever writes marks the buffer
 * modified, and whoever uses it next transitions or commits, which queues a barrier only where one
 * is needed.
 */
#include "edram_buffer.h"

#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <algorithm>

#include "fixed_objects.h"

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;

bool EdramBuffer::Initialize(const EdramLayout& layout) {
  ID3D12Device* const device = services_.GetD3D12Provider().GetDevice();
  const uint32_t size = layout.size() * sizeof(uint32_t);
  const D3D12_RESOURCE_DESC description =
      util::DescribeBuffer(size, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  // Zeroed, since games read what they never drew.
  if (FAILED(device->CreateCommittedResource(&util::kDefaultHeapProperties, D3D12_HEAP_FLAG_NONE,
                                             &description, state_, nullptr,
                                             IID_PPV_ARGS(&buffer_)))) {
    return Fail("Failed to create the EDRAM buffer");
  }
  SetName(buffer_.Get(), "EDRAM Buffer");

  views_ = util::CreateDescriptorHeap(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                                      static_cast<uint32_t>(EdramView::kUint128Uav) + 1);
  if (!views_) return Fail("Failed to create the descriptor heap for EDRAM buffer views");
  util::CreateBufferRawSRV(device, GetView(EdramView::kRawSrv), resource(), size);
  util::CreateBufferRawUAV(device, GetView(EdramView::kRawUav), resource(), size);
  // Goes 2, 3, 4 along with the formats of 4, 8 and 16 bytes, choosing the view and giving the
  // element count as size >> size_log2.
  uint32_t size_log2 = 2;
  for (const DXGI_FORMAT format :
       {DXGI_FORMAT_R32_UINT, DXGI_FORMAT_R32G32_UINT, DXGI_FORMAT_R32G32B32A32_UINT}) {
    util::CreateBufferTypedSRV(device, GetView(GetTypedEdramSrv(size_log2)), resource(), format,
                               size >> size_log2);
    util::CreateBufferTypedUAV(device, GetView(GetTypedEdramUav(size_log2)), resource(), format,
                               size >> size_log2);
    ++size_log2;
  }
  return true;
}

D3D12_CPU_DESCRIPTOR_HANDLE EdramBuffer::GetView(EdramView view) const {
  // The enumerator is the index in the heap, so its order must match what Initialize fills.
  return services_.GetD3D12Provider().OffsetViewDescriptor(
      views_->GetCPUDescriptorHandleForHeapStart(), static_cast<uint32_t>(view));
}

void EdramBuffer::CopyView(EdramView view, D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  services_.GetD3D12Provider().GetDevice()->CopyDescriptorsSimple(
      1, handle, GetView(view), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
}

void EdramBuffer::TransitionEdramBuffer(D3D12_RESOURCE_STATES state) {
  // A transition also waits for earlier writes, so none are left to need a UAV barrier.
  if (services_.PushTransitionBarrier(resource(), state_, state)) {
    write_state_ = EdramWriteState::kClean;
  }
  state_ = state;
}

void EdramBuffer::CommitEdramBufferUAVWrites(EdramWriteState at_least) {
  TransitionEdramBuffer(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  // With kComputeWrites asked for, pending kRovWrites pass without a barrier and stay pending for
  // a later, stricter caller.
  if (write_state_ < at_least) return;
  services_.PushUAVBarrier(resource());
  write_state_ = EdramWriteState::kClean;
}

void EdramBuffer::MarkEdramBufferModified(EdramWriteState state) {
  // Taking the maximum keeps a draw's writes from hiding compute writes that still wait.
  if (state_ == D3D12_RESOURCE_STATE_UNORDERED_ACCESS) write_state_ = std::max(write_state_, state);
}

}  // namespace orvane::graphics::d3d12
