// The two heaps that shaders index themselves when resources are bindless. Views keep their place
// until it is released; samplers are written once and shared, until their heap is full and gives
// way to another. For the "GPU Commands" thread.
#pragma once

#include <deque>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "graphics/d3d12/services/descriptor_run.h"
#include "graphics/d3d12/services/submissions.h"

namespace orvane::graphics::d3d12 {

class BindlessHeaps {
 public:
  static constexpr uint32_t kViewHeapSize = 262144;

  BindlessHeaps(ID3D12Device* device, const Submissions& submissions, CommandListState& list_state);
  // Of the system views it writes the null ones. Logs why it failed.
  bool Initialize();

  void Bind();
  void CompletedSubmissionUpdated();
  // The GPU must be idle.
  void ClearCache();

  const DescriptorRun& views() const { return views_; }
  // kNoDescriptor when the heap is full.
  uint32_t AllocateView();
  void ReleaseView(uint32_t index) { free_views_.push_back(index); }
  // All or none.
  bool RequestOneUseViews(std::span<DescriptorHandles> handles);

  struct SamplerSlot {
    uint32_t index;
    bool is_new;  // The caller writes it.
  };
  const DescriptorRun& samplers() const { return samplers_; }
  // The place of the sampler with these parameters; none when the heap is full.
  std::optional<SamplerSlot> PlaceSampler(uint32_t parameters);
  // Binds an empty heap instead. The indices given so far mean nothing in it.
  bool ReplaceSamplerHeap();

 private:
  struct OneUseView {
    uint32_t index;
    uint64_t submission;
  };
  struct RetiredHeap {
    ComPtr<ID3D12DescriptorHeap> heap;
    uint64_t submission;
  };

  void WriteNullViews();
  ComPtr<ID3D12DescriptorHeap> CreateHeap(D3D12_DESCRIPTOR_HEAP_TYPE type, uint32_t size) const;
  DescriptorRun RunOf(ID3D12DescriptorHeap* heap, D3D12_DESCRIPTOR_HEAP_TYPE type) const;

  ID3D12Device* const device_;
  const Submissions& submissions_;
  CommandListState& list_state_;

  ComPtr<ID3D12DescriptorHeap> view_heap_;
  DescriptorRun views_;
  uint32_t first_unused_view_ = static_cast<uint32_t>(SystemBindlessView::kCount);
  std::vector<uint32_t> free_views_;
  std::deque<OneUseView> one_use_views_;

  ComPtr<ID3D12DescriptorHeap> sampler_heap_;
  DescriptorRun samplers_;
  std::unordered_map<uint32_t, uint32_t> sampler_indices_;
  std::deque<RetiredHeap> retired_sampler_heaps_;
};

}  // namespace orvane::graphics::d3d12
