#include <orvane/platform/thread.h>

#include <emmintrin.h>

#include <atomic>
#include <deque>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/win32_handle.h"

namespace orvane::thread {
namespace {

// What one thread is to run: its start routine and the callbacks queued to it. What never runs,
// since the thread ended before, goes with the last object that stands for it.
class Work {
 public:
  // The thread begins with this. Until then it keeps the work alive by itself, since it has no
  // object yet.
  static LPVOID Prepare(const std::shared_ptr<Work>& work, std::function<void()> start_routine) {
    work->start_routine_ = std::move(start_routine);
    work->until_started_ = work;
    return work.get();
  }
  static std::function<void()> Begin(LPVOID prepared) {
    own = std::move(static_cast<Work*>(prepared)->until_started_);
    return std::move(own->start_routine_);
  }
  // The thread has ended, or was never made.
  void Drop() { until_started_ = nullptr; }

  bool Queue(HANDLE thread, std::function<void()> callback) {
    std::lock_guard guard(mutex_);
    callbacks_.push_back(std::move(callback));
    if (QueueUserAPC(RunNext, thread, 0)) return true;
    callbacks_.pop_back();
    return false;
  }

  // The calling thread's.
  static thread_local std::shared_ptr<Work> own;

 private:
  static void RunNext(ULONG_PTR) {
    std::function<void()> callback;
    {
      std::lock_guard guard(own->mutex_);
      callback = std::move(own->callbacks_.front());
      own->callbacks_.pop_front();
    }
    if (callback) callback();
  }

  std::function<void()> start_routine_;
  std::shared_ptr<Work> until_started_;

  std::mutex mutex_;
  std::deque<std::function<void()>> callbacks_;
};
thread_local std::shared_ptr<Work> Work::own;

class Win32Thread final : public Win32Handle<Thread> {
 public:
  Win32Thread(HANDLE handle, std::shared_ptr<Work> work)
      : Win32Handle(handle), work_(std::move(work)) {}
  ~Win32Thread() override {
    const bool is_current = handle_ == ::GetCurrentThread();
    if (!is_current && WaitForSingleObject(handle_, 0) == WAIT_OBJECT_0) work_->Drop();
  }

  uint32_t GetSystemId() const override { return GetThreadId(handle_); }
  void SetName(std::string name) override {
    SetThreadName(handle_, name);
    Thread::SetName(std::move(name));
  }
  int32_t GetPriority() override { return GetThreadPriority(handle_); }
  bool SetPriority(int32_t priority) override { return SetThreadPriority(handle_, priority); }
  uint64_t GetAffinityMask() override {
    // Only a change tells the mask.
    const uint64_t mask = SetThreadAffinityMask(handle_, 1);
    if (mask != 0) SetThreadAffinityMask(handle_, mask);
    return mask;
  }
  uint64_t SetAffinityMask(uint64_t mask) override { return SetThreadAffinityMask(handle_, mask); }
  bool QueueUserCallback(std::function<void()> callback) override {
    return work_->Queue(handle_, std::move(callback));
  }
  bool Resume(uint32_t* out_previous_suspend_count) override {
    return Store(ResumeThread(handle_), out_previous_suspend_count);
  }
  bool Suspend(uint32_t* out_previous_suspend_count) override {
    return Store(SuspendThread(handle_), out_previous_suspend_count);
  }
  bool Terminate(int32_t exit_code) override {
    return TerminateThread(handle_, static_cast<DWORD>(exit_code));
  }

 private:
  static bool Store(DWORD previous_count, uint32_t* out_previous_count) {
    const bool succeeded = previous_count != 0xFFFFFFFF;
    if (out_previous_count) *out_previous_count = succeeded ? previous_count : 0;
    return succeeded;
  }

  const std::shared_ptr<Work> work_;
};

thread_local std::unique_ptr<Thread> current_thread;
constinit thread_local uint32_t thread_id_override = kNoThreadIdOverride;

DWORD ThreadStartRoutine(LPVOID prepared) {
  const std::function<void()> start_routine = Work::Begin(prepared);
  current_thread = std::make_unique<Win32Thread>(::GetCurrentThread(), Work::own);
  start_routine();
  return 0;
}

}  // namespace

std::unique_ptr<Thread> Thread::Create(const CreationParameters& parameters,
                                       std::function<void()> start_routine) {
  const auto work = std::make_shared<Work>();
  const HANDLE handle = CreateThread(nullptr, parameters.stack_size, ThreadStartRoutine,
                                     Work::Prepare(work, std::move(start_routine)),
                                     parameters.create_suspended ? CREATE_SUSPENDED : 0, nullptr);
  if (!handle) {
    LogWin32Failure("static orvane::thread::Thread::Create");
    work->Drop();
    return nullptr;
  }
  return std::make_unique<Win32Thread>(handle, work);
}

Thread* Thread::GetCurrentThread() {
  if (!current_thread) {
    const HANDLE handle = ::GetCurrentThread();
    if (handle == INVALID_HANDLE_VALUE) return nullptr;
    Work::own = std::make_shared<Work>();
    current_thread = std::make_unique<Win32Thread>(handle, Work::own);
  }
  return current_thread.get();
}

void Thread::Exit(int32_t exit_code) {
  ExitThread(static_cast<DWORD>(exit_code));
}

void Thread::SetName(std::string name) {
  name_ = std::move(name);
}

bool MaybeYield() {
  const bool has_yielded = SwitchToThread();
  SyncMemory();
  return has_yielded;
}

void SyncMemory() {
  _mm_mfence();
}

void Sleep(uint64_t microseconds) {
  if (microseconds < 100) {
    MaybeYield();
  } else {
    ::Sleep(static_cast<DWORD>(microseconds / 1000));
  }
}

bool AlertableSleep(uint64_t microseconds) {
  return SleepEx(static_cast<DWORD>(microseconds / 1000), TRUE) == WAIT_IO_COMPLETION;
}

uint32_t GetCurrentSystemThreadId() {
  return ::GetCurrentThreadId();
}

uint32_t GetCurrentThreadId() {
  return thread_id_override != kNoThreadIdOverride ? thread_id_override
                                                   : GetCurrentSystemThreadId();
}

void SetCurrentThreadId(uint32_t id) {
  thread_id_override = id;
}

uint32_t LogicalProcessorCount() {
  static std::atomic<uint32_t> count{0};
  if (count == 0) count = std::thread::hardware_concurrency();
  return count;
}

uint32_t AllocateTlsHandle() {
  return TlsAlloc();
}
bool FreeTlsHandle(uint32_t handle) {
  return TlsFree(handle);
}
void* GetTlsValue(uint32_t handle) {
  return TlsGetValue(handle);
}
bool SetTlsValue(uint32_t handle, void* value) {
  return TlsSetValue(handle, value);
}

}  // namespace orvane::thread
