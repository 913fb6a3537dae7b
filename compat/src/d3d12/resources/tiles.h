// Heaps, and the mapping of their tiles into reserved buffers. A reserved buffer is a range of the
// process's addresses that reads as zeros, and a heap is shared memory that the system shows in
// there, in as many places as are wanted. So shaders and copies need not know about tiles.
#pragma once

#include <span>
#include <vector>

#include "d3d12/device_object.h"

namespace compat::d3d12 {

class Resource;

inline constexpr size_t kTileBytes = D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;

// Tiles that follow each other in both the buffer and the heap.
struct TileRun {
  uint64_t buffer_tile;
  uint64_t heap_tile;
  uint64_t count;
};

class Heap final : public DeviceObject<ID3D12Heap, ID3D12Pageable> {
 public:
  static HRESULT Create(const D3D12_HEAP_DESC* description, REFIID id, void** heap);

  uint64_t tile_count() const { return memory_.size() / kTileBytes; }
  // While nothing uses the buffer.
  void MapInto(Resource& buffer, const TileRun& run) const;

 private:
  explicit Heap(std::span<uint8_t> memory) : memory_(memory) {}
  ~Heap() override;

  const std::span<uint8_t> memory_;
};

// The arguments of UpdateTileMappings. Each array may be null, with the meaning that it has there.
struct TileUpdate {
  // Why it cannot be done; null when the runs have been found.
  const char* FindRuns(const Resource& buffer, const Heap& heap, std::vector<TileRun>& runs) const;

  UINT region_count;
  const D3D12_TILED_RESOURCE_COORDINATE* region_starts;
  const D3D12_TILE_REGION_SIZE* region_sizes;
  UINT range_count;
  const D3D12_TILE_RANGE_FLAGS* range_flags;
  const UINT* heap_range_starts;
  const UINT* range_tile_counts;
};

}  // namespace compat::d3d12
