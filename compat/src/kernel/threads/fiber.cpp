// Fibers: stacks of their own that a thread switches between by itself.
#include <errhandlingapi.h>
#include <sys/mman.h>
#include <ucontext.h>
#include <winbase.h>
#include <winerror.h>

#include <algorithm>
#include <memory>
#include <utility>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#include <sanitizer/lsan_interface.h>
#endif

#include "thread.h"

namespace compat {
namespace {

class Stack {
 public:
  explicit Stack(size_t size)
      : size_((std::max(size, kDefaultSize) + kPage - 1) / kPage * kPage),
        memory_(mmap(nullptr, size_, PROT_READ | PROT_WRITE,
                     MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK, -1, 0)) {
    if (!exists()) return;
    mprotect(memory_, kPage, PROT_NONE);
#ifdef __SANITIZE_ADDRESS__  // else what only a resting fiber knows counts as leaked
    __lsan_register_root_region(memory_, size_);
#endif
  }
  ~Stack() {
    if (!exists()) return;
#ifdef __SANITIZE_ADDRESS__
    __lsan_unregister_root_region(memory_, size_);
#endif
    munmap(memory_, size_);
  }
  Stack(const Stack&) = delete;
  Stack& operator=(const Stack&) = delete;

  bool exists() const {
    return memory_ != MAP_FAILED;
  }
  stack_t bounds() const {
    return {.ss_sp = memory_, .ss_flags = 0, .ss_size = size_};
  }

 private:
  static constexpr size_t kPage = 4096;
  static constexpr size_t kDefaultSize = 1024 * 1024;

  const size_t size_;
  void* const memory_;
};

struct Fiber {
  std::unique_ptr<Stack> stack;  // none for the fiber that a thread was made into
  LPFIBER_START_ROUTINE start = nullptr;
  LPVOID argument = nullptr;
  ucontext_t context{};

  // What the address sanitizer knows of it.
  const void* stack_bottom = nullptr;
  size_t stack_size = 0;
  void* sanitizer_state = nullptr;
};

thread_local std::unique_ptr<Fiber> thread_fiber;
constinit thread_local Fiber* current_fiber = nullptr;
constinit thread_local Fiber* previous_fiber = nullptr;
constinit thread_local bool is_thread_to_end = false;

// To be called on the old stack and then on the new one: the address sanitizer must know where a
// thread's stack is, or it takes exceptions for errors.
void BeginSwitch(Fiber& to, bool may_return) {
  previous_fiber = std::exchange(current_fiber, &to);
#ifdef __SANITIZE_ADDRESS__
  __sanitizer_start_switch_fiber(may_return ? &previous_fiber->sanitizer_state : nullptr,
                                 to.stack_bottom, to.stack_size);
#else
  (void)may_return;
#endif
}
void FinishSwitch() {
#ifdef __SANITIZE_ADDRESS__
  __sanitizer_finish_switch_fiber(current_fiber->sanitizer_state, &previous_fiber->stack_bottom,
                                  &previous_fiber->stack_size);
#endif
}

// A thread whose fiber returns or is ended ends, by way of its own stack.
void FiberEntry() {
  FinishSwitch();
  try {
    current_fiber->start(current_fiber->argument);
  } catch (const ThreadEnd&) {
  }
  is_thread_to_end = true;
  BeginSwitch(*thread_fiber, false);
  setcontext(&thread_fiber->context);
}

}  // namespace
}  // namespace compat

using namespace compat;

LPVOID ConvertThreadToFiber(LPVOID argument) {
  if (thread_fiber) {
    SetLastError(ERROR_ALREADY_FIBER);
    return nullptr;
  }
  thread_fiber = std::make_unique<Fiber>();
  thread_fiber->argument = argument;
  current_fiber = thread_fiber.get();
  return current_fiber;
}

BOOL ConvertFiberToThread() {
  if (!thread_fiber) {
    SetLastError(ERROR_ALREADY_THREAD);
    return FALSE;
  }
  thread_fiber = nullptr;
  current_fiber = nullptr;
  return TRUE;
}

LPVOID CreateFiber(SIZE_T stack_size, LPFIBER_START_ROUTINE start, LPVOID argument) {
  auto stack = std::make_unique<Stack>(stack_size);
  if (!stack->exists()) {
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return nullptr;
  }
  const stack_t bounds = stack->bounds();
  auto* const fiber = new Fiber{.stack = std::move(stack),
                                .start = start,
                                .argument = argument,
                                .stack_bottom = bounds.ss_sp,
                                .stack_size = bounds.ss_size};
  getcontext(&fiber->context);
  fiber->context.uc_stack = bounds;
  makecontext(&fiber->context, FiberEntry, 0);
  return fiber;
}

void SwitchToFiber(LPVOID fiber) {
  BeginSwitch(*static_cast<Fiber*>(fiber), true);
  swapcontext(&previous_fiber->context, &current_fiber->context);
  FinishSwitch();
  if (std::exchange(is_thread_to_end, false)) ExitThread(0);
}

void DeleteFiber(LPVOID fiber) {
  if (fiber == current_fiber) ExitThread(0);
  delete static_cast<Fiber*>(fiber);
}
