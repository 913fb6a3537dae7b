// Single descriptors that shaders do not see: views of render targets, and views that are copied
// from. Made with std::make_shared, as each descriptor keeps the pool alive. One thread at a time.
#pragma once

#include <orvane/ui/d3d12/d3d12_api.h>

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace orvane::ui::d3d12 {

class D3D12Provider;

class D3D12CpuDescriptorPool : public std::enable_shared_from_this<D3D12CpuDescriptorPool> {
 public:
  // Goes back to its pool when it is destroyed.
  class Descriptor {
   public:
    Descriptor() = default;
    Descriptor(Descriptor&&) noexcept = default;
    Descriptor& operator=(Descriptor&& other) noexcept;
    ~Descriptor() { Reset(); }

    explicit operator bool() const { return pool_ != nullptr; }
    D3D12_CPU_DESCRIPTOR_HANDLE GetHandle() const { return pool_->GetDescriptorHandle(index_); }
    void Reset();

   private:
    friend class D3D12CpuDescriptorPool;
    Descriptor(std::shared_ptr<D3D12CpuDescriptorPool> pool, uint64_t index)
        : pool_(std::move(pool)), index_(index) {}

    std::shared_ptr<D3D12CpuDescriptorPool> pool_;
    uint64_t index_ = 0;
  };

  D3D12CpuDescriptorPool(const D3D12Provider& provider, D3D12_DESCRIPTOR_HEAP_TYPE type,
                         uint32_t heap_size_log2)
      : provider_(provider), type_(type), heap_size_(uint32_t{1} << heap_size_log2) {}

  // Empty, with the reason logged, when no heap can be made.
  Descriptor AllocateDescriptor();
  D3D12_CPU_DESCRIPTOR_HANDLE GetDescriptorHandle(uint64_t index) const;

 private:
  const D3D12Provider& provider_;
  const D3D12_DESCRIPTOR_HEAP_TYPE type_;
  const uint32_t heap_size_;
  std::vector<ComPtr<ID3D12DescriptorHeap>> heaps_;
  std::vector<uint64_t> free_indices_;
  uint64_t first_unused_index_ = 0;
};

}  // namespace orvane::ui::d3d12
