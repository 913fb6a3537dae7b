// Voice chat, on a console that has neither a headset nor a microphone.
#include <atomic>

#include "kernel/xam/export_support.h"

namespace orvane::kernel::xam {
namespace {

// exchange returns the old value, so just one caller finds false and logs, even when several
// threads come at once. The flag belongs to the caller, which makes it once for each export and
// not once for all.
void LogVoiceOfflineOnce(const char* export_name, std::atomic<bool>& has_logged) {
  if (has_logged.exchange(true)) return;
  log::Info(krnl_category(), "{}: offline voice emulation active", export_name);
}

}  // namespace

// The output is cleared before the refusal, so a game that overlooks the error finds 0 and not an
// old value.
u32 XamVoiceCreate_entry(u32, u32, mapped_u32 out_voice) {
  if (out_voice) *out_voice = 0;
  return X_ERROR_ACCESS_DENIED;
}
ORVANE_EXPORT(XamVoiceCreate);

// Each use makes an entry function with a flag of its own, so each name is logged once. The entry
// takes no parameters, and whatever the game passes is ignored. The semicolon comes from the place
// of use.
#define OFFLINE_VOICE_EXPORT(name)          \
  u32 name##_entry() {                      \
    static std::atomic<bool> has_logged;    \
    LogVoiceOfflineOnce(#name, has_logged); \
    return X_ERROR_SUCCESS;                 \
  }                                         \
  ORVANE_EXPORT(name)
OFFLINE_VOICE_EXPORT(XamVoiceSetAudioCaptureRoutine);
OFFLINE_VOICE_EXPORT(XamVoiceSetMicArrayIdleUsers);
OFFLINE_VOICE_EXPORT(XamVoiceSubmitPacket);

// Unlike the three above, these need no entry function here.
ORVANE_EXPORT_CONSTANT(XamMuteSound, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceIsActiveProcess, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceClose, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceHeadsetPresent, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceDisableMicArray, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceGetBatteryStatus, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceGetDirectionalData, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceGetMicArrayAudio, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceGetMicArrayAudioEx, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceGetMicArrayFilenameDesc, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceGetMicArrayStatus, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceGetMicArrayUnderrunStatus, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceMuteMicArray, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceRecordUserPrivileges, 0);
ORVANE_EXPORT_CONSTANT(XamVoiceSetMicArrayBeamAngle, 0);

}  // namespace orvane::kernel::xam
