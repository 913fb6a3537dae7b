/*
 * Collects functions from any thread under pending_mutex_ and runs them one by one, in the order
 * they came, on the UI thread. A synchronous call from another thread queues an AwaitedCall and
 * blocks until that has run. Quitting and destruction drain the queue a last time, and the lock
 * that finds it empty also closes it, so nothing slips in between.
 */
#include <orvane/platform/fence.h>
#include <orvane/ui/windowed_app_context.h>

#include <atomic>
#include <memory>
#include <utility>

namespace orvane::ui {
namespace {

// A function that its caller waits for. It mostly works on the caller's stack. So a caller that is
// ended in its wait keeps it from beginning or, when it has begun, stays until it is over.
class AwaitedCall {
 public:
  explicit AwaitedCall(std::function<void()> function) : function_(std::move(function)) {}

  void Run() {
    // Run and the withdrawal race for this flag and only the first to set it goes on, so a
    // withdrawn function never touches its caller's stack.
    if (is_settled_.exchange(true)) return;
    struct Completion {
      ~Completion() { done.Signal(); }  // the caller goes on even when the function throws
      thread::Fence& done;
    } completion{done_};
    function_();
  }

  void Await() {
    struct Withdrawal {
      // A destructor also runs when the wait ends by unwinding; if Run was first, it waits here
      // for the function to finish.
      ~Withdrawal() {
        if (!is_over && call.is_settled_.exchange(true)) call.done_.Wait();
      }
      AwaitedCall& call;
      bool is_over = false;
    } withdrawal{*this};
    done_.Wait();
    withdrawal.is_over = true;
  }

 private:
  std::function<void()> function_;
  std::atomic<bool> is_settled_ = false;
  thread::Fence done_;
};

}  // namespace

WindowedAppContext::~WindowedAppContext() {
  quit_requested_ = true;
  {
    std::lock_guard guard(pending_mutex_);
    // The derived object is already gone, so functions queued during the last drain must not wake
    // the loop.
    wakes_loop_ = false;
  }
  ExecutePendingFunctionsFromUIThread(true);
}

bool WindowedAppContext::CallInUIThreadDeferred(std::function<void()> function) {
  bool wake;
  {
    std::lock_guard guard(pending_mutex_);
    if (!accepts_functions_) return false;
    pending_functions_.push_back(std::move(function));
    wake = wakes_loop_;
  }
  if (wake) WakeUILoop();
  return true;
}

bool WindowedAppContext::CallInUIThread(std::function<void()> function) {
  if (!IsInUIThread()) return CallInUIThreadDeferred(std::move(function));
  function();
  return true;
}

bool WindowedAppContext::CallInUIThreadSynchronous(std::function<void()> function) {
  if (IsInUIThread()) {
    function();
    return true;
  }
  // Shared, as the queue may still hold it when its caller has ended.
  const auto call = std::make_shared<AwaitedCall>(std::move(function));
  if (!CallInUIThreadDeferred([call] { call->Run(); })) return false;
  call->Await();
  return true;
}

void WindowedAppContext::ExecutePendingFunctionsFromUIThread(bool is_final) {
  std::unique_lock guard(pending_mutex_);
  while (!pending_functions_.empty()) {
    {
      // Runs and is destroyed without the lock, so it may queue more itself.
      const std::function<void()> function = std::move(pending_functions_.front());
      pending_functions_.pop_front();
      guard.unlock();
      function();
    }
    guard.lock();
  }
  if (is_final) accepts_functions_ = false;
}

void WindowedAppContext::QuitFromUIThread(int exit_code) {
  const bool is_first = !std::exchange(quit_requested_, true);
  if (is_first) exit_code_ = exit_code;
  ExecutePendingFunctionsFromUIThread(true);
  if (is_first) PostQuitToUILoop();
}

}  // namespace orvane::ui
