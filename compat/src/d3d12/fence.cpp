#include "fence.h"

#include "report.h"

namespace compat::d3d12 {

UINT64 Fence::GetCompletedValue() {
  std::lock_guard guard(lock_);
  return value_;
}

HRESULT Fence::SetEventOnCompletion(UINT64 value, HANDLE handle) {
  if (handle) {
    auto event = FindObject<Event>(handle);
    if (!event) return Refuse(E_INVALIDARG, "SetEventOnCompletion: no event");
    SetWhenReached(value, std::move(event));
    return S_OK;
  }
  const auto event = std::make_shared<Event>(true, false);
  SetWhenReached(value, event);
  Waitable* const objects[] = {event.get()};
  Wait(objects, {});
  return S_OK;
}

void Fence::SetWhenReached(UINT64 value, std::shared_ptr<Event> event) {
  {
    std::lock_guard guard(lock_);
    if (value_ < value) {
      waiting_.push_back({value, std::move(event)});
      return;
    }
  }
  event->Set();
}

void Fence::Signal(UINT64 value) {
  std::vector<Waiting> reached;
  {
    std::lock_guard guard(lock_);
    value_ = value;
    std::erase_if(waiting_, [&](Waiting& waiting) {
      if (waiting.value > value) return false;
      reached.push_back(std::move(waiting));
      return true;
    });
  }
  for (const Waiting& waiting : reached) waiting.event->Set();
}

}  // namespace compat::d3d12
