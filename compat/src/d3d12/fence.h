// A number that only grows, and events to be set when it has grown enough.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "device_object.h"
#include "kernel/sync/event.h"

namespace compat::d3d12 {

class Fence final : public DeviceObject<ID3D12Fence, ID3D12Pageable> {
 public:
  explicit Fence(UINT64 value) : value_(value) {}

  UINT64 GetCompletedValue() override;
  HRESULT SetEventOnCompletion(UINT64 value, HANDLE event) override;

  void Signal(UINT64 value);

 private:
  struct Waiting {
    UINT64 value;
    std::shared_ptr<Event> event;
  };

  void SetWhenReached(UINT64 value, std::shared_ptr<Event> event);

  std::mutex lock_;
  UINT64 value_;
  std::vector<Waiting> waiting_;
};

}  // namespace compat::d3d12
