// The render driver, through which the game is heard.
#include "xboxkrnl_audio.h"

#include <orvane/core/log.h>
#include <orvane/kernel/export.h>
#include <orvane/platform/thread.h>
#include <orvane/ppc/global_region.h>
#include <orvane/system/kernel_state.h>
#include <orvane/system/runtime.h>

#include <kernel/export_stubs.h>
#include <mutex>

#include "audio/first_few.h"

namespace orvane::kernel::xboxkrnl {
namespace {

// Lies in guest memory, so the fields are big-endian and their order is fixed: the callback at
// offset 0, the argument at 4.
struct RenderDriverClient {
  be_u32 callback;
  be_u32 argument;
};

// A driver handle is this and the client's index.
constexpr u32 kDriverHandleMark = 0x41550000;
// Gets the index back from a handle: 0x41550002 gives 2. The upper half is dropped without being
// compared with the mark.
constexpr u32 kClientIndexMask = 0xFFFF;

// The error 87 in the form of an HRESULT, 0x80070057.
constexpr u32 kInvalidArgument = HResultOf(X_ERROR_INVALID_PARAMETER);

// Writes an answer through a guest pointer, or refuses a null one. The two types differ because a
// host value is assigned to a big-endian guest field.
template <typename Stored, typename Value>
u32 Answer(MappedPtr<Stored> out, Value value) {
  if (!out) return kInvalidArgument;
  *out = value;
  return X_STATUS_SUCCESS;
}

}  // namespace

// The cast gives null both when there is no audio system and when it is of another type, so
// callers must check the result.
audio::AudioSystem* FindAudioSystem() {
  Runtime* const runtime = system::kernel_state()->runtime();
  return runtime ? dynamic_cast<audio::AudioSystem*>(runtime->audio_system()) : nullptr;
}

u32 XAudioGetSpeakerConfig_entry(mapped_u32 out_config) {
  return Answer(out_config, 0x00010001u);
}
ORVANE_EXPORT(XAudioGetSpeakerConfig);

u32 XAudioGetVoiceCategoryVolumeChangeMask_entry(u32, mapped_u32 out_mask) {
  // The pause slows down a game that asks for this in a loop.
  thread::Sleep(1);
  // No change is ever reported, which agrees with the volume below, fixed at 1.0.
  return Answer(out_mask, 0u);
}
ORVANE_EXPORT(XAudioGetVoiceCategoryVolumeChangeMask);

u32 XAudioGetVoiceCategoryVolume_entry(u32, MappedPtr<be_f32> out_volume) {
  return Answer(out_volume, 1.0f);
}
ORVANE_EXPORT(XAudioGetVoiceCategoryVolume);

u32 XAudioEnableDucker_entry() {
  return X_STATUS_SUCCESS;
}
ORVANE_EXPORT(XAudioEnableDucker);

u32 XAudioRegisterRenderDriverClient_entry(MappedPtr<RenderDriverClient> client,
                                           mapped_u32 out_handle) {
  log::Debug(log::krnl_category(),
             "XAudioRegisterRenderDriverClient called! callback_ptr={:08X} driver_ptr={:08X}",
             client.guest_address, out_handle.guest_address);
  // The order matters: the callback is read only once the pointer to the client is known not to be
  // null.
  if (!client || client->callback == 0 || !out_handle) return kInvalidArgument;
  audio::AudioSystem* const audio = FindAudioSystem();
  if (!audio) return X_STATUS_UNSUCCESSFUL;
  // The worker gets to the client only under the region, and finds its handle written.
  std::lock_guard region(runtime::GetGlobalCriticalMutex());
  // Holds nothing until the registration succeeds, so it is read only after the status has been
  // checked.
  size_t index;
  const X_STATUS status = audio->RegisterClient(client->callback, client->argument, &index);
  // Index 2 becomes the handle 0x41550002. On failure the game's variable keeps what it had.
  if (XSucceeded(status)) *out_handle = kDriverHandleMark | static_cast<u32>(index);
  return status;
}
ORVANE_EXPORT(XAudioRegisterRenderDriverClient);

// Reports success even when there is no audio system, as there is then no client to remove.
u32 XAudioUnregisterRenderDriverClient_entry(u32 handle) {
  if (audio::AudioSystem* const audio = FindAudioSystem())
    audio->UnregisterClient(handle & kClientIndexMask);
  return X_STATUS_SUCCESS;
}
ORVANE_EXPORT(XAudioUnregisterRenderDriverClient);

u32 XAudioSubmitRenderDriverFrame_entry(u32 handle, u32 frame_address) {
  // Being static, this is one object for all drivers and not one for each handle.
  if (static audio::FirstFew logged; logged.Take()) {
    log::Debug(log::krnl_category(), "XAudioSubmitRenderDriverFrame: driver={:08X} samples={:08X}",
               handle, frame_address);
  }
  // Without an audio system the frame is dropped, and the game is still told that it was taken.
  if (audio::AudioSystem* const audio = FindAudioSystem())
    audio->SubmitFrame(handle & kClientIndexMask, frame_address);
  return X_STATUS_SUCCESS;
}
ORVANE_EXPORT(XAudioSubmitRenderDriverFrame);

}  // namespace orvane::kernel::xboxkrnl

XBOXKRNL_AUDIO_STUBS;
