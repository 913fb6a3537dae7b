// Reading from an enumerator, whichever export has made it.
#include <orvane/system/xenumerator.h>

#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {
namespace {

using system::XEnumerator;

X_RESULT brXamEnumerate(XEnumerator& enumerator, MappedPtr<uint8_t> buffer, uint32_t& count) {
  count = 0;
  if (!buffer) return X_ERROR_INVALID_PARAMETER;
  return enumerator.WriteItems(buffer.guest_address, buffer.get(), &count);
}

}  // namespace

// The buffer must have the size that the game was told when it made the enumerator.
u32 XamEnumerate_entry(u32 handle, u32 /*flags*/, MappedPtr<uint8_t> buffer, u32 /*buffer_size*/,
                       mapped_u32 out_count, u32 overlapped) {
  const auto enumerator = kernel_state()->object_table()->LookupObject<XEnumerator>(handle);
  if (!enumerator) return X_ERROR_INVALID_HANDLE;
  if (overlapped != 0) {
    kernel_state()->CompleteOverlappedDeferredEx(
        [enumerator, buffer](uint32_t& extended_error, uint32_t& length) {
          const X_RESULT result = brXamEnumerate(*enumerator, buffer, length);
          extended_error = HResultOf(result);
          return result;
        },
        overlapped);
    return X_ERROR_IO_PENDING;
  }
  uint32_t count;
  const X_RESULT result = brXamEnumerate(*enumerator, buffer, count);
  if (out_count) *out_count = count;
  return result;
}
ORVANE_EXPORT(XamEnumerate);

ORVANE_EXPORT_CONSTANT(XamCreateEnumeratorHandle, X_ERROR_INVALID_PARAMETER);

// The game then has to close the handle once more.
u32 XamGetPrivateEnumStructureFromHandle_entry(u32 handle, mapped_u32 out_record) {
  const auto enumerator = kernel_state()->object_table()->LookupObject<XEnumerator>(handle);
  if (!enumerator) return X_STATUS_INVALID_HANDLE;
  enumerator->RetainHandle();
  if (out_record) *out_record = enumerator->guest_object();
  return X_STATUS_SUCCESS;
}
ORVANE_EXPORT(XamGetPrivateEnumStructureFromHandle);

}  // namespace orvane::kernel::xam
