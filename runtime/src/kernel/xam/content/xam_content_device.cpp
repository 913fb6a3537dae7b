// Where a game could keep its content, and how much room there is.
#include <kernel/export_stubs.h>
#include <orvane/system/xenumerator.h>

#include <algorithm>

#include "kernel/xam/content/content_devices.h"
#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {
namespace {

// The shift still fits an int, and the 64-bit type matters for the products below: 20 * 2^30 =
// 21474836480 is more than 32 bits hold.
constexpr uint64_t kGibibyte = 1 << 30;
// Fixed figures, not measured on the host. The enumerator lists the devices in this order. The
// second has no free space.
constexpr ContentDeviceDescriptor kDevices[] = {
    {kHardDiskDevice, 1, 20 * kGibibyte, 3 * kGibibyte, u"Dummy HDD"},
    {2, 4, 7 * kGibibyte, 0, u"Dummy ODD"},
};

// The guest's layout: 4 + 4 + 8 + 8 + 28 * 2 = 80 bytes.
struct X_CONTENT_DEVICE_DATA {
  be_u32 id;
  be_u32 type;
  be_u64 total_bytes;
  be_u64 free_bytes;
  be<char16_t> name[28];
};
static_assert(sizeof(X_CONTENT_DEVICE_DATA) == 80);

X_CONTENT_DEVICE_DATA RecordOf(const ContentDeviceDescriptor& device) {
  X_CONTENT_DEVICE_DATA record = {
      device.id, device.type, device.total_bytes, device.free_bytes, {}};
  WriteGuestText(record.name, device.name);
  return record;
}

}  // namespace

// The pointer leads into a constant table and stays good for as long as the program runs. Ids are
// compared, not used as indexes, so 0 gives null.
const ContentDeviceDescriptor* FindContentDevice(uint32_t id) {
  const auto found = std::ranges::find(kDevices, id, &ContentDeviceDescriptor::id);
  return found == std::end(kDevices) ? nullptr : found;
}

u32 XamContentGetDeviceName_entry(u32 device_id, mapped_wstring buffer, u32 capacity) {
  const ContentDeviceDescriptor* const device = FindContentDevice(device_id);
  if (!device) return X_ERROR_DEVICE_NOT_CONNECTED;
  // The capacity counts characters and must leave one for the closing zero: "Dummy HDD" has 9 and
  // needs 10. This is tested before the buffer, so a null buffer with too little room gives the
  // size error.
  if (capacity <= device->name.size()) return X_ERROR_INSUFFICIENT_BUFFER;
  if (!buffer) return X_ERROR_INVALID_PARAMETER;
  WriteGuestText({buffer.get(), capacity}, device->name);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamContentGetDeviceName);

u32 XamContentGetDeviceState_entry(u32 device_id, u32 overlapped) {
  if (FindContentDevice(device_id)) return Deliver(X_ERROR_SUCCESS, overlapped);
  if (overlapped == 0) return X_ERROR_DEVICE_NOT_CONNECTED;
  // With an overlapped, the call itself reports pending. The failure goes into the overlapped,
  // with the missing device as the extended error.
  kernel_state()->CompleteOverlappedImmediateEx(overlapped, X_ERROR_FUNCTION_FAILED,
                                                X_ERROR_DEVICE_NOT_CONNECTED, 0);
  return X_ERROR_IO_PENDING;
}
ORVANE_EXPORT(XamContentGetDeviceState);

u32 XamContentGetDeviceData_entry(u32 device_id, MappedPtr<X_CONTENT_DEVICE_DATA> out_record) {
  const ContentDeviceDescriptor* const device = FindContentDevice(device_id);
  if (!device) return X_ERROR_DEVICE_NOT_CONNECTED;
  if (!out_record) return X_ERROR_INVALID_PARAMETER;
  *out_record = RecordOf(*device);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamContentGetDeviceData);

u32 XamContentCreateDeviceEnumerator_entry(u32 /*content_type*/, u32 /*content_flags*/,
                                           u32 items_per_call, mapped_u32 out_buffer_size,
                                           mapped_u32 out_handle) {
  constexpr EnumeratorSource kSource = {kContentAppId, 0x2000A, 0x20009};
  if (!out_handle) return X_ERROR_INVALID_PARAMETER;
  // Written before the enumerator is set up, so the game has this size even if that fails, while
  // the handle is then left alone.
  if (out_buffer_size) *out_buffer_size = items_per_call * u32{sizeof(X_CONTENT_DEVICE_DATA)};
  const auto enumerator = system::make_object<system::XStaticEnumerator<X_CONTENT_DEVICE_DATA>>(
      kernel_state(), items_per_call);
  const X_STATUS status = InitializeEnumerator(*enumerator, kNoUser, kSource);
  if (XFailed(status)) return status;
  // All devices are added, whatever items_per_call is; that number just sets the size of one
  // call's buffer and is passed to the enumerator.
  for (const ContentDeviceDescriptor& device : kDevices)
    *enumerator->AppendItem() = RecordOf(device);
  *out_handle = enumerator->handle();
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamContentCreateDeviceEnumerator);

}  // namespace orvane::kernel::xam

XAM_CONTENT_DEVICE_STUBS;
