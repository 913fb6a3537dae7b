// The process's timer queue: a thread whose procedure calls are the callbacks.
#include <errhandlingapi.h>
#include <handleapi.h>
#include <winbase.h>

#include <atomic>
#include <memory>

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

  // True when the callback does not run now and will not run again.
  bool Stop() {
    timer_.Cancel();
    const bool is_running = is_running_;
    // The callback may be about to start. Calls of one thread run one after the other, so the
    // object is in use no more when this one does.
    QueueUserAPC(
        [](ULONG_PTR last) { delete reinterpret_cast<std::shared_ptr<QueueTimer>*>(last); },
        QueueThread(),
        reinterpret_cast<ULONG_PTR>(new std::shared_ptr<QueueTimer>(shared_from_this())));
    return !is_running;
  }

 private:
  static constexpr uint64_t kMillisecond = 1'000'000;

  static void OnDue(LPVOID timer, DWORD, DWORD) {
    const auto self = static_cast<QueueTimer*>(timer)->shared_from_this();
    self->is_running_ = true;
    self->callback_(self->argument_, TRUE);
    self->is_running_ = false;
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
  std::atomic<bool> is_running_{false};
  Timer timer_{false};
};

}  // namespace
}  // namespace compat

using namespace compat;

BOOL CreateTimerQueueTimer(HANDLE* timer, HANDLE queue, WAITORTIMERCALLBACK callback,
                           PVOID argument, DWORD due_ms, DWORD period_ms, ULONG) {
  if (queue || !callback) {  // there is the default queue only
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
  }
  const auto object = std::make_shared<QueueTimer>(callback, argument);
  *timer = OpenHandle(object);  // before the callback can run
  object->Start(due_ms, period_ms);
  return TRUE;
}

BOOL DeleteTimerQueueTimer(HANDLE, HANDLE timer, HANDLE completion_event) {
  if (completion_event) {
    SetLastError(ERROR_NOT_SUPPORTED);
    return FALSE;
  }
  const auto object = FindObject<QueueTimer>(timer);
  if (!object) return FALSE;
  CloseHandle(timer);
  if (object->Stop()) return TRUE;
  SetLastError(ERROR_IO_PENDING);
  return FALSE;
}
