// A lock that one thread owns, which may take it several times.
#pragma once

#include <orvane/platform/mutant.h>
#include <orvane/system/xobject.h>

#include <atomic>
#include <memory>

namespace orvane::system {

class XMutant final : public XObject {
 public:
  static constexpr Type kObjectType = Type::kMutant;

  explicit XMutant(KernelState* kernel_state) : XObject(kernel_state, kObjectType) {}

  void Initialize(bool initial_owner);
  void InitializeFromGuest(const X_DISPATCHER_HEADER* guest_mutant);

  X_STATUS ReleaseMutant(uint32_t priority_increment, bool abandon, bool wait);

  bool Save(stream::ByteStream* stream) override;
  // The mutant comes back free, whoever owned it.
  static object_ref<XMutant> Restore(KernelState* kernel_state, stream::ByteStream* stream);

 protected:
  void WaitCallback() override;
  thread::WaitHandle* GetWaitHandle() override { return mutant_.get(); }

 private:
  std::unique_ptr<thread::Mutant> mutant_;
  // The id of the guest thread that last got the mutant by waiting, 0 for none. Thread ids are
  // never used again.
  std::atomic<uint32_t> owner_{0};
};

}  // namespace orvane::system
