// A thread's life: its records in guest memory, its work and its end.
#include <compat/thread_control.h>
#include <orvane/core/log.h>
#include <orvane/platform/clock.h>
#include <orvane/platform/exception_handler.h>
#include <orvane/ppc/fp_environment.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/guest_spin_lock.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <bit>
#include <utility>

#include "list_entry.h"
#include "system/dispatch/translated_code.h"
#include "tls_block.h"

namespace orvane::system {
namespace {

constexpr uint32_t kSmallestStack = 0x4000;
// AllocateStack looks in this range of 240 MiB for the stacks of all threads, which is why a stack
// goes back as soon as its thread ends.
constexpr uint32_t kStacksBegin = 0x70000000;
constexpr uint32_t kStacksEnd = 0x7F000000;
constexpr uint8_t kUnusedStack = 0xBE;
constexpr uint64_t kHostStackSize = 16 << 20;

constexpr uint32_t kRecordAlignment = 32;
// RunApc lays out a call of four words here, which takes 16 of the 64 bytes.
constexpr uint32_t kScratchSize = 64;
// Used when there is no executable module or its image asks for no slots: 1024 slots of 4 bytes
// take 0x1000 bytes.
constexpr uint32_t kTlsSlotsWithoutImage = 1024;

// Bits of the creation flags.
constexpr uint32_t kPriorityAboveNormal = 1 << 5;
// Create tests the bit above first: flags of 0x60 give priority 1, 0x40 alone gives 0, and with
// neither bit the priority is not touched.
constexpr uint32_t kPriorityNormal = 1 << 6;

constexpr uint64_t kPatienceMilliseconds = 10'000;

}  // namespace

// Takes an id and registers the thread, but allocates nothing in guest memory; that is left to
// Create, which can report failure. Without a kernel state the object gets neither id nor
// registration.
XThread::XThread(KernelState* kernel_state, uint32_t stack_size, uint32_t xapi_thread_startup,
                 uint32_t start_address, uint32_t start_context, uint32_t creation_flags,
                 bool guest_thread, bool main_thread, uint32_t guest_process)
    : XObject(kernel_state, kObjectType),
      creation_params_{.stack_size = std::max(stack_size, kSmallestStack),
                       .xapi_thread_startup = xapi_thread_startup,
                       .start_address = start_address,
                       .start_context = start_context,
                       .creation_flags = creation_flags,
                       .guest_process = guest_process},
      guest_thread_(guest_thread),
      main_thread_(main_thread) {
  if (!kernel_state) return;
  thread_id_ = ++last_thread_id_;
  if (!guest_thread) set_host_object(true);
  kernel_state->RegisterThread(this);
}

// Also cleans up after a Create that failed halfway, so it must cope with a thread that got only
// some of its parts. The host thread goes before the guest memory that it works on.
XThread::~XThread() {
  const compat::StopDeferral deferral;
  kernel_state()->UnregisterThread(this);
  thread_.reset();
  // A thread that went through Exit has left the list already, and this does nothing. Others are
  // still linked, and their neighbours would point into a freed record. The thread state is tested
  // because its context is needed to take the list's lock.
  if (thread_state_ && guest_record()) LeaveProcess(/*is_counted=*/false);
  // What is left here was queued by EnqueueApc and neither delivered nor run down. Records of the
  // game's own are not in this set, since the game may have freed or reused them.
  for (const uint32_t apc : own_apcs_) memory()->SystemFree(apc);
  // tls_dynamic_address_ is missing on purpose: it points into the block that starts at
  // tls_static_address_.
  for (const uint32_t block : {scratch_address_, tls_static_address_, pcr_address_}) {
    memory()->SystemFree(block);
  }
  ReleaseStack();
  ThreadState::Unbind(thread_state_.get());
}

X_KTHREAD* XThread::guest_record() const {
  return guest_object() != 0 ? memory()->TranslateVirtual<X_KTHREAD>(guest_object()) : nullptr;
}

// Creation

X_STATUS XThread::Create() {
  // A static local, so the registration runs once, at the first thread's creation, even if several
  // threads are created at the same time.
  static const bool is_translated_code_registered = RegisterTranslatedCode();
  (void)is_translated_code_registered;

  // Each early return below leaves what was allocated so far to the destructor. No run has begun
  // yet, so there are no extra references to give back.
  if (!AllocateGuestObject<X_KTHREAD>()) {
    log::Warn(log::sys_category(), "Unable to allocate thread object");
    return X_STATUS_NO_MEMORY;
  }
  if (!AllocateStack(creation_params_.stack_size)) return X_STATUS_NO_MEMORY;
  scratch_size_ = kScratchSize;
  scratch_address_ = memory()->SystemAlloc(scratch_size_, kRecordAlignment);
  if (scratch_address_ == 0) return X_STATUS_NO_MEMORY;
  if (!AllocateTls()) {
    log::Warn(log::sys_category(), "Unable to allocate thread local storage block");
    return X_STATUS_NO_MEMORY;
  }
  pcr_address_ = memory()->SystemAlloc(sizeof(X_KPCR), kRecordAlignment);
  if (pcr_address_ == 0) {
    log::Warn(log::sys_category(), "Unable to allocate thread state block");
    return X_STATUS_NO_MEMORY;
  }
  // Stacks grow downwards, so the state gets the upper end. It must exist before the two records
  // are filled in: one stores its context, and joining the process takes a lock with it.
  thread_state_ = std::make_unique<ThreadState>(thread_id_, stack_base_, pcr_address_, memory());
  if (cvars::log_noisy()) {
    log::Debug(log::sys_category(), "XThread{:08X} ({:X}) Stack: {:08X}-{:08X}", handle(),
               thread_id_, stack_limit_, stack_base_);
  }
  InitializeProcessorRecord();
  InitializeGuestObject();

  // The references must be held before a host thread exists that works with a bare this. The host
  // thread is created suspended, so that thread_ is stored before StartRoutine uses it.
  BeginRun();
  auto host_thread = thread::Thread::Create(
      {.stack_size = kHostStackSize, .create_suspended = true}, [this] { StartRoutine(); });
  if (!host_thread) {
    log::Error(log::sys_category(), "CreateThread failed");
    // The process is left first, since EndRun may drop the last reference and the object with it.
    LeaveProcess(/*is_counted=*/true);
    EndRun();
    return X_STATUS_NO_MEMORY;
  }
  {
    // AskToEnd uses thread_ under the same mutex.
    std::lock_guard region(runtime::GetGlobalCriticalMutex());
    thread_ = std::move(host_thread);
  }

  const uint32_t flags = creation_params_.creation_flags;
  if (thread_name().empty()) set_name(fmt::format("XThread{:04X}", thread_->GetSystemId()));
  if (flags & (kPriorityAboveNormal | kPriorityNormal)) {
    thread_->SetPriority(flags & kPriorityAboveNormal ? 1 : 0);
  }
  // The top byte of the flags: 0x04000000 passes on 4.
  SetAffinity(flags >> 24);
  // Comes last, since name, priority and affinity are to be in place when guest code starts. A
  // thread created suspended stays so until someone resumes or ends it.
  if (!(flags & CreationParams::kCreateSuspended)) thread_->Resume();
  return X_STATUS_SUCCESS;
}

// Lays out a guard page, the usable stack and another guard page. With pages of 0x1000 and a size
// of 0x4000 the total is 0x6000: an allocation at 0x70000000 has its limit at 0x70001000 and its
// base at 0x70005000, where the upper guard page begins.
bool XThread::AllocateStack(uint32_t size) {
  memory::BaseHeap* const heap = memory()->HeapForAddress(kStacksBegin);
  const uint32_t page = heap->page_size();
  const uint64_t usable_size = memory::GetPageCount(size, page) * page;
  const uint64_t total_size = usable_size + 2 * page;  // with one to fault on at each end
  // Compared in 64 bits, before the size is narrowed for the heap.
  if (total_size > kStacksEnd - kStacksBegin) return false;

  uint32_t base = 0;
  if (!heap->AllocRange(kStacksBegin, kStacksEnd, static_cast<uint32_t>(total_size), page,
                        memory::MemoryAllocation::kReserveCommit, memory::MemoryProtect::kReadWrite,
                        /*top_down=*/false, &base)) {
    return false;
  }
  stack_alloc_base_ = base;
  stack_alloc_size_ = static_cast<uint32_t>(total_size);
  stack_limit_ = base + page;
  stack_base_ = stack_limit_ + static_cast<uint32_t>(usable_size);
  // From here on the range is released with the object, whatever fails later in Create.
  OwnStack();
  // Fills the guard pages too, so it must come before they lose their access.
  memory()->FillGuest(stack_alloc_base_, stack_alloc_size_, kUnusedStack);
  heap->Protect(stack_alloc_base_, page, memory::MemoryProtect::kNone);
  heap->Protect(stack_base_, page, memory::MemoryProtect::kNone);
  return true;
}

// Ties the stack's range to stack_. The pointer is the heap, which is not deleted: the deleter
// releases the range instead. It holds a copy of the base, so it does not depend on the members.
// Restore calls this as well, where a base of zero means that there is no stack.
void XThread::OwnStack() {
  if (stack_alloc_base_ == 0) return;
  const auto release = [base = stack_alloc_base_](void* heap) {
    static_cast<memory::BaseHeap*>(heap)->Release(base);
  };
  stack_ = std::shared_ptr<void>(memory()->HeapForAddress(kStacksBegin), release);
}

// May be called twice, by the end of StartRoutine and by the destructor; the second call finds
// stack_ empty. The destructor's call matters for threads whose StartRoutine never ran.
void XThread::ReleaseStack() {
  stack_.reset();
  stack_alloc_base_ = stack_alloc_size_ = stack_base_ = stack_limit_ = 0;
}

// Allocates one block with the image's data first and the slots behind it. If the image asks for
// 0x100 bytes of data and 10 slots, and the process has a slot area of 0x100 bytes, there are 64
// slots, the total is 0x200, and the dynamic address lies 0x100 above the static one.
bool XThread::AllocateTls() {
  runtime::XexTlsInfo info{.slot_count = kTlsSlotsWithoutImage};
  uint32_t image_base = 0;
  uint32_t image_size = 0;
  if (const auto module = kernel_state()->GetExecutableModule()) {
    const auto own_info = module->tls_info();
    if (own_info && own_info->slot_count != 0) info = *own_info;
    if (const runtime::Module* const image = module->image_module()) {
      image_base = image->base_address();
      image_size = image->image_size();
    }
  }
  const auto& process = *memory()->TranslateVirtual<X_KPROCESS>(process_address());
  // The process may give away any slot of its area, so the block needs room for that many, even if
  // the image asks for fewer.
  info.slot_count = std::max(info.slot_count, process.tls_slot_area_size / kTlsSlotSize);

  const auto block = LayOutTlsBlock(info, image_base, image_size);
  if (!block) return false;
  tls_static_address_ = memory()->SystemAlloc(block->total_size, kRecordAlignment);
  if (tls_static_address_ == 0) return false;
  tls_dynamic_address_ = tls_static_address_ + block->data_size;
  tls_total_size_ = block->total_size;
  // LayOutTlsBlock has checked that the source lies within the image and fits into the data area.
  if (info.raw_data_size != 0) {
    memory()->CopyGuest(tls_static_address_, info.raw_data_address, info.raw_data_size);
  }
  return true;
}

// Needs the stack, the TLS block, the guest object and the thread state, whose context is stored
// as a host pointer.
void XThread::InitializeProcessorRecord() {
  X_KPCR& pcr = *memory()->TranslateVirtual<X_KPCR>(pcr_address_);
  pcr.tls_data = tls_static_address_;
  pcr.own_address = pcr_address_;
  pcr.host_context = reinterpret_cast<uint64_t>(thread_state_->context());
  pcr.stack_base = stack_base_;
  pcr.stack_limit = stack_limit_;
  pcr.current_thread = guest_object();
  pcr.unknown_2A8 = pcr_address_ + offsetof(X_KPCR, current_thread);
}

void XThread::InitializeGuestObject() {
  const uint32_t address = guest_object();
  // An empty list is a head that points to itself both ways. TakeApc relies on that: it compares
  // the first entry with the head, and would take a zero for an entry.
  const auto list_at = [](uint32_t head) -> X_LIST_ENTRY { return {head, head}; };
  constexpr uint8_t kUnknown54[] = {0x01, 0x00, 0x02, 0x01};
  constexpr uint8_t kUnknown9C[] = {0xFD, 0xFF, 0xD7, 0xFF};

  X_KTHREAD& record = *guest_record();
  record.header.type = X_DISPATCHER_HEADER::kThread;
  record.unknown_10 = list_at(address + 0x10);
  record.timer_wait = list_at(address + 0x20);
  record.timer_wait_thread = address;
  record.timer_wait_object = address + 0x18;
  std::ranges::copy(kUnknown54, record.unknown_54);
  record.stack_base = stack_base_;
  record.stack_limit = stack_limit_;
  // With a stack base of 0x70005000 this is 0x70004F10.
  record.kernel_stack = stack_base_ - 0xF0;
  record.tls_slots = tls_dynamic_address_;
  // One list for each processor mode, with the mode as index. TakeApc computes the heads in the
  // same way.
  for (uint32_t mode : {X_KAPC::kKernelMode, X_KAPC::kUserMode}) {
    record.apc_lists[mode] = list_at(static_cast<uint32_t>(
        address + offsetof(X_KTHREAD, apc_lists) + mode * sizeof(X_LIST_ENTRY)));
  }
  record.accepts_apcs = 1;
  std::ranges::copy(kUnknown9C, record.unknown_9C);
  record.suspend_count = creation_params_.creation_flags & CreationParams::kCreateSuspended;
  record.unknown_C0 = list_at(pcr_address_ + offsetof(X_KPCR, current_thread));
  record.stack_allocation_base = stack_base_;
  record.creation_time = Clock::GuestSystemTime();
  record.unknown_144 = list_at(address + offsetof(X_KTHREAD, unknown_144));
  record.thread_id = thread_id_;
  record.start_address = creation_params_.start_address;
  record.unknown_154 = list_at(address + offsetof(X_KTHREAD, unknown_154));
  record.creation_flags = creation_params_.creation_flags;
  record.unknown_17C = 1;
  // Last, because others can reach the record through the process's list from then on.
  JoinProcess();
}

// A guest_process of zero stands for the title's process.
uint32_t XThread::process_address() const {
  return creation_params_.guest_process != 0 ? creation_params_.guest_process
                                             : kernel_state()->title_process_address();
}

// Runs on the creating thread, before the new one has a host thread, but takes the lock with the
// new thread's context.
void XThread::JoinProcess() {
  X_KTHREAD& record = *guest_record();
  record.process = process_address();
  X_KPROCESS& process = *memory()->TranslateVirtual<X_KPROCESS>(record.process);
  std::ranges::fill(record.process_types, process.process_type);

  PPCContext* const context = thread_state_->context();
  const uint8_t level = brKeKfAcquireSpinLock(context, &process.thread_list_lock);
  // The list is a ring, so the place before its head is its end.
  InsertBefore(*memory(), record.process + offsetof(X_KPROCESS, threads),
               guest_object() + offsetof(X_KTHREAD, process_entry));
  process.thread_count += 1;
  brKeKfReleaseSpinLock(context, &process.thread_list_lock, level);
}

// Can be called more than once: clearing the entry below marks the thread as gone, so neither the
// list nor the count changes a second time.
void XThread::LeaveProcess(bool is_counted) {
  X_KTHREAD& record = *guest_record();
  if (record.process == 0) return;
  X_KPROCESS& process = *memory()->TranslateVirtual<X_KPROCESS>(record.process);
  PPCContext* const context = thread_state_->context();
  const uint8_t level = brKeKfAcquireSpinLock(context, &process.thread_list_lock);
  if (record.process_entry.flink != 0) {  // which its neighbours change
    RemoveEntry(*memory(), guest_object() + offsetof(X_KTHREAD, process_entry));
    record.process_entry = {};
    if (is_counted) process.thread_count -= 1;
  }
  brKeKfReleaseSpinLock(context, &process.thread_list_lock, level);
}

// Work

// The thread holds its handle, which the guest may close, and also itself, since the guest may
// close it once too often.
void XThread::BeginRun() {
  Retain();
  RetainHandle();
  if (guest_thread_) ++guest_thread_count_;
}

// Undoes BeginRun. guest_thread_ is copied first, because the object may be gone after Release.
void XThread::EndRun() {
  const bool is_guest_thread = guest_thread_;
  running_ = false;
  ReleaseHandle();
  Release();  // which may have been the last reference
  if (is_guest_thread) --guest_thread_count_;
}

// The host thread's entry. The cleanup sits in a destructor so that it runs on each way out: a
// return from Execute, the early return of a thread that was ended before it began, and the
// unwinding that Exit causes.
void XThread::StartRoutine() {
  // Threads that are ended leave this by an exception.
  struct Run {
    ~Run() {
      const compat::StopDeferral deferral;
      current_thread_ = nullptr;
      ThreadState::Unbind(thread->thread_state());
      // The object may stay for long, since games forget handles. Room for stacks is scarce.
      thread->ReleaseStack();
      // Must be the last use of the object, which may be destroyed in here.
      thread->EndRun();
    }
    XThread* thread;
  } run{this};

  // Set before is_to_end_ is read, while AskToEnd sets is_to_end_ before it reads has_begun_. If
  // either pair were swapped, both sides could miss each other and the thread would run on.
  has_begun_ = true;
  if (is_to_end_) return;
  *GetThreadFaultState() = 0;
  ThreadState::Bind(thread_state_.get());
  {
    // set_name may run on another thread meanwhile. The member is read directly, since
    // thread_name() would take the same mutex again.
    std::lock_guard guard(name_mutex_);
    thread_->SetName(thread_name_);
  }
  current_thread_ = this;
  // From now until the end Save refuses this thread.
  running_ = true;
  Execute();
}

void XThread::Execute() {
  if (cvars::log_noisy()) {
    log::Debug(log::sys_category(), "Execute thid {} (handle={:08X}, '{}', native={:08X})",
               thread_id_, handle(), thread_name(), thread_->GetSystemId());
  }
  PPCContext& context = *thread_state_->context();
  ppc::InitFpEnvironment(context);
  kernel_state()->OnThreadExecute(this);
  thread::AlertableSleep(0);  // takes the wake-ups of those that are delivered now
  // Delivers what was queued before the thread ran. Had their wake-ups not been taken above, they
  // would end the guest's first alertable wait with nothing left to deliver.
  DeliverAPCs();

  const bool has_startup = creation_params_.xapi_thread_startup != 0;
  const uint32_t target =
      has_startup ? creation_params_.xapi_thread_startup : creation_params_.start_address;
  runtime::FunctionDispatcher* const dispatcher = kernel_state()->function_dispatcher();
  if (!dispatcher) {
    log::Error(log::sys_category(), "XThread::Execute - Runtime not initialized");
    return;
  }
  PPCFunc* const function = dispatcher->LookupFunction(target);
  if (!function) {
    log::Error(log::sys_category(), "XThread::Execute - No function registered at {:08X}", target);
    return;
  }
  // A startup routine gets the start address in r3 and the context in r4, and is left to call the
  // start address itself. Without one the start address is called directly, with the context in
  // r3.
  if (has_startup) {
    context.r3 = creation_params_.start_address;
    context.r4 = creation_params_.start_context;
  } else {
    context.r3 = creation_params_.start_context;
  }
  if (cvars::log_noisy()) {
    log::Debug(log::sys_category(), "XThread::Execute - Calling function at {:08X}", target);
  }
  function(context, memory()->virtual_membase());
  // Does not return. The guest function leaves its result in r3, whose low 32 bits become the exit
  // code: 0xFFFFFFFF gives -1. After a startup routine the code is 0.
  Exit(has_startup ? 0 : static_cast<int32_t>(context.r3));
}

// End

void XThread::SignalEnd(int32_t exit_code) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  X_KTHREAD& record = *guest_record();
  if (record.header.signal_state != 0) return;  // the first one to end it decides
  record.exit_code = static_cast<uint32_t>(exit_code);
  record.header.signal_state = 1;
}

// For the thread itself, since it ends the caller. The rundown comes first because it can run
// guest code, which needs the thread intact; then the end is signalled and the process left. The
// last call unwinds to StartRoutine, which gives back the rest.
void XThread::Exit(int32_t exit_code) {
  guest_record()->is_exiting = 1;
  RundownAPCs();
  SignalEnd(exit_code);
  LeaveProcess(/*is_counted=*/true);
  kernel_state()->OnThreadExit(this);
  running_ = false;
  thread::Thread::Exit(exit_code);
}

// Asks and does not wait. A thread that has begun is terminated; one that has not is resumed as
// often as it was suspended, so that StartRoutine runs, sees is_to_end_ and cleans up without
// calling guest code.
void XThread::AskToEnd(int32_t exit_code) {
  SignalEnd(exit_code);
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  is_to_end_ = true;
  if (has_begun_) {
    thread_->Terminate(exit_code);
    return;
  }
  // It must begin to give back what it holds, and goes no further.
  for (uint32_t suspend_count = 2; suspend_count > 1;) thread_->Resume(&suspend_count);
}

// On its own thread this does not return, and it skips the rundown and the process's list, which
// the destructor sees to. For another thread it waits up to ten seconds; a thread that takes
// longer is logged and the result is still success.
X_STATUS XThread::Terminate(int32_t exit_code) {
  if (IsInThread(this)) {
    SignalEnd(exit_code);
    running_ = false;
    thread::Thread::Exit(exit_code);
  }
  // Without a host thread there is nothing to stop or wait for.
  if (!thread_) return X_STATUS_SUCCESS;
  AskToEnd(exit_code);
  if (thread::Wait(thread_.get(), /*alertable=*/false, kPatienceMilliseconds) ==
      thread::WaitResult::kTimeout) {
    log::Error(log::sys_category(), "Thread '{}' does not end", thread_name());
  }
  return X_STATUS_SUCCESS;
}

// What belongs to each thread

uint32_t XThread::GetCurrentThreadId() {
  // For threads that StartRoutine has set up: current_thread_ is null once it ends, and neither
  // this nor the two functions below check it.
  return current_thread_->guest_record()->thread_id;
}
uint32_t XThread::GetLastError() {
  return current_thread_->last_error();
}
void XThread::SetLastError(uint32_t error_code) {
  current_thread_->set_last_error(error_code);
}
uint32_t XThread::last_error() {
  return guest_record()->last_error;
}
void XThread::set_last_error(uint32_t error_code) {
  guest_record()->last_error = error_code;
}

std::string XThread::thread_name() {
  std::lock_guard guard(name_mutex_);
  return thread_name_;
}

// The name XThread0A1C with the handle F8000010 becomes "XThread0A1C (F8000010)". Before there is
// a host thread the name is just kept, and StartRoutine hands it on.
void XThread::set_name(std::string_view name) {
  std::lock_guard guard(name_mutex_);
  thread_name_ = fmt::format("{} ({:08X})", name, handle());
  if (thread_) thread_->SetName(thread_name_);
}

// With a total of 0x200 and 0x100 bytes of data, the slot area has 0x100 bytes, so slots 0 to 63
// exist and the last lies 0xFC above the dynamic address. Others give null, which the two
// functions below turn into false.
be_u32* XThread::TlsSlot(uint32_t slot) {
  const uint32_t slot_area = tls_total_size_ - (tls_dynamic_address_ - tls_static_address_);
  if (slot >= slot_area / kTlsSlotSize) return nullptr;
  return memory()->TranslateVirtual<be_u32>(tls_dynamic_address_ + slot * kTlsSlotSize);
}

// Leaves out_value as it was when there is no such slot.
bool XThread::GetTlsValue(uint32_t slot, uint32_t* out_value) {
  const be_u32* const value = TlsSlot(slot);
  if (value) *out_value = *value;
  return value != nullptr;
}

bool XThread::SetTlsValue(uint32_t slot, uint32_t value) {
  be_u32* const stored = TlsSlot(slot);
  if (stored) *stored = value;
  return stored != nullptr;
}

// Workers of the runtime

XHostThread::XHostThread(KernelState* kernel_state, uint32_t stack_size, uint32_t creation_flags,
                         std::function<int32_t()> host_function)
    : XThread(kernel_state, stack_size, 0, 0, 0, creation_flags, /*guest_thread=*/false),
      host_function_(std::move(host_function)) {}

// Calls a host function in place of guest code, whose result is the exit code. Unlike
// XThread::Execute it delivers no queued APCs first; Exit runs them down.
void XHostThread::Execute() {
  log::Info(log::sys_category(),
            "XThread::Execute thid {} (handle={:08X}, '{}', native={:08X}, <host>)", thread_id(),
            handle(), thread_name(), host_thread()->GetSystemId());
  ppc::InitFpEnvironment(*thread_state()->context());
  kernel_state()->OnThreadExecute(this);
  Exit(host_function_());
}

}  // namespace orvane::system
