#include "playback_device.h"

#include <SDL3/SDL_audio.h>
#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_init.h>
#include <compat/sdl.h>
#include <orvane/core/log.h>
#include <orvane/platform/thread.h>

#include <algorithm>
#include <string_view>
#include <utility>

#include "sdl_audio_driver.h"

namespace orvane::audio::sdl {
namespace {

// In samples. PulseAudio plays on from this buffer while SDL's threads wait for a processor, on a
// busy machine often for longer than SDL's own choice of 1024 samples lasts.
constexpr const char* kPulseAudioBuffer = "2048";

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
      watcher_([this](const std::stop_token& stop) { Watch(stop); }) {}

bool PlaybackDevice::Add(SDLAudioDriver& driver) {
  const std::lock_guard lock(mutex_);
  // Through PulseAudio's interface where there is one, which PipeWire has, too. By PipeWire's own,
  // SDL takes the device for lost when that was late once.
  if (drivers_.empty() && !StartSdl("pulseaudio") && !StartSdl(nullptr)) {
    log::Error(log::apu_category(), "SDL_InitSubSystem(SDL_INIT_AUDIO) failed: {}", SDL_GetError());
    return false;
  }
  drivers_.push_back(&driver);
  wake_watcher_.notify_one();
  if (!has_sdl_) {
    driver.PlayUnheard();
  } else if (const char* const failure = driver.Open()) {
    log::Error(log::apu_category(), "{}: {}", failure, SDL_GetError());
    QuitSdl();
  }
  return true;
}

void PlaybackDevice::Remove(SDLAudioDriver& driver) {
  const std::lock_guard lock(mutex_);
  if (std::erase(drivers_, &driver) == 0) return;
  if (drivers_.empty()) {
    QuitSdl();
  } else {
    driver.Close();
  }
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
  if (has_sdl_ && SDL_GetCurrentAudioDriver() == std::string_view("pulseaudio"))
    SDL_SetHint(SDL_HINT_AUDIO_DEVICE_SAMPLE_FRAMES, kPulseAudioBuffer);
  return has_sdl_;
}

// With all streams. To destroy the last one would be to wait for SDL's thread, and that may wait
// for a server which has ended, until SDL's own end wakes it.
void PlaybackDevice::QuitSdl() {
  if (std::exchange(has_sdl_, false)) compat::QuitSdl(SDL_INIT_AUDIO);
  has_asked_ = false;
  for (SDLAudioDriver* const driver : drivers_) driver->LoseStream();
}

void PlaybackDevice::Watch(const std::stop_token& stop) {
  thread::SetCurrentThreadName("Audio Device");
  compat::UseSdlOnThisThread();
  std::unique_lock lock(mutex_);
  bool is_missing = false;
  for (int looks_in_vain = 0;;) {
    wake_watcher_.wait(lock, stop, [this] { return !drivers_.empty(); });
    wake_watcher_.wait_for(lock, stop, look_interval_, [] { return false; });
    if (stop.stop_requested()) return;
    if (drivers_.empty()) continue;

    if (IsThere()) {
      for (SDLAudioDriver* const driver : drivers_) driver->StopUnheard();
      if (std::exchange(is_missing, false))
        log::Info(log::apu_category(), "The game is heard again");
      sdl_driver_ = SDL_GetCurrentAudioDriver();
      has_asked_ = false;
      looks_in_vain = 0;
      continue;
    }
    has_asked_ = false;
    for (SDLAudioDriver* const driver : drivers_) driver->PlayUnheard();
    // Once may be the moment in which SDL changes to another device.
    if (has_sdl_ && ++looks_in_vain < 2) continue;
    looks_in_vain = 0;
    if (!std::exchange(is_missing, true))
      log::Warn(log::apu_category(), "No sound device answers; until one does, the game is silent");
    QuitSdl();
    // Only by the way that it came, or from a server that has started. By any other, SDL might take
    // the card that the server needs to come back.
    if (StartSdl(("pulseaudio," + sdl_driver_).c_str()) &&
        std::ranges::any_of(drivers_, [](SDLAudioDriver* driver) { return driver->Open(); }))
      QuitSdl();
  }
}

// Of a device that is gone SDL tells only those who read its events on the main thread. It asks for
// sound in its place, or nobody does. But it refuses to open it once more by its own number.
bool PlaybackDevice::IsThere() const {
  if (!has_sdl_ || !has_asked_) return false;
  const SDL_AudioDeviceID ours = SDL_GetAudioStreamDevice(drivers_.front()->stream());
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

}  // namespace orvane::audio::sdl
