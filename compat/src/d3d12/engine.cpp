/*
 * Runs the work of a device's queues in line, under one lock. Submit() and a strict Signal()
 * append steps through Add(), and RunFirst() takes them off the front and counts them. On a strict
 * engine they lie there until a wait, an awaited signal or a removal calls for them. Whatever
 * touches the queue holds a Turn, which calls the collected callbacks once the lock is free. A
 * list of weak pointers lets RemoveDevices() reach the living engines.
 */
#include "engine.h"

#include <wrl/client.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "fence.h"

namespace compat {
namespace d3d12 {
namespace {

struct Engines {
  std::mutex lock;
  std::vector<std::weak_ptr<Engine>> all;
};

Engines& engines() {
  // Never destroyed, so it can still be used while other statics are torn down at exit.
  static Engines& instance = *new Engines;
  return instance;
}

}  // namespace

// Holds the lock, and then does what the steps that ran meanwhile have left for afterwards.
class Engine::Turn {
 public:
  explicit Turn(Engine& engine) : engine_(engine), guard_(engine.lock_) {}
  ~Turn() {
    // Taken while the lock is held, but called without it, so a callback may enter the engine
    // again.
    const auto left = std::exchange(engine_.afterwards_, {});
    guard_.unlock();
    for (const auto& function : left) function();
  }

 private:
  Engine& engine_;
  std::unique_lock<TurnLock> guard_;
};

Engine::Engine(const Settings& settings) : settings_(settings), workers_(settings.worker_count) {}

std::shared_ptr<Engine> Engine::Create(const Settings& settings) {
  std::shared_ptr<Engine> engine(new Engine(settings));
  std::lock_guard guard(engines().lock);
  std::erase_if(engines().all, [](const std::weak_ptr<Engine>& old) { return old.expired(); });
  engines().all.push_back(engine);
  return engine;
}

void Engine::ForEach(const std::function<void(Engine&)>& visit) {
  std::unique_lock guard(engines().lock);
  // Visiting a copy leaves the list unlocked, so that a visitor may create engines; those are not
  // visited.
  const std::vector<std::weak_ptr<Engine>> all = engines().all;
  guard.unlock();
  for (const std::weak_ptr<Engine>& known : all) {
    if (const std::shared_ptr<Engine> engine = known.lock()) visit(*engine);
  }
}

uint64_t Engine::Submit(Work work, std::function<void()> afterwards) {
  const Turn turn(*this);
  Add({.work = std::move(work), .afterwards = std::move(afterwards)});
  // Still under the lock. With 5 done and 2 queued the place is 7, and RunThrough(7) then runs 7 -
  // 5 = 2 steps.
  return done_count_ + queued_.size();
}

void Engine::Signal(Fence& fence, uint64_t value) {
  // What was handed in before is done already, so there is no need to queue behind other threads.
  if (!is_strict()) return fence.Signal(value);
  const Turn turn(*this);
  // The queued step owns a reference, so the fence outlives its release by the caller.
  const Microsoft::WRL::ComPtr<Fence> kept(&fence);
  Add({[kept, value](Processor&) { kept->Signal(value); }, &fence, value});
  // The wait may have come before the signal.
  if (fence.IsAwaited(value)) RunFirst(queued_.size());
}

void Engine::RunThrough(uint64_t place) {
  const Turn turn(*this);
  if (place > done_count_) RunFirst(place - done_count_);
}

void Engine::RunThroughSignal(const Fence& fence, uint64_t value) {
  if (!is_strict()) return;
  const Turn turn(*this);
  // Reached already, so the queued work can go on waiting.
  if (fence.value() >= value) return;
  const auto signal = std::ranges::find_if(queued_, [&](const Step& step) {
    return step.signalled_fence == &fence && step.signalled_value >= value;
  });
  if (signal != queued_.end()) RunFirst(static_cast<uint64_t>(signal - queued_.begin()) + 1);
}

void Engine::Remove(const DeviceRemoval& removal) {
  const Turn turn(*this);
  if (is_removed_) return;
  // Written before the flag, because removal() reads both without the lock.
  removal_ = removal;
  is_removed_ = true;
  RunFirst(queued_.size());
}

void Engine::Add(Step step) {
  queued_.push_back(std::move(step));
  if (!is_strict() || is_removed_) RunFirst(1);
}

std::unique_ptr<Processor> Engine::TakeProcessor() {
  // Queued steps have to stay in their order.
  if (idle_processors_.empty())
    return std::make_unique<Processor>(workers_, is_strict() ? nullptr : &lock_);
  std::unique_ptr<Processor> taken = std::move(idle_processors_.back());
  idle_processors_.pop_back();
  return taken;
}

void Engine::RunFirst(uint64_t count) {
  for (; count && !queued_.empty(); --count) {
    // Moved out first, as the queue may change if the work lets other threads in.
    const Step step = std::move(queued_.front());
    queued_.pop_front();
    // Skipped steps count too, or the places handed out would no longer fit.
    ++done_count_;
    // Nobody may be left waiting for a lost device.
    if (is_removed_ && !step.signalled_fence) continue;
    std::unique_ptr<Processor> processor = TakeProcessor();
    step.work(*processor);
    idle_processors_.push_back(std::move(processor));
    if (step.afterwards) afterwards_.push_back(step.afterwards);
  }
}

}  // namespace d3d12

void RemoveDevices(const DeviceRemoval& removal) {
  d3d12::Engine::ForEach([&](d3d12::Engine& engine) { engine.Remove(removal); });
}

}  // namespace compat
