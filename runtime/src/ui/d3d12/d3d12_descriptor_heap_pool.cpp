/*
 * Hands out ranges of descriptors from one shader-visible heap at a time. The returned index tells
 * the caller whether its earlier descriptors are still in the bound heap: if it changed, the heap
 * must be bound and the full set written again.
 */
#include <orvane/core/log.h>
#include <orvane/ui/d3d12/d3d12_descriptor_heap_pool.h>
#include <orvane/ui/d3d12/d3d12_util.h>

namespace orvane::ui::d3d12 {

uint64_t D3D12DescriptorHeapPool::Request(uint64_t submission, uint64_t previous_heap_index,
                                          uint32_t partial_count, uint32_t full_count,
                                          uint32_t& base_index) {
  if (full_count < partial_count || full_count > page_size_) return kHeapIndexInvalid;
  uint32_t count = previous_heap_index == current_heap_index_ ? partial_count : full_count;
  // With 2047 of 2048 used, a partial request for 2 leaves the page, and the full count is taken
  // from the next one.
  if (count > page_size_ - current_page_used_) {
    pages_.RetireCurrent();
    LeaveCurrentPage();
    count = full_count;
  }
  if (!pages_.has_current() && !AddPage()) return kHeapIndexInvalid;
  pages_.UseCurrent(submission);
  base_index = current_page_used_;
  current_page_used_ += count;
  return current_heap_index_;
}

void D3D12DescriptorHeapPool::ClearCache() {
  pages_.Clear();
  LeaveCurrentPage();
}

bool D3D12DescriptorHeapPool::AddPage() {
  const ComPtr<ID3D12DescriptorHeap> heap = util::CreateDescriptorHeap(
      device_, type_, page_size_, D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);
  if (!heap) {
    log::Error(log::core_category(), "Failed to create a heap for {} shader-visible descriptors",
               page_size_);
    return false;
  }
  pages_.Add({heap, heap->GetCPUDescriptorHandleForHeapStart(),
              heap->GetGPUDescriptorHandleForHeapStart()});
  return true;
}

void D3D12DescriptorHeapPool::LeaveCurrentPage() {
  // Moves on after ClearCache too, so an index from before it no longer matches and asks for the
  // full count.
  ++current_heap_index_;
  current_page_used_ = 0;
}

}  // namespace orvane::ui::d3d12
