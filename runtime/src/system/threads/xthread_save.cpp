// Threads in the kernel's save stream. Only those that do not run can be saved.
#include <orvane/core/log.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xthread.h>

#include <algorithm>

namespace orvane::system {
namespace {

// Stands between the object's state and the thread's, so that Restore notices a stream that is out
// of step before it uses any field.
constexpr uint32_t kMagic = 0x54485244;

// Written and read as it lies in memory, so order and sizes of the fields are the format itself.
// It holds addresses in guest memory and not what is stored there.
struct SavedThread {
  uint32_t thread_id;
  uint8_t main_thread;
  // Zero in what Save writes, since running threads are refused.
  uint8_t running;
  uint8_t padding[2];
  uint32_t unused;
  uint32_t tls_static_address;
  uint32_t tls_dynamic_address;
  uint32_t tls_total_size;
  uint32_t pcr_address;
  uint32_t stack_base;
  uint32_t stack_limit;
  uint32_t stack_alloc_base;
  uint32_t stack_alloc_size;
  uint8_t registers[2628];  // of running threads, if they were ever saved
};
// 44 bytes of fields and 2628 of registers. A change that moves the sum would make earlier saves
// unreadable.
static_assert(sizeof(SavedThread) == 2672);

}  // namespace

bool XThread::Save(stream::ByteStream* stream) {
  log::Debug(log::sys_category(), "XThread {:08X} serializing...", handle());
  // Tested before the first write, so a refused thread leaves nothing in the stream.
  if (is_running()) {
    log::Warn(log::sys_category(), "XThread {:08X} serialization not implemented", handle());
    return false;
  }
  if (!SaveObjectState(stream)) return false;
  stream->Write(kMagic);
  stream->Write(std::string_view(thread_name()));
  // Fields that are not named here, the registers among them, become zero.
  stream->Write(SavedThread{.thread_id = thread_id_,
                            .main_thread = main_thread_,
                            .tls_static_address = tls_static_address_,
                            .tls_dynamic_address = tls_dynamic_address_,
                            .tls_total_size = tls_total_size_,
                            .pcr_address = pcr_address_,
                            .stack_base = stack_base_,
                            .stack_limit = stack_limit_,
                            .stack_alloc_base = stack_alloc_base_,
                            .stack_alloc_size = stack_alloc_size_});
  return stream->ok();
}

// Reads in the order in which Save writes. Everything is checked before it is taken over, and a
// thread that fails is removed from the table before its last reference goes.
object_ref<XThread> XThread::Restore(KernelState* kernel_state, stream::ByteStream* stream) {
  auto thread = RestoreBase<XThread>(kernel_state, stream);
  if (!thread) return {};
  if (stream->Read<uint32_t>() != kMagic) {
    log::Error(log::sys_category(), "Could not restore XThread - invalid magic!");
    thread->RemoveFromTable();
    return {};
  }
  log::Debug(log::sys_category(), "XThread {:08X}", thread->handle());
  thread->thread_name_ = stream->Read<std::string>();
  const auto saved = stream->Read<SavedThread>();
  // An address of zero means that the thread has no such block, and passes.
  const auto is_possible = [&](uint32_t address, uint64_t size) {
    return address == 0 || thread->memory()->IsGuestRange(address, size);
  };
  // The TLS offset is unsigned: a dynamic address below the static one, such as 0x0F00 against
  // 0x1000, wraps to 0xFFFFFF00 and is refused unless the total is as large. TlsSlot relies on
  // this when it subtracts the offset from the total.
  if (!stream->ok() || !is_possible(thread->guest_object(), sizeof(X_KTHREAD)) ||
      !is_possible(saved.pcr_address, sizeof(X_KPCR)) ||
      !is_possible(saved.tls_static_address, saved.tls_total_size) ||
      saved.tls_dynamic_address - saved.tls_static_address > saved.tls_total_size ||
      !is_possible(saved.stack_alloc_base, saved.stack_alloc_size)) {
    thread->RemoveFromTable();
    return {};
  }
  thread->thread_id_ = saved.thread_id;
  thread->main_thread_ = saved.main_thread != 0;
  thread->running_ = saved.running != 0;
  thread->tls_static_address_ = saved.tls_static_address;
  thread->tls_dynamic_address_ = saved.tls_dynamic_address;
  thread->tls_total_size_ = saved.tls_total_size;
  thread->pcr_address_ = saved.pcr_address;
  thread->stack_base_ = saved.stack_base;
  thread->stack_limit_ = saved.stack_limit;
  thread->stack_alloc_base_ = saved.stack_alloc_base;
  thread->stack_alloc_size_ = saved.stack_alloc_size;
  // Needs stack_alloc_base_, and makes the thread release its stack like one that Create made.
  thread->OwnStack();
  // New threads get other ids.
  for (uint32_t last = last_thread_id_; last < saved.thread_id;) {
    // If last_thread_id_ is 5 and the saved id 9, it becomes 9 and the next thread gets 10. A
    // failed exchange reloads last, so the loop also ends when another thread has raised it far
    // enough. It is never lowered.
    if (last_thread_id_.compare_exchange_weak(last, saved.thread_id)) break;
  }
  kernel_state->RegisterThread(thread.get());
  // The same arguments as in Create, taken from the save. No host thread is started here.
  thread->thread_state_ = std::make_unique<ThreadState>(saved.thread_id, saved.stack_base,
                                                        saved.pcr_address, thread->memory());
  return thread;
}

}  // namespace orvane::system
