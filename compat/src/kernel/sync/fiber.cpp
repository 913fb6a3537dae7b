// Fibers: stacks of their own that a thread switches between by itself.
#include <errhandlingapi.h>
#include <sys/mman.h>
#include <ucontext.h>
#include <winbase.h>
#include <winerror.h>

#include <algorithm>
#include <memory>
#include <utility>

#include "thread.h"

namespace compat {
namespace {

constexpr size_t kDefaultStack = 1024 * 1024;

struct Fiber {
  ucontext_t context{};
  void* stack = nullptr;  // none for the fiber that a thread was made into
  size_t stack_size = 0;
  LPFIBER_START_ROUTINE start = nullptr;
  LPVOID argument = nullptr;

  ~Fiber() {
    if (stack) munmap(stack, stack_size);
  }
};

// Owns the context of the thread's own stack, and being set marks the thread as converted.
// current_fiber merely points to the one that runs.
thread_local std::unique_ptr<Fiber> thread_fiber;
constinit thread_local Fiber* current_fiber = nullptr;
constinit thread_local bool is_thread_to_end = false;

// A thread whose fiber returns or is ended ends, by way of its own stack.
void FiberEntry() {
  // The fiber's stack has no caller to unwind into, so the exception that ends a thread must stop
  // here.
  try {
    current_fiber->start(current_fiber->argument);
  } catch (const ThreadEnd&) {
  }
  // SwitchToFiber reads this flag once the thread's own stack runs again, and calls ExitThread
  // from there.
  is_thread_to_end = true;
  current_fiber = thread_fiber.get();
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
  auto fiber = std::make_unique<Fiber>();
  fiber->start = start;
  fiber->argument = argument;
  constexpr size_t kPage = 4096;
  // Rounds up to whole pages, with 1 MiB as the least: 1048577 bytes become 257 pages, or 1052672
  // bytes.
  fiber->stack_size = (std::max(stack_size, kDefaultStack) + kPage - 1) / kPage * kPage;
  void* const stack = mmap(nullptr, fiber->stack_size, PROT_READ | PROT_WRITE,
                           MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK, -1, 0);
  if (stack == MAP_FAILED) {
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return nullptr;
  }
  fiber->stack = stack;
  // Stacks grow downwards, so the lowest page is closed and running into it faults instead of
  // overwriting other memory.
  mprotect(stack, kPage, PROT_NONE);
  // makecontext needs a context that getcontext has filled and whose stack is set, hence this
  // order.
  getcontext(&fiber->context);
  fiber->context.uc_stack.ss_sp = stack;
  fiber->context.uc_stack.ss_size = fiber->stack_size;
  makecontext(&fiber->context, FiberEntry, 0);
  return fiber.release();
}

void SwitchToFiber(LPVOID fiber) {
  Fiber* const previous = current_fiber;
  // Set before the swap because FiberEntry finds its start routine through it.
  current_fiber = static_cast<Fiber*>(fiber);
  swapcontext(&previous->context, &current_fiber->context);
  // Reached when something switches back to the previous fiber, perhaps much later.
  if (std::exchange(is_thread_to_end, false)) ExitThread(0);
}

void DeleteFiber(LPVOID fiber) {
  // A fiber cannot unmap the stack it is running on, so deleting the current one ends the thread
  // instead.
  if (fiber == current_fiber) ExitThread(0);
  delete static_cast<Fiber*>(fiber);
}
