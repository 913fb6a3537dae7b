// Tables in guest memory, after the images, in which translated code finds the host function of an
// indirect call.
#include <orvane/core/log.h>
#include <orvane/system/memory.h>

#include <algorithm>
#include <atomic>

namespace orvane::memory {
namespace {

// Counted in bytes of guest code, like code_size. At four bytes of code to a slot of eight, it
// adds 0x4000 slots, or 0x20000 bytes, to each table.
constexpr uint32_t kThunkReserve = 0x10000;

}  // namespace

bool Memory::InitializeFunctionTable(uint32_t code_base, uint32_t code_size, uint32_t image_base,
                                     uint32_t image_size) {
  const uint32_t address = image_base + image_size;
  // Every four bytes of code get one host pointer of eight bytes, hence the factor of 2: code of
  // 0x100000 bytes needs (0x100000 + 0x10000) * 2 = 0x220000. The sum is made in 64 bits because
  // doubling can pass 4 GiB.
  const uint64_t size = (uint64_t{code_size} + kThunkReserve) * 2;
  log::Debug(log::sys_category(),
             "Initializing function table at {:08X}, size {:08X} for code {:08X}-{:08X} (+{:08X} "
             "thunk reserve)",
             address, size, code_base, code_base + code_size, kThunkReserve);
  // An address below image_base means that the 32-bit sum wrapped.
  if (address < image_base || !heap_80000000_.Holds(address) ||
      !AllocateImagePages(address, size)) {
    log::Error(log::sys_category(), "Failed to allocate function table at {:08X}", address);
    return false;
  }
  // The record is added only after its pages exist, so that a lookup never finds a table without
  // memory.
  std::lock_guard lock(function_table_mutex_);
  function_tables_.push_back({address, code_base, code_size, kThunkReserve});
  return true;
}

bool Memory::DestroyFunctionTable(uint32_t code_base) {
  FunctionTableRecord table;
  {
    std::lock_guard lock(function_table_mutex_);
    const auto found = std::ranges::find(function_tables_, code_base,
                                         [](const FunctionTableRecord& t) { return t.code_base; });
    if (found == function_tables_.end()) return false;
    // Copied because erasing ends the iterator, while the log and the release below still need the
    // values after the mutex is let go.
    table = *found;
    function_tables_.erase(found);
  }
  log::Debug(log::sys_category(),
             "Destroying function table at {:08X}, size {:08X} for code {:08X}-{:08X}",
             table.table_address, table.table_size(), table.code_base,
             table.code_base + table.code_size);
  heap_80000000_.Release(table.table_address);
  return true;
}

bool Memory::SetFunctionTableEntry(uint32_t guest_address, void* host_function) {
  uint32_t slot;
  {
    std::lock_guard lock(function_table_mutex_);
    const auto found = std::ranges::find_if(function_tables_, [&](const FunctionTableRecord& t) {
      return guest_address >= t.code_base && guest_address < t.code_end();
    });
    if (found == function_tables_.end()) return false;
    const uint32_t offset = guest_address - found->code_base;
    if (offset % 4 != 0) return false;  // would lie across two slots
    // The same factor of 2 as in the table's size: code at offset 0x10 has its pointer at offset
    // 0x20.
    slot = found->table_address + offset * 2;
  }
  // Translated code may read it at this moment.
  std::atomic_ref(*TranslateVirtual<void*>(slot)).store(host_function, std::memory_order_release);
  return true;
}

bool Memory::HasFunctionTables() {
  std::lock_guard lock(function_table_mutex_);
  return !function_tables_.empty();
}

bool Memory::TouchesFunctionTable(uint32_t address, uint64_t length) {
  // The upper image heap shows the same memory as the lower one, where the tables are recorded, so
  // its addresses are moved down before comparing.
  if (address >= heap_90000000_.heap_base()) address -= kBetweenImageHeaps;
  const uint64_t end = address + length;
  std::lock_guard lock(function_table_mutex_);
  // Both ranges exclude their ends: one that stops exactly where a table starts does not touch it.
  return std::ranges::any_of(function_tables_, [&](const FunctionTableRecord& table) {
    return address < uint64_t{table.table_address} + table.table_size() &&
           end > table.table_address;
  });
}

}  // namespace orvane::memory
