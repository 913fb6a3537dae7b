// Where resolves are kept at the higher resolution: a copy of the physical address space that is as
// many times longer as the scale's area. It gets memory in heaps of 16 MiB, only where it is used.
// Once there are many, a heap moves to where one is needed from where no resolve is kept any more.
//
// No buffer can be that long, so it is seen through windows: tiled buffers of 2 GiB, one beginning
// at each GiB. Any range of up to 1 GiB lies wholly in one. As neighbours share memory, changing
// between them takes an aliasing barrier. The texture cache owns it; used on the GPU's own thread.
#pragma once

#include <orvane/ui/d3d12/d3d12_api.h>

#include <cstdint>
#include <vector>

#include "graphics/pipeline/texture/scaled_resolve_pages.h"

namespace orvane::graphics::d3d12 {

class D3D12CommandServices;

// Of 1 to 16 bytes.
DXGI_FORMAT GetUintElementFormat(uint32_t element_size_log2);

class ScaledResolveMemory {
 public:
  struct Selection {
    ID3D12Resource* window;  // Null until a range has been selected.
    uint64_t offset;         // In the window.
    uint64_t length;         // Scaled bytes.
  };

  ScaledResolveMemory(D3D12CommandServices& command_processor, uint32_t scale_area,
                      ScaledResolvePages& pages);

  // The end of a submission is a barrier for everything.
  void BeginSubmission();

  // Ranges are physical ones, whose lengths are rounded up to whole elements of that size.
  bool Commit(uint32_t start, uint32_t length, uint32_t alignment_log2);
  bool Select(uint32_t start, uint32_t length, uint32_t alignment_log2);

  // Of the range that was selected last.
  Selection current_range() const;
  void Transition(D3D12_RESOURCE_STATES state);
  void WriteSrv(D3D12_CPU_DESCRIPTOR_HANDLE handle, uint32_t element_size_log2) const;
  void WriteUav(D3D12_CPU_DESCRIPTOR_HANDLE handle, uint32_t element_size_log2) const;
  void MarkWritten();

  uint32_t heap_count() const;

 private:
  struct Heap {
    ComPtr<ID3D12Heap> memory;
    uint64_t last_submission = 0;
  };
  struct ScaledResolveBuffer {
    ComPtr<ID3D12Resource> resource;
    uint64_t start = 0;
    D3D12_RESOURCE_STATES state = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
    bool uav_barrier_pending = false;
  };
  struct ScaledRange {
    uint64_t last() const { return start + length - 1; }

    uint64_t start = 0;
    uint64_t length = 0;
  };

  ScaledRange Scale(uint32_t start, uint32_t length, uint32_t alignment_log2) const;
  // Of the one or two windows that hold a scaled address.
  uint32_t FirstWindowAt(uint64_t address) const;
  uint32_t LastWindowAt(uint64_t address) const;
  bool CreateWindowBuffer(ScaledResolveBuffer& window);
  bool ProvideHeap(uint32_t index);
  ComPtr<ID3D12Heap> TakeFreeHeap();

  D3D12CommandServices& command_processor_;
  const uint32_t scale_area_;
  const uint64_t size_;
  ScaledResolvePages& pages_;
  std::vector<Heap> heaps_;
  std::vector<ScaledResolveBuffer> windows_;
  // For each GiB, the window through which this submission has last used it.
  std::vector<ScaledResolveBuffer*> owners_;

  ScaledResolveBuffer* current_window_ = nullptr;
  ScaledRange current_range_;
};

}  // namespace orvane::graphics::d3d12
