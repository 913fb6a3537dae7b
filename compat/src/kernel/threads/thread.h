// A thread as the dispatcher sees it: what it waits for, its queued procedure calls, the mutants it
// owns, and the requests to pause or end it. Every thread that waits has one; those that
// CreateThread did not make get theirs at the first wait.
//
// Members are guarded by the dispatcher's lock unless said otherwise.
#pragma once

#include <processthreadsapi.h>
#include <synchapi.h>

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "kernel/sync/alarm.h"
#include "kernel/sync/waitable.h"

namespace compat {

class Mutant;

// Runs on its thread in an alertable wait. Either kind of routine.
struct ProcedureCall : ListLink {
  PAPCFUNC routine = nullptr;
  PTIMERAPCROUTINE timer_routine = nullptr;
  ULONG_PTR argument = 0;
  DWORD time_low = 0;
  DWORD time_high = 0;
  bool owned_by_queue = false;  // freed when taken out
};

// Unwinds a thread that ends. Only the thread's entry catches it.
struct ThreadEnd {};

class Thread final : public Waitable {
 public:
  explicit Thread(DWORD suspend_count = 0) : suspend_count_(suspend_count) {}

  static Thread& Current();
  // Makes this the calling thread's, until it ends. Not with the lock held.
  void Attach(std::shared_ptr<Thread> self);
  // Called by the thread when nothing of it will run any more.
  void OnEnded();

  // Fixed once the thread runs; may be read without the lock.
  DWORD id() const { return id_.load(std::memory_order_acquire); }
  void AwaitStart() const { id_.wait(0, std::memory_order_acquire); }

  // Blocks the calling thread, whose object this is.
  DWORD Wait(std::span<Waitable* const> objects, const WaitOptions& options);

  // False when the thread takes no calls any more.
  bool QueueCall(Locked& lock, ProcedureCall& call);
  void AddOwned(Mutant& mutant);  // until it is unlinked

  // Requests from any thread. They are met where the thread owns nothing of the host.
  std::optional<DWORD>
  Suspend();  // the previous count; nothing, with the last error set, on failure
  DWORD Resume();
  void End(DWORD exit_code);
  // Returns when the thread stands still or is blocked in the system, or need not stop any more.
  void AwaitStandstill();

  // Its routine is left: from now on it ends by itself and no request is met.
  void OnRoutineLeft(DWORD exit_code);

  DWORD exit_code() const;  // STILL_ACTIVE until it has ended
  int priority() const { return priority_.load(std::memory_order_relaxed); }
  void set_priority(int priority) { priority_.store(priority, std::memory_order_relaxed); }
  // Longer than the system keeps it.
  void SetName(std::string_view name);
  // For the report of a crash: takes no lock. Null when the calling thread has been given none.
  static const char* CurrentName();
  // For the thread itself only.
  const std::shared_ptr<Thread>& self() const { return self_; }

  bool IsSignaledFor(const Thread&) const override { return state_ == State::kEnded; }

 private:
  friend class Locked;

  struct PendingWait {
    std::span<WaitBlock> blocks;
    WaitFor which;
    bool alertable;
    bool is_stoppable;  // the thread may be paused and ended in it
    bool is_due;        // its deadline has passed
    DWORD result;
  };

  // Signalled while the thread cannot run on before it is resumed.
  class Standstill final : public Waitable {
   public:
    explicit Standstill(const Thread& thread) : thread_(thread) {}
    bool IsSignaledFor(const Thread&) const override;
    using Waitable::EndWaits;

   private:
    const Thread& thread_;
  };

  // Interrupts the thread until it has met the requests.
  class Interrupter final : public Alarm {
   public:
    explicit Interrupter(const Thread& thread) : thread_(thread) {}
    void Start(Locked& lock);

   private:
    void OnDue(Locked& lock) override;

    const Thread& thread_;
    uint64_t interval_ = 0;
  };

  friend class Waitable;

  std::optional<DWORD> Outcome(PendingWait& wait);
  std::optional<DWORD> TakeObjects(PendingWait& wait);
  void EndWait(Locked& lock);  // if it can end now
  void Sleep(PendingWait& wait, uint64_t deadline);
  void Wake();
  void RunCalls();
  bool HasRequest() const { return is_to_end_ || suspend_count_ > 0; }
  bool StandsStill() const;
  void OnRequestChanged(Locked& lock);

  std::atomic<DWORD> id_{0};

  // The one word the thread sleeps on, unless its wait has another place for that.
  enum : uint32_t { kWaiting, kSleeping, kSleepingInHost, kWoken };
  std::atomic<uint32_t> signal_{kWoken};
  HostSleep* host_sleep_ = nullptr;
  Thread* next_woken_ = nullptr;

  PendingWait* wait_ = nullptr;
  List<ProcedureCall> calls_;
  List<Mutant> owned_;

  enum class State { kRunning, kLeaving, kEnded };
  State state_ = State::kRunning;
  bool takes_calls_ = true;
  DWORD suspend_count_;
  bool is_to_end_ = false;
  DWORD exit_code_ = 0;
  std::atomic<bool>* stop_requested_ = nullptr;  // the thread's own copy of HasRequest
  Standstill standstill_{*this};
  Interrupter interrupter_{*this};

  std::atomic<int> priority_{THREAD_PRIORITY_NORMAL};
  std::array<char, 64> name_{};   // its last byte stays zero
  std::shared_ptr<Thread> self_;  // while it runs
};

// Whether the calling thread may be paused or ended where it is.
bool MayStopHere();
// Whether threads run code that makes no calls and must be interrupted to stop.
bool HasStoppableCode();
void InterruptThread(DWORD id);

// As FindObject, with the pseudo-handle understood.
std::shared_ptr<Thread> FindThread(HANDLE handle);

}  // namespace compat
