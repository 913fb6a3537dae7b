// Reports of human interface devices, for windows that have asked for them.
#include <errhandlingapi.h>
#include <winerror.h>

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

#include "desktop.h"
#include "input.h"
#include "kernel/result.h"
#include "message_queue.h"

namespace compat {
namespace {

// Nobody says when they are done with an input, so the newest stay readable.
constexpr size_t kMostInputs = 1024;
constexpr WPARAM kInForeground = 0, kInBackground = 1;

// Guarded by the desktop's lock.
struct RawInputs {
  std::map<std::pair<WORD, WORD>, RAWINPUTDEVICE> listeners;  // by usage page and usage
  // Only ever added to, because a handle is a place in this list.
  std::vector<RID_DEVICE_INFO_HID> devices;                   // their handles count from 1
  // The keys rise, so the first entry is the oldest.
  std::map<LPARAM, std::vector<BYTE>> inputs;
  LPARAM last_input = 0;
};
RawInputs& raw_inputs() {
  // Never freed, so a thread that still reports while the process ends finds it intact.
  static RawInputs& instance = *new RawInputs;
  return instance;
}

// Call with the lock held. A device seen before gets the same handle again, a new one is appended:
// the first gets 1, which leaves 0 to mean no device.
HANDLE HandleOf(const RID_DEVICE_INFO_HID& device) {
  auto& devices = raw_inputs().devices;
  const auto index = static_cast<size_t>(std::ranges::find(devices, device) - devices.begin());
  if (index == devices.size()) devices.push_back(device);
  return reinterpret_cast<HANDLE>(index + 1);
}

// Lays out a RAWINPUT whose reports run on past the end of the declared structure. Six bytes in
// reports of 3 give a count of 2 and, after 32 bytes of head, 38 bytes in all. A report size of 0
// gives a count of 0 instead of a division by zero.
std::vector<BYTE> Pack(HANDLE device, WPARAM place, std::span<const BYTE> reports, DWORD size) {
  constexpr size_t kReportsAt = offsetof(RAWINPUT, data.hid.bRawData);
  std::vector<BYTE> bytes(kReportsAt + reports.size());
  const RAWINPUT head{{RIM_TYPEHID, static_cast<DWORD>(bytes.size()), device, place},
                      {{size, size ? static_cast<DWORD>(reports.size() / size) : 0}}};
  // Copies the head only up to where the reports begin.
  std::memcpy(bytes.data(), &head, kReportsAt);
  std::ranges::copy(reports, bytes.begin() + kReportsAt);
  return bytes;
}

UINT Refuse(DWORD error) {
  SetLastError(error);
  return ~UINT{0};
}

// Without a buffer it stores the size needed and returns 0. With one too small it stores the size
// and fails. Otherwise it returns the number of bytes copied and leaves the size alone.
UINT CopyOut(const void* record, size_t record_size, void* data, UINT* size) {
  if (data && *size >= record_size) {
    std::memcpy(data, record, record_size);
    return static_cast<UINT>(record_size);
  }
  *size = static_cast<UINT>(record_size);
  return data ? Refuse(ERROR_INSUFFICIENT_BUFFER) : 0;
}

}  // namespace

void ReportRawInput(const RID_DEVICE_INFO_HID& device, std::span<const BYTE> reports,
                    DWORD report_size) {
  RawInputs& all = raw_inputs();
  std::unique_lock guard(desktop().lock);
  const auto listener = all.listeners.find({device.usUsagePage, device.usUsage});
  if (listener == all.listeners.end()) return;
  const HWND focus = desktop().focus_reported;
  // Without the focus, only listeners that asked for input in the background are served.
  if (!focus && !(listener->second.dwFlags & RIDEV_INPUTSINK)) return;
  // Cannot be null: RegisterRawInputDevices refuses RIDEV_INPUTSINK without a target, so a
  // listener without one gets this far only if there is a focus.
  const HWND window = listener->second.hwndTarget ? listener->second.hwndTarget : focus;
  const WPARAM place = focus ? kInForeground : kInBackground;
  const LPARAM input = ++all.last_input;
  // Makes room first, so there are never more than kMostInputs. A handle to the input dropped here
  // is no longer found.
  if (all.inputs.size() == kMostInputs) all.inputs.erase(all.inputs.begin());
  all.inputs[input] = Pack(HandleOf(device), place, reports, report_size);
  // The input is stored before its message is posted, so whoever takes the message can read it.
  guard.unlock();
  PostInput(window, WM_INPUT, place, input);
}

}  // namespace compat

BOOL RegisterRawInputDevices(const RAWINPUTDEVICE* devices, UINT count, UINT record_size) {
  using namespace compat;
  if (!devices || record_size != sizeof *devices) return Report(ERROR_INVALID_PARAMETER);
  const std::span wanted(devices, count);
  const auto is_sound = [](const RAWINPUTDEVICE& device) {
    if (device.dwFlags & ~RIDEV_INPUTSINK) return false;
    // IsWindow takes the desktop's lock, so this check has to be over before the lock is taken
    // below.
    return device.hwndTarget ? IsWindow(device.hwndTarget) != FALSE : device.dwFlags == 0;
  };
  // All records are checked before the first is stored, so one bad record changes nothing.
  if (!std::ranges::all_of(wanted, is_sound)) return Report(ERROR_INVALID_PARAMETER);
  std::lock_guard guard(desktop().lock);
  for (const RAWINPUTDEVICE& device : wanted) {
    // A later registration for the same usage replaces the earlier one.
    raw_inputs().listeners[{device.usUsagePage, device.usUsage}] = device;
  }
  return TRUE;
}

UINT GetRawInputData(HRAWINPUT input, UINT command, LPVOID data, UINT* size, UINT header_size) {
  using namespace compat;
  if (command != RID_INPUT || !size || header_size != sizeof(RAWINPUTHEADER)) {
    return Refuse(ERROR_INVALID_PARAMETER);
  }
  std::lock_guard guard(desktop().lock);
  // The handle is the lparam of WM_INPUT. Reading does not remove the input, so a program can ask
  // for the size first and then for the data.
  const auto found = raw_inputs().inputs.find(reinterpret_cast<LPARAM>(input));
  if (found == raw_inputs().inputs.end()) return Refuse(ERROR_INVALID_HANDLE);
  return CopyOut(found->second.data(), found->second.size(), data, size);
}

UINT GetRawInputDeviceInfoW(HANDLE device, UINT command, LPVOID data, UINT* size) {
  using namespace compat;
  if (command != RIDI_DEVICEINFO || !size) return Refuse(ERROR_INVALID_PARAMETER);
  std::lock_guard guard(desktop().lock);
  // A null handle wraps round to the largest number and fails the check below.
  const size_t index = reinterpret_cast<size_t>(device) - 1;
  if (index >= raw_inputs().devices.size()) return Refuse(ERROR_INVALID_HANDLE);
  const RID_DEVICE_INFO information{
      .cbSize = sizeof information, .dwType = RIM_TYPEHID, .hid = raw_inputs().devices[index]};
  return CopyOut(&information, sizeof information, data, size);
}
