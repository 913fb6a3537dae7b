/*
 * Wraps a host mutant and notes in owner_ the thread id that WaitCallback sets, ReleaseMutant
 * clears, and Save and Restore carry across as a handle.
 */
#include <orvane/core/log.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/xmutant.h>
#include <orvane/system/xthread.h>

namespace orvane::system {
namespace {

uint32_t CallingThreadId() {
  const XThread* const thread = XThread::GetCurrentThread();
  return thread ? thread->thread_id() : 0;
}

}  // namespace

void XMutant::Initialize(bool initial_owner) {
  mutant_ = thread::Mutant::Create(initial_owner);
}

void XMutant::InitializeFromGuest(const X_DISPATCHER_HEADER*) {
  mutant_ = thread::Mutant::Create(false);
}

X_STATUS XMutant::ReleaseMutant(uint32_t, bool, bool) {
  // The exchange succeeds only when owner_ holds the caller's own id, so a release by another
  // thread leaves the recorded owner alone. It comes before Release, after which another thread
  // may take the mutant.
  if (uint32_t caller = CallingThreadId(); caller != 0) owner_.compare_exchange_strong(caller, 0);
  return mutant_ && mutant_->Release() ? X_STATUS_SUCCESS : X_STATUS_MUTANT_NOT_OWNED;
}

void XMutant::WaitCallback() {
  owner_ = CallingThreadId();
}

bool XMutant::Save(stream::ByteStream* stream) {
  if (!SaveObjectState(stream)) return false;
  const auto owner = kernel_state()->GetThreadById(owner_);
  const X_HANDLE owner_handle = owner ? owner->handle() : 0;
  log::Debug(log::sys_category(), "XMutant {:08X} (owner: {:08X})", handle(), owner_handle);
  stream->Write(owner_handle);
  return stream->ok();
}

object_ref<XMutant> XMutant::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  auto mutant = RestoreBase<XMutant>(kernel_state, stream);
  if (!mutant) return {};
  mutant->Initialize(false);
  // Read back in the order of Save, after the object state; a handle that finds no thread gives
  // owner 0.
  const auto owner_handle = stream->Read<X_HANDLE>();
  const auto owner = kernel_state->object_table()->LookupObject<XThread>(owner_handle);
  mutant->owner_ = owner ? owner->thread_id() : 0;
  return mutant;
}

}  // namespace orvane::system
