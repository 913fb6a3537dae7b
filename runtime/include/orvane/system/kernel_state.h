// The one kernel of the console. It owns every kernel object, knows the threads and modules,
// finishes the system library's asynchronous calls and keeps the records that guest code reads. The
// runtime makes it after guest memory, the dispatcher and the file system and deletes it before
// them.
//
// Any thread may call any operation unless it says otherwise. Lists change under the global
// critical region, which no operation holds while it waits or runs guest code.
#pragma once

#include <orvane/platform/event.h>
#include <orvane/platform/fiber.h>
#include <orvane/system/guest_list.h>
#include <orvane/system/guest_records.h>
#include <orvane/system/object_table.h>
#include <orvane/system/xam/xdbf_reader.h>

#include <atomic>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

struct PPCContext;

namespace orvane::filesystem {
class VirtualFileSystem;
}
namespace orvane::runtime {
class FunctionDispatcher;
}

namespace orvane::system {

class KernelModule;
class SharedLibrary;
class UserModule;
class XHostThread;
class XModule;
class XNotifyListener;
class XThread;
namespace xam {
class AppManager;
class ContentManager;
class UserProfile;
}  // namespace xam

// A fiber of the guest and what the host holds for it.
struct GuestFiberRecord {
  std::unique_ptr<thread::Fiber> host_fiber;
  uint32_t guest_block = 0;
  uint32_t guest_stack = 0;
  bool is_stack_borrowed = false;
};

// A library of the game, translated ahead of time into a library of the host.
struct RecompiledModuleInfo {
  std::string pe_path;
  std::string guest_path;  // normalised
  std::string lib_path;
};

class KernelState {
 public:
  explicit KernelState(Runtime* runtime);
  // A kernel that stands alone, as in tests.
  KernelState(runtime::FunctionDispatcher* function_dispatcher,
              filesystem::VirtualFileSystem* file_system,
              const std::filesystem::path& content_root);
  ~KernelState();
  KernelState(const KernelState&) = delete;
  KernelState& operator=(const KernelState&) = delete;

  static KernelState* instance() { return shared_kernel_state_; }

  Runtime* runtime() const { return runtime_; }  // null when the kernel stands alone
  memory::Memory* memory() const { return memory_; }
  runtime::FunctionDispatcher* function_dispatcher() const { return function_dispatcher_; }
  filesystem::VirtualFileSystem* file_system() const { return file_system_; }
  util::ObjectTable* object_table() { return &object_table_; }
  xam::AppManager* app_manager() const { return app_manager_.get(); }
  xam::ContentManager* content_manager() const { return content_manager_.get(); }
  xam::UserProfile* user_profile() const { return user_profile_.get(); }
  GuestList* dpc_list() { return &dpc_list_; }  // for holders of the global critical region

  // The records for guest code, and where they lie.
  KernelGuestGlobals* guest_globals() const;
  uint32_t guest_globals_address() const { return guest_globals_; }
  uint32_t title_process_address() const;
  uint32_t system_process_address() const;
  void InitProcessRecord(X_KPROCESS* process, uint8_t process_type, uint8_t priority_1,
                         uint8_t priority_2, uint8_t priority_3);
  static void SetProcessTlsLayout(X_KPROCESS* process, uint32_t slot_count, uint32_t raw_data);
  uint8_t process_type() const;
  void SetProcessType(uint8_t type);

  uint32_t title_id() const;
  kernel::util::XdbfReader title_xdbf() const;
  kernel::util::XdbfReader module_xdbf(const object_ref<UserModule>& module) const;

  // Threads. The constructor and the destructor of XThread register and unregister it.
  void RegisterThread(XThread* thread);
  void UnregisterThread(XThread* thread);
  object_ref<XThread> GetThreadById(uint32_t thread_id);
  void OnThreadExecute(XThread* thread);
  void OnThreadExit(XThread* thread);

  void RegisterTitleTerminateNotification(uint32_t routine, uint32_t priority);
  void RemoveTitleTerminateNotification(uint32_t routine);
  // Ends every guest thread. On a guest thread it does not return. Threads that hang in the host,
  // say on a dead network drive, are left behind when the time is up, and the log names them.
  void TerminateTitle(uint32_t patience_milliseconds = 10'000);

  // The record stays where it is until it is removed.
  GuestFiberRecord* GetFiberRecord(uint32_t fiber_address);
  void SetFiberRecord(uint32_t fiber_address, GuestFiberRecord record);
  void RemoveFiberRecord(uint32_t fiber_address);
  // The first name that a fiber got is its name.
  const char* SetFiberName(uint32_t fiber_address, std::string_view text);

  // On the calling guest thread's processor. Leaving takes what entering returned.
  uint8_t EnterDispatchLevel();
  void LeaveDispatchLevel(uint8_t previous_irql);

  // Slots for values of which each thread has its own. The context is the calling thread's.
  static constexpr uint32_t kNoTlsSlot = 0xFFFFFFFF;
  uint32_t AllocateTLS(PPCContext* context);
  void FreeTLS(PPCContext* context, uint32_t slot);

  // Finishing asynchronous calls of the system library: at once, or on the "Kernel Dispatch"
  // thread, which runs what is queued one after the other, each after a pause.
  using CompletionFunction = std::function<X_RESULT(uint32_t& extended_error, uint32_t& length)>;
  using ResultFunction = std::function<X_RESULT()>;
  using Callback = std::function<void()>;
  void CompleteOverlapped(uint32_t overlapped, X_RESULT result);
  void CompleteOverlappedEx(uint32_t overlapped, X_RESULT result, uint32_t extended_error,
                            uint32_t length);
  void CompleteOverlappedImmediate(uint32_t overlapped, X_RESULT result);
  void CompleteOverlappedImmediateEx(uint32_t overlapped, X_RESULT result, uint32_t extended_error,
                                     uint32_t length);
  void CompleteOverlappedDeferred(Callback work, uint32_t overlapped, X_RESULT result,
                                  Callback pre_callback = {}, Callback post_callback = {});
  void CompleteOverlappedDeferred(ResultFunction completion, uint32_t overlapped,
                                  Callback pre_callback = {}, Callback post_callback = {});
  void CompleteOverlappedDeferredEx(Callback work, uint32_t overlapped, X_RESULT result,
                                    uint32_t extended_error, uint32_t length,
                                    Callback pre_callback = {}, Callback post_callback = {});
  void CompleteOverlappedDeferredEx(CompletionFunction completion, uint32_t overlapped,
                                    Callback pre_callback = {}, Callback post_callback = {});
  // Once there is a title; what is queued earlier waits for it.
  void StartDispatchWorker();

  // Notifications. Listeners register themselves and leave when they go.
  void RegisterNotifyListener(XNotifyListener* listener);
  void UnregisterNotifyListener(XNotifyListener* listener);
  void BroadcastNotification(uint32_t id, uint32_t data);

  // Modules
  template <typename T>
  object_ref<T> LoadKernelModule() {
    auto module = make_object<T>(runtime_, this);
    AddKernelModule(module);
    return module;
  }
  void AddKernelModule(object_ref<KernelModule> module);
  object_ref<KernelModule> GetKernelModule(std::string_view name);
  bool IsKernelModule(std::string_view name);
  bool RegisterUserModule(object_ref<UserModule> module);
  void UnregisterUserModule(UserModule* module);
  // The executable for an empty name.
  object_ref<XModule> GetModule(std::string_view name, bool user_only = false);
  void OnModuleLoaded(XModule* module);
  void OnModuleUnloaded(XModule* module);

  object_ref<UserModule> GetExecutableModule();
  // From the thread that starts the title, before its main thread runs.
  void SetExecutableModule(object_ref<UserModule> module);
  // The title's main thread, suspended; null when it cannot start.
  object_ref<XThread> PrepareModuleLaunch(object_ref<UserModule> module);
  object_ref<XThread> LaunchModule(object_ref<UserModule> module);

  // Libraries of the game. One that is loaded again stays the same and must be unloaded as often.
  // Entry points run on the calling thread if asked for.
  // The library path is that of the translated code, without extension, from the program's folder.
  void RegisterRecompiledModule(const char* pe_path, const char* guest_path, const char* lib_path);
  std::optional<RecompiledModuleInfo> FindRecompiledModule(std::string_view module_path);
  object_ref<UserModule> LoadUserModule(std::string_view path, bool call_entry = true);
  void UnloadUserModule(object_ref<UserModule> module, bool call_entry = true);

  bool Save(stream::ByteStream* stream);
  bool Restore(stream::ByteStream* stream);

 private:
  struct DeferredCompletion {
    uint32_t overlapped;
    CompletionFunction completion;
    Callback pre_callback;
    Callback post_callback;
  };
  struct TitleTerminateNotification {
    uint32_t routine;
    uint32_t priority;
  };

  KernelState(Runtime* runtime, runtime::FunctionDispatcher* function_dispatcher,
              filesystem::VirtualFileSystem* file_system,
              const std::filesystem::path& content_root);
  void InitGuestGlobals();
  // All that have a host thread but the caller; they are not listed any more.
  std::vector<object_ref<XThread>> TakeGuestThreads(const XThread* caller);

  void StopDispatchWorker();
  void KernelDispatchWorker();
  std::optional<DeferredCompletion> TakeDeferredCompletion();
  void RunDeferredCompletion(const DeferredCompletion& item);

  // These undo what they did when they fail.
  bool LoadTranslatedCode(UserModule& module);
  static bool RegisterTranslatedCode(const UserModule& module, const RecompiledModuleInfo& info,
                                     SharedLibrary& library);
  void RemoveUserModule(UserModule& module);
  void EndPendingLoad(const std::string& path);

  static inline constinit KernelState* shared_kernel_state_ = nullptr;

  Runtime* const runtime_;
  memory::Memory* const memory_;
  runtime::FunctionDispatcher* const function_dispatcher_;
  filesystem::VirtualFileSystem* const file_system_;
  std::unique_ptr<xam::AppManager> app_manager_;
  std::unique_ptr<xam::ContentManager> content_manager_;
  std::unique_ptr<xam::UserProfile> user_profile_;

  util::ObjectTable object_table_;
  std::unordered_map<uint32_t, XThread*> threads_by_id_;
  std::vector<XNotifyListener*> notify_listeners_;
  bool has_sent_startup_notifications_ = false;
  std::unordered_map<uint32_t, GuestFiberRecord> fibers_;
  std::mutex fiber_name_mutex_;
  std::unordered_map<uint32_t, std::string> fiber_names_;

  object_ref<UserModule> executable_module_;
  std::vector<object_ref<KernelModule>> kernel_modules_;
  std::vector<object_ref<UserModule>> user_modules_;
  std::unordered_set<std::string> pending_loads_;  // paths
  std::vector<TitleTerminateNotification> title_terminate_notifications_;
  std::vector<RecompiledModuleInfo> recompiled_modules_;
  // By guest path; null while they load.
  std::unordered_map<std::string, std::unique_ptr<SharedLibrary>> recompiled_libraries_;
  // Of modules that are unloaded. Somebody may still be on the way out of their code.
  std::vector<std::unique_ptr<SharedLibrary>> retired_libraries_;

  uint32_t guest_globals_ = 0;
  std::atomic<bool> dispatch_running_{false};
  object_ref<XHostThread> dispatch_thread_;
  GuestList dpc_list_;
  std::deque<DeferredCompletion> kernel_dispatch_queue_;
  const std::unique_ptr<thread::Event> dispatch_wake_up_;
};

inline KernelState* kernel_state() {
  return KernelState::instance();
}

}  // namespace orvane::system
