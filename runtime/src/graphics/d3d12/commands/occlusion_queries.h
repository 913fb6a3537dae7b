// Counts the samples that pass between the guest's two sample-count packets, with a query of the
// host, or several where the backend draws something in between. The guest must pair them strictly,
// within one submission; after the first that does not, real queries are off for good. For the "GPU
// Commands" thread, which waits at every end.
#pragma once

#include <orvane/graphics/d3d12/services/command_services.h>

#include <optional>
#include <vector>

namespace orvane::graphics::d3d12 {

class OcclusionQueries {
 public:
  // Counts are divided by the area of the resolution scale. Without its resources, which is logged,
  // it is off from the start.
  OcclusionQueries(D3D12CommandServices& services, uint32_t scale_area);

  // Begins or ends a query, as the record (GuestSampleCounts) at that guest address says. False
  // when the record is to get a fake count instead.
  bool HandleRecord(uint32_t address, uint8_t* record);
  // Around what the backend draws on its own account.
  void Pause();
  void Resume();
  // A host query cannot span two submissions.
  void EndSubmission();

 private:
  static constexpr uint32_t kQueryCount = 8192;

  struct ActiveQuery {
    uint32_t address;
    std::vector<uint32_t> parts;  // Host queries, of which the last one is open.
  };

  // Null, or the step that failed.
  const char* InitializeOcclusionQueryResources();
  bool BeginGuestOcclusionQuery(uint32_t address);
  void BeginPart();
  std::optional<uint32_t> EndGuestOcclusionQuery();
  void DisableGuestOcclusionQueries();

  D3D12CommandServices& services_;
  const uint32_t scale_area_;
  ComPtr<ID3D12QueryHeap> occlusion_query_heap_;
  ComPtr<ID3D12Resource> occlusion_query_readback_buffer_;
  const uint64_t* results_ = nullptr;
  bool occlusion_queries_available_ = false;
  uint32_t occlusion_query_next_index_ = 0;
  std::optional<ActiveQuery> active_;
};

}  // namespace orvane::graphics::d3d12
