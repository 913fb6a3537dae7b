// Finishing the system library's asynchronous calls.
#include <compat/thread_control.h>
#include <orvane/core/fatal_error.h>
#include <orvane/core/log.h>
#include <orvane/platform/thread.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xevent.h>
#include <orvane/system/xthread.h>

#include <atomic>
#include <exception>
#include <memory>
#include <mutex>
#include <utility>

namespace orvane::system {
namespace {

// The length reported when an immediate completion fails and the caller gives no length of its
// own.
constexpr uint32_t kNoLength = 0xFFFFFFFF;

constexpr uint32_t kDispatchStackSize = 0x20000;
// Games expect these calls to take their time.
constexpr uint32_t kDeferralMilliseconds = 100;

// Games poll the result, so what else they read must be there before it.
void StoreResult(XOVERLAPPED& record, X_RESULT result) {
  // The atomic works on the raw word, so the value is swapped to the guest's big-endian order by
  // hand. Release order keeps the earlier writes of extended_error and length from becoming
  // visible after the result.
  std::atomic_ref(reinterpret_cast<uint32_t&>(record.result))
      .store(ByteSwap(result), std::memory_order_release);
}

// What a call needs of its thread until it is over, even if the thread has ended: the stack, where
// blocks and buffers may lie, and the handle, whose next owner would get the completion routine.
// The thread itself stays too: the guest may close the handle once too often.
class CallerHold {
 public:
  explicit CallerHold(XThread* caller) : caller_(retain_object(caller)), stack_(caller->stack()) {
    caller_->RetainHandle();
  }
  // The members are destroyed after this body, so the thread object still exists while its handle
  // is released.
  ~CallerHold() { caller_->ReleaseHandle(); }
  // A copy would release the handle a second time.
  CallerHold(const CallerHold&) = delete;
  CallerHold& operator=(const CallerHold&) = delete;

 private:
  const object_ref<XThread> caller_;
  const std::shared_ptr<void> stack_;
};

}  // namespace

// Every way of finishing a call ends here. The record's fields are read first, then the error and
// length are written, then the result, then the event is set, and last the completion routine is
// queued to the thread named in the record's context. After the result is stored, the record is
// not touched again.
void KernelState::CompleteOverlappedEx(uint32_t overlapped, X_RESULT result,
                                       uint32_t extended_error, uint32_t length) {
  XOVERLAPPED& record = *memory_->TranslateVirtual<XOVERLAPPED>(overlapped);
  // The game may use the record again as soon as it sees the result.
  const auto event = object_table_.LookupObject<XEvent>(record.event);
  const X_HANDLE thread_handle = record.context;
  const uint32_t completion_routine = record.completion_routine;
  record.extended_error = extended_error;
  record.length = length;
  {
    // The event must not be set for the record's next call.
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    StoreResult(record, result);
    if (event) event->Set(0, false);
  }
  if (completion_routine == 0) return;
  // If the handle no longer names a thread, the routine is dropped without an error. The routine
  // receives the result, the length and the guest address of the record.
  if (const auto thread = object_table_.LookupObject<XThread>(thread_handle)) {
    thread->EnqueueApc(completion_routine, result, length, overlapped);
  }
}

// The result also serves as the extended error, and the length is 0 even on failure, unlike in
// CompleteOverlappedImmediate.
void KernelState::CompleteOverlapped(uint32_t overlapped, X_RESULT result) {
  CompleteOverlappedEx(overlapped, result, result, 0);
}

void KernelState::CompleteOverlappedImmediate(uint32_t overlapped, X_RESULT result) {
  CompleteOverlappedImmediateEx(overlapped, result, result, result == 0 ? 0 : kNoLength);
}

void KernelState::CompleteOverlappedImmediateEx(uint32_t overlapped, X_RESULT result,
                                                uint32_t extended_error, uint32_t length) {
  // The context must be set first, since CompleteOverlappedEx takes from it the thread that will
  // run the completion routine.
  memory_->TranslateVirtual<XOVERLAPPED>(overlapped)->context = XThread::GetCurrentThreadHandle();
  CompleteOverlappedEx(overlapped, result, extended_error, length);
}

void KernelState::CompleteOverlappedDeferred(Callback work, uint32_t overlapped, X_RESULT result,
                                             Callback pre_callback, Callback post_callback) {
  CompleteOverlappedDeferredEx(std::move(work), overlapped, result, result, 0,
                               std::move(pre_callback), std::move(post_callback));
}

// The function is not run here but later, on the dispatch thread. What it returns becomes both the
// result and the extended error, with a length of 0.
void KernelState::CompleteOverlappedDeferred(ResultFunction completion, uint32_t overlapped,
                                             Callback pre_callback, Callback post_callback) {
  CompleteOverlappedDeferredEx(
      [completion = std::move(completion)](uint32_t& extended_error, uint32_t& length) {
        length = 0;
        return extended_error = completion();
      },
      overlapped, std::move(pre_callback), std::move(post_callback));
}

// The result, error and length are fixed now and stored with the work. The work runs later on the
// dispatch thread, and cannot change them.
void KernelState::CompleteOverlappedDeferredEx(Callback work, uint32_t overlapped, X_RESULT result,
                                               uint32_t extended_error, uint32_t length,
                                               Callback pre_callback, Callback post_callback) {
  CompleteOverlappedDeferredEx(
      [work = std::move(work), result, extended_error, length](uint32_t& out_extended_error,
                                                               uint32_t& out_length) {
        work();
        out_extended_error = extended_error;
        out_length = length;
        return result;
      },
      overlapped, std::move(pre_callback), std::move(post_callback));
}

// The other deferred forms wrap their arguments and end here. The record is marked as pending and
// the call is queued, and the dispatch thread finishes it in RunDeferredCompletion.
void KernelState::CompleteOverlappedDeferredEx(CompletionFunction completion, uint32_t overlapped,
                                               Callback pre_callback, Callback post_callback) {
  log::Debug(log::sys_category(), "CompleteOverlappedDeferredEx: queuing for overlapped {:08X}",
             overlapped);
  XOVERLAPPED& record = *memory_->TranslateVirtual<XOVERLAPPED>(overlapped);
  // Must be read on the calling thread: on the dispatch thread the current thread is another one,
  // and the completion routine would go there.
  record.context = XThread::GetCurrentThreadHandle();
  const auto event = object_table_.LookupObject<XEvent>(record.event);
  // The hold is shared because CallerHold cannot be copied, while the function that carries it may
  // be. A call from outside any XThread holds nothing.
  if (XThread* const caller = XThread::GetCurrentThread()) {
    // Goes with the function, when all of the call is over.
    completion = [hold = std::make_shared<CallerHold>(caller), completion = std::move(completion)](
                     uint32_t& extended_error, uint32_t& length) {
      return completion(extended_error, length);
    };
  }
  {
    // CompleteOverlappedEx stores the result and sets the event under this same lock. A game that
    // sees the result and starts a new call at once therefore resets the event after that set, not
    // before it.
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    if (event) event->Reset();  // it may still be set from the record's last call
    // Pending must be stored before the item is queued, or it could overwrite the final result and
    // leave the game polling for ever.
    StoreResult(record, X_ERROR_IO_PENDING);
    kernel_dispatch_queue_.push_back(
        {overlapped, std::move(completion), std::move(pre_callback), std::move(post_callback)});
  }
  dispatch_wake_up_->Set();
}

// Runs one queued call on the dispatch thread. The two callbacks run even if the record's memory
// has gone. In that case the completion is skipped and nothing is written to the record.
void KernelState::RunDeferredCompletion(const DeferredCompletion& item) {
  const uint32_t overlapped = item.overlapped;
  if (item.pre_callback) {
    log::Debug(log::sys_category(), "Deferred overlapped {:08X}: running pre_callback", overlapped);
    item.pre_callback();
  }
  log::Debug(log::sys_category(), "Deferred overlapped {:08X}: sleeping {}ms", overlapped,
             kDeferralMilliseconds);
  // Sleep takes microseconds. Calls are run one after another, so their delays add up: the third
  // of three calls queued together finishes after at least 300 ms.
  thread::Sleep(kDeferralMilliseconds * 1000);
  log::Debug(log::sys_category(), "Deferred overlapped {:08X}: running completion", overlapped);
  // The block may lie on another thread's stack, which goes when the title is ended.
  const auto is_block_there = [&] { return memory_->IsReadable(overlapped, sizeof(XOVERLAPPED)); };
  uint32_t extended_error = 0;
  uint32_t length = 0;
  const X_RESULT result =
      is_block_there() ? item.completion(extended_error, length) : X_ERROR_CANCELLED;
  log::Debug(log::sys_category(), "Deferred overlapped {:08X}: completing with result {:08X}",
             overlapped, result);
  // Checked again, because the memory may have gone while the completion ran.
  if (is_block_there()) CompleteOverlappedEx(overlapped, result, extended_error, length);
  if (item.post_callback) {
    log::Debug(log::sys_category(), "Deferred overlapped {:08X}: running post_callback",
               overlapped);
    item.post_callback();
  }
}

// The exchange makes a second start do nothing. The flag is set before the thread is created,
// since the worker's loop ends as soon as it finds it false.
void KernelState::StartDispatchWorker() {
  if (dispatch_running_.exchange(true)) return;
  dispatch_thread_ = make_object<XHostThread>(this, kDispatchStackSize, 0, [this] {
    KernelDispatchWorker();
    return 0;
  });
  dispatch_thread_->set_name("Kernel Dispatch");
  const X_STATUS status = dispatch_thread_->Create();
  if (XSucceeded(status)) return;
  dispatch_running_ = false;
  dispatch_thread_.reset();
  log::Critical(log::core_category(),
                "[FATAL] Failed to create kernel dispatch thread (status {:#x})", status);
  FlushLogAndAbort();
}

// The flag is cleared before the wake-up, so a worker waiting on an empty queue wakes and leaves
// its loop. A call that is already running is finished first, and those still queued are dropped
// without being completed.
void KernelState::StopDispatchWorker() {
  if (dispatch_running_.exchange(false)) {
    dispatch_wake_up_->Set();
    dispatch_thread_->Wait(0, 0, 0, nullptr);
  }
  kernel_dispatch_queue_.clear();  // while there is a kernel for the threads that it holds
}

// The item is moved out under the lock and run without it, so other threads can queue calls during
// the delay.
std::optional<KernelState::DeferredCompletion> KernelState::TakeDeferredCompletion() {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  if (kernel_dispatch_queue_.empty()) return std::nullopt;
  std::optional item(std::move(kernel_dispatch_queue_.front()));
  kernel_dispatch_queue_.pop_front();
  if (cvars::log_noisy()) {
    log::Debug(log::sys_category(), "Dispatch thread processing queued item ({} remaining)",
               kernel_dispatch_queue_.size());
  }
  return item;
}

void KernelState::KernelDispatchWorker() {
  while (dispatch_running_) {
    // The item lives for one turn of the loop. The caller's stack and handle are thus let go after
    // the post_callback and before the worker waits again.
    const std::optional<DeferredCompletion> item = TakeDeferredCompletion();
    if (!item) {
      // A call queued between the empty check and this wait has set the event, so the wait returns
      // at once and the queue is looked at again.
      thread::Wait(dispatch_wake_up_.get(), false);
      continue;
    }
    // Whoever waits for the call would wait for ever.
    try {
      RunDeferredCompletion(*item);
    } catch (const std::exception& exception) {
      log::Critical(log::core_category(), "[FATAL] Dispatch thread: deferred completion threw '{}'",
                    exception.what());
      FlushLogAndAbort();
    } catch (...) {
      // On some platforms the ending of a thread unwinds the stack like an exception, and catch
      // (...) gets that too. It must go on its way instead of being reported as a failed
      // completion.
      compat::LetThreadEndPass();
      log::Critical(log::core_category(),
                    "[FATAL] Dispatch thread: deferred completion threw non-std exception");
      FlushLogAndAbort();
    }
    if (cvars::log_noisy()) log::Debug(log::sys_category(), "Dispatch thread completed item");
  }
}

}  // namespace orvane::system
