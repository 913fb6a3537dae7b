/*
 * Hands out runs of shader-visible descriptors from one pool of view pages and one of sampler
 * pages. A request is made for the current frame, and on success the page it landed in is bound at
 * once, beside whichever heap of the other kind is already bound.
 */
#include "graphics/d3d12/services/bindful_heaps.h"

#include "graphics/d3d12/services/command_list_state.h"

namespace orvane::graphics::d3d12 {

BindfulHeaps::BindfulHeaps(ID3D12Device* device, const D3D12CommandServices& services,
                           CommandListState& list_state)
    : services_(services),
      list_state_(list_state),
      views_(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kViewPageSize),
      samplers_(device, D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, kSamplerHeapSize) {}

void BindfulHeaps::Reclaim() {
  views_.pages.Reclaim(services_.GetCompletedFrame());
  samplers_.pages.Reclaim(services_.GetCompletedFrame());
}

void BindfulHeaps::ClearCache() {
  samplers_.pages.ClearCache();
  views_.pages.ClearCache();
}

std::optional<BindfulHeaps::Allocation> BindfulHeaps::RequestViewBindfulDescriptors(
    const Request& request) {
  const auto allocation = views_.Allocate(services_.GetCurrentFrame(), request);
  // Binding the same page again records nothing. Another page makes the list state forget all root
  // parameters, so tables have to be set after the request.
  if (allocation)
    list_state_.SetDescriptorHeaps(views_.pages.GetCurrentHeap(), list_state_.sampler_heap());
  return allocation;
}

std::optional<BindfulHeaps::Allocation> BindfulHeaps::RequestSamplerBindfulDescriptors(
    const Request& request) {
  const auto allocation = samplers_.Allocate(services_.GetCurrentFrame(), request);
  if (allocation)
    list_state_.SetDescriptorHeaps(list_state_.view_heap(), samplers_.pages.GetCurrentHeap());
  return allocation;
}

std::optional<BindfulHeaps::Allocation> BindfulHeaps::Pool::Allocate(uint64_t frame,
                                                                     const Request& request) {
  uint32_t first = 0;
  const uint64_t page =
      pages.Request(frame, request.previous_page, request.partial_count, request.full_count, first);
  if (page == kNoPage) return std::nullopt;
  // The run begins `first` descriptors into the page: with `first` at 100 and a stride of 32
  // bytes, that is 3200 bytes past the heap's start.
  const DescriptorRun whole = {{pages.GetCurrentHeapCPUStart(), pages.GetCurrentHeapGPUStart()},
                               stride};
  return Allocation{page, {whole[first], stride}};
}

}  // namespace orvane::graphics::d3d12
