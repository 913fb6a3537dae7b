// What all of the game's clients play, as one sound for the device.
//
// The game adds and removes drivers while it holds the global critical region, so nobody here ever
// waits for SDL, which may wait for a sound server. Where no device asks for the sound, its frames
// pass unheard at the pace of the console.
#pragma once

#include <SDL3/SDL_audio.h>
#include <orvane/platform/timer_queue.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <stop_token>
#include <vector>

namespace orvane::audio::sdl {

class SDLAudioDriver;

class Mixer {
 public:
  // The patience is for how long a device may be silent, or take to open for the first driver,
  // until frames pass unheard.
  explicit Mixer(std::chrono::milliseconds patience);
  ~Mixer();

  // For any thread of the game.
  void Add(SDLAudioDriver& driver);
  void Remove(SDLAudioDriver& driver);

  // For a device that wants so many bytes, in the format of AudioFrame but for the channels.
  void Fill(SDL_AudioStream* stream, int wanted_bytes, int channel_count);
  bool is_heard() const { return std::chrono::steady_clock::now() < heard_until_.load(); }
  // Nothing needs to wait for a device that is known to be gone.
  void PassUnheard() { heard_until_ = std::chrono::steady_clock::time_point(); }

  // Waits for a driver. False when the stop comes first.
  bool AwaitUse(const std::stop_token& stop);
  // Whether there is a driver after that time. False at once when the stop comes.
  bool StaysInUse(const std::stop_token& stop, std::chrono::milliseconds time);

 private:
  static constexpr auto kUntilOpened = std::chrono::steady_clock::time_point::max();

  void SkipFrames();

  const std::chrono::milliseconds patience_;
  std::atomic<std::chrono::steady_clock::time_point> heard_until_ = kUntilOpened;

  std::mutex mutex_;
  std::condition_variable_any is_used_;
  std::vector<SDLAudioDriver*> drivers_;  // guarded by the mutex

  const std::weak_ptr<thread::TimerQueueWaitItem> timer_;  // skips frames; the last to start
};

}  // namespace orvane::audio::sdl
