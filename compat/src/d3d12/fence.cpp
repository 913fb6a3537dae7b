/*
 * Keeps a fence's value and the events that wait for it. SetWhenReached() either sets an event at
 * once or stores it for Signal(), and then has a strict engine run the work up to the signal on
 * the waiting thread. Events are set after lock_ is released.
 */
#include "fence.h"

#include <algorithm>

#include "engine.h"
#include "report.h"

namespace compat::d3d12 {

UINT64 Fence::GetCompletedValue() {
  const std::shared_ptr<Engine> engine = engine_.lock();
  // A lost device reads as the highest value, so every wait counts as reached.
  return engine && engine->removal() ? UINT64_MAX : value();
}

UINT64 Fence::value() const {
  std::lock_guard guard(lock_);
  return value_;
}

bool Fence::IsAwaited(UINT64 value) const {
  std::lock_guard guard(lock_);
  return std::ranges::any_of(waiting_,
                             [&](const Waiting& waiting) { return waiting.value <= value; });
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
  const std::shared_ptr<Engine> engine = engine_.lock();
  std::unique_lock guard(lock_);
  const bool is_reached = value_ >= value || (engine && engine->removal());
  if (!is_reached) waiting_.push_back({value, event});
  // Has to come before RunThroughSignal(): the queued step calls Signal() on this thread, which
  // takes lock_ again.
  guard.unlock();
  if (is_reached) {
    event->Set();
  } else if (engine) {
    engine->RunThroughSignal(*this, value);
  }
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
