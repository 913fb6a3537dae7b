/*
 * Sets up the kernel module whose functions and variables a game imports by ordinal. The
 * constructor fills the export table, then gives guest memory to the exported variables and ties
 * further ordinals to records that the kernel state already holds. What the guest reads is stored
 * in big-endian order. The settings for the monitors and the command line are read during
 * construction, so a later change to them has no effect here. Afterwards a timer keeps the tick
 * count in the time stamp bundle up to date.
 */
#include <orvane/core/cvar.h>
#include <orvane/kernel/export_tables.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_module.h>
#include <orvane/kernel/xboxkrnl/xboxkrnl_video.h>
#include <orvane/platform/clock.h>
#include <orvane/system/kernel_state.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <string>

#include "xboxkrnl_variables.h"

ORVANE_CVAR(bool, log_high_frequency_kernel_calls, false, "Kernel",
            "Log kernel calls with the kHighFrequency tag");
ORVANE_CVAR(std::string, cl, "", "Kernel", "Specify additional command-line provided to guest");
ORVANE_CVAR(bool, kernel_debug_monitor, false, "Kernel", "Enable debug monitor");
ORVANE_CVAR(bool, kernel_cert_monitor, false, "Kernel", "Enable cert monitor");

namespace orvane::kernel::xboxkrnl {

XboxkrnlModule::XboxkrnlModule(Runtime*, system::KernelState* kernel_state)
    : KernelModule(kernel_state, "br:\\xboxkrnl.exe") {
  BuildExportTable(Library::kXboxkrnl, export_resolver());
  RegisterVideoExports(export_resolver(), kernel_state);
  AddMonitors();
  AddConsoleInformation();
  AddCommandLine();
  AddTimeStampBundle();
  MapKernelRecords();
}

// The first word tells where the monitor's data are, 0 when there is no monitor.
void XboxkrnlModule::AddMonitors() {
  const auto add = [this](uint16_t ordinal, bool is_enabled, uint32_t size) {
    // A monitor that is off gets just the pointer word. One that is on has its data right behind
    // that word: a variable at 0x1000 would hold 0x1004, and of 40 bytes 36 are left for data.
    const auto monitor = AddVariable(*export_resolver(), *memory(), ordinal, is_enabled ? size : 4);
    if (is_enabled) StoreBigEndian<uint32_t>(monitor.host, monitor.guest_address + 4);
  };
  add(0x059, cvars::kernel_debug_monitor(), 40);  // KeDebugMonitorData
  add(0x266, cvars::kernel_cert_monitor(), 8);    // KeCertMonitorData
}

void XboxkrnlModule::AddConsoleInformation() {
  const auto add = [this](uint16_t ordinal, uint32_t size,
                          std::initializer_list<uint8_t> content = {}) {
    // Content may be shorter than the variable but must not be longer, as the copy does not check
    // the size. The bytes are given in guest order and need no swap.
    std::ranges::copy(content, AddVariable(*export_resolver(), *memory(), ordinal, size).host);
  };
  // Three cores with two hardware threads each.
  constexpr uint8_t kProcessors = 6;
  add(0x156, 16, {0, 0, 0, 0x20, kProcessors});            // XboxHardwareInfo
  add(0x00C, 4, {0xFF, 0xFF, 0xFF, 0xFF});                 // ExConsoleGameRegion: all
  add(0x193, 4);                                           // XexExecutableModuleHandle
  add(0x1AF, 256);                                         // ExLoadedImageName
  add(0x158, 8, {0, 2, 0xFF, 0xFF, 0xFF, 0xFF, 0x80, 0});  // XboxKrnlVersion
}

void XboxkrnlModule::AddCommandLine() {
  constexpr uint32_t kUnit = 1024;
  std::string command_line = "\"default.xex\"";
  // The space keeps the added arguments apart from the quoted name of the executable.
  if (const std::string more = cvars::cl(); !more.empty()) command_line += " " + more;
  // Rounds up to whole units and always leaves at least one byte after the text, as room for a
  // terminator: 13 characters take 1024 bytes, and 1024 characters take 2048.
  const uint32_t size = static_cast<uint32_t>(command_line.size()) / kUnit * kUnit + kUnit;
  // ExLoadedCommandLine
  std::ranges::copy(command_line, AddVariable(*export_resolver(), *memory(), 0x1AE, size).host);
}

void XboxkrnlModule::AddTimeStampBundle() {
  constexpr uint32_t kSize = 24;
  // The offset of the tick count within the bundle. The other bytes are not written here.
  constexpr uint32_t kTickCount = 16;
  uint8_t* const bundle = AddVariable(*export_resolver(), *memory(), 0x0AD, kSize).host;
  auto* const tick_count = reinterpret_cast<uint32_t*>(bundle + kTickCount);
  // The pointer is captured by value, because the timer still calls this after the function has
  // returned. The count is cut to 32 bits and so starts again from 0 after about 49.7 days.
  const auto update = [tick_count] {
    // Games read it at any moment.
    std::atomic_ref(*tick_count)
        .store(ByteSwap(static_cast<uint32_t>(Clock::GuestUptimeMillis())),
               std::memory_order_relaxed);
  };
  // Writes the first value at once, so the game does not have to wait for the timer's first tick
  // to find one.
  update();
  // Kept in a member, because a local timer would be gone at the end of this function.
  tick_timer_ = thread::HighResolutionTimer::CreatePeriodic(std::chrono::milliseconds(1), update);
}

void XboxkrnlModule::MapKernelRecords() {
  using Globals = system::KernelGuestGlobals;
  const struct {
    uint16_t ordinal;
    size_t offset;
  } kRecords[] = {
      {0x01B, offsetof(Globals, thread_type)},
      {0x00E, offsetof(Globals, event_type)},
      {0x012, offsetof(Globals, mutant_type)},
      {0x017, offsetof(Globals, semaphore_type)},
      {0x01C, offsetof(Globals, timer_type)},
      {0x036, offsetof(Globals, io_completion_type)},
      {0x03A, offsetof(Globals, io_device_type)},
      {0x03E, offsetof(Globals, io_file_type)},
      {0x106, offsetof(Globals, directory_type)},
      {0x112, offsetof(Globals, symbolic_link_type)},
      {0x2DB, offsetof(Globals, usbd_boot_enumeration_done)},
  };
  // These variables get no memory of their own. Each ordinal leads to a field inside the kernel's
  // globals, so the game and the kernel state share the same records. The address of the globals
  // is read here, and so must be final before the module is constructed.
  for (const auto& record : kRecords) {
    export_resolver()->SetVariableMapping(
        "xboxkrnl.exe", record.ordinal,
        kernel_state()->guest_globals_address() + static_cast<uint32_t>(record.offset));
  }
}

}  // namespace orvane::kernel::xboxkrnl
