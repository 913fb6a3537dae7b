// A stack of its own that a thread may run on instead of its first one.
#pragma once

#include <cstddef>
#include <memory>

namespace orvane::thread {

class Fiber {
 public:
  using EntryRoutine = void (*)(void* parameter);

  // Makes the calling thread's own stack a fiber, which fibers can switch back to.
  static std::unique_ptr<Fiber> CreateFromThread();
  static std::unique_ptr<Fiber> Create(size_t stack_size, EntryRoutine entry, void* parameter);
  // The fiber that the calling thread runs on, or null.
  static Fiber* GetCurrentFiber();

  // A fiber made from the thread turns it back into a plain thread.
  ~Fiber();
  Fiber(const Fiber&) = delete;
  Fiber& operator=(const Fiber&) = delete;

  void SwitchTo();

 private:
  Fiber(void* handle, bool is_thread) : handle_(handle), is_thread_(is_thread) {}

  void* handle_;
  bool is_thread_;
};

}  // namespace orvane::thread
