// Descriptors that shaders see, handed out in runs from heaps that are used again when the GPU has
// read them. Belongs to one user of a queue, and to one thread at a time.
//
// Only one heap can be bound. So a request names two counts: what has changed, which is enough
// while the heap stays the same, and everything, which must be written into another. The caller
// keeps the heap index that it gets; when it differs from the last, it binds GetCurrentHeap.
#pragma once

#include <orvane/ui/d3d12/d3d12_api.h>
#include <orvane/ui/submission_pages.h>

#include <cstdint>

namespace orvane::ui::d3d12 {

class D3D12DescriptorHeapPool {
 public:
  // A failure; and the previous index of a caller that has none.
  static constexpr uint64_t kHeapIndexInvalid = UINT64_MAX;

  D3D12DescriptorHeapPool(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type, uint32_t page_size)
      : device_(device), type_(type), page_size_(page_size) {}

  // The heap index. The run begins at `base_index` of the current heap.
  uint64_t Request(uint64_t submission, uint64_t previous_heap_index, uint32_t partial_count,
                   uint32_t full_count, uint32_t& base_index);

  // After a request that succeeded.
  ID3D12DescriptorHeap* GetCurrentHeap() const { return pages_.current().heap.Get(); }
  D3D12_CPU_DESCRIPTOR_HANDLE GetCurrentHeapCPUStart() const { return pages_.current().cpu_start; }
  D3D12_GPU_DESCRIPTOR_HANDLE GetCurrentHeapGPUStart() const { return pages_.current().gpu_start; }

  // As those of the upload pool.
  void Reclaim(uint64_t completed_submission) { pages_.Reclaim(completed_submission); }
  void ChangeSubmissionTimeline() { pages_.ChangeSubmissionTimeline(); }
  void ClearCache();
  size_t page_count() const { return pages_.size(); }

 private:
  struct Page {
    ComPtr<ID3D12DescriptorHeap> heap;
    D3D12_CPU_DESCRIPTOR_HANDLE cpu_start;
    D3D12_GPU_DESCRIPTOR_HANDLE gpu_start;
  };

  bool AddPage();
  void LeaveCurrentPage();

  ID3D12Device* const device_;
  const D3D12_DESCRIPTOR_HEAP_TYPE type_;
  const uint32_t page_size_;
  SubmissionPages<Page> pages_;
  uint64_t current_heap_index_ = 0;
  uint32_t current_page_used_ = 0;
};

}  // namespace orvane::ui::d3d12
