#include <orvane/platform/semaphore.h>
#include <winternl.h>

#include "platform/win32_handle.h"

namespace orvane::thread {
namespace {

class Win32Semaphore final : public Win32Handle<Semaphore> {
 public:
  using Win32Handle::Win32Handle;

  bool Release(int32_t release_count, int32_t* out_previous_count) override {
    return ReleaseSemaphore(handle_, release_count, out_previous_count);
  }
  int32_t GetCount() const override {
    SEMAPHORE_BASIC_INFORMATION information{};
    NtQuerySemaphore(handle_, SemaphoreBasicInformation, &information, sizeof information, nullptr);
    return static_cast<int32_t>(information.CurrentCount);
  }
};

}  // namespace

std::unique_ptr<Semaphore> Semaphore::Create(int32_t initial_count, int32_t maximum_count) {
  return Own<Win32Semaphore>(CreateSemaphoreA(nullptr, initial_count, maximum_count, nullptr),
                             "static orvane::thread::Semaphore::Create");
}

}  // namespace orvane::thread
