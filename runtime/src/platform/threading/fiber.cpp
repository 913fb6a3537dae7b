#include <orvane/platform/fiber.h>
#include <windows.h>

namespace orvane::thread {
namespace {
constinit thread_local Fiber* current_fiber = nullptr;
}

std::unique_ptr<Fiber> Fiber::CreateFromThread() {
  void* const handle = ConvertThreadToFiber(nullptr);
  if (!handle) return nullptr;
  current_fiber = new Fiber(handle, true);
  return std::unique_ptr<Fiber>(current_fiber);
}

std::unique_ptr<Fiber> Fiber::Create(size_t stack_size, EntryRoutine entry, void* parameter) {
  void* const handle = CreateFiber(stack_size, entry, parameter);
  return std::unique_ptr<Fiber>(handle ? new Fiber(handle, false) : nullptr);
}

Fiber* Fiber::GetCurrentFiber() {
  return current_fiber;
}

Fiber::~Fiber() {
  if (is_thread_) {
    ConvertFiberToThread();
    current_fiber = nullptr;
  } else {
    DeleteFiber(handle_);
  }
}

void Fiber::SwitchTo() {
  current_fiber = this;
  SwitchToFiber(handle_);
}

}  // namespace orvane::thread
