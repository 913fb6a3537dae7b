// A thread of the pipeline cache. It is waited for when its object goes.
#pragma once

#include <compat/thread_control.h>
#include <orvane/platform/thread.h>

#include <functional>
#include <memory>

namespace orvane::graphics::d3d12 {

inline uint32_t CountProcessors() {
  constexpr uint32_t kGuess = 6;
  const uint32_t count = thread::LogicalProcessorCount();
  return count ? count : kGuess;
}

class CacheThread {
 public:
  // Null when the system has no thread to give.
  static std::unique_ptr<CacheThread> Start(const char* name, std::function<void()> body) {
    constexpr uint64_t kStackSize = 4 << 20;
    auto started = thread::Thread::Create({.stack_size = kStackSize}, std::move(body));
    if (!started) return nullptr;
    started->SetName(name);
    return std::unique_ptr<CacheThread>(new CacheThread(std::move(started)));
  }

  ~CacheThread() {
    // "GPU Commands" may be asked to end meanwhile, and cannot be unwound from here.
    compat::StopDeferral deferral;
    thread::Wait(thread_.get(), false);
  }

 private:
  explicit CacheThread(std::unique_ptr<thread::Thread> thread) : thread_(std::move(thread)) {}

  const std::unique_ptr<thread::Thread> thread_;
};

}  // namespace orvane::graphics::d3d12
