// Numbers of samples that were drawn.
#pragma once

#include <atomic>
#include <vector>

#include "d3d12/device_object.h"
#include "d3d12/report.h"

namespace compat::d3d12 {

// Keeps one 64-bit counter for each occlusion query; other types of query are refused. The
// counters are atomic, so several threads can add to one without a lock. They start at zero, and
// their number is fixed at creation.
class QueryHeap final : public DeviceObject<ID3D12QueryHeap, ID3D12Pageable> {
 public:
  static HRESULT Create(const D3D12_QUERY_HEAP_DESC* description, REFIID id, void** heap) {
    if (!description || description->Type != D3D12_QUERY_HEAP_TYPE_OCCLUSION ||
        description->Count == 0) {
      return Refuse(E_INVALIDARG, "CreateQueryHeap: only samples are counted");
    }
    return HandOut(new QueryHeap(description->Count), id, heap);
  }

  std::vector<std::atomic<uint64_t>>& counters() { return counters_; }

 private:
  explicit QueryHeap(UINT count) : counters_(count) {}

  std::vector<std::atomic<uint64_t>> counters_;
};

}  // namespace compat::d3d12
