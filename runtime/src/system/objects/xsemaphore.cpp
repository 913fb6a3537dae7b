/*
 * Backs a guest semaphore with a host semaphore, which holds the live count once it exists; the
 * guest's record is read only to get the starting numbers. Both initializers and the restore go
 * through CreateHostSemaphore. Save writes the maximum and then the count, and Restore must read
 * them in that order.
 */
#include <orvane/core/log.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/system/xsemaphore.h>

namespace orvane::system {

bool XSemaphore::CreateHostSemaphore(int32_t initial_count, int32_t maximum_count) {
  // Kept here because Save needs the limit and takes only the count from the host semaphore.
  maximum_count_ = maximum_count;
  semaphore_ = thread::Semaphore::Create(initial_count, maximum_count);
  return semaphore_ != nullptr;
}

bool XSemaphore::Initialize(int32_t initial_count, int32_t maximum_count) {
  AllocateGuestObject<X_KSEMAPHORE>();
  return CreateHostSemaphore(initial_count, maximum_count);
}

bool XSemaphore::InitializeFromGuest(const X_KSEMAPHORE* guest_semaphore) {
  return CreateHostSemaphore(guest_semaphore->header.signal_state, guest_semaphore->limit);
}

bool XSemaphore::ReleaseSemaphore(int32_t release_count, int32_t* out_previous_count) {
  int32_t previous_count = 0;
  // Without a host semaphore the release fails, and the caller still gets a previous count of 0.
  const bool released = semaphore_ && semaphore_->Release(release_count, &previous_count);
  if (out_previous_count) *out_previous_count = previous_count;
  return released;
}

bool XSemaphore::Save(stream::ByteStream* stream) {
  if (!SaveObjectState(stream)) return false;
  const int32_t count = semaphore_ ? semaphore_->GetCount() : 0;
  log::Debug(log::sys_category(), "XSemaphore {:08X} (count {}/{})", handle(), count,
             maximum_count_);
  stream->Write(maximum_count_);
  stream->Write(count);
  return stream->ok();
}

object_ref<XSemaphore> XSemaphore::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  auto semaphore = RestoreBase<XSemaphore>(kernel_state, stream);
  if (!semaphore) return {};
  const auto maximum_count = stream->Read<int32_t>();
  const auto count = stream->Read<int32_t>();
  log::Debug(log::sys_category(), "XSemaphore {:08X} (count {}/{})", semaphore->handle(), count,
             maximum_count);
  // The saved count becomes the initial count of the new host semaphore.
  semaphore->CreateHostSemaphore(count, maximum_count);
  return semaphore;
}

}  // namespace orvane::system
