// The dispatcher: every object a thread can wait for, and every wait, under one short lock. That
// makes waits for all objects, signalling and waiting in one step, and pulses exact.
//
// A new kind of waitable object derives from Waitable, keeps its state under `Locked` and calls
// EndWaits when it may have become signalled.
#pragma once

#include <minwindef.h>
#include <winerror.h>

#include <span>

#include "futex.h"
#include "intrusive_list.h"
#include "kernel/handles.h"

namespace compat {

class Thread;
class Waitable;

// Holds the dispatcher's lock while it lives. Functions that take one need the lock held. Under it
// nothing is allocated or freed, no reference to an object is dropped and nothing foreign is
// called.
class Locked {
 public:
  Locked();
  ~Locked();  // threads whose waits ended run only now, when the lock is free
  Locked(const Locked&) = delete;
  Locked& operator=(const Locked&) = delete;

  void WakeAfterwards(Thread& thread);

 private:
  Thread* woken_ = nullptr;
};

// One object of one wait.
struct WaitBlock : ListLink {
  Waitable* object;
  Thread* thread;
};

class Waitable : public KernelObject {
 public:
  virtual bool IsSignaledFor(const Thread& waiter) const = 0;
  // A wait ends with this object and takes its share: the signal, a count, ownership. True when the
  // object's last owner had ended without giving it back.
  virtual bool Take(Thread&) { return false; }
  // What SignalObjectAndWait does to the object. Returns an error code.
  virtual DWORD Signal(Locked&) { return ERROR_INVALID_HANDLE; }

 protected:
  // Ends the waits that can end now, the oldest first.
  void EndWaits(Locked& lock);

 private:
  friend class Thread;
  List<WaitBlock> waiters_;
};

enum class WaitFor { kAny, kAll };

// A place to sleep for waits that news from the host, as from sockets, may end as well.
class HostSleep {
 public:
  // Until Wake; false at the deadline and when there is news. May return true early.
  virtual bool Sleep(uint64_t deadline) = 0;
  // From another thread. The wait may be over by now, and the next one have begun.
  virtual void Wake() = 0;

 protected:
  ~HostSleep() = default;
};

struct WaitOptions {
  uint64_t deadline = kNever;
  WaitFor which = WaitFor::kAny;
  bool alertable = false;
  Waitable* signal_first = nullptr;
  HostSleep* host_sleep = nullptr;  // its news end the wait as the deadline does
};

// Waits on the calling thread and returns what WaitForMultipleObjectsEx does. The caller keeps the
// objects alive. Without objects, waiting for any lasts until the deadline and waiting for all ends
// at once. A thread that is to end or pause does so here unless the deadline is kAlreadyDue: the
// private exception of thread_control.h may pass through the caller.
DWORD Wait(std::span<Waitable* const> objects, const WaitOptions& options);

uint64_t DeadlineAfter(DWORD milliseconds);

// The object behind the handle, with the calling thread's pseudo-handle understood. Else nothing,
// with the last error set.
std::shared_ptr<Waitable> FindWaitable(HANDLE handle);

}  // namespace compat
