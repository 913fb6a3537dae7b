// The threads that the kernel knows, and the end of them all.
#include <orvane/core/log.h>
#include <orvane/platform/clock.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <mutex>
#include <vector>

namespace orvane::system {

// Keeps a table from thread ids to threads and uses it to end every guest thread of a title. The
// table holds plain pointers under the global critical mutex, so a lookup has to take a reference
// before it lets go of that mutex. For the end of a title, threads are moved out of the table,
// asked to end and polled until they have ended or patience runs out.
void KernelState::RegisterThread(XThread* thread) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  threads_by_id_[thread->thread_id()] = thread;
}

void KernelState::UnregisterThread(XThread* thread) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const auto known = threads_by_id_.find(thread->thread_id());
  // The id may have been registered again for another thread, which replaces the entry. That newer
  // entry has to survive the removal of the older thread.
  if (known != threads_by_id_.end() && known->second == thread) threads_by_id_.erase(known);
}

object_ref<XThread> KernelState::GetThreadById(uint32_t thread_id) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const auto thread = threads_by_id_.find(thread_id);
  // A thread stays listed until its destructor has begun.
  if (thread == threads_by_id_.end() || !thread->second->RetainIfAlive()) return {};
  return object_ref<XThread>(thread->second);
}

void KernelState::OnThreadExecute(XThread*) {}
void KernelState::OnThreadExit(XThread*) {}

std::vector<object_ref<XThread>> KernelState::TakeGuestThreads(const XThread* caller) {
  std::vector<object_ref<XThread>> threads;
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  // An entry goes even if its thread can no longer be retained, as its destructor has begun.
  // Threads without a host thread stay listed and may be taken in a later round.
  std::erase_if(threads_by_id_, [&](const auto& entry) {
    XThread* const thread = entry.second;
    if (thread == caller || !thread->is_guest_thread() || !thread->host_thread()) return false;
    if (thread->RetainIfAlive()) threads.emplace_back(thread);
    return true;
  });
  return threads;
}

void KernelState::TerminateTitle(uint32_t patience_milliseconds) {
  constexpr uint64_t kPause = 1000;

  log::Debug(log::sys_category(), "KernelState::TerminateTitle");
  XThread* const caller = XThread::GetCurrentThread();
  const bool is_guest_thread = caller && caller->is_guest_thread();
  const uint64_t give_up_at = Clock::QueryHostUptimeMillis() + patience_milliseconds;
  std::vector<object_ref<XThread>> threads;
  for (;;) {
    // On their way out of the kernel, threads may still start others.
    for (auto& thread : TakeGuestThreads(caller)) {
      thread->AskToEnd(0);
      threads.push_back(std::move(thread));
    }
    const auto has_ended = [](const object_ref<XThread>& thread) {
      // A timeout of zero only polls, so one stubborn thread can't hold up the look at the others.
      constexpr int64_t kNow = 0;
      return thread->Wait(0, 0, 0, &kNow) != X_STATUS_TIMEOUT;
    };
    // The bool counts as a number: one guest thread may be left if that is the caller, otherwise
    // none.
    if (XThread::CountGuestThreads() <= is_guest_thread && std::ranges::all_of(threads, has_ended))
      break;
    if (Clock::QueryHostUptimeMillis() > give_up_at) {
      for (const auto& thread : threads) {
        if (!thread->is_running()) continue;
        log::Error(log::sys_category(), "Thread '{}' does not end", thread->thread_name());
      }
      break;
    }
    thread::Sleep(kPause);
  }
  // The caller's own end below doesn't return here, so the references must go first.
  threads.clear();
  if (is_guest_thread) {
    // TakeGuestThreads left the caller in the table, so it is removed here.
    UnregisterThread(caller);
    caller->Terminate(0);
  }
}

}  // namespace orvane::system
