/*
 * Turns calls on the queue into work for its engine, submitted in the order of the calls. Tile
 * updates are worked out at the call, and only the mapping itself is left to the engine. Each
 * closed list becomes a work of its own, and signals go to the same engine. A call that can't be
 * used is reported or refused.
 */
#include "command_queue.h"

#include <wrl/client.h>

#include "command_list.h"
#include "d3d12/resources/resource.h"
#include "d3d12/resources/tiles.h"
#include "fence.h"
#include "report.h"

namespace compat::d3d12 {

void CommandQueue::UpdateTileMappings(ID3D12Resource* resource, UINT region_count,
                                      const D3D12_TILED_RESOURCE_COORDINATE* region_starts,
                                      const D3D12_TILE_REGION_SIZE* region_sizes, ID3D12Heap* heap,
                                      UINT range_count, const D3D12_TILE_RANGE_FLAGS* range_flags,
                                      const UINT* heap_range_starts, const UINT* range_tile_counts,
                                      D3D12_TILE_MAPPING_FLAGS) {
  const TileUpdate update = {region_count, region_starts,     region_sizes,     range_count,
                             range_flags,  heap_range_starts, range_tile_counts};
  // Captured below, these keep the resource and the heap alive until the work is gone.
  const Microsoft::WRL::ComPtr<Resource> buffer = Resource::From(resource);
  const Microsoft::WRL::ComPtr<Heap> source = static_cast<Heap*>(heap);
  std::vector<TileRun> runs;
  // The null test comes first, as FindRuns takes references.
  if (const char* fault = resource && heap ? update.FindRuns(*buffer.Get(), *source.Get(), runs)
                                           : "no resource or no heap") {
    Report("UpdateTileMappings: %s", fault);
    return;
  }
  engine_->Submit([buffer, source, runs](Processor&) {
    for (const TileRun& run : runs) source->MapInto(*buffer.Get(), run);
  });
}

void CommandQueue::ExecuteCommandLists(UINT count, ID3D12CommandList* const* lists) {
  for (UINT i = 0; i < count; ++i) {
    const auto* list = static_cast<const CommandList*>(lists[i]);
    // A null or open list is skipped with a report; the others still run.
    if (list && list->is_closed()) {
      engine_->Submit(list->MakeWork());
    } else {
      Report("ExecuteCommandLists: a list that is not closed");
    }
  }
}

HRESULT CommandQueue::Signal(ID3D12Fence* fence, UINT64 value) {
  if (!fence) return Refuse(E_INVALIDARG, "Signal: no fence");
  engine_->Signal(*static_cast<Fence*>(fence), value);
  return S_OK;
}

}  // namespace compat::d3d12
