// Faults in guest memory: writes to watched pages, and the register windows of devices.
#include <orvane/core/log.h>
#include <orvane/platform/host_memory.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <limits>
#include <mutex>

namespace orvane::memory {

// Gives this object a fresh handler for host faults and returns false if none could be registered.
// Both callbacks receive this object as their context, so it must stay at the same address while
// the handler lives.
bool Memory::InstallFaultHandler() {
  // Install returns null while another handler is registered, so the old one has to be destroyed
  // before the call. The assignment below would destroy it too late.
  mmio_handler_.reset();
  // The third pointer is the last byte of physical memory, not one past it; the handler compares
  // with it inclusively.
  mmio_handler_ = runtime::MMIOHandler::Install(
      virtual_membase_, physical_membase_, physical_membase_ + (kPhysicalSize - 1),
      [](const void* memory, const void* host_address) {
        return static_cast<const Memory*>(memory)->HostToGuest(host_address);
      },
      this,
      [](void* memory, void* host_address, bool is_write) {
        return static_cast<Memory*>(memory)->AccessViolationCallback(
            static_cast<uint8_t*>(host_address), is_write);
      },
      this);
  return mmio_handler_ != nullptr;
}

// Returns true if the faulting instruction can be run again. Watches are asked first, then a write
// is checked against the guest's own permissions. The handler calls this with the global mutex
// held.
bool Memory::AccessViolationCallback(uint8_t* host_address, bool is_write) {
  if (host_address < virtual_membase_ || host_address >= physical_membase_) return false;
  const uint32_t address = HostToGuest(host_address);
  if (TriggerPhysicalWatchCallbacks(address, 1, is_write, false, true)) return true;
  const PhysicalAddress physical = PhysicalAddressOf(address);
  // From here on only writes to addresses with a physical counterpart remain.
  if (!is_write || physical == PhysicalAddress{0xFFFFFFFF}) return false;

  // No watch explains it. The guest may be allowed to write here all the same, in this window or in
  // the one that the memory was allocated through.
  MemoryProtect protect = MemoryProtect::kNone, physical_protect = MemoryProtect::kNone;
  HeapForAddress(address)->QueryProtect(address, &protect);
  physical_heap_.QueryProtect(ValueOf(physical), &physical_protect);
  if (AllowsWriting(protect) || AllowsWriting(physical_protect)) {
    // Rounds down to the start of the host page: with pages of 0x1000 bytes, an address ending in
    // 0x1234 loses 0x234 and ends in 0x1000.
    uint8_t* const page = host_address - reinterpret_cast<uintptr_t>(host_address) % PageSize();
    if (Protect(page, PageSize(), PageAccess::kReadWrite)) {
      log::Warn(log::sys_category(),
                "Recovered stale physical page protection for guest {:08X} (host {:016X}, "
                "guest_protect {:08X})",
                address, reinterpret_cast<uintptr_t>(page),
                static_cast<uint32_t>(AllowsWriting(protect) ? protect : physical_protect));
      return true;
    }
  }
  log::Error(log::sys_category(),
             "Unhandled guest physical write fault: guest={:08X} host={:016X} phys={:08X} "
             "guest_protect={:08X} physical_protect={:08X}",
             address, reinterpret_cast<uintptr_t>(host_address), ValueOf(physical),
             static_cast<uint32_t>(protect), static_cast<uint32_t>(physical_protect));
  return false;
}

bool Memory::TriggerPhysicalWatchCallbacks(uint32_t address, uint32_t length, bool is_write,
                                           bool unwatch_exact_range, bool unprotect) {
  BaseHeap* const heap = HeapForAddress(address);
  // Addresses outside the heaps give null. The type check is also what permits the cast to
  // PhysicalHeap below.
  if (!heap || heap->heap_type() != HeapType::kPhysical) return false;
  return static_cast<PhysicalHeap*>(heap)->TriggerWatchCallbacks(address, length, is_write,
                                                                 unwatch_exact_range, unprotect);
}

// The same physical bytes can be reached through three windows, so a watch set in just one of them
// would miss accesses through the other two.
void Memory::WatchPhysicalRange(PhysicalAddress address, uint32_t length, bool watch,
                                bool no_access) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());  // once for all of them
  for (PhysicalHeap* heap : {&heap_A0000000_, &heap_C0000000_, &heap_E0000000_}) {
    heap->WatchPhysicalRange(address, length, watch, no_access);
  }
}

// The handle is the address of the record. It stays valid when the vector grows, because only the
// owning pointers move.
void* Memory::AddPhysicalWatchCallback(PhysicalWatchCallback callback, void* context) {
  auto record = std::make_unique<WatchCallback>(callback, context);
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  watch_callbacks_.push_back(std::move(record));
  return watch_callbacks_.back().get();
}

// A null or unknown handle matches no record and removes nothing.
void Memory::RemovePhysicalWatchCallback(void* handle) {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  std::erase_if(watch_callbacks_, [&](const auto& record) { return record.get() == handle; });
}

// Intersects the ranges that the watchers answer with. Answers 0x1000 to 0x3FFF and 0x2000 to
// 0x5FFF give 0x2000 to 0x3FFF; no watchers give the full 32-bit range, and disjoint answers give
// a first above the last. It takes no lock itself, so the caller must hold the global mutex.
Memory::AddressSpan Memory::NotifyWatchers(PhysicalAddress start, uint32_t length,
                                           bool exact_range) {
  constexpr uint32_t kEnd = std::numeric_limits<uint32_t>::max();
  AddressSpan common = {0, kEnd};
  for (const auto& watcher : watch_callbacks_) {
    const auto [first, count] =
        watcher->callback(watcher->context, ValueOf(start), length, exact_range);
    // A count of 0 is treated as 1, or the last address would fall before the first. The sum needs
    // 64 bits: 0xFFFFF000 with a count of 0x2000 ends at 0x100000FFF and is then cut to kEnd.
    const uint64_t last = uint64_t{first} + std::max(count, 1u) - 1;
    common.first = std::max(common.first, first);
    common.last = static_cast<uint32_t>(std::min<uint64_t>({common.last, last, kEnd}));
  }
  return common;
}

bool Memory::EndAllWatches() {
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  bool any_ended = false;
  for (PhysicalHeap* heap : {&heap_A0000000_, &heap_C0000000_, &heap_E0000000_}) {
    // This form does not short-circuit, so the later heaps end their watches even after an earlier
    // one has reported some.
    any_ended |= heap->EndAllWatches();
  }
  if (any_ended) NotifyWatchers(PhysicalAddress{0}, kPhysicalSize, true);
  return any_ended;
}

// Needs the handler from InstallFaultHandler. The pages are committed without access before the
// range is registered, so a failure here leaves no range behind.
bool Memory::AddVirtualMappedRange(uint32_t virtual_address, uint32_t mask, uint32_t size,
                                   void* context, runtime::MMIOReadCallback read_callback,
                                   runtime::MMIOWriteCallback write_callback) {
  // Every plain access has to fault.
  if (!mmio_handler_ || !AllocFixed(TranslateVirtual(virtual_address), size,
                                    AllocationType::kCommit, PageAccess::kNoAccess)) {
    log::Error(log::sys_category(), "Unable to map range; commit/protect failed");
    return false;
  }
  return mmio_handler_->AddRange(virtual_address, mask, size, context, read_callback,
                                 write_callback);
}

// The result points into the handler's vector, and adding another range may invalidate it. Null
// means no match or no handler.
runtime::MMIORange* Memory::FindMmioRange(uint32_t address) {
  return mmio_handler_ ? mmio_handler_->FindRange(address) : nullptr;
}

}  // namespace orvane::memory
