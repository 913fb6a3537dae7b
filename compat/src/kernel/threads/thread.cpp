/*
 * Lets threads block on objects, be paused and be ended, all under one dispatcher lock. A waiting
 * thread links a block into each object's list; whoever changes an object walks that list, works
 * out each waiter's outcome on its behalf and collects the finished ones, which are woken after
 * the lock is released. Requests to pause or end are recorded in the target, which meets them in a
 * stoppable wait, while a repeated interruption reaches it in code that makes no calls. A thread
 * has to be attached before it waits, and when it ends it abandons its mutants and releases those
 * who wait for it.
 */
#include "thread.h"

#include <errhandlingapi.h>
#include <fcntl.h>
#include <immintrin.h>
#include <unistd.h>

#include <compat/thread_control.h>

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdio>
#include <memory>
#include <string_view>

#include "kernel/sync/mutant.h"

namespace compat {
namespace {

constinit ShortLock dispatcher_lock;
// Null until the thread is attached, and again once OnEnded has begun.
constinit thread_local Thread* current_thread = nullptr;

// A result of waits that callers never see: the thread leaves by ThreadEnd.
constexpr DWORD kThreadEnds = WAIT_FAILED - 1;
constexpr DWORD kMaximumSuspendCount = 127;
constexpr uint64_t kMillisecond = 1'000'000;
// Short, since code that is mostly in a library of the host is rarely caught outside of it.
constexpr uint64_t kLongestInterval = 4 * kMillisecond;

// A waiter that is woken at once saves a trip through the system.
constexpr int kSpinsBeforeSleep = 50;

// Whether the thread sleeps in the system just now.
bool IsBlocked(DWORD thread) {
  char path[64], text[512];
  std::snprintf(path, sizeof path, "/proc/self/task/%u/stat", thread);
  const int file = open(path, O_RDONLY | O_CLOEXEC);
  if (file < 0) return true;  // gone
  const ssize_t size = read(file, text, sizeof text);
  close(file);
  const std::string_view stat(text, static_cast<size_t>(std::max<ssize_t>(size, 0)));
  const size_t name_end = stat.rfind(')');  // the state follows after a blank
  // The name may hold blanks and parentheses itself, so the last one counts: in "7 (a) b) S 1" the
  // state is S. If nothing was read, name_end is npos and size() - 2 wraps to npos - 1, so the
  // comparison fails and the thread counts as running.
  return name_end < stat.size() - 2 && stat[name_end + 2] != 'R';
}

struct EndNotifier {
  ~EndNotifier() {
    if (current_thread) current_thread->OnEnded();
  }
};

}  // namespace

Locked::Locked() {
  dispatcher_lock.lock();
}

// Waking comes after the unlock, so that a woken thread does not run straight into a lock that is
// still held.
Locked::~Locked() {
  Thread* thread = woken_;
  dispatcher_lock.unlock();
  while (thread) {
    Thread* next = thread->next_woken_;
    thread->Wake();  // it may be gone after this
    thread = next;
  }
}

// One link for each thread is enough: EndWait clears wait_ before it calls this, and the thread
// cannot begin another wait until Wake has stored kWoken.
void Locked::WakeAfterwards(Thread& thread) {
  thread.next_woken_ = woken_;
  woken_ = &thread;
}

// To be called when the object may have become signalled. Waiters are served in the order they
// came, until the object is no longer signalled for the next one, as when the first has taken it.
void Waitable::EndWaits(Locked& lock) {
  for (WaitBlock* block = waiters_.front(); block;) {
    Thread& thread = *block->thread;
    if (!IsSignaledFor(thread)) return;
    // Ending its wait takes all of the thread's blocks away, which lie side by side.
    do block = waiters_.Next(*block);
    while (block && block->thread == &thread);
    // The wait may go on after this, for instance when it is for all of several objects and
    // another is missing. Its blocks then stay linked and the walk passes over them.
    thread.EndWait(lock);
  }
}

Thread& Thread::Current() {
  if (!current_thread) [[unlikely]] {
    auto adopted = std::make_shared<Thread>();
    // The local pointer goes at the end of this block. The object lives on through self_, a
    // reference to itself that OnEnded takes back.
    adopted->Attach(adopted);
  }
  return *current_thread;
}

void Thread::Attach(std::shared_ptr<Thread> self) {
  // Made before the thread's other thread-local objects, it goes after them.
  thread_local EndNotifier end_notifier;
  current_thread = this;
  self_ = std::move(self);
  {
    // A thread can be suspended or told to end before it is attached, so the flag starts from the
    // present requests. Under the lock no change can slip in between.
    Locked lock;
    stop_requested_ = &stop_requested;
    stop_requested_->store(HasRequest(), std::memory_order_relaxed);
  }
  // Published last. Whoever AwaitStart lets go, once the id is not 0, finds the thread attached.
  id_.store(static_cast<DWORD>(gettid()), std::memory_order_release);
  id_.notify_all();
}

void Thread::SetName(std::string_view name) {
  Locked lock;
  name_[name.copy(name_.data(), name_.size() - 1)] = '\0';
}

const char* Thread::CurrentName() {
  return current_thread && current_thread->name_[0] ? current_thread->name_.data() : nullptr;
}

void Thread::OnEnded() {
  current_thread = nullptr;
  // Perhaps the last reference to this object. It is declared before the lock below, so it goes
  // only after that lock has been released and its waiters woken.
  const std::shared_ptr<Thread> self = std::move(self_);
  List<ProcedureCall> unused;
  {
    Locked lock;
    takes_calls_ = false;
    while (ProcedureCall* call = calls_.PopFront()) {
      if (call->owned_by_queue) unused.PushBack(*call);
    }
  }
  while (ProcedureCall* call = unused.PopFront()) delete call;

  Locked lock;
  // Set before EndWaits, which asks IsSignaledFor and would otherwise release nobody.
  state_ = State::kEnded;
  stop_requested_ = nullptr;
  interrupter_.Clear(lock);
  while (Mutant* mutant = owned_.front()) mutant->Abandon(lock);
  EndWaits(lock);
  standstill_.EndWaits(lock);
}

void Thread::OnRoutineLeft(DWORD exit_code) {
  Locked lock;
  // A code given to End wins over the routine's own: after End(5), a routine that leaves with 1
  // still gives 5.
  if (!is_to_end_) exit_code_ = exit_code;
  state_ = State::kLeaving;
  is_to_end_ = false;
  // With both requests cleared, OnRequestChanged lowers the flag and lets go whoever is waiting
  // for a standstill.
  suspend_count_ = 0;
  OnRequestChanged(lock);
}

// Waiting.

DWORD Thread::Wait(std::span<Waitable* const> objects, const WaitOptions& options) {
  // Raw bytes, so that only the blocks in use are constructed. The caller may pass at most
  // MAXIMUM_WAIT_OBJECTS objects.
  alignas(WaitBlock) std::byte storage[MAXIMUM_WAIT_OBJECTS * sizeof(WaitBlock)];
  auto* const blocks = reinterpret_cast<WaitBlock*>(storage);
  for (size_t i = 0; i < objects.size(); ++i) {
    std::construct_at(blocks + i, WaitBlock{{}, objects[i], this});
  }
  // A poll is due from the start, so Outcome has an answer for it in any case and it does not
  // sleep, not even in a suspended thread.
  const bool is_poll = options.deadline == kAlreadyDue;
  PendingWait wait{.blocks = {blocks, objects.size()},
                   .which = options.which,
                   .alertable = options.alertable,
                   .is_stoppable = !is_poll && MayStopHere(),
                   .is_due = is_poll,
                   .result = WAIT_FAILED};
  bool must_sleep = false;
  {
    Locked lock;
    // Done under the same lock as the start of the wait, so no other thread can act between the
    // signal and the wait.
    if (options.signal_first) {
      const DWORD error = options.signal_first->Signal(lock);
      if (error != ERROR_SUCCESS) {
        SetLastError(error);
        return WAIT_FAILED;
      }
    }
    if (const std::optional<DWORD> outcome = Outcome(wait)) {
      wait.result = *outcome;
    } else {
      must_sleep = true;
      wait_ = &wait;
      host_sleep_ = options.host_sleep;
      signal_.store(kWaiting, std::memory_order_relaxed);
      for (WaitBlock& block : wait.blocks) block.object->waiters_.PushBack(block);
      // By entering a stoppable wait a suspended thread comes to a standstill, which others may be
      // waiting for.
      if (suspend_count_ > 0) standstill_.EndWaits(lock);
    }
  }
  if (must_sleep) Sleep(wait, options.deadline);
  if (wait.result == kThreadEnds) throw ThreadEnd{};
  if (wait.result == WAIT_IO_COMPLETION) RunCalls();
  return wait.result;
}

// What ends the wait now, if anything does. Objects come before procedure calls, and both before
// the deadline.
std::optional<DWORD> Thread::Outcome(PendingWait& wait) {
  if (wait.is_stoppable) {
    // Checked before the suspension, so that a suspended thread can be ended without being
    // resumed.
    if (is_to_end_) return kThreadEnds;
    // Nothing is taken while suspended: a signalled event stays signalled for others, and even a
    // passed deadline is reported only after the last Resume.
    if (suspend_count_ > 0) return std::nullopt;
  }
  if (const std::optional<DWORD> taken = TakeObjects(wait)) return taken;
  if (wait.alertable && !calls_.empty()) return WAIT_IO_COMPLETION;
  if (wait.is_due) return WAIT_TIMEOUT;
  return std::nullopt;
}

std::optional<DWORD> Thread::TakeObjects(PendingWait& wait) {
  const auto is_signaled = [this](const WaitBlock& block) {
    return block.object->IsSignaledFor(*this);
  };
  // Either all objects are taken or none, hence the check of each before the first Take. With no
  // objects at all this succeeds at once, which StopHere relies on; a wait for any of none can end
  // only by other means.
  if (wait.which == WaitFor::kAll) {
    if (!std::all_of(wait.blocks.begin(), wait.blocks.end(), is_signaled)) return std::nullopt;
    bool is_abandoned = false;
    for (WaitBlock& block : wait.blocks) is_abandoned |= block.object->Take(*this);
    return is_abandoned ? WAIT_ABANDONED_0 : WAIT_OBJECT_0;
  }
  const auto first = std::find_if(wait.blocks.begin(), wait.blocks.end(), is_signaled);
  if (first == wait.blocks.end()) return std::nullopt;
  const auto index = static_cast<DWORD>(first - wait.blocks.begin());
  // If the third object is the first one signalled, the result is WAIT_OBJECT_0 + 2, or
  // WAIT_ABANDONED_0 + 2 when Take reports it abandoned.
  return (first->object->Take(*this) ? WAIT_ABANDONED_0 : WAIT_OBJECT_0) + index;
}

// Runs on whichever thread holds the lock. The result is stored before the wake-up, because the
// PendingWait lies on the waiter's stack and goes when its Wait returns.
void Thread::EndWait(Locked& lock) {
  if (!wait_) return;
  const std::optional<DWORD> outcome = Outcome(*wait_);
  if (!outcome) return;
  for (WaitBlock& block : wait_->blocks) block.Unlink();
  wait_->result = *outcome;
  wait_ = nullptr;
  lock.WakeAfterwards(*this);
}

void Thread::Sleep(PendingWait& wait, uint64_t deadline) {
  for (int spin = 0; spin < kSpinsBeforeSleep; ++spin) {
    if (signal_.load(std::memory_order_acquire) == kWoken) return;
    _mm_pause();
  }
  const auto changes = [this](uint32_t from, uint32_t to) {
    return signal_.compare_exchange_strong(from, to, std::memory_order_acquire);
  };
  HostSleep* host = host_sleep_;
  // Fails if Wake has stored kWoken since the last look, so a wake-up just before the sleep is not
  // lost.
  if (!changes(kWaiting, host ? kSleepingInHost : kSleeping)) return;
  while (signal_.load(std::memory_order_acquire) != kWoken) {
    if (host ? host->Sleep(deadline) : FutexWait(signal_, kSleeping, deadline)) continue;
    deadline = kNever;
    if (host) changes(kSleepingInHost, kSleeping);  // the news would not let it sleep any more
    host = nullptr;
    Locked lock;
    if (wait_ != &wait) continue;  // ended meanwhile; the signal is on its way
    // If the wait ends here, the lock's destructor calls Wake on this very thread, which stores
    // kWoken and so ends the loop.
    wait.is_due = true;
    EndWait(lock);  // a suspended thread learns of its deadline when it is resumed
  }
}

void Thread::Wake() {
  HostSleep* const host = host_sleep_;  // the thread may be gone in a moment
  // The old value tells where the thread sleeps. With kWaiting it is still spinning and will see
  // the new value by itself.
  const uint32_t state = signal_.exchange(kWoken, std::memory_order_release);
  if (state == kSleeping) FutexWakeOne(&signal_);
  if (state == kSleepingInHost) host->Wake();
}

// Procedure calls.

bool Thread::QueueCall(Locked& lock, ProcedureCall& call) {
  if (!takes_calls_) return false;
  calls_.PushBack(call);
  EndWait(lock);
  return true;
}

void Thread::RunCalls() {
  for (;;) {
    ProcedureCall call;
    ProcedureCall* queued;
    {
      Locked lock;
      queued = calls_.PopFront();
      if (!queued) return;
      // Copied under the lock, since the queued one may be deleted before the routine runs. The
      // routine runs without the lock and may queue more calls, which this loop runs too.
      call = *queued;
    }
    if (call.owned_by_queue) delete queued;
    if (call.routine) {
      call.routine(call.argument);
    } else {
      call.timer_routine(reinterpret_cast<LPVOID>(call.argument), call.time_low, call.time_high);
    }
  }
}

void Thread::AddOwned(Mutant& mutant) {
  owned_.PushBack(mutant);
}

// Pausing and ending.

std::optional<DWORD> Thread::Suspend() {
  Locked lock;
  if (state_ != State::kRunning || suspend_count_ == kMaximumSuspendCount) {
    SetLastError(state_ != State::kRunning ? ERROR_ACCESS_DENIED : ERROR_SIGNAL_REFUSED);
    return std::nullopt;
  }
  const DWORD previous = suspend_count_++;
  OnRequestChanged(lock);
  return previous;
}

DWORD Thread::Resume() {
  Locked lock;
  const DWORD previous = suspend_count_;
  if (previous > 0) --suspend_count_;
  OnRequestChanged(lock);
  return previous;
}

void Thread::End(DWORD exit_code) {
  Locked lock;
  // The first request decides the exit code; later ones change nothing.
  if (state_ != State::kRunning || is_to_end_) return;
  is_to_end_ = true;
  exit_code_ = exit_code;
  OnRequestChanged(lock);
}

void Thread::OnRequestChanged(Locked& lock) {
  if (stop_requested_) stop_requested_->store(HasRequest(), std::memory_order_relaxed);
  EndWait(lock);
  standstill_.EndWaits(lock);
  // The calling thread needs no interruption for its own request; it finds the flag at its next
  // stop point.
  if (this != current_thread && HasRequest() && !StandsStill() && HasStoppableCode()) {
    interrupter_.Start(lock);
  }
}

bool Thread::StandsStill() const {
  // A stoppable wait counts because Outcome does not let it end while the thread is suspended.
  return state_ != State::kRunning || (wait_ && wait_->is_stoppable);
}

void Thread::AwaitStandstill() {
  Waitable* const standstill[] = {&standstill_};
  // A call into the system may last for ever. The thread stops once the host function that made it
  // returns.
  for (int times_blocked = 0; times_blocked < 3;) {
    const uint64_t deadline = MonotonicNow() + 5 * kMillisecond;
    if (compat::Wait(standstill, {.deadline = deadline}) != WAIT_TIMEOUT) return;
    // Three rounds in a row must find it blocked, about 15 ms in all; a single one that finds it
    // running starts the count again.
    times_blocked = IsBlocked(id()) ? times_blocked + 1 : 0;
  }
}

bool Thread::Standstill::IsSignaledFor(const Thread&) const {
  // A count of 0 also signals, so a Resume releases those who still wait for the standstill.
  return thread_.suspend_count_ == 0 || thread_.StandsStill();
}

void Thread::Interrupter::Start(Locked& lock) {
  interval_ = kMillisecond;
  OnDue(lock);
}

void Thread::Interrupter::OnDue(Locked& lock) {
  if (!thread_.HasRequest() || thread_.StandsStill()) return;
  // It may be in host code, where the interruption is lost, and then go on in a loop without calls.
  if (thread_.id() != 0) InterruptThread(thread_.id());
  // The alarm sets itself again until the check above finds nothing left to do. Interruptions come
  // at about 0, 1, 3, 7 and 11 ms after Start, then every 4 ms.
  Set(lock, MonotonicNow() + interval_);
  interval_ = std::min(2 * interval_, kLongestInterval);
}

DWORD Thread::exit_code() const {
  Locked lock;
  return state_ == State::kEnded ? exit_code_ : STILL_ACTIVE;
}

std::shared_ptr<Thread> FindThread(HANDLE handle) {
  return handle == GetCurrentThread() ? Thread::Current().self() : FindObject<Thread>(handle);
}

DWORD Wait(std::span<Waitable* const> objects, const WaitOptions& options) {
  return Thread::Current().Wait(objects, options);
}

}  // namespace compat
