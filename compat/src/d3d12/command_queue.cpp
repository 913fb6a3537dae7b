#include "command_queue.h"

#include "command_list.h"
#include "fence.h"
#include "report.h"

namespace compat::d3d12 {

void CommandQueue::UpdateTileMappings(ID3D12Resource*, UINT, const D3D12_TILED_RESOURCE_COORDINATE*,
                                      const D3D12_TILE_REGION_SIZE*, ID3D12Heap*, UINT,
                                      const D3D12_TILE_RANGE_FLAGS*, const UINT*, const UINT*,
                                      D3D12_TILE_MAPPING_FLAGS) {
  Report("UpdateTileMappings: there are no tiled resources");
}

void CommandQueue::ExecuteCommandLists(UINT count, ID3D12CommandList* const* lists) {
  for (UINT i = 0; i < count; ++i) {
    const auto* list = static_cast<const CommandList*>(lists[i]);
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
