/*
 * Turns processor faults into exceptions that registered handlers can claim. A signal enters
 * through OnSignal, which copies the registers, has Describe build the record and gives both to
 * Dispatch. If a handler claims the exception, the registers it left go back into the signal
 * frame; otherwise the crash is reported and PassOn decides how it ends. RaiseException reaches
 * the same handlers without a signal. Faulting threads read the handler list without a lock, while
 * registration replaces it under one.
 */
#include "faults.h"

#include <compat/crash.h>
#include <errhandlingapi.h>
#include <signal.h>
#include <string.h>
#include <sys/prctl.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "address_space.h"
#include "kernel/threads/thread.h"

namespace compat {
namespace {

// One per call of AddVectoredExceptionHandler, so a function that is added twice has two
// identities and each can be removed by itself.
struct Registration {
  PVECTORED_EXCEPTION_HANDLER handler;
};
using HandlerList = std::vector<const Registration*>;

// Handlers are looked up inside faults, so every change publishes a new list. The old ones stay, as
// a fault may still be reading them; handlers come and go with whole subsystems only.
struct Handlers {
  std::mutex lock;
  // Removed registrations stay here too. Their addresses are the handles given to callers, so no
  // later registration can take the address of an old one, and removing the same handle twice
  // finds nothing.
  std::vector<std::unique_ptr<const Registration>> registrations;
  std::vector<std::unique_ptr<const HandlerList>> lists;
  std::atomic<const HandlerList*> current{nullptr};

  // Call with the lock held. The list is complete and owned before its address is stored, as a
  // fault may read it at that very moment.
  void Publish(HandlerList list) {
    lists.push_back(std::make_unique<const HandlerList>(std::move(list)));
    current = lists.back().get();
  }
};
Handlers& handlers() {
  // Never destroyed, so a fault during the destruction of static objects still finds its handlers.
  static Handlers& instance = *new Handlers;
  return instance;
}

// Runs the handlers in list order and stops at the first that claims the exception. All of them
// get the same record and context, so a later one sees what an earlier one changed.
bool Dispatch(EXCEPTION_RECORD* record, CONTEXT* context) {
  const HandlerList* list = handlers().current;
  if (!list) return false;
  EXCEPTION_POINTERS pointers{record, context};
  return std::ranges::any_of(*list, [&](const Registration* registration) {
    return registration->handler(&pointers) == EXCEPTION_CONTINUE_EXECUTION;
  });
}

struct RegisterPair {
  DWORD64 CONTEXT::*ours;
  int host;
};
constexpr RegisterPair kRegisters[] = {
    {&CONTEXT::Rax, REG_RAX}, {&CONTEXT::Rcx, REG_RCX}, {&CONTEXT::Rdx, REG_RDX},
    {&CONTEXT::Rbx, REG_RBX}, {&CONTEXT::Rsp, REG_RSP}, {&CONTEXT::Rbp, REG_RBP},
    {&CONTEXT::Rsi, REG_RSI}, {&CONTEXT::Rdi, REG_RDI}, {&CONTEXT::R8, REG_R8},
    {&CONTEXT::R9, REG_R9},   {&CONTEXT::R10, REG_R10}, {&CONTEXT::R11, REG_R11},
    {&CONTEXT::R12, REG_R12}, {&CONTEXT::R13, REG_R13}, {&CONTEXT::R14, REG_R14},
    {&CONTEXT::R15, REG_R15}, {&CONTEXT::Rip, REG_RIP},
};

// The floating-point state hangs off a pointer in the host's context, so fpregs must be set before
// this is called.
void LoadContext(const ucontext_t& host, CONTEXT* context) {
  for (const RegisterPair& pair : kRegisters) {
    context->*pair.ours = static_cast<DWORD64>(host.uc_mcontext.gregs[pair.host]);
  }
  context->EFlags = static_cast<DWORD>(host.uc_mcontext.gregs[REG_EFL]);
  context->MxCsr = host.uc_mcontext.fpregs->mxcsr;
  static_assert(sizeof context->Xmm == sizeof host.uc_mcontext.fpregs->_xmm);
  memcpy(context->Xmm, host.uc_mcontext.fpregs->_xmm, sizeof context->Xmm);
}

// The counterpart of LoadContext. The kernel reloads the thread from this frame when the signal
// handler returns, and that is when the changes take effect.
void StoreContext(const CONTEXT& context, ucontext_t* host) {
  for (const RegisterPair& pair : kRegisters) {
    host->uc_mcontext.gregs[pair.host] = static_cast<greg_t>(context.*pair.ours);
  }
  host->uc_mcontext.gregs[REG_EFL] = context.EFlags;
  host->uc_mcontext.fpregs->mxcsr = context.MxCsr;
  memcpy(host->uc_mcontext.fpregs->_xmm, context.Xmm, sizeof context.Xmm);
}

struct MemoryAccess {
  ULONG_PTR operation;  // 0 read, 1 write, 8 execute
  ULONG_PTR address;
};

MemoryAccess AccessOf(const siginfo_t& info, const ucontext_t& host) {
  // An address that is not canonical is not reported; it must not look like the null page.
  if (info.si_code == SI_KERNEL) return {0, ~ULONG_PTR{0}};
  constexpr greg_t kWrite = 1 << 1, kInstruction = 1 << 4;
  // The page-fault error code of the processor. With 0x15 the instruction bit is set and the
  // operation is 8; with 0x7 only the write bit is, which gives 1. The instruction bit is tested
  // first.
  const greg_t error = host.uc_mcontext.gregs[REG_ERR];
  const auto address = reinterpret_cast<ULONG_PTR>(info.si_addr);
  return {error & kInstruction ? 8u : error & kWrite ? 1u : 0u, address};
}

// A thread that ran out of stack touches the end of it, which lies about where its stack pointer
// points.
bool IsStackOverflow(ULONG_PTR address, const ucontext_t& host) {
  constexpr ULONG_PTR kReach = 64 * 1024;
  const auto stack = static_cast<ULONG_PTR>(host.uc_mcontext.gregs[REG_RSP]);
  // With the stack pointer at 0x100000, addresses from 0xFF000 up to 0x10FFFF count as near. The
  // all-ones address of AccessOf wraps around to a small number in the sum and so does not pass
  // for a stack.
  const bool near = address + kPageSize >= stack && address < stack + kReach;
  return near && !AddressSpace::Get().Contains(address);  // our memory may lie beside a stack
}

// The exception that the signal stands for. False for signals that somebody sent and for faults
// that have no name here.
bool Describe(int signal, const siginfo_t& info, const ucontext_t& host, EXCEPTION_RECORD* record) {
  // Codes above zero come from the kernel; kill, raise and the like give zero or less.
  if (info.si_code <= 0) return false;
  record->ExceptionAddress = reinterpret_cast<void*>(host.uc_mcontext.gregs[REG_RIP]);
  const auto with_access = [&](DWORD code) {
    const MemoryAccess access = AccessOf(info, host);
    record->ExceptionCode = code;
    record->NumberParameters = 2;
    record->ExceptionInformation[0] = access.operation;
    record->ExceptionInformation[1] = access.address;
    return true;
  };
  switch (signal) {
    case SIGSEGV: {
      const ULONG_PTR address = AccessOf(info, host).address;
      // Asked before anything else, since touching a guard page also arrives as a plain SIGSEGV.
      // The test GuardPagesWarnOnce relies on the guard being gone afterwards.
      if (AddressSpace::Get().TriggerGuard(address)) return with_access(EXCEPTION_GUARD_PAGE);
      return with_access(IsStackOverflow(address, host) ? EXCEPTION_STACK_OVERFLOW
                                                        : EXCEPTION_ACCESS_VIOLATION);
    }
    case SIGBUS: {
      constexpr ULONG_PTR kEndOfFile = 0xC0000011;  // why the page could not be brought in
      with_access(EXCEPTION_IN_PAGE_ERROR);
      record->NumberParameters = 3;
      record->ExceptionInformation[2] = kEndOfFile;
      return true;
    }
    case SIGILL:
      record->ExceptionCode = EXCEPTION_ILLEGAL_INSTRUCTION;
      return true;
    case SIGFPE:
      // Other arithmetic faults get no record, so handlers do not see them and PassOn deals with
      // them directly.
      if (info.si_code != FPE_INTDIV && info.si_code != FPE_FLTDIV) return false;
      record->ExceptionCode =
          info.si_code == FPE_INTDIV ? EXCEPTION_INT_DIVIDE_BY_ZERO : EXCEPTION_FLT_DIVIDE_BY_ZERO;
      return true;
    default:
      return false;
  }
}

constexpr int kSignals[] = {SIGSEGV, SIGBUS, SIGILL, SIGFPE};
// Indexed by signal number and filled in by InstallFaultHandler; PassOn reads it.
struct sigaction earlier_actions[NSIG];

void SetDefaultAction(int signal) {
  struct sigaction action = {};
  action.sa_handler = SIG_DFL;
  sigaction(signal, &action, nullptr);
}

// The default action comes first, or raise would lead back into OnSignal. The signal is unblocked
// because a blocked one would only stay pending; abort is there in case raise returns after all.
[[noreturn]] void EndProcess(int signal) {
  SetDefaultAction(signal);
  sigset_t set;
  sigemptyset(&set);
  sigaddset(&set, signal);
  pthread_sigmask(SIG_UNBLOCK, &set, nullptr);
  raise(signal);
  abort();
}

const char* DeedOf(const EXCEPTION_RECORD& record) {
  if (record.ExceptionCode == EXCEPTION_STACK_OVERFLOW) return "a stack overflow at";
  if (record.NumberParameters < 2) return "a faulty instruction at";
  const ULONG_PTR operation = record.ExceptionInformation[0];
  return operation == 0 ? "a read of" : operation == 1 ? "a write to" : "an attempt to execute";
}

constinit std::atomic<CrashReporter> crash_reporter{nullptr};
// Per thread, so a crash in one thread's reporter does not silence a crash in another.
constinit thread_local bool is_reporting = false;  // and may crash again over it

// In the place of the platform's crash dialog.
void ReportUnclaimed(const EXCEPTION_RECORD& record) {
  char system_name[16] = "";
  prctl(PR_GET_NAME, system_name);
  const char* const given_name = Thread::CurrentName();
  char line[192];
  const int length = snprintf(
      line, sizeof line, "The program has crashed: %s address %p in thread \"%s\".\n",
      DeedOf(record),
      record.NumberParameters >= 2 ? reinterpret_cast<void*>(record.ExceptionInformation[1])
                                   : record.ExceptionAddress,
      given_name ? given_name : system_name);
  // snprintf returns the length that the whole text would have had. For 250 characters that gives
  // min(250, 191) = 191, which is what the buffer really holds.
  const size_t size = std::min(static_cast<size_t>(length), sizeof line - 1);
  [[maybe_unused]] const ssize_t written = write(STDERR_FILENO, line, size);

  const CrashReporter reporter = crash_reporter;
  // A reporter that faults comes back here through a nested signal. The second crash still gets
  // its line above, but the reporter is not called again, which would go on without end.
  if (!reporter || std::exchange(is_reporting, true)) return;
  // The size is one less to leave out the newline.
  reporter({line, size - 1}, record);
  is_reporting = false;
}

// A fault that repeats itself is left to do so with the default action: whoever looks at the dump
// then finds the thread where it was.
void PassOn(int signal, siginfo_t* info, ucontext_t* host, bool repeats) {
  const struct sigaction& earlier = earlier_actions[signal];
  if (earlier.sa_flags & SA_SIGINFO) {
    earlier.sa_sigaction(signal, info, host);
  } else if (earlier.sa_handler != SIG_DFL && earlier.sa_handler != SIG_IGN) {
    earlier.sa_handler(signal);
  } else {
    SetDefaultAction(signal);
    // A fault that repeats kills the thread's process as soon as the instruction runs again. A
    // sent signal or a lifted guard page would not come back, so the process has to be ended here.
    if (!repeats) EndProcess(signal);
  }
}

void OnSignal(int signal, siginfo_t* info, void* raw_host) {
  // The interrupted code may be about to read errno, and handlers make calls that can change it.
  const int saved_errno = errno;
  auto* host = static_cast<ucontext_t*>(raw_host);
  EXCEPTION_RECORD record = {};
  CONTEXT context;
  LoadContext(*host, &context);
  const bool is_fault = Describe(signal, *info, *host, &record);
  if (is_fault && Dispatch(&record, &context)) {
    StoreContext(context, host);
  } else {
    if (is_fault) ReportUnclaimed(record);
    const bool was_sent = info->si_code <= 0;
    PassOn(signal, info, host, !was_sent && record.ExceptionCode != EXCEPTION_GUARD_PAGE);
  }
  errno = saved_errno;
}

// The signal that ends the process when nobody claims the exception.
int SignalOf(DWORD code) {
  switch (code) {
    case EXCEPTION_ACCESS_VIOLATION:
    case EXCEPTION_STACK_OVERFLOW:
      return SIGSEGV;
    case EXCEPTION_IN_PAGE_ERROR:
      return SIGBUS;
    case EXCEPTION_ILLEGAL_INSTRUCTION:
      return SIGILL;
    case EXCEPTION_INT_DIVIDE_BY_ZERO:
    case EXCEPTION_FLT_DIVIDE_BY_ZERO:
      return SIGFPE;
    default:
      return SIGABRT;
  }
}

}  // namespace

void SetCrashReporter(CrashReporter reporter) {
  crash_reporter = reporter;
}

void InstallFaultHandler() {
  static const bool installed = [] {
    AddressSpace::Get();  // must exist before the first fault
    struct sigaction action = {};
    action.sa_sigaction = OnSignal;
    // Handlers may fault themselves; a thread out of stack has its alternate one.
    action.sa_flags = SA_SIGINFO | SA_NODEFER | SA_ONSTACK;
    // Each earlier action is saved by the same call that replaces it.
    for (int signal : kSignals) sigaction(signal, &action, &earlier_actions[signal]);
    return true;
  }();
  (void)installed;
}

}  // namespace compat

PVOID AddVectoredExceptionHandler(ULONG first, PVECTORED_EXCEPTION_HANDLER handler) {
  using namespace compat;
  InstallFaultHandler();
  Handlers& all = handlers();
  std::lock_guard guard(all.lock);
  all.registrations.push_back(std::make_unique<const Registration>(Registration{handler}));
  const Registration* const added = all.registrations.back().get();
  // Works on a copy, as faults may be reading the published list. Before the first registration
  // there is none to copy.
  HandlerList list = all.current ? *all.current : HandlerList();
  list.insert(first ? list.begin() : list.end(), added);
  all.Publish(std::move(list));
  return const_cast<Registration*>(added);
}

ULONG RemoveVectoredExceptionHandler(PVOID registration) {
  using namespace compat;
  Handlers& all = handlers();
  std::lock_guard guard(all.lock);
  HandlerList list = all.current ? *all.current : HandlerList();
  // Unknown, null and already removed handles match nothing, and no new list is published for
  // them.
  if (std::erase(list, registration) == 0) return 0;
  all.Publish(std::move(list));
  return 1;
}

void RaiseException(DWORD code, DWORD flags, DWORD argument_count, const ULONG_PTR* arguments) {
  using namespace compat;
  ucontext_t host = {};
  getcontext(&host);
  CONTEXT context;
  LoadContext(host, &context);
  EXCEPTION_RECORD record = {};
  record.ExceptionCode = code;
  record.ExceptionFlags = flags & EXCEPTION_NONCONTINUABLE;
  record.ExceptionAddress = __builtin_return_address(0);
  if (arguments) {
    // Longer argument lists are cut to what the record has room for; without arguments the count
    // stays 0.
    record.NumberParameters = std::min(argument_count, EXCEPTION_MAXIMUM_PARAMETERS);
    std::copy_n(arguments, record.NumberParameters, record.ExceptionInformation);
  }
  const bool handled = Dispatch(&record, &context);
  // A noncontinuable exception ends the process even when a handler claimed it. Codes that
  // SignalOf does not know, such as 0xE0000001, end it with SIGABRT.
  if (!handled || record.ExceptionFlags & EXCEPTION_NONCONTINUABLE) EndProcess(SignalOf(code));
}
