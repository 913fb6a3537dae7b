// A thread of the console: guest code on a host thread of its own, with everything that the code
// expects of a thread in guest memory. The accessors without an object are for the calling thread;
// exports use them at will, since only such threads call them.
//
// A thread that is suspended or ended by another one goes on until it owns nothing of the host: see
// compat/thread_control.h. While it runs it keeps its own object and handle.
#pragma once

#include <orvane/platform/thread.h>
#include <orvane/system/thread_state.h>
#include <orvane/system/xobject.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_set>

namespace orvane::system {

class XThread : public XObject {
 public:
  static constexpr Type kObjectType = Type::kThread;

  struct CreationParams {
    static constexpr uint32_t kCreateSuspended = 1;

    uint32_t stack_size = 0;           // of which the guest can use all
    uint32_t xapi_thread_startup = 0;  // runs the start address, if there is such a routine
    uint32_t start_address = 0;
    uint32_t start_context = 0;
    uint32_t creation_flags = 0;
    uint32_t guest_process = 0;  // an X_KPROCESS; 0 for the title's
  };

  // See CreationParams. Without a kernel state it is a thread that Restore fills.
  explicit XThread(KernelState* kernel_state, uint32_t stack_size = 0,
                   uint32_t xapi_thread_startup = 0, uint32_t start_address = 0,
                   uint32_t start_context = 0, uint32_t creation_flags = 0,
                   bool guest_thread = true, bool main_thread = false, uint32_t guest_process = 0);
  ~XThread() override;

  // Makes the guest's records and the host thread, which runs at once unless the flags say
  // otherwise.
  X_STATUS Create();
  // Ends the calling thread. Nobody may hold a lock then.
  [[noreturn]] void Exit(int32_t exit_code);
  // Ends any thread; returns when it has ended, or not at all on the thread itself. Not for holders
  // of a lock that the thread may need.
  X_STATUS Terminate(int32_t exit_code);
  // The same for another thread, without waiting for its end.
  void AskToEnd(int32_t exit_code);
  // How many guest threads are on the host, including those that are just going.
  static uint32_t CountGuestThreads() { return guest_thread_count_; }

  // The calling thread, or null when it has no guest identity.
  static XThread* GetCurrentThread() { return current_thread_; }
  static bool IsInThread() { return current_thread_ != nullptr; }
  static bool IsInThread(const XThread* thread) { return current_thread_ == thread; }
  static X_HANDLE GetCurrentThreadHandle() {
    return current_thread_ ? current_thread_->handle() : 0;
  }
  static uint32_t GetCurrentThreadId();
  static uint32_t GetLastError();
  static void SetLastError(uint32_t error_code);
  uint32_t last_error();
  void set_last_error(uint32_t error_code);

  const CreationParams& creation_params() const { return creation_params_; }
  uint32_t thread_id() const { return thread_id_; }  // never used again
  bool is_guest_thread() const { return guest_thread_; }
  bool main_thread() const { return main_thread_; }
  bool is_running() const { return running_; }
  uint32_t pcr_address() const { return pcr_address_; }
  ThreadState* thread_state() const { return thread_state_.get(); }
  thread::Thread* host_thread() const { return thread_.get(); }
  // Whoever holds it keeps the stack in place when the thread has ended. For the thread itself.
  const std::shared_ptr<void>& stack() const { return stack_; }
  X_KTHREAD* guest_record() const;  // null before it was made

  std::string thread_name();
  void set_name(std::string_view name);

  bool GetTlsValue(uint32_t slot, uint32_t* out_value);
  bool SetTlsValue(uint32_t slot, uint32_t value);

  // Priority, processor, pausing and sleeping
  int32_t QueryPriority();
  void SetPriority(int32_t increment);
  void SetAffinity(uint32_t affinity);
  uint8_t active_cpu() const;
  void SetActiveCpu(uint8_t cpu_index);
  uint8_t suspend_count();
  X_STATUS Resume(uint32_t* out_previous_suspend_count = nullptr);
  X_STATUS Suspend(uint32_t* out_previous_suspend_count = nullptr);
  // The interval is a guest timeout.
  X_STATUS Delay(uint32_t processor_mode, bool alertable, int64_t interval);

  // Asynchronous procedure calls. Any thread may queue them; the others are for the thread itself.
  void EnqueueApc(uint32_t normal_routine, uint32_t normal_context, uint32_t system_argument_1,
                  uint32_t system_argument_2);
  void DeliverAPCs();
  void RundownAPCs();
  void EnterCriticalRegion();  // holds their delivery off
  void LeaveCriticalRegion();

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XThread> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 protected:
  // The thread's work, on its own host thread.
  virtual void Execute();
  // Signalled when the host thread has ended.
  thread::WaitHandle* GetWaitHandle() override { return thread_.get(); }

  void InitializeGuestObject();
  bool AllocateStack(uint32_t size);

 private:
  static inline constinit thread_local XThread* current_thread_ = nullptr;
  static inline constinit std::atomic<uint32_t> last_thread_id_{0};
  static inline constinit std::atomic<uint32_t> guest_thread_count_{0};

  bool AllocateTls();
  be_u32* TlsSlot(uint32_t slot);
  void OwnStack();
  void ReleaseStack();
  void InitializeProcessorRecord();
  uint32_t process_address() const;
  // The process's list of its threads, with or without their count.
  void JoinProcess();
  void LeaveProcess(bool is_counted);

  // What the host thread runs, and what keeps this object until it is through.
  void BeginRun();
  void StartRoutine();
  void EndRun();
  void SignalEnd(int32_t exit_code);

  class ApcLock;
  uint32_t TakeApc(uint8_t processor_mode);  // 0 without any
  void RunApc(uint32_t apc_address);
  void FreeOwnApc(uint32_t address);

  // The records of EnqueueApc that are still queued. The guest's lists cannot be trusted for this
  // once the thread has ended: its own records may have lain on the stack.
  std::mutex own_apcs_mutex_;
  std::unordered_set<uint32_t> own_apcs_;

  CreationParams creation_params_;
  uint32_t thread_id_ = 0;
  uint32_t scratch_address_ = 0;  // for the delivery of APCs
  uint32_t scratch_size_ = 0;
  uint32_t tls_static_address_ = 0;
  uint32_t tls_dynamic_address_ = 0;
  uint32_t tls_total_size_ = 0;
  uint32_t pcr_address_ = 0;
  uint32_t stack_alloc_base_ = 0;
  uint32_t stack_alloc_size_ = 0;
  uint32_t stack_base_ = 0;   // one past the last byte
  uint32_t stack_limit_ = 0;  // the first byte
  std::shared_ptr<void> stack_;
  bool guest_thread_ = false;
  bool main_thread_ = false;
  std::atomic<bool> running_{false};
  std::atomic<bool> has_begun_{false};
  std::atomic<bool> is_to_end_{false};
  int32_t priority_ = 0;
  std::mutex name_mutex_;  // for the host thread's name, too
  std::string thread_name_;
  std::unique_ptr<ThreadState> thread_state_;
  std::unique_ptr<thread::Thread> thread_;
};

// A worker of the runtime that can call guest code and looks like a thread to it.
class XHostThread final : public XThread {
 public:
  XHostThread(KernelState* kernel_state, uint32_t stack_size, uint32_t creation_flags,
              std::function<int32_t()> host_function);

  bool Save(stream::ByteStream*) override { return false; }

 protected:
  void Execute() override;

 private:
  std::function<int32_t()> host_function_;
};

}  // namespace orvane::system
