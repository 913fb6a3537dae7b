/*
 * Builds and tears down the emulated kernel's state, and keeps the records that guest code reads
 * directly. Construction creates the managers, publishes the instance in shared_kernel_state_ and
 * fills one block of guest memory with object types, events and three process records. Destruction
 * takes this down in a fixed order, users before what they use. The remaining methods are small
 * operations on guest records or on host tables; notifications and fiber records are guarded by
 * the global critical mutex, fiber names by their own.
 */
#include <compat/thread_control.h>
#include <orvane/core/fatal_error.h>
#include <orvane/core/log.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/function_dispatcher.h>
#include <orvane/system/kernel_module.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/runtime.h>
#include <orvane/system/shared_library.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xam/app_manager.h>
#include <orvane/system/xam/content_manager.h>
#include <orvane/system/xam/user_profile.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <utility>

namespace orvane::system {
namespace {

// An address in the heap that fiber stacks belong to; the destructor uses it to find that heap.
constexpr uint32_t kStackRegion = 0x70000000;
constexpr uint32_t kSystemTlsSlots = 32;
constexpr int32_t kIdleQuantum = 127;

}  // namespace

// Takes the parts it needs from the runtime; all constructors end in the private one below.
KernelState::KernelState(Runtime* runtime)
    : KernelState(runtime, runtime->function_dispatcher(), runtime->file_system(),
                  runtime->user_data_root()) {}

// For use without a runtime: runtime_ stays null, so code that reads it has to allow for that.
KernelState::KernelState(runtime::FunctionDispatcher* function_dispatcher,
                         filesystem::VirtualFileSystem* file_system,
                         const std::filesystem::path& content_root)
    : KernelState(nullptr, function_dispatcher, file_system, content_root) {}

// Only one instance may exist at a time; a second one is a fatal error. Memory comes from the
// dispatcher, which therefore has to be there first.
KernelState::KernelState(Runtime* runtime, runtime::FunctionDispatcher* function_dispatcher,
                         filesystem::VirtualFileSystem* file_system,
                         const std::filesystem::path& content_root)
    : runtime_(runtime),
      memory_(function_dispatcher->memory()),
      function_dispatcher_(function_dispatcher),
      file_system_(file_system),
      app_manager_(std::make_unique<xam::AppManager>()),
      content_manager_(std::make_unique<xam::ContentManager>(
          this, content_root.empty() ? content_root : std::filesystem::absolute(content_root))),
      user_profile_(std::make_unique<xam::UserProfile>()),
      dpc_list_(memory_),
      dispatch_wake_up_(thread::Event::CreateAutoResetEvent(false)) {
  user_profile_->set_kernel_state(this);
  if (shared_kernel_state_) {
    log::Error(log::sys_category(), "KernelState constructed but shared_kernel_state_ already set");
    FatalError("Double initialization of KernelState");
  }
  // Comes after the check above, so that a second instance never replaces the first.
  shared_kernel_state_ = this;
  InitGuestGlobals();
}

// Fills the records in guest memory. Links inside them are guest addresses, so they are worked out
// from guest_globals_ and not from host pointers.
void KernelState::InitGuestGlobals() {
  guest_globals_ = memory_->SystemAlloc(sizeof(KernelGuestGlobals), 32);
  if (guest_globals_ == 0) FatalError("No guest memory for the kernel's records");
  KernelGuestGlobals& globals = *guest_globals();

  const std::pair<X_OBJECT_TYPE*, const char*> types[] = {
      {&globals.thread_type, "Thrd"},    {&globals.event_type, "Evnt"},
      {&globals.mutant_type, "Muta"},    {&globals.semaphore_type, "Sema"},
      {&globals.timer_type, "Timr"},     {&globals.io_completion_type, "IoCp"},
      {&globals.io_device_type, "IoDv"}, {&globals.io_file_type, "IoFl"},
      {&globals.directory_type, "ObDr"}, {&globals.symbolic_link_type, "ObSl"},
  };
  // Tags are copied as raw characters, so they read the same in guest memory whatever the host's
  // byte order.
  for (const auto& [type, tag] : types) std::memcpy(type->pool_tag, tag, sizeof type->pool_tag);

  // The address of the event's own list head. A list whose two links point back at its head is
  // empty; zero links would not be a valid list.
  const uint32_t wait_list = guest_globals_ + offsetof(KernelGuestGlobals, unknown_118) +
                             offsetof(X_DISPATCHER_HEADER, wait_list_flink);
  globals.unknown_118 = {.type = X_DISPATCHER_HEADER::kSynchronizationEvent,
                         .signal_state = 1,
                         .wait_list_flink = wait_list,
                         .wait_list_blink = wait_list};

  InitProcessRecord(&globals.idle_process, X_KPROCESS::kIdle, 0, 0, 0);
  // Has to follow InitProcessRecord, which sets the common quantum of 60.
  globals.idle_process.quantum = kIdleQuantum;
  InitProcessRecord(&globals.title_process, X_KPROCESS::kTitle, 0, 0, 0);
  InitProcessRecord(&globals.system_process, X_KPROCESS::kSystem, 2, 5, 9);
  // 32 slots of 4 bytes give the same 128 bytes as the default, but this call also marks the slots
  // as free, which InitProcessRecord does not do.
  SetProcessTlsLayout(&globals.system_process, kSystemTlsSlots, 0);

  globals.usbd_boot_enumeration_done.header = {.type = X_DISPATCHER_HEADER::kSynchronizationEvent,
                                               .signal_state = 1};
}

// The order matters: the dispatch worker stops before the modules go, and the guest globals are
// freed only after modules, objects and fibers are gone.
KernelState::~KernelState() {
  // The thread that takes the kernel down stays until it is done.
  const compat::StopDeferral deferral;
  app_manager_.reset();
  StopDispatchWorker();

  while (!user_modules_.empty()) UnloadUserModule(user_modules_.back(), false);
  executable_module_.reset();
  kernel_modules_.clear();
  // Unloading the modules should have emptied this list, so anything left is reported before it is
  // dropped.
  if (!recompiled_libraries_.empty()) {
    log::Error(log::sys_category(),
               "~KernelState: {} recompiled libraries still loaded after module sweep",
               recompiled_libraries_.size());
    recompiled_libraries_.clear();
  }
  notify_listeners_.clear();
  dispatch_thread_.reset();
  object_table_.Reset();

  for (auto& [address, fiber] : fibers_) {
    // The host fiber goes before the guest stack and block that belong to it.
    fiber.host_fiber.reset();
    // A borrowed stack has another owner, and releasing it here would take it away from under that
    // owner.
    if (fiber.guest_stack != 0 && !fiber.is_stack_borrowed) {
      memory_->HeapForAddress(kStackRegion)->Release(fiber.guest_stack);
    }
    memory_->SystemFree(fiber.guest_block);
  }
  fibers_.clear();
  memory_->SystemFree(std::exchange(guest_globals_, 0));

  // Another instance's registration must not be cleared by this one.
  if (shared_kernel_state_ == this) {
    shared_kernel_state_ = nullptr;
  } else {
    log::Error(log::sys_category(),
               "~KernelState: shared_kernel_state_ does not match this instance");
  }
  retired_libraries_.clear();
}

// Translates the guest address on each call; it is of use only while guest_globals_ is allocated.
KernelGuestGlobals* KernelState::guest_globals() const {
  return memory_->TranslateVirtual<KernelGuestGlobals>(guest_globals_);
}
uint32_t KernelState::title_process_address() const {
  return guest_globals_ + offsetof(KernelGuestGlobals, title_process);
}
uint32_t KernelState::system_process_address() const {
  return guest_globals_ + offsetof(KernelGuestGlobals, system_process);
}

// `process` must point into guest memory, as its guest address is needed for the list heads. The
// TLS fields other than the area's size are left to SetProcessTlsLayout.
void KernelState::InitProcessRecord(X_KPROCESS* process, uint8_t process_type, uint8_t priority_1,
                                    uint8_t priority_2, uint8_t priority_3) {
  constexpr int32_t kQuantum = 60;
  constexpr uint32_t kDefaultStackSize = 16384;
  constexpr uint16_t kTlsSlotAreaSize = 128;

  const uint32_t address = memory_->HostToGuest(process);
  // An empty list is a head whose two links hold its own guest address.
  const auto empty_list = [&](size_t offset) -> X_LIST_ENTRY {
    const auto head = static_cast<uint32_t>(address + offset);
    return {head, head};
  };
  process->threads = empty_list(offsetof(X_KPROCESS, threads));
  process->unknown_54 = empty_list(offsetof(X_KPROCESS, unknown_54));
  process->quantum = kQuantum;
  process->unknown_10 = 0;
  process->thread_count = 0;
  process->priorities[0] = priority_1;
  process->priorities[1] = priority_2;
  process->priorities[2] = priority_3;
  process->unknown_1B = 6;
  process->default_stack_size = kDefaultStackSize;
  process->tls_slot_area_size = kTlsSlotAreaSize;
  process->process_type = process_type;
}

// Sets the size of the slot area and a bitmap of free slots, filled from the highest bit of each
// word. For 33 slots it rounds up to 36: the area takes 144 bytes, the first word is 0xFFFFFFFF,
// the second 0xF0000000 and any further ones 0.
void KernelState::SetProcessTlsLayout(X_KPROCESS* process, uint32_t slot_count, uint32_t raw_data) {
  constexpr uint32_t kSlotSize = 4;
  constexpr uint64_t kLargestArea = 0xFFF0;
  // Slots come in fours.
  const uint64_t slots = (uint64_t{slot_count} + 3) / 4 * 4;
  // The field has 16 bits, so the size is capped at 0xFFF0 and cannot wrap.
  process->tls_slot_area_size = static_cast<uint16_t>(std::min(slots * kSlotSize, kLargestArea));
  process->tls_raw_data = raw_data;
  for (uint32_t word = 0; word < std::size(process->free_tls_slots); ++word) {
    // Signed, because the difference goes below zero for words past the last slot; the clamp makes
    // that 0.
    const uint64_t free = std::clamp<int64_t>(int64_t(slots) - int64_t{word} * 32, 0, 32);
    // Shifted in 64 bits, as a word without free slots needs a shift by 32, which is undefined for
    // a 32-bit value.
    process->free_tls_slots[word] = static_cast<uint32_t>(0xFFFFFFFFull << (32 - free));
  }
}

uint8_t KernelState::process_type() const {
  return guest_globals()->title_process.process_type;
}
// Changes the title's process record in guest memory, where guest code can see it too.
void KernelState::SetProcessType(uint8_t type) {
  guest_globals()->title_process.process_type = type;
}

// Duplicates are kept, so a routine registered twice is listed twice.
void KernelState::RegisterTitleTerminateNotification(uint32_t routine, uint32_t priority) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  title_terminate_notifications_.push_back({routine, priority});
}

// Removes just the first entry for the routine, and an unknown routine is ignored.
void KernelState::RemoveTitleTerminateNotification(uint32_t routine) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const auto found = std::ranges::find(title_terminate_notifications_, routine,
                                       &TitleTerminateNotification::routine);
  if (found != title_terminate_notifications_.end()) title_terminate_notifications_.erase(found);
}

// Null if unknown. The lock covers only the lookup, so the pointer must not be used after the
// record has been removed.
GuestFiberRecord* KernelState::GetFiberRecord(uint32_t fiber_address) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  const auto fiber = fibers_.find(fiber_address);
  return fiber == fibers_.end() ? nullptr : &fiber->second;
}

// Replaces a record that already exists for this address.
void KernelState::SetFiberRecord(uint32_t fiber_address, GuestFiberRecord record) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  fibers_[fiber_address] = std::move(record);
}

// Drops the record alone; unlike the destructor, it does not release the guest stack or block.
void KernelState::RemoveFiberRecord(uint32_t fiber_address) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  fibers_.erase(fiber_address);
}

// The first name stays, and later texts for the same fiber are ignored. Address 0x82001000 with
// "Main" gives "Fiber 82001000 (Main)". The returned text belongs to the table.
const char* KernelState::SetFiberName(uint32_t fiber_address, std::string_view text) {
  std::lock_guard guard(fiber_name_mutex_);
  const auto [name, is_new] = fiber_names_.try_emplace(fiber_address);
  if (is_new) name->second = fmt::format("Fiber {:08X} ({})", fiber_address, text);
  return name->second.c_str();
}

// Returns the previous level, which the caller has to hand to LeaveDispatchLevel on the same
// thread, since both work on the current thread's processor record.
uint8_t KernelState::EnterDispatchLevel() {
  constexpr uint8_t kDispatchLevel = 2;
  auto* const processor =
      memory_->TranslateVirtual<X_KPCR>(XThread::GetCurrentThread()->pcr_address());
  processor->is_at_dispatch_level = 1;
  return std::exchange(processor->current_irql, kDispatchLevel);
}

void KernelState::LeaveDispatchLevel(uint8_t previous_irql) {
  auto* const processor =
      memory_->TranslateVirtual<X_KPCR>(XThread::GetCurrentThread()->pcr_address());
  processor->is_at_dispatch_level = 0;
  processor->current_irql = previous_irql;
}

}  // namespace orvane::system
