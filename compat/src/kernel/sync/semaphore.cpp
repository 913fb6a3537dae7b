/*
 * Implements counting semaphores and their handle calls. A release raises the count and ends
 * waits, and a wait that is satisfied lowers it by one through Take. The count stays between 0 and
 * the maximum, and both are read and changed under the lock.
 */
#include <errhandlingapi.h>
#include <synchapi.h>

#include "query.h"
#include "waitable.h"

namespace compat {
namespace {

class Semaphore final : public Waitable {
 public:
  Semaphore(LONG count, LONG maximum) : count_(count), maximum_(maximum) {}

  // Returns an error code; the count changes only on success.
  DWORD Release(Locked& lock, LONG count, LONG* previous_count) {
    if (count <= 0) return ERROR_INVALID_PARAMETER;
    // Subtracting avoids the overflow that adding to the count could cause. With a maximum of 10
    // and a count of 8, releasing 3 fails because 3 > 2, while 2 still fits.
    if (count > maximum_ - count_) return ERROR_TOO_MANY_POSTS;
    if (previous_count) *previous_count = count_;
    count_ += count;
    EndWaits(lock);
    return ERROR_SUCCESS;
  }

  SEMAPHORE_BASIC_INFORMATION Query() const {
    Locked lock;
    return {static_cast<ULONG>(count_), static_cast<ULONG>(maximum_)};
  }

  bool IsSignaledFor(const Thread&) const override { return count_ > 0; }
  bool Take(Thread&) override {
    // Expects a count above 0, as IsSignaledFor reports it; there is no check here.
    --count_;
    return false;
  }
  DWORD Signal(Locked& lock) override { return Release(lock, 1, nullptr); }

 private:
  LONG count_;
  const LONG maximum_;
};

}  // namespace
}  // namespace compat

using namespace compat;

HANDLE CreateSemaphoreA(SECURITY_ATTRIBUTES*, LONG initial_count, LONG maximum_count, LPCSTR) {
  // Establishes the range that Release builds on: its subtraction cannot go negative.
  if (maximum_count <= 0 || initial_count < 0 || initial_count > maximum_count) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  return OpenHandle(std::make_shared<Semaphore>(initial_count, maximum_count));
}

BOOL ReleaseSemaphore(HANDLE semaphore, LONG release_count, LONG* previous_count) {
  const auto object = FindObject<Semaphore>(semaphore);
  if (!object) return FALSE;
  DWORD error;
  {
    // Release expects the lock to be held already, since Signal calls it that way too.
    Locked lock;
    error = object->Release(lock, release_count, previous_count);
  }
  if (error != ERROR_SUCCESS) SetLastError(error);
  return error == ERROR_SUCCESS;
}

NTSTATUS NtQuerySemaphore(HANDLE semaphore, SEMAPHORE_INFORMATION_CLASS, LPVOID information,
                          ULONG length, ULONG* returned_length) {
  const auto object = FindObject<Semaphore>(semaphore);
  return object ? Answer(object->Query(), information, length, returned_length)
                : STATUS_INVALID_HANDLE;
}
