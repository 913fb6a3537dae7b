// SDL's audio and its default device, which play what the mixer has.
//
// SDL may wait for a sound server as long as that likes. So only a thread of the device's own calls
// it, and holds no lock meanwhile. Where there is no device, or its server has ended, that thread
// looks until a sound server starts or the device is back.
#pragma once

#include <SDL3/SDL_audio.h>

#include <chrono>
#include <stop_token>
#include <string>
#include <thread>

#include "mixer.h"

namespace orvane::audio::sdl {

class PlaybackDevice {
 public:
  // Between looks whether the device is there. After two in vain it is opened anew.
  static constexpr std::chrono::milliseconds kLookInterval{1000};

  explicit PlaybackDevice(std::chrono::milliseconds look_interval = kLookInterval);

  // Whether SDL has anything to play by. What that finds only shows later.
  static bool HasSdlDriver();

  // It plays from the mixer's first driver until shortly after the last.
  Mixer& mixer() { return mixer_; }

 private:
  void Run(const std::stop_token& stop);
  void OpenFirst(const std::stop_token& stop);
  void KeepOpen(const std::stop_token& stop);
  void OpenAgain();

  // `sdl_drivers` are SDL's names with commas between, or null for all that it has.
  bool StartSdl(const char* sdl_drivers);
  void QuitSdl();
  // Returns what has failed, or null.
  const char* Open();
  bool OpenStream(int channel_count);
  int QueryChannelCount(SDL_AudioDeviceID device) const;
  bool IsThere() const;
  static void SDLCallback(void* device, SDL_AudioStream* stream, int wanted_bytes, int);

  const std::chrono::milliseconds look_interval_;
  Mixer mixer_;

  // The thread's own.
  bool has_sdl_ = false;
  std::string sdl_driver_;  // the last one that was heard, or else the first that was there
  SDL_AudioStream* stream_ = nullptr;
  int channel_count_ = 0;

  std::jthread thread_;
};

}  // namespace orvane::audio::sdl
