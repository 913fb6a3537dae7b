/*
 * Starts threads on top of pthreads and gives programs the calls that pause, end, rank, name and
 * query them. CreateThread lends ThreadEntry a record on its own stack and waits until the new
 * thread has attached itself. Handles go through FindThread, and a call on an unknown one reports
 * failure. Ending one's own thread unwinds it with a ThreadEnd exception that ThreadEntry catches,
 * while pausing rests on a count that a thread meets in Wait.
 */
#include <compat/thread_control.h>
#include <errhandlingapi.h>
#include <fcntl.h>
#include <linux/capability.h>
#include <pthread.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cfenv>
#include <cstdio>
#include <string_view>

#include "affinity.h"
#include "kernel/process/modules.h"
#include "kernel/text.h"
#include "thread.h"

namespace compat {
namespace {

constexpr size_t kSmallestStack = 1024 * 1024;  // costs address space only
constexpr size_t kSignalStackSize = 1024 * 1024;
constexpr size_t kSignalGuardSize = 1024 * 1024;  // frames may be large and sparse

// The one function that programs look up, since old systems lack it.
const BuiltInModule kernel32("kernel32.dll", {{"SetThreadDescription", &SetThreadDescription}});

// Tells ExitThread whether a ThreadEntry frame lies below that can catch ThreadEnd. Threads
// started in other ways keep false.
constinit thread_local bool has_entry_here = false;

struct StartArguments {
  std::shared_ptr<Thread> thread;
  LPTHREAD_START_ROUTINE routine;
  LPVOID argument;
};

// Fault handlers run on it, and with them the callbacks of devices. A thread for which the host has
// no mapping left runs them on its own stack.
class SignalStack {
 public:
  SignalStack() {
    sigaltstack(nullptr, &earlier_);
    if (mapping_ == MAP_FAILED) return;
    // Stacks grow downwards, so the upper MiB is used and the lower one stays PROT_NONE. A handler
    // that overruns its stack then faults instead of overwriting other memory.
    const stack_t stack{.ss_sp = static_cast<char*>(mapping_) + kSignalGuardSize,
                        .ss_flags = 0,
                        .ss_size = kSignalStackSize};
    if (mprotect(stack.ss_sp, stack.ss_size, PROT_READ | PROT_WRITE) == 0) {
      sigaltstack(&stack, nullptr);
    }
  }
  ~SignalStack() {
    // The order matters: were the mapping removed first, a signal in between would run on memory
    // that is gone.
    sigaltstack(&earlier_, nullptr);
    if (mapping_ != MAP_FAILED) munmap(mapping_, kSignalGuardSize + kSignalStackSize);
  }

 private:
  void* const mapping_ = mmap(nullptr, kSignalGuardSize + kSignalStackSize, PROT_NONE,
                              MAP_PRIVATE | MAP_ANONYMOUS | MAP_STACK, -1, 0);
  stack_t earlier_;
};

void* ThreadEntry(void* data) {
  // The creator's floating-point modes and processors are inherited.
  std::fesetenv(FE_DFL_ENV);
  RunOnAllProcessors();
  const StartArguments start = std::move(*static_cast<StartArguments*>(data));
  has_entry_here = true;
  start.thread->Attach(start.thread);  // from here on the creator's data are gone

  SignalStack signal_stack;
  DWORD exit_code = 0;
  try {
    Wait({}, {.which = WaitFor::kAll});  // holds a thread that was created suspended
    exit_code = start.routine(start.argument);
  } catch (const ThreadEnd&) {
  }
  // After a ThreadEnd exit_code is still 0 here; ExitThread has given the real one to End before
  // throwing.
  start.thread->OnRoutineLeft(exit_code);
  return nullptr;
}

bool MayRaisePriorityAgain() {
  __user_cap_header_struct header{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
  __user_cap_data_struct data[_LINUX_CAPABILITY_U32S_3] = {};
  // CAP_SYS_NICE is bit 23, so it lies in the first of the two 32-bit words. The shift binds
  // tighter than the &.
  if (syscall(SYS_capget, &header, data) == 0 && data[0].effective & 1u << CAP_SYS_NICE) {
    return true;
  }
  // The limit runs against nice: a value n allows nice down to 20 - n. With 20 that is 0, enough
  // to come back to THREAD_PRIORITY_NORMAL.
  constexpr rlim_t kOrdinaryPriority = 20;
  rlimit limit;
  return getrlimit(RLIMIT_NICE, &limit) == 0 && limit.rlim_cur >= kOrdinaryPriority;
}

struct PriorityLevel {
  int level;
  int nice;
};
constexpr PriorityLevel kPriorityLevels[] = {
    {THREAD_PRIORITY_IDLE, 19},           {THREAD_PRIORITY_LOWEST, 10},
    {THREAD_PRIORITY_BELOW_NORMAL, 5},    {THREAD_PRIORITY_NORMAL, 0},
    {THREAD_PRIORITY_ABOVE_NORMAL, -5},   {THREAD_PRIORITY_HIGHEST, -10},
    {THREAD_PRIORITY_TIME_CRITICAL, -15},
};

// The system keeps 15 bytes of a name; no character is cut in two.
std::string_view ShortName(std::string_view name) {
  // The cut falls before byte 15 unless that byte continues a character. With 14 ASCII letters and
  // then a two-byte character, byte 15 is the second half, so length steps back to 14 and the
  // character is dropped whole.
  constexpr size_t kLongest = 15;
  if (name.size() <= kLongest) return name;
  size_t length = kLongest;
  while (length > 0 && (static_cast<uint8_t>(name[length]) & 0xC0) == 0x80) --length;
  return name.substr(0, length);
}

}  // namespace
}  // namespace compat

using namespace compat;

HANDLE CreateThread(SECURITY_ATTRIBUTES*, SIZE_T stack_size, LPTHREAD_START_ROUTINE start,
                    LPVOID argument, DWORD flags, DWORD* thread_id) {
  // A suspended thread starts with a count of 1. It still attaches, since ThreadEntry waits only
  // afterwards, so AwaitStart below does not hang until ResumeThread.
  const auto thread = std::make_shared<Thread>(flags & CREATE_SUSPENDED ? 1 : 0);
  StartArguments arguments{thread, start, argument};

  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  if (stack_size != 0) {
    constexpr size_t kPage = 4096;
    // Rounded up to whole pages: 1,050,000 bytes become 257 pages or 1,052,672 bytes, while 64 KiB
    // are lifted to kSmallestStack. A size of 0 leaves the host's default.
    pthread_attr_setstacksize(&attributes,
                              std::max((stack_size + kPage - 1) / kPage * kPage, kSmallestStack));
  }
  pthread_t unused;
  const int error = pthread_create(&unused, &attributes, ThreadEntry, &arguments);
  pthread_attr_destroy(&attributes);
  if (error != 0) {
    SetLastError(ERROR_NOT_ENOUGH_MEMORY);
    return nullptr;
  }
  // `arguments` lives in this frame, so the frame must last until ThreadEntry has moved everything
  // out, which it does before it attaches.
  thread->AwaitStart();
  if (thread_id) *thread_id = thread->id();
  return OpenHandle(thread);
}

void ExitThread(DWORD exit_code) {
  // Without ThreadEntry below, a ThreadEnd would find no handler of ours and could end the whole
  // process.
  if (!has_entry_here) pthread_exit(nullptr);
  Thread::Current().End(exit_code);
  throw ThreadEnd{};
}

BOOL TerminateThread(HANDLE thread, DWORD exit_code) {
  const auto target = FindThread(thread);
  if (!target) return FALSE;
  if (target.get() == &Thread::Current()) ExitThread(exit_code);
  target->End(exit_code);
  return TRUE;
}

BOOL GetExitCodeThread(HANDLE thread, DWORD* exit_code) {
  const auto target = FindThread(thread);
  if (target) *exit_code = target->exit_code();
  return target != nullptr;
}

DWORD SuspendThread(HANDLE thread) {
  constexpr DWORD kFailed = 0xFFFFFFFF;
  const auto target = FindThread(thread);
  if (!target) return kFailed;
  const std::optional<DWORD> previous = target->Suspend();
  if (!previous) return kFailed;
  if (target.get() == &Thread::Current()) {
    // This empty wait holds the caller itself until it is resumed, so the previous count is
    // returned only then.
    Wait({}, {.which = WaitFor::kAll});
  } else if (MayStopHere()) {
    target->AwaitStandstill();
  }
  return *previous;
}

DWORD ResumeThread(HANDLE thread) {
  const auto target = FindThread(thread);
  return target ? target->Resume() : 0xFFFFFFFF;
}

HANDLE GetCurrentThread() {
  return reinterpret_cast<HANDLE>(intptr_t{-2});
}

DWORD GetThreadId(HANDLE thread) {
  const auto target = FindThread(thread);
  return target ? target->id() : 0;
}

DWORD GetCurrentThreadId() {
  return Thread::Current().id();
}

HANDLE GetCurrentProcess() {
  return reinterpret_cast<HANDLE>(intptr_t{-1});
}

DWORD GetCurrentProcessId() {
  return static_cast<DWORD>(getpid());
}

int GetThreadPriority(HANDLE thread) {
  const auto target = FindThread(thread);
  return target ? target->priority() : THREAD_PRIORITY_ERROR_RETURN;
}

BOOL SetThreadPriority(HANDLE thread, int priority) {
  const auto target = FindThread(thread);
  if (!target) return FALSE;
  const auto* level = std::ranges::find(kPriorityLevels, priority, &PriorityLevel::level);
  if (level == std::end(kPriorityLevels)) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return FALSE;
  }
  // Kept even if the nice value is not applied, so GetThreadPriority gives back what was set.
  target->set_priority(priority);
  // What the system refuses stays as it is. A thread is not lowered for ever.
  static const bool may_raise_again = MayRaisePriorityAgain();
  if (may_raise_again) setpriority(PRIO_PROCESS, target->id(), level->nice);
  return TRUE;
}

DWORD QueueUserAPC(PAPCFUNC routine, HANDLE thread, ULONG_PTR argument) {
  const auto target = FindThread(thread);
  if (!target) return FALSE;
  auto call = std::make_unique<ProcedureCall>();
  call->routine = routine;
  call->argument = argument;
  call->owned_by_queue = true;
  bool is_queued;
  {
    Locked lock;
    is_queued = target->QueueCall(lock, *call);
    // From here on the queue owns the call. If it was not queued, the unique_ptr frees it on
    // return.
    if (is_queued) (void)call.release();
  }
  if (!is_queued) SetLastError(ERROR_GEN_FAILURE);
  return is_queued;
}

HRESULT SetThreadDescription(HANDLE thread, LPCWSTR description) {
  const auto target = FindThread(thread);
  if (!target) return HRESULT_FROM_WIN32(ERROR_INVALID_HANDLE);
  const std::string name = ToUtf8(description);
  target->SetName(name);
  char path[64];
  std::snprintf(path, sizeof path, "/proc/self/task/%u/comm", target->id());
  const int file = open(path, O_WRONLY | O_CLOEXEC);
  if (file < 0) return S_OK;  // the thread has ended
  const std::string_view short_name = ShortName(name);
  const ssize_t written = write(file, short_name.data(), short_name.size());
  close(file);
  return written >= 0 ? S_OK : E_FAIL;
}
