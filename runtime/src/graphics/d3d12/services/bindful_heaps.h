// Without bindless resources, descriptors are written in runs into pages that last for a frame. The
// page of the latest run is always the bound one. For the "GPU Commands" thread.
#pragma once

#include <orvane/ui/d3d12/d3d12_descriptor_heap_pool.h>

#include <optional>

#include "graphics/d3d12/services/descriptor_run.h"

namespace orvane::graphics::d3d12 {

class BindfulHeaps {
 public:
  static constexpr uint32_t kViewPageSize = 32768;
  static constexpr uint64_t kNoPage = ui::d3d12::D3D12DescriptorHeapPool::kHeapIndexInvalid;

  // What has changed is enough while the page stays the caller's previous one; in another,
  // everything is written again.
  struct Request {
    uint64_t previous_page;
    uint32_t partial_count;
    uint32_t full_count;
  };
  struct Allocation {
    uint64_t page;
    DescriptorRun run;
  };

  BindfulHeaps(ID3D12Device* device, const D3D12CommandServices& services,
               CommandListState& list_state);

  // The pages of completed frames are used again.
  void Reclaim();
  // The GPU must be idle.
  void ClearCache();

  std::optional<Allocation> RequestViewBindfulDescriptors(const Request& request);
  std::optional<Allocation> RequestSamplerBindfulDescriptors(const Request& request);

 private:
  struct Pool {
    Pool(ID3D12Device* device, D3D12_DESCRIPTOR_HEAP_TYPE type, uint32_t page_size)
        : pages(device, type, page_size), stride(device->GetDescriptorHandleIncrementSize(type)) {}
    std::optional<Allocation> Allocate(uint64_t frame, const Request& request);

    ui::d3d12::D3D12DescriptorHeapPool pages;
    const uint32_t stride;
  };

  const D3D12CommandServices& services_;
  CommandListState& list_state_;
  Pool views_;
  Pool samplers_;
};

}  // namespace orvane::graphics::d3d12
