// Ending the title, and what it leaves for the next one. No next one is ever started.
#include <orvane/core/tell_player.h>
#include <orvane/kernel/xam/xam_module.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/system/user_module.h>

#include <algorithm>

#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {
namespace {

constexpr u32 kDvdTrayState = 1;

// The record lives in the module, which is how data set by one export is found by a later call to
// another.
XamModule::TitleLaunchInfo& LaunchInfo() {
  return XamModule::Current()->launch_info();
}

// A bare name is that of a file beside the running executable.
std::string LaunchPathOf(std::string_view name) {
  // Takes the name as the game gave it and returns the path to record, without checking that such
  // a file exists.
  if (name.empty()) return "game:\\default.xex";
  const auto module = kernel_state()->GetExecutableModule();
  if (!module || name.find('\\') != name.npos) return std::string(name);
  // Beside "d:\game\default.xex" the name "b.xex" becomes "d:\game\b.xex". If the module's path
  // has no backslash, npos + 1 wraps to 0 and the name stands alone.
  return module->path().substr(0, module->path().rfind('\\') + 1).append(name);
}

}  // namespace

u32 XamLoaderSetLaunchData_entry(MappedPtr<uint8_t> data, u32 size) {
  // Checked before anything is stored, so a refused call keeps the earlier data. Null with a size
  // of zero passes and clears it.
  if (!IsGuestBuffer(data, size)) return X_ERROR_INVALID_PARAMETER;
  XamModule::TitleLaunchInfo& info = LaunchInfo();
  info.has_data = size != 0;
  // The bytes are copied, so the game may reuse its buffer afterwards.
  info.data.assign(data.get(), data.get() + size);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamLoaderSetLaunchData);

u32 XamLoaderGetLaunchDataSize_entry(mapped_u32 out_size) {
  if (!out_size) return X_ERROR_INVALID_PARAMETER;
  const XamModule::TitleLaunchInfo& info = LaunchInfo();
  *out_size = static_cast<u32>(info.data.size());
  // The size has been written even when there is no data, and is then zero.
  return info.has_data ? X_ERROR_SUCCESS : X_ERROR_NOT_FOUND;
}
ORVANE_EXPORT(XamLoaderGetLaunchDataSize);

u32 XamLoaderGetLaunchData_entry(MappedPtr<uint8_t> buffer, u32 capacity) {
  const XamModule::TitleLaunchInfo& info = LaunchInfo();
  if (!info.has_data) return X_ERROR_NOT_FOUND;
  // A capacity of 4 against ten stored bytes copies four. The buffer is checked for the bytes to
  // be copied, not for the full capacity that the game claims.
  const size_t size = std::min<size_t>(capacity, info.data.size());
  if (!IsGuestBuffer(buffer, size)) return X_ERROR_INVALID_PARAMETER;
  std::copy_n(info.data.data(), size, buffer.get());
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamLoaderGetLaunchData);

void XamLoaderLaunchTitle_entry(mapped_string name, u32 flags) {
  // The flags are replaced even without a name, while the path then stays that of the last call.
  LaunchInfo().flags = flags;
  // Without a name the game goes back to the console's own menu.
  if (name) {
    // The path is recorded with its original bytes, and only the message gets a version in valid
    // UTF-8.
    LaunchInfo().path = LaunchPathOf(name.get());
    TellPlayer(fmt::format("The game wants to continue as '{}', which cannot be started here",
                           string::ToValidUtf8(LaunchInfo().path)));
  }
  kernel_state()->TerminateTitle();
}
ORVANE_EXPORT(XamLoaderLaunchTitle);

void XamLoaderTerminateTitle_entry() {
  kernel_state()->TerminateTitle();
}
ORVANE_EXPORT(XamLoaderTerminateTitle);

u32 XamLoaderGetDvdTrayState_entry(mapped_u32 out_state) {
  // The game may pass null, which counts as success as well.
  if (out_state) *out_state = kDvdTrayState;
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamLoaderGetDvdTrayState);

u32 XamSwapDisc_entry(u32 disc_number) {
  log::Debug(krnl_category(), "XamSwapDisc({}) - stub, returning success", disc_number);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamSwapDisc);

}  // namespace orvane::kernel::xam
