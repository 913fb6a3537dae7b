// A number that only grows, and events to be set when it has grown enough.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "device_object.h"
#include "kernel/sync/event.h"

namespace compat::d3d12 {

class Engine;

class Fence final : public DeviceObject<ID3D12Fence, ID3D12Pageable> {
 public:
  Fence(std::weak_ptr<Engine> engine, UINT64 value) : engine_(std::move(engine)), value_(value) {}

  UINT64 GetCompletedValue() override;
  HRESULT SetEventOnCompletion(UINT64 value, HANDLE event) override;

  UINT64 value() const;
  void Signal(UINT64 value);
  // Whether that signal would end a wait.
  bool IsAwaited(UINT64 value) const;

 private:
  struct Waiting {
    UINT64 value;
    std::shared_ptr<Event> event;
  };

  void SetWhenReached(UINT64 value, std::shared_ptr<Event> event);

  const std::weak_ptr<Engine> engine_;  // Its queued signals hold the fence.
  mutable std::mutex lock_;
  UINT64 value_;
  std::vector<Waiting> waiting_;
};

}  // namespace compat::d3d12
