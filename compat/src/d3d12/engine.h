// What all queues of a device share: the one line in which their work is done. Usually that happens
// at once, on the thread that hands it in, though a long list lets those of other threads in
// between. A strict engine lets work lie until somebody waits for it, and then it happens on the
// thread that waits. For any thread.
#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "processor.h"
#include "settings.h"
#include "turn_lock.h"
#include "workers.h"

namespace compat::d3d12 {

class Fence;

class Engine {
 public:
  using Work = std::function<void(Processor&)>;

  static std::shared_ptr<Engine> Create(const Settings& settings);
  static void ForEach(const std::function<void(Engine&)>& visit);

  bool is_strict() const { return settings_.is_strict; }
  const DeviceFaults& faults() const { return settings_.faults; }

  // The work has to own the values that it needs. Returns its place in the line. `afterwards`
  // follows on the thread that did the work, when the line is free for others again.
  uint64_t Submit(Work work, std::function<void()> afterwards = {});
  void Signal(Fence& fence, uint64_t value);

  // Does queued work: up to a place, up to the first signal of at least that value, or all.
  void RunThrough(uint64_t place);
  void RunThroughSignal(const Fence& fence, uint64_t value);
  void RunAll() { RunThrough(UINT64_MAX); }

  void Remove(const DeviceRemoval& removal);
  // Null until the device is lost; never changes afterwards.
  const DeviceRemoval* removal() const { return is_removed_ ? &removal_ : nullptr; }

 private:
  struct Step {
    Work work;
    const Fence* signalled_fence = nullptr;
    uint64_t signalled_value = 0;
    std::function<void()> afterwards;
  };
  class Turn;

  explicit Engine(const Settings& settings);

  // With the lock held.
  void Add(Step step);
  void RunFirst(uint64_t count);
  std::unique_ptr<Processor> TakeProcessor();

  const Settings settings_;
  DeviceRemoval removal_;
  std::atomic<bool> is_removed_ = false;

  TurnLock lock_;  // the game and the overlays both submit without a pause
  Workers workers_;
  // One serves them all, unless a list lets others in between.
  std::vector<std::unique_ptr<Processor>> idle_processors_;
  std::deque<Step> queued_;
  std::vector<std::function<void()>> afterwards_;
  uint64_t done_count_ = 0;
};

}  // namespace compat::d3d12
