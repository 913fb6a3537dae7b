/*
 * Hands out single descriptors from heaps of equal size, adding a heap when none is free. Each
 * descriptor shares ownership of the pool and gives its index back when it is reset, so the pool
 * outlives its descriptors.
 */
#include <orvane/core/log.h>
#include <orvane/ui/d3d12/d3d12_cpu_descriptor_pool.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

namespace orvane::ui::d3d12 {

D3D12CpuDescriptorPool::Descriptor& D3D12CpuDescriptorPool::Descriptor::operator=(
    Descriptor&& other) noexcept {
  if (this != &other) {
    // Gives back the index held so far. Moving the pointer then leaves the other one empty, so
    // that an index is freed only once.
    Reset();
    pool_ = std::move(other.pool_);
    index_ = other.index_;
  }
  return *this;
}

void D3D12CpuDescriptorPool::Descriptor::Reset() {
  if (!pool_) return;
  // Must come before the pointer is dropped, as that may destroy the pool.
  pool_->free_indices_.push_back(index_);
  pool_.reset();
}

D3D12CpuDescriptorPool::Descriptor D3D12CpuDescriptorPool::AllocateDescriptor() {
  if (!free_indices_.empty()) {
    const uint64_t index = free_indices_.back();
    free_indices_.pop_back();
    return {shared_from_this(), index};
  }
  if (first_unused_index_ == heaps_.size() * heap_size_) {
    ComPtr<ID3D12DescriptorHeap> heap =
        util::CreateDescriptorHeap(provider_.GetDevice(), type_, heap_size_);
    if (!heap) {
      log::Error(log::core_category(),
                 "Failed to create a non-shader-visible descriptor heap for {} descriptors",
                 heap_size_);
      return {};
    }
    heaps_.push_back(std::move(heap));
  }
  return {shared_from_this(), first_unused_index_++};
}

D3D12_CPU_DESCRIPTOR_HANDLE D3D12CpuDescriptorPool::GetDescriptorHandle(uint64_t index) const {
  // With 64 descriptors per heap, index 130 is slot 2 of heaps_[2].
  return provider_.OffsetDescriptor(
      type_, heaps_[index / heap_size_]->GetCPUDescriptorHandleForHeapStart(),
      static_cast<uint32_t>(index % heap_size_));
}

}  // namespace orvane::ui::d3d12
