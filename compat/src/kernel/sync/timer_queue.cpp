// The process's timer queue: a thread whose procedure calls are the callbacks.
#include <errhandlingapi.h>
#include <handleapi.h>
#include <winbase.h>

#include <memory>
#include <mutex>

#include "event.h"
#include "kernel/result.h"
#include "timer.h"

namespace compat {
namespace {

class QueueTimer final : public KernelObject, public std::enable_shared_from_this<QueueTimer> {
 public:
  QueueTimer(WAITORTIMERCALLBACK callback, void* argument)
      : callback_(callback), argument_(argument) {}

  void Start(DWORD due_ms, DWORD period_ms) {
    timer_.Arm(MonotonicNow() + due_ms * kMillisecond, period_ms * kMillisecond, OnDue, this,
               FindThread(QueueThread()));
  }

  // The callback will not start any more. False when it is running; the event, if any, is set once
  // it is not.
  bool Stop(std::shared_ptr<Event> over) {
    timer_.Cancel();
    // The timer's call may be on its way. Calls of one thread run one after the other, so the
    // object is no longer in use when this one runs.
    QueueUserAPC(
        [](ULONG_PTR last) { delete reinterpret_cast<std::shared_ptr<QueueTimer>*>(last); },
        QueueThread(),
        reinterpret_cast<ULONG_PTR>(new std::shared_ptr<QueueTimer>(shared_from_this())));
    std::lock_guard guard(lock_);
    is_stopped_ = true;
    if (over && !is_running_) over->Set();
    over_ = std::move(over);
    return !is_running_;
  }

 private:
  static constexpr uint64_t kMillisecond = 1'000'000;

  static void OnDue(LPVOID timer, DWORD, DWORD) {
    const auto self = static_cast<QueueTimer*>(timer)->shared_from_this();
    {
      std::lock_guard guard(self->lock_);
      if (self->is_stopped_) return;
      self->is_running_ = true;
    }
    self->callback_(self->argument_, TRUE);
    std::lock_guard guard(self->lock_);
    self->is_running_ = false;
    if (self->over_) self->over_->Set();
  }

  static HANDLE QueueThread() {
    static const HANDLE thread = CreateThread(
        nullptr, 0,
        [](LPVOID) -> DWORD {
          for (;;) SleepEx(INFINITE, TRUE);
        },
        nullptr, 0, nullptr);
    return thread;
  }

  const WAITORTIMERCALLBACK callback_;
  void* const argument_;
  Timer timer_{false};

  std::mutex lock_;  // for the rest
  bool is_running_ = false;
  bool is_stopped_ = false;
  std::shared_ptr<Event> over_;
};

}  // namespace
}  // namespace compat

using namespace compat;

BOOL CreateTimerQueueTimer(HANDLE* timer, HANDLE queue, WAITORTIMERCALLBACK callback,
                           PVOID argument, DWORD due_ms, DWORD period_ms, ULONG flags) {
  if (queue || !callback) {  // there is the default queue only
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
  }
  const auto object = std::make_shared<QueueTimer>(callback, argument);
  *timer = OpenHandle(object);  // before the callback can run
  object->Start(due_ms, flags & WT_EXECUTEONLYONCE ? 0 : period_ms);
  return TRUE;
}

BOOL DeleteTimerQueueTimer(HANDLE, HANDLE timer, HANDLE completion_event) {
  const auto object = FindObject<QueueTimer>(timer);
  if (!object) return FALSE;
  const bool waits = completion_event == INVALID_HANDLE_VALUE;
  std::shared_ptr<Event> over;
  if (waits) {
    over = std::make_shared<Event>(true, false);
  } else if (completion_event) {
    over = FindObject<Event>(completion_event);
    if (!over) return FALSE;
  }
  CloseHandle(timer);
  const bool is_over = object->Stop(over);
  if (waits) {
    Waitable* const objects[] = {over.get()};
    Wait(objects, {});
  }
  return Report(is_over || over ? ERROR_SUCCESS : ERROR_IO_PENDING);
}
