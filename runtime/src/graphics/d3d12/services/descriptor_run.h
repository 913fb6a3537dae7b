// Descriptors that lie one after the other in a shader-visible heap.
#pragma once

#include <orvane/graphics/d3d12/services/command_services.h>

namespace orvane::graphics::d3d12 {

// Samplers in one heap, with either binding model.
inline constexpr uint32_t kSamplerHeapSize = 2000;

struct DescriptorRun {
  static DescriptorRun Of(ID3D12DescriptorHeap& heap, uint32_t stride) {
    return {{heap.GetCPUDescriptorHandleForHeapStart(), heap.GetGPUDescriptorHandleForHeapStart()},
            stride};
  }

  DescriptorHandles operator[](uint32_t index) const {
    const size_t offset = size_t{index} * stride;
    return {{first.cpu.ptr + offset}, {first.gpu.ptr + offset}};
  }
  // Gives the first one away.
  D3D12_CPU_DESCRIPTOR_HANDLE Take() { return std::exchange(first, (*this)[1]).cpu; }

  DescriptorHandles first{};
  uint32_t stride = 0;
};

}  // namespace orvane::graphics::d3d12
