// SDL's audio and its default device, which all drivers share. Its calls come from any thread.
//
// Where there is no device, or its server has ended, the drivers go on unheard, until a sound
// server starts or the device is back.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

namespace orvane::audio::sdl {

class SDLAudioDriver;

class PlaybackDevice {
 public:
  // Between looks whether the device is there. After two in vain it is opened anew.
  static constexpr std::chrono::milliseconds kLookInterval{1000};

  explicit PlaybackDevice(std::chrono::milliseconds look_interval = kLookInterval);

  // False when SDL has nothing at all to play by.
  bool Add(SDLAudioDriver& driver);
  void Remove(SDLAudioDriver& driver);

  // Whether it has asked for sound since the last look.
  bool has_asked() const { return has_asked_; }
  void OnRequest() { has_asked_ = true; }

 private:
  // `sdl_drivers` are SDL's names with commas between, or null for all that it has.
  bool StartSdl(const char* sdl_drivers);
  void QuitSdl();
  void Watch(const std::stop_token& stop);
  bool IsThere() const;

  const std::chrono::milliseconds look_interval_;
  std::atomic<bool> has_asked_ = false;

  std::mutex mutex_;  // guards what follows
  std::condition_variable_any wake_watcher_;
  std::vector<SDLAudioDriver*> drivers_;
  bool has_sdl_ = false;
  std::string sdl_driver_;  // the last one that was heard
  std::jthread watcher_;
};

}  // namespace orvane::audio::sdl
