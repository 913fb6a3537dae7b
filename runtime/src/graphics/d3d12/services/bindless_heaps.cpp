/*
 * Manages one view heap and one sampler heap by index. View indices come from the released ones
 * first and then from the never used end of the heap; one-use views join the released ones when
 * their submission completes. Samplers are looked up by their parameters and otherwise get the
 * next index. When none is left, ReplaceSamplerHeap swaps in another heap, while the full one
 * waits until the GPU has finished with it.
 */
#include "graphics/d3d12/services/bindless_heaps.h"

#include <orvane/ui/d3d12/d3d12_util.h>

#include "graphics/d3d12/services/command_list_state.h"
#include "graphics/d3d12/services/fail.h"

namespace orvane::graphics::d3d12 {

BindlessHeaps::BindlessHeaps(ID3D12Device* device, const Submissions& submissions,
                             CommandListState& list_state)
    : device_(device), submissions_(submissions), list_state_(list_state) {}

bool BindlessHeaps::Initialize() {
  view_heap_ = CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kViewHeapSize);
  if (!view_heap_) return Fail("Failed to create the bindless CBV/SRV/UAV descriptor heap");
  views_ = RunOf(view_heap_.Get(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
  sampler_heap_ = CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, kSamplerHeapSize);
  if (!sampler_heap_) return Fail("Failed to create the bindless sampler descriptor heap");
  samplers_ = RunOf(sampler_heap_.Get(), D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER);
  WriteNullViews();
  return true;
}

void BindlessHeaps::WriteNullViews() {
  const auto place = [this](SystemBindlessView view) {
    return views_[static_cast<uint32_t>(view)].cpu;
  };
  // Through null descriptors, reads give zero and writes are dropped, so a shader can index these
  // slots when there is nothing to bind.
  ui::d3d12::util::CreateBufferRawSRV(device_, place(SystemBindlessView::kNullRawSrv), nullptr, 0);
  ui::d3d12::util::CreateBufferRawUAV(device_, place(SystemBindlessView::kNullRawUav), nullptr, 0);

  constexpr UINT kZero = D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_0;
  // A null view needs a full description, as there is no resource to take the format and dimension
  // from. It is reused for three dimensions, with the matching member of its union set anew each
  // time.
  D3D12_SHADER_RESOURCE_VIEW_DESC texture = {
      .Format = DXGI_FORMAT_R8G8B8A8_UNORM,
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY,
      .Shader4ComponentMapping =
          D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(kZero, kZero, kZero, kZero),
      .Texture2DArray = {.MipLevels = 1, .ArraySize = 1}};
  device_->CreateShaderResourceView(nullptr, &texture,
                                    place(SystemBindlessView::kNullTexture2DArray));
  texture.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE3D;
  texture.Texture3D = {.MipLevels = 1};
  device_->CreateShaderResourceView(nullptr, &texture, place(SystemBindlessView::kNullTexture3D));
  texture.ViewDimension = D3D12_SRV_DIMENSION_TEXTURECUBE;
  texture.TextureCube = {.MipLevels = 1};
  device_->CreateShaderResourceView(nullptr, &texture, place(SystemBindlessView::kNullTextureCube));
}

void BindlessHeaps::Bind() {
  list_state_.SetDescriptorHeaps(view_heap_.Get(), sampler_heap_.Get());
}

void BindlessHeaps::CompletedSubmissionUpdated() {
  // Views are queued in the order of their submissions, so the first one still in use ends the
  // search.
  while (!one_use_views_.empty() && one_use_views_.front().submission <= submissions_.completed()) {
    ReleaseView(one_use_views_.front().index);
    one_use_views_.pop_front();
  }
}

void BindlessHeaps::ClearCache() {
  // The sampler heap itself is kept, but its next sampler goes to index 0 again, over a descriptor
  // that earlier draws may have used.
  sampler_indices_.clear();
  retired_sampler_heaps_.clear();
}

uint32_t BindlessHeaps::AllocateView() {
  // The latest released index is taken first. first_unused_view_ starts behind the system views
  // and only grows.
  if (free_views_.empty()) {
    return first_unused_view_ < kViewHeapSize ? first_unused_view_++
                                              : D3D12CommandServices::kNoDescriptor;
  }
  const uint32_t index = free_views_.back();
  free_views_.pop_back();
  return index;
}

bool BindlessHeaps::RequestOneUseViews(std::span<DescriptorHandles> handles) {
  // Counting first means that nothing is taken on failure and that AllocateView can't fail in the
  // loop. With 2 released and 3 unused places, 5 handles succeed and 6 don't.
  if (free_views_.size() + (kViewHeapSize - first_unused_view_) < handles.size()) return false;
  for (DescriptorHandles& handle : handles) {
    const uint32_t index = AllocateView();
    one_use_views_.push_back({index, submissions_.current()});
    handle = views_[index];
  }
  return true;
}

std::optional<BindlessHeaps::SamplerSlot> BindlessHeaps::PlaceSampler(uint32_t parameters) {
  if (const auto found = sampler_indices_.find(parameters); found != sampler_indices_.end()) {
    return SamplerSlot{found->second, false};
  }
  // Samplers are never removed one by one, so the size of the map is the next unused index: with 5
  // known, the sixth goes to index 5.
  const auto index = static_cast<uint32_t>(sampler_indices_.size());
  if (index == kSamplerHeapSize) return std::nullopt;
  sampler_indices_.emplace(parameters, index);
  return SamplerSlot{index, true};
}

bool BindlessHeaps::ReplaceSamplerHeap() {
  ComPtr<ID3D12DescriptorHeap> heap;
  // Heaps retire in the order of submissions, so only the oldest can be ready first. If it isn't,
  // a new one is created instead of waiting.
  if (!retired_sampler_heaps_.empty() &&
      retired_sampler_heaps_.front().submission <= submissions_.completed()) {
    heap = std::move(retired_sampler_heaps_.front().heap);
    retired_sampler_heaps_.pop_front();
  } else {
    heap = CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, kSamplerHeapSize);
  }
  // Nothing has been changed at this point, so after a failure the full heap and its indices still
  // hold.
  if (!heap) {
    return Fail(
        "Failed to create a new bindless sampler descriptor heap after an overflow of the previous "
        "one");
  }
  // Draws of the current submission may already use the old heap, so it is kept until that
  // submission completes.
  retired_sampler_heaps_.push_back({std::exchange(sampler_heap_, heap), submissions_.current()});
  samplers_ = RunOf(heap.Get(), D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER);
  sampler_indices_.clear();
  Bind();
  return true;
}

ComPtr<ID3D12DescriptorHeap> BindlessHeaps::CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE type,
                                                       uint32_t size) const {
  return ui::d3d12::util::CreateDescriptorHeap(device_, type, size,
                                               D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);
}

DescriptorRun BindlessHeaps::RunOf(ID3D12DescriptorHeap* heap,
                                   D3D12_DESCRIPTOR_HEAP_TYPE type) const {
  return DescriptorRun::Of(*heap, device_->GetDescriptorHandleIncrementSize(type));
}

}  // namespace orvane::graphics::d3d12
