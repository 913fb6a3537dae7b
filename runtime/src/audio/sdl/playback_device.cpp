#include "playback_device.h"

#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_init.h>
#include <compat/sdl.h>
#include <compat/sound_cards.h>
#include <compat/sound_search.h>
#include <orvane/audio/audio_driver.h>
#include <orvane/core/log.h>
#include <orvane/platform/thread.h>

#include <string_view>
#include <utility>

namespace orvane::audio::sdl {
namespace {

constexpr int kStereo = 2;

// In samples. PulseAudio plays on from this buffer while SDL's threads wait for a processor, on a
// busy machine often for longer than SDL's own choice of 1024 samples lasts.
constexpr const char* kPulseAudioBuffer = "2048";

bool UsesSdlDriver(std::string_view name) {
  return SDL_GetCurrentAudioDriver() == name;
}

// A sound server knows its speakers, but of an open device it tells what that was opened with. Of
// anything else SDL can only guess until it is open.
bool IsSoundServer() {
  return UsesSdlDriver("pulseaudio") || UsesSdlDriver("pipewire");
}

std::string NameOf(SDL_AudioDeviceID device) {
  const char* const name = SDL_GetAudioDeviceName(device);
  return name ? name : "";
}

int BufferSizeOf(SDL_AudioDeviceID device) {
  SDL_AudioSpec format;
  int sample_count = 0;
  SDL_GetAudioDeviceFormat(device, &format, &sample_count);
  return sample_count;
}

}  // namespace

PlaybackDevice::PlaybackDevice(std::chrono::milliseconds look_interval)
    : look_interval_(look_interval),
      mixer_(look_interval),
      thread_([this](const std::stop_token& stop) { Run(stop); }) {}

bool PlaybackDevice::HasSdlDriver() {
  const char* const chosen = SDL_GetHint(SDL_HINT_AUDIO_DRIVER);
  if (!chosen || !*chosen) return SDL_GetNumAudioDrivers() > 0;
  for (int i = 0; i < SDL_GetNumAudioDrivers(); ++i) {
    // SDL also takes "pulse".
    const std::string start(std::string_view(SDL_GetAudioDriver(i)).substr(0, 5));
    if (SDL_strcasestr(chosen, start.c_str())) return true;
  }
  return false;
}

void PlaybackDevice::Run(const std::stop_token& stop) {
  thread::SetCurrentThreadName("Audio Device");
  compat::UseSdlOnThisThread();
  while (mixer_.AwaitUse(stop)) {
    OpenFirst(stop);
    KeepOpen(stop);
    QuitSdl();
  }
}

void PlaybackDevice::OpenFirst(const std::stop_token& stop) {
  // Through PulseAudio's interface where there is one, which PipeWire has, too. By PipeWire's own,
  // SDL takes the device for lost when that was late once.
  const bool has_sdl = StartSdl("pulseaudio") || (!stop.stop_requested() && StartSdl(nullptr));
  sdl_driver_ = has_sdl ? SDL_GetCurrentAudioDriver() : "pulseaudio";
  if (stop.stop_requested()) return;
  const char* const failure = has_sdl ? Open() : "SDL_InitSubSystem(SDL_INIT_AUDIO) failed";
  if (!failure) return;
  log::Error(log::apu_category(), "{}: {}", failure, SDL_GetError());
  QuitSdl();
  mixer_.PassUnheard();
}

void PlaybackDevice::KeepOpen(const std::stop_token& stop) {
  bool is_missing = false;
  for (int looks_in_vain = 0; mixer_.StaysInUse(stop, look_interval_);) {
    if (IsThere()) {
      if (std::exchange(is_missing, false))
        log::Info(log::apu_category(), "The game is heard again");
      sdl_driver_ = SDL_GetCurrentAudioDriver();
      looks_in_vain = 0;
      continue;
    }
    // Once may be the moment in which SDL changes to another device.
    if (stream_ && ++looks_in_vain < 2) continue;
    looks_in_vain = 0;
    if (!std::exchange(is_missing, true))
      log::Warn(log::apu_category(), "No sound device answers; until one does, the game is silent");
    mixer_.PassUnheard();
    QuitSdl();
    OpenAgain();
  }
}

// Only by the way that it came, or from a server that has started. By any other, SDL might take the
// card that the server needs to come back.
void PlaybackDevice::OpenAgain() {
  compat::SilenceSoundCards();
  const bool has_sdl = (compat::HasPulseDevice() && StartSdl("pulseaudio")) ||
                       (sdl_driver_ != "pulseaudio" && StartSdl(sdl_driver_.c_str()));
  if (has_sdl && Open()) QuitSdl();
}

// SDL's thread that looks for new devices takes the lock of PulseAudio's library at each request
// for sound. SDL would give it the lowest priority, so that on a busy machine it can hold the lock
// for half a second. Asked for real time, SDL gets that for the thread or leaves it as it is.
bool PlaybackDevice::StartSdl(const char* sdl_drivers) {
  SDL_SetHintWithPriority(SDL_HINT_TIMER_RESOLUTION, "0", SDL_HINT_OVERRIDE);
  SDL_SetHint(SDL_HINT_AUDIO_CATEGORY, "playback");
  SDL_SetAppMetadataProperty(SDL_PROP_APP_METADATA_NAME_STRING, "orvanekit");
  SDL_SetHint(SDL_HINT_THREAD_PRIORITY_POLICY, "rr");
  // From an earlier start. The library's thread, which now lists the devices, would leak a copy.
  SDL_ResetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES);
  const bool may_choose = SDL_SetHint(SDL_HINT_AUDIO_DRIVER, sdl_drivers);
  has_sdl_ = compat::StartSdl(SDL_INIT_AUDIO);
  if (may_choose) SDL_ResetHint(SDL_HINT_AUDIO_DRIVER);
  SDL_ResetHint(SDL_HINT_THREAD_PRIORITY_POLICY);
  if (has_sdl_ && UsesSdlDriver("pulseaudio"))
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES, kPulseAudioBuffer);
  return has_sdl_;
}

// With the stream. To destroy that would be to wait for SDL's thread, and that may wait for a
// server which has ended, until SDL's own end wakes it.
void PlaybackDevice::QuitSdl() {
  stream_ = nullptr;
  if (std::exchange(has_sdl_, false)) compat::QuitSdl(SDL_INIT_AUDIO);
}

const char* PlaybackDevice::Open() {
  // For two speakers the mix is our own; for any other number it is SDL's.
  const bool is_stereo =
      IsSoundServer() && QueryChannelCount(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK) == kStereo;
  if (!OpenStream(is_stereo ? kStereo : AudioFrame::kChannelCount))
    return "SDL_OpenAudioDeviceStream() failed";
  SDL_AudioDeviceID device = SDL_GetAudioStreamDevice(stream_);
  if (!device) return "SDL_GetAudioStreamDevice() failed";
  if (!is_stereo && QueryChannelCount(device) == kStereo) {
    SDL_DestroyAudioStream(stream_);
    if (!OpenStream(kStereo)) return "SDL_OpenAudioDeviceStream() stereo fallback failed";
    device = SDL_GetAudioStreamDevice(stream_);
    if (!device) return "SDL_GetAudioStreamDevice() failed after stereo fallback";
  }
  return SDL_ResumeAudioDevice(device) ? nullptr : "SDL_ResumeAudioDevice() failed";
}

bool PlaybackDevice::OpenStream(int channel_count) {
  channel_count_ = channel_count;
  const SDL_AudioSpec format = {SDL_AUDIO_F32LE, channel_count, AudioFrame::kSampleRate};
  stream_ =
      SDL_OpenAudioDeviceStream(SDL_AUDIO_DEVICE_DEFAULT_PLAYBACK, &format, &SDLCallback, this);
  return stream_ != nullptr;
}

int PlaybackDevice::QueryChannelCount(SDL_AudioDeviceID device) const {
  SDL_AudioSpec format;
  if (!SDL_GetAudioDeviceFormat(device, &format, nullptr)) {
    // Before the opening, which then fails as well, there may be no device.
    if (stream_)
      log::Warn(log::apu_category(), "SDL_GetAudioDeviceFormat() failed: {}", SDL_GetError());
    return channel_count_;
  }
  // ALSA takes any number, and leaves out what the card has no speakers for: the dialogue, too.
  if (UsesSdlDriver("alsa") && compat::PlayedChannelCount() < format.channels) return kStereo;
  return format.channels;
}

// SDL tells of a lost device only by an event on the main thread. Until then it either goes on
// asking for sound as if nothing had happened, or stops. But a lost device cannot be opened again.
bool PlaybackDevice::IsThere() const {
  if (!stream_ || !mixer_.is_heard()) return false;
  const SDL_AudioDeviceID ours = SDL_GetAudioStreamDevice(stream_);
  SDL_AudioDeviceID* const present = SDL_GetAudioPlaybackDevices(nullptr);
  SDL_AudioDeviceID opened = 0;
  for (const SDL_AudioDeviceID* id = present; id && *id && !opened; ++id) {
    // Another card of the same name would be woken each time. Closed, it has no such buffer.
    if (NameOf(*id) == NameOf(ours) && BufferSizeOf(*id) == BufferSizeOf(ours))
      opened = SDL_OpenAudioDevice(*id, nullptr);
  }
  SDL_free(present);
  if (opened) SDL_CloseAudioDevice(opened);
  return opened != 0;
}

void PlaybackDevice::SDLCallback(void* device, SDL_AudioStream* stream, int wanted_bytes, int) {
  auto* const self = static_cast<PlaybackDevice*>(device);
  self->mixer_.Fill(stream, wanted_bytes, self->channel_count_);
}

}  // namespace orvane::audio::sdl
