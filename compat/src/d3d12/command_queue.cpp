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
  std::lock_guard guard(engine_->lock);
  for (UINT i = 0; i < count; ++i) {
    const auto* list = static_cast<const CommandList*>(lists[i]);
    if (list && list->is_closed()) {
      list->Run(engine_->processor);
    } else {
      Report("ExecuteCommandLists: a list that is not closed");
    }
  }
}

HRESULT CommandQueue::Signal(ID3D12Fence* fence, UINT64 value) {
  if (!fence) return Refuse(E_INVALIDARG, "Signal: no fence");
  // Behind lists that another thread is having carried out.
  std::lock_guard guard(engine_->lock);
  static_cast<Fence*>(fence)->Signal(value);
  return S_OK;
}

}  // namespace compat::d3d12
