// The way to the UI thread, which is the one that makes the context. Windows, dialogs and the
// presenter's side of them live there; other threads hand it functions, which its message loop runs
// in their order. The program's entry owns the context and destroys it after the application.
#pragma once

#include <deque>
#include <functional>
#include <mutex>
#include <thread>

namespace orvane::ui {

class WindowedAppContext {
 public:
  virtual ~WindowedAppContext();
  WindowedAppContext(const WindowedAppContext&) = delete;
  WindowedAppContext& operator=(const WindowedAppContext&) = delete;

  // Makes the UI loop call ExecutePendingFunctionsFromUIThread soon. From any thread.
  virtual void WakeUILoop() = 0;
  // Makes the UI loop end.
  virtual void PostQuitToUILoop() = 0;

  bool IsInUIThread() const { return std::this_thread::get_id() == ui_thread_; }

  // From any thread. False once the context has quit: the function is dropped then.
  bool CallInUIThreadDeferred(std::function<void()> function);
  // Runs it at once on the UI thread, even after quitting; from elsewhere as above.
  bool CallInUIThread(std::function<void()> function);
  // The same, and returns when the function has run. Never from a thread that the UI thread itself
  // waits for, unless it waits for that thread to end.
  bool CallInUIThreadSynchronous(std::function<void()> function);

  // The rest is for the UI thread.

  // Runs what is queued, also what is queued meanwhile. A final run accepts nothing afterwards.
  void ExecutePendingFunctionsFromUIThread(bool is_final);
  // Runs what is queued for the last time and ends the UI loop. The first call decides about the
  // program's exit code.
  void QuitFromUIThread(int exit_code = 0);
  bool HasQuitFromUIThread() const { return quit_requested_; }
  int exit_code() const { return exit_code_; }

 protected:
  WindowedAppContext() = default;

 private:
  const std::thread::id ui_thread_ = std::this_thread::get_id();
  bool quit_requested_ = false;
  int exit_code_ = 0;

  std::mutex pending_mutex_;
  std::deque<std::function<void()>> pending_functions_;
  bool accepts_functions_ = true;
  bool wakes_loop_ = true;  // until destruction begins
};

}  // namespace orvane::ui
