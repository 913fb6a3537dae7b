// The handles by which games name their sessions. What a session is, the game interface knows.
#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {
namespace {

// What lies at the session's guest address: its handle, followed by 12 bytes that are not written
// here.
struct X_KSESSION {
  be_u32 handle;
  uint8_t reserved[12];
};

class XSession final : public system::XObject {
 public:
  static constexpr Type kObjectType = Type::kSession;
  explicit XSession(system::KernelState* kernel_state) : XObject(kernel_state, kObjectType) {}
};

}  // namespace

// The session outlives the first closing of its handle.
u32 XamSessionCreateHandle_entry(mapped_u32 out_handle) {
  if (!out_handle) return X_ERROR_INVALID_PARAMETER;
  const auto session = system::make_object<XSession>(kernel_state());
  auto* const record = session->AllocateGuestObject<X_KSESSION>();
  if (!record) {
    // The caller never learns of this handle, so it is given up before the failure is returned.
    session->ReleaseHandle();
    return X_STATUS_NO_MEMORY;
  }
  record->handle = session->handle();
  // A second hold on the handle. It is taken only once the guest record exists, so the failure
  // path above has a single one to release.
  session->RetainHandle();
  log::Info(krnl_category(), "XamSessionCreateHandle -> handle={:08X}, object={:08X}",
            session->handle(), session->guest_object());
  *out_handle = session->handle();
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamSessionCreateHandle);

u32 XamSessionRefObjByHandle_entry(u32 handle, mapped_u32 out_object) {
  if (!out_object) return X_ERROR_INVALID_PARAMETER;
  // Turns a handle back into the guest address of the record that was allocated when the session
  // was created. For a handle that is not found, the caller's variable stays untouched.
  const auto session = kernel_state()->object_table()->LookupObject<XSession>(handle);
  if (!session) {
    log::Error(krnl_category(), "XamSessionRefObjByHandle({:08X}) failed", handle);
    return X_ERROR_INVALID_HANDLE;
  }
  *out_object = session->guest_object();
  log::Info(krnl_category(), "XamSessionRefObjByHandle({:08X}) -> object={:08X}", handle,
            session->guest_object());
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamSessionRefObjByHandle);

}  // namespace orvane::kernel::xam
