// Hands lists and signals to the engine of its device.
#pragma once

#include <memory>

#include "device_object.h"
#include "engine.h"

namespace compat::d3d12 {

// Keeps no work itself, so releasing the queue doesn't take back what it has submitted.
class CommandQueue final : public DeviceObject<ID3D12CommandQueue, ID3D12Pageable> {
 public:
  // Takes a share in an engine that exists already; it doesn't start one.
  explicit CommandQueue(std::shared_ptr<Engine> engine) : engine_(std::move(engine)) {}

  void UpdateTileMappings(ID3D12Resource* resource, UINT region_count,
                          const D3D12_TILED_RESOURCE_COORDINATE* region_starts,
                          const D3D12_TILE_REGION_SIZE* region_sizes, ID3D12Heap* heap,
                          UINT range_count, const D3D12_TILE_RANGE_FLAGS* range_flags,
                          const UINT* heap_range_starts, const UINT* range_tile_counts,
                          D3D12_TILE_MAPPING_FLAGS flags) override;
  void ExecuteCommandLists(UINT count, ID3D12CommandList* const* lists) override;
  HRESULT Signal(ID3D12Fence* fence, UINT64 value) override;

  const std::shared_ptr<Engine>& engine() const { return engine_; }

 private:
  // Shared, so the engine lives at least as long as the queue. It is never exchanged, so all
  // submissions of one queue meet in the same engine.
  const std::shared_ptr<Engine> engine_;
};

}  // namespace compat::d3d12
