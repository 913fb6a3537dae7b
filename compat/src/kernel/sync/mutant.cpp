/*
 * Implements a mutex that its owner may take repeatedly, and its handle calls. Take links it into
 * the owner's list; the last release, or Abandon, unlinks it and lets waiters have it.
 */
#include "mutant.h"

#include <errhandlingapi.h>

#include <utility>

namespace compat {

Mutant::Mutant(Thread* owner) {
  if (!owner) return;
  Locked lock;
  Take(*owner);
}

Mutant::~Mutant() {
  Locked lock;
  if (is_linked()) Unlink();
}

bool Mutant::Take(Thread& thread) {
  if (recursion_++ == 0) {
    owner_ = &thread;
    thread.AddOwned(*this);
  }
  // Just the first to take it after Abandon is told, as the mark is cleared here.
  return std::exchange(is_abandoned_, false);
}

DWORD Mutant::Signal(Locked& lock) {
  // A free mutex has no owner and is refused as well, which keeps the count from falling below 0.
  if (owner_ != &Thread::Current()) return ERROR_NOT_OWNER;
  if (--recursion_ == 0) {
    owner_ = nullptr;
    Unlink();
    EndWaits(lock);
  }
  return ERROR_SUCCESS;
}

void Mutant::Abandon(Locked& lock) {
  owner_ = nullptr;
  recursion_ = 0;
  is_abandoned_ = true;
  Unlink();
  EndWaits(lock);
}

DWORD Mutant::Release() {
  Thread::Current();  // made outside the lock
  Locked lock;
  return Signal(lock);
}

}  // namespace compat

using namespace compat;

HANDLE CreateMutexA(SECURITY_ATTRIBUTES*, BOOL initial_owner, LPCSTR) {
  return OpenHandle(std::make_shared<Mutant>(initial_owner ? &Thread::Current() : nullptr));
}

BOOL ReleaseMutex(HANDLE mutex) {
  const auto object = FindObject<Mutant>(mutex);
  if (!object) return FALSE;
  const DWORD error = object->Release();
  if (error != ERROR_SUCCESS) SetLastError(error);
  return error == ERROR_SUCCESS;
}
