/*
 * Gathers CPU descriptors without duplicates, copies them into shader-visible ones after a single
 * request, and then finds the GPU handle of a view by its place in the list. The two lists run in
 * parallel, so lookups hold only after MakeVisible has succeeded and until views are added or
 * cleared. With bindless resources, EDRAM views skip the lists and come from fixed slots.
 */
#include "view_batch.h"

#include <orvane/ui/d3d12/d3d12_provider.h>

#include <algorithm>

namespace orvane::graphics::d3d12 {

size_t ViewBatch::Find(D3D12_CPU_DESCRIPTOR_HANDLE view) const {
  return static_cast<size_t>(
      std::ranges::find(sources_, view.ptr, &D3D12_CPU_DESCRIPTOR_HANDLE::ptr) - sources_.begin());
}

void ViewBatch::Add(D3D12_CPU_DESCRIPTOR_HANDLE view) {
  if (Find(view) == sources_.size()) sources_.push_back(view);
}

void ViewBatch::Add(EdramView view) {
  if (!services_.bindless_resources_used()) Add(edram_.GetView(view));
}

bool ViewBatch::MakeVisible(bool with_spare) {
  // The bool counts as 0 or 1: three sources with a spare take four descriptors, and the copying
  // loop leaves the last one alone.
  visible_.resize(sources_.size() + with_spare);
  if (!services_.RequestOneUseViewDescriptors(static_cast<uint32_t>(visible_.size()),
                                              visible_.data())) {
    return false;
  }
  for (size_t i = 0; i < sources_.size(); ++i) {
    services_.GetD3D12Provider().GetDevice()->CopyDescriptorsSimple(
        1, visible_[i].cpu, sources_[i], D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  }
  return true;
}

D3D12_GPU_DESCRIPTOR_HANDLE ViewBatch::operator[](D3D12_CPU_DESCRIPTOR_HANDLE view) const {
  return visible_[Find(view)].gpu;
}

D3D12_GPU_DESCRIPTOR_HANDLE ViewBatch::operator[](EdramView view) const {
  if (!services_.bindless_resources_used()) return (*this)[edram_.GetView(view)];
  // This needs the raw EDRAM slots to follow kEdramRawSrv in the order of EdramView's values.
  const SystemBindlessView slot{static_cast<uint32_t>(SystemBindlessView::kEdramRawSrv) +
                                static_cast<uint32_t>(view)};
  return services_.GetSystemBindlessViewHandlePair(slot).gpu;
}

}  // namespace orvane::graphics::d3d12
