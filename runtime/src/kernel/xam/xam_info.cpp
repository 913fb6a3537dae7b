// What games ask about the console and themselves; dates, resource locators and system memory.
#include <orvane/kernel/xam/xam_locale.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/memory.h>
#include <orvane/system/user_module.h>
#include <orvane/system/xex_format.h>
#include <timezoneapi.h>

#include <algorithm>
#include <optional>

#include "kernel/xam/export_support.h"
#include "kernel/xam/user/local_user.h"

namespace orvane::kernel::xam {
namespace {

constexpr u32 kSystemVersion = 0x200CE900;
// The trace in XGetAVPack spells this number out, so the two have to change together.
constexpr u32 kAvPack = 6;
constexpr X_STATUS X_STATUS_INVALID_PARAMETER_1 = 0xC00000EF;
constexpr X_RESULT X_E_OUTOFMEMORY = 0x8007000E;

// A schema that describes no calls.
struct OnlineSchema {
  // Guest address of the array below, 8 bytes past the start of the struct. It is known only once
  // the schema has its place in guest memory.
  be_u32 data_address;
  // 11 words, so 44 bytes.
  be_u32 data_size = sizeof data;
  be_u32 data[11] = {0, 0, 0, 0x2C, 0x2C, 0x2C, 4, 0x2C, 0, 0x2C0000, 0x18};
};
static_assert(sizeof(OnlineSchema) == 52);

// Gives nothing when either conversion fails, as for a time too large for FileTimeToSystemTime.
// The null time zone stands for the one now active on the host.
std::optional<SYSTEMTIME> LocalTimeOf(u64 time) {
  const FILETIME file_time = {static_cast<DWORD>(time), static_cast<DWORD>(time >> 32)};
  SYSTEMTIME universal, local;
  if (!FileTimeToSystemTime(&file_time, &universal) ||
      !SystemTimeToTzSpecificLocalTime(nullptr, &universal, &local)) {
    return std::nullopt;
  }
  return local;
}

void WriteLocalTime(u64 time, mapped_wstring buffer, u32 capacity,
                    std::string (*format)(const SYSTEMTIME&)) {
  if (!IsGuestBuffer(buffer, capacity)) return;
  // Cleared before the conversion, so a time that cannot be converted leaves an empty text and not
  // what the buffer held before.
  std::fill_n(buffer.get(), capacity, u'\0');
  if (const auto local = LocalTimeOf(time)) {
    WriteGuestText({buffer.get(), capacity}, string::ToUtf16Lossy(format(*local)));
  }
}

X_RESULT keXamBuildResourceLocator(u64 module, std::u16string_view container,
                                   mapped_wstring resource, mapped_wstring buffer, u32 capacity) {
  // A null buffer is accepted only together with a capacity of 0.
  if (capacity != 0 && !buffer) return X_ERROR_INVALID_PARAMETER;
  std::u16string locator;
  if (module != 0) {
    // Only the low 32 bits of the module are printed, as guest addresses have no more.
    locator = string::ToUtf16Lossy(fmt::format("section://{:X},", static_cast<u32>(module)));
    locator.append(container);
  } else {
    locator.append(u"file://media:/").append(container).append(u".xzp");
    log::Debug(krnl_category(),
               "XamBuildResourceLocator({0}) returning locator to local file {0}.xzp",
               string::ToUtf8Lossy(container));
  }
  WriteGuestText({buffer.get(), capacity}, locator + u'#' + ReadGuestText(resource));
  return X_ERROR_SUCCESS;
}

}  // namespace

ORVANE_EXPORT_CONSTANT(XamFeatureEnabled, 0);
ORVANE_EXPORT_CONSTANT(XamGetSystemVersion, kSystemVersion);
ORVANE_EXPORT_CONSTANT(XGetGameRegion, brXGetGameRegion());
ORVANE_EXPORT_CONSTANT(XGetLanguage, cvars::user_language());
ORVANE_EXPORT_CONSTANT(XamQueryLiveHiveW, X_STATUS_INVALID_PARAMETER_1);

u32 XGetAVPack_entry() {
  if (cvars::log_noisy()) log::Trace(krnl_category(), "[XGetAVPack] -> 6");
  return kAvPack;
}
ORVANE_EXPORT(XGetAVPack);

void XCustomRegisterDynamicActions_entry() {}
ORVANE_EXPORT(XCustomRegisterDynamicActions);

u32 XamGetOnlineSchema_entry() {
  // Makes the test and the allocation one step, so that two threads cannot each allocate a schema.
  const std::lock_guard region(runtime::GetGlobalCriticalMutex());
  // A reference to the module's own field: the assignment below is what makes later calls return
  // the same block.
  uint32_t& address = XamModule::Current()->online_schema_address();
  if (address != 0) return address;
  memory::Memory& memory = *kernel_state()->memory();
  address = memory.SystemAlloc(sizeof(OnlineSchema), kSystemBlockAlignment);
  // The field stays 0 after a failure, so the next call tries again.
  if (address == 0) return 0;
  *memory.TranslateVirtual<OnlineSchema>(address) = {
      .data_address = address + u32{offsetof(OnlineSchema, data)}};
  return address;
}
ORVANE_EXPORT(XamGetOnlineSchema);

u32 XamGetCurrentTitleId_entry() {
  return kernel_state()->title_id();
}
ORVANE_EXPORT(XamGetCurrentTitleId);

// The game's variable is written only on success; after an error it keeps its old value.
u32 XamGetExecutionId_entry(mapped_u32 out_address) {
  if (!out_address) return X_ERROR_INVALID_PARAMETER;
  const auto module = kernel_state()->GetExecutableModule();
  if (!module) return X_STATUS_UNSUCCESSFUL;
  uint32_t address = 0;
  const X_STATUS status = module->GetOptionalHeaderValue(runtime::kXexExecutionInfo, &address);
  if (XSucceeded(status)) *out_address = address;
  return status;
}
ORVANE_EXPORT(XamGetExecutionId);

void XamFormatDateString_entry(u32, u64 time, mapped_wstring buffer, u32 capacity) {
  // Month before day, whatever the language: 4 July 2008 gives 07/04/2008.
  WriteLocalTime(time, buffer, capacity, [](const SYSTEMTIME& local) {
    return fmt::format("{:02d}/{:02d}/{}", local.wMonth, local.wDay, local.wYear);
  });
}
ORVANE_EXPORT(XamFormatDateString);

void XamFormatTimeString_entry(u32, u64 time, mapped_wstring buffer, u32 capacity) {
  // Hours run from 00 to 23 and seconds are dropped, so five past three in the afternoon gives
  // 15:05.
  WriteLocalTime(time, buffer, capacity, [](const SYSTEMTIME& local) {
    return fmt::format("{:02d}:{:02d}", local.wHour, local.wMinute);
  });
}
ORVANE_EXPORT(XamFormatTimeString);

u32 XamBuildResourceLocator_entry(u64 module, mapped_wstring container, mapped_wstring resource,
                                  mapped_wstring buffer, u32 capacity) {
  return keXamBuildResourceLocator(module, ReadGuestText(container), resource, buffer, capacity);
}
ORVANE_EXPORT(XamBuildResourceLocator);

#define SYSTEM_LOCATOR_EXPORT(name, container)                                     \
  u32 name##_entry(mapped_wstring resource, mapped_wstring buffer, u32 capacity) { \
    return keXamBuildResourceLocator(0, container, resource, buffer, capacity);    \
  }                                                                                \
  ORVANE_EXPORT(name)
SYSTEM_LOCATOR_EXPORT(XamBuildGamercardResourceLocator, u"gamercrd");
SYSTEM_LOCATOR_EXPORT(XamBuildSharedSystemResourceLocator, u"shrdres");
// The same container as the line above, so both exports build the same locator for a resource.
SYSTEM_LOCATOR_EXPORT(XamBuildLegacySystemResourceLocator, u"shrdres");
SYSTEM_LOCATOR_EXPORT(XamBuildXamResourceLocator, u"xam");

u32 XamAlloc_entry(u32 /*flags*/, u32 size, mapped_u32 out_address) {
  if (!out_address) return X_E_INVALIDARG;
  const uint32_t address = kernel_state()->memory()->SystemAlloc(size, kSystemBlockAlignment);
  *out_address = address;
  // Address 0 counts as a failure only if something was asked for; a size of 0 succeeds either
  // way. The address has been stored by now, so after a failure the game finds 0 there.
  return address == 0 && size != 0 ? X_E_OUTOFMEMORY : X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamAlloc);

// The game is told of success whatever address it passes.
u32 XamFree_entry(u32 address) {
  kernel_state()->memory()->SystemFree(address);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamFree);

}  // namespace orvane::kernel::xam
