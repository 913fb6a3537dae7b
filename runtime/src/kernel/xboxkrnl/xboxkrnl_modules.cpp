// How games look up what they did not import.
#include <orvane/core/log.h>
#include <orvane/kernel/export.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/memory.h>
#include <orvane/system/xmodule.h>
#include <orvane/system/xthread.h>

#include <algorithm>
#include <cstring>
#include <string_view>

namespace orvane::kernel::xboxkrnl {
namespace {

using system::X_LDR_DATA_TABLE_ENTRY;
using system::XModule;

// Games hold the address of a module's record as its handle.
system::object_ref<XModule> FindModule(u32 handle) {
  memory::Memory& memory = *system::kernel_state()->memory();
  // The handle comes straight from the game, so the whole record must be readable before it is
  // translated; otherwise an empty reference goes back.
  if (!memory.IsReadable(handle, sizeof(X_LDR_DATA_TABLE_ENTRY))) return {};
  auto module = XModule::FromGuestModuleRecord(
      system::kernel_state(), memory.TranslateVirtual<X_LDR_DATA_TABLE_ENTRY>(handle));
  // The module found must name this very address as its record, or readable memory that is no
  // record could pass for a handle.
  return module && module->guest_module_record() == handle ? module : nullptr;
}

// Empty when there is no text of a sensible length.
std::string_view ReadName(u32 address) {
  constexpr uint32_t kLongest = 256;
  constexpr uint32_t kPage = 0x1000;
  memory::Memory& memory = *system::kernel_state()->memory();
  // When 256 bytes cannot be read, the name may still end before the next page: at 0x1FF0 only
  // 0x1000 - 0xFF0 = 16 bytes are tried.
  const uint32_t room =
      memory.IsReadable(address, kLongest) ? kLongest : std::min(kLongest, kPage - address % kPage);
  if (!memory.IsReadable(address, room)) return {};
  const char* const text = memory.TranslateVirtual<char>(address);
  const size_t length = strnlen(text, room);
  // strnlen returns room when it meets no terminator, so such text counts as no name, and the
  // longest name has 255 characters.
  return length < room ? std::string_view(text, length) : std::string_view();
}

}  // namespace

// The export is an ordinal, or the address of a name.
u32 XexGetProcedureAddress_entry(u32 module_handle, u32 ordinal, mapped_u32 out_address) {
  const auto module = FindModule(module_handle);
  if (!module) return X_STATUS_INVALID_HANDLE;
  const system::XThread* const thread = system::XThread::GetCurrentThread();
  // The link register tells the lookup where the game called from; without a current thread it
  // gets 0.
  const auto caller = thread ? static_cast<u32>(thread->thread_state()->context()->lr) : 0;
  const u32 address = ordinal <= 0xFFFF
                          ? module->GetProcAddressByOrdinal(static_cast<uint16_t>(ordinal), caller)
                          : module->GetProcAddressByName(ReadName(ordinal));
  // Written before the result is judged, so after a failed lookup the game reads 0 here.
  if (out_address) *out_address = address;
  if (address != 0) return X_STATUS_SUCCESS;
  log::Warn(log::krnl_category(),
            "ERROR: XexGetProcedureAddress ordinal {} (0x{:X}) in '{}' not found!", ordinal,
            ordinal, module->name());
  return X_STATUS_DRIVER_ENTRYPOINT_NOT_FOUND;
}
ORVANE_EXPORT(XexGetProcedureAddress);

}  // namespace orvane::kernel::xboxkrnl
