/*
 * Runs a prompt between two announcements, on the calling thread or as deferred work for an
 * overlapped block. Dispatch holds that order for both the headless and the dialog path. For a
 * dialog, the waiting thread has the UI thread create it, sleeps on its fence and then draws the
 * conclusion itself.
 */
#include "kernel/xam/ui/prompt_dispatch.h"

#include <orvane/input/input_system.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/platform/thread.h>
#include <orvane/system/runtime.h>
#include <orvane/system/xnotify_listener.h>
#include <orvane/ui/windowed_app_context.h>

#include <optional>

#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {
namespace {

// Games expect a screen to take its time in closing.
constexpr uint32_t kClosingMicroseconds = 100'000;

// Counts a dialog as active for its lifetime and has the pads' input adjusted at both ends. The
// count changes before the UI thread is called.
class ShownDialog {
 public:
  explicit ShownDialog(ui::WindowedAppContext& context) : context_(context) {
    ++active_dialog_count;
    UpdateInput();
  }
  ~ShownDialog() {
    --active_dialog_count;
    UpdateInput();
  }
  ShownDialog(const ShownDialog&) = delete;
  ShownDialog& operator=(const ShownDialog&) = delete;

 private:
  // A game that waits for the answer polls no pads, and would let their motors run until then. One
  // that has ended wants nothing more of them.
  void UpdateInput() const {
    // The context is captured rather than this object, which may be destroyed before the UI thread
    // gets to the call.
    context_.CallInUIThread([&context = context_] {
      const Runtime* const runtime = Runtime::GetInstance();
      if (!runtime || context.HasQuitFromUIThread()) return;
      auto* const input = dynamic_cast<input::InputSystem*>(runtime->input_system());
      if (!input) return;
      const bool is_active = brXamIsUIActive();
      if (is_active) input->ReleaseCursor();
      input->RestMotors(is_active);
    });
  }

  ui::WindowedAppContext& context_;
};

X_RESULT Dispatch(std::function<PromptResult()> prompt, void (*announce)(bool is_open),
                  uint32_t overlapped) {
  // The pointer is copied into both closures, since the deferred path may run them after this
  // function has returned.
  const auto open = [announce] { announce(true); };
  const auto close = [announce] {
    thread::Sleep(kClosingMicroseconds);
    announce(false);
  };
  if (overlapped == 0) {
    open();
    // The extended error is dropped here, as there is no block to put it in.
    const X_RESULT result = prompt().result;
    close();
    return result;
  }
  kernel_state()->CompleteOverlappedDeferredEx(
      [prompt = std::move(prompt)](uint32_t& extended_error, uint32_t& length) {
        const PromptResult outcome = prompt();
        extended_error = outcome.extended_error;
        length = 0;
        return outcome.result;
      },
      overlapped, open, close);
  return X_ERROR_IO_PENDING;
}

// What tells that the dialog has gone; null when none was made.
std::shared_ptr<thread::Fence> Show(const std::function<XamDialog*(ui::ImGuiDrawer*)>& create,
                                    std::optional<ShownDialog>& shown) {
  const Runtime* const runtime = kernel_state()->runtime();
  std::shared_ptr<thread::Fence> gone;
  if (!runtime->app_context()) return gone;
  // The call has to be synchronous, because the function writes to locals of the waiting thread
  // through references.
  runtime->app_context()->CallInUIThreadSynchronous([&] {
    ui::ImGuiDrawer* const drawer = runtime->imgui_drawer();
    if (!drawer) return;
    // The fence is shared, so the waiter can still use it once the dialog is deleted. It stays
    // null without a drawer, or if the function isn't run.
    gone = create(drawer)->gone();
    shown.emplace(*runtime->app_context());
  });
  return gone;
}

}  // namespace

void BroadcastSystemUi(bool is_open) {
  kernel_state()->BroadcastNotification(system::XN_SYS_UI, is_open);
}

bool CanShowDialogs() {
  const Runtime* const runtime = kernel_state()->runtime();
  return runtime && runtime->imgui_drawer();
}

X_RESULT brXamDispatchHeadless(std::function<void()> answer, uint32_t overlapped) {
  return Dispatch(
      [answer = std::move(answer)] {
        answer();
        return PromptResult();
      },
      [](bool is_open) {
        log::Debug(krnl_category(), "brXamDispatchHeadless: Broadcasting XN_SYS_UI = {}", is_open);
        BroadcastSystemUi(is_open);
      },
      overlapped);
}

X_RESULT DispatchDialog(std::function<XamDialog*(ui::ImGuiDrawer*)> create,
                        std::function<PromptResult()> conclude, uint32_t overlapped) {
  return Dispatch(
      [create = std::move(create), conclude = std::move(conclude)] {
        // Declared outside the wait so that the dialog counts as active until conclude has
        // returned. It is gone again before Dispatch starts the closing delay.
        std::optional<ShownDialog> shown;
        const std::shared_ptr<thread::Fence> gone = Show(create, shown);
        // Without a dialog there is nothing to wait for, but concluding still gives the game a
        // result and lets an overlapped block complete.
        if (!gone) return conclude();
        gone->Wait();
        return conclude();
      },
      BroadcastSystemUi, overlapped);
}

}  // namespace orvane::kernel::xam
