// A count that waits take from, one at a time.
#pragma once

#include <orvane/platform/semaphore.h>
#include <orvane/system/xobject.h>

#include <memory>

namespace orvane::system {

class XSemaphore final : public XObject {
 public:
  static constexpr Type kObjectType = Type::kSemaphore;

  explicit XSemaphore(KernelState* kernel_state) : XObject(kernel_state, kObjectType) {}

  bool Initialize(int32_t initial_count, int32_t maximum_count);
  bool InitializeFromGuest(const X_KSEMAPHORE* guest_semaphore);

  // False, with nothing changed, past the maximum.
  bool ReleaseSemaphore(int32_t release_count, int32_t* out_previous_count);

  bool Save(stream::ByteStream* stream) override;
  static object_ref<XSemaphore> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 protected:
  thread::WaitHandle* GetWaitHandle() override { return semaphore_.get(); }

 private:
  bool CreateHostSemaphore(int32_t initial_count, int32_t maximum_count);

  std::unique_ptr<thread::Semaphore> semaphore_;
  int32_t maximum_count_ = 0;
};

}  // namespace orvane::system
