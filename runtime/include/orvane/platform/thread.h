// Threads of the host and the small services around them. Guest threads and the runtime's workers
// run on threads made here.
#pragma once

#include <orvane/platform/wait_handle.h>

#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace orvane::thread {

class Thread : public WaitHandle {
 public:
  struct CreationParameters {
    uint64_t stack_size = 0;  // in bytes; 0 for the system's choice
    bool create_suspended = false;
  };

  // Null, with the reason logged, when the system has no thread to give. The object may go before
  // the thread ends.
  static std::unique_ptr<Thread> Create(const CreationParameters& parameters,
                                        std::function<void()> start_routine);
  // Stands for the calling thread, and only there: whoever controls another thread keeps what
  // Create returned.
  static Thread* GetCurrentThread();
  [[noreturn]] static void Exit(int32_t exit_code);

  const std::string& name() const { return name_; }

  virtual uint32_t GetSystemId() const = 0;
  virtual void SetName(std::string name);
  // -2 lowest, -1 below normal, 0 normal, 1 above normal, 2 highest.
  virtual int32_t GetPriority() = 0;
  virtual bool SetPriority(int32_t priority) = 0;
  // One bit per processor. Setting gives the previous mask, or 0 when the system refuses.
  virtual uint64_t GetAffinityMask() = 0;
  virtual uint64_t SetAffinityMask(uint64_t mask) = 0;
  // The callback runs on the thread when it next waits or sleeps alertably.
  virtual bool QueueUserCallback(std::function<void()> callback) = 0;
  // A thread runs while its count of suspensions is 0. See compat/thread_control.h on where threads
  // stop, and on suspending one inside the global critical region.
  virtual bool Resume(uint32_t* out_previous_suspend_count = nullptr) = 0;
  virtual bool Suspend(uint32_t* out_previous_suspend_count = nullptr) = 0;
  virtual bool Terminate(int32_t exit_code) = 0;

 protected:
  std::string name_;
};

// Names are for debuggers and tools.
void SetThreadName(void* native_handle, std::string_view name);
void SetCurrentThreadName(std::string_view name);

// Gives up the processor to another thread that is ready.
bool MaybeYield();
// A full memory fence.
void SyncMemory();
// Whole milliseconds count. Less than 100 us only yields.
void Sleep(uint64_t microseconds);
// True when callbacks queued to the thread ended it.
bool AlertableSleep(uint64_t microseconds);

inline constexpr uint32_t kNoThreadIdOverride = 0xFFFFFFFF;
uint32_t GetCurrentSystemThreadId();
// What the calling thread has set, or else the system's id.
uint32_t GetCurrentThreadId();
void SetCurrentThreadId(uint32_t id);

uint32_t LogicalProcessorCount();

// Storage slots of the system, one value per thread.
inline constexpr uint32_t kInvalidTlsHandle = 0xFFFFFFFF;
uint32_t AllocateTlsHandle();
bool FreeTlsHandle(uint32_t handle);
void* GetTlsValue(uint32_t handle);
bool SetTlsValue(uint32_t handle, void* value);

}  // namespace orvane::thread
