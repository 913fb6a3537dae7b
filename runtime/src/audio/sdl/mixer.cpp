/*
 * Mixes the frames of all added drivers into an SDL stream when the device asks, and lets a
 * recurring timer skip frames while none does. heard_until_ links the two: each Fill moves it
 * ahead by the patience, and AwaitUse holds it at kUntilOpened until a driver comes. The list of
 * drivers is shared by these threads under mutex_.
 */
#include "mixer.h"

#include <orvane/audio/audio_driver.h>
#include <orvane/core/log.h>

#include <algorithm>

#include "sdl_audio_driver.h"

namespace orvane::audio::sdl {
namespace {

using Clock = std::chrono::steady_clock;

// So many frames pass at once while no device asks. They last whole milliseconds.
constexpr int kUnheardFrames = 3;
// At 48000 samples a second, three frames of 256 last exactly 16 ms, while one alone would last
// 5.33.
constexpr std::chrono::milliseconds kUnheardTime{kUnheardFrames * AudioFrame::kSampleCount * 1000 /
                                                 AudioFrame::kSampleRate};

}  // namespace

// The first tick is due at once, so whatever SkipFrames uses must be initialized before timer_.
Mixer::Mixer(std::chrono::milliseconds patience)
    : patience_(patience),
      timer_(thread::QueueTimerRecurring([this](void*) { SkipFrames(); }, nullptr, Clock::now(),
                                         kUnheardTime)) {}

Mixer::~Mixer() {
  if (const auto timer = timer_.lock()) timer->Disarm();
}

void Mixer::Add(SDLAudioDriver& driver) {
  const std::lock_guard lock(mutex_);
  // Only a pointer is kept, so a driver must be removed before it is destroyed.
  drivers_.push_back(&driver);
  is_used_.notify_one();
}

void Mixer::Remove(SDLAudioDriver& driver) {
  const std::lock_guard lock(mutex_);
  std::erase(drivers_, &driver);
}

void Mixer::Fill(SDL_AudioStream* stream, int wanted_bytes, int channel_count) {
  heard_until_ = Clock::now() + patience_;
  // A chunk is one frame for all channels, at most kChannelCount of them, or the buffer below
  // would be too small.
  const int chunk_size = static_cast<int>(channel_count * AudioFrame::kSampleCount * sizeof(float));
  const std::lock_guard lock(mutex_);
  // Rounded up, as the loop below does: with chunks of 2048 bytes, 5000 wanted bytes make three.
  for (SDLAudioDriver* const driver : drivers_)
    driver->OnRequest((wanted_bytes + chunk_size - 1) / chunk_size);
  for (; wanted_bytes > 0; wanted_bytes -= chunk_size) {
    float chunk[AudioFrame::kChannelCount * AudioFrame::kSampleCount] = {};
    bool has_frame = false;
    // The |= does not stop at the first success, so every driver adds its frame. Without any, the
    // zeroed chunk goes out as silence.
    for (SDLAudioDriver* const driver : drivers_)
      has_frame |= driver->MixFrame(chunk, channel_count);
    if (!SDL_PutAudioStreamData(stream, chunk, chunk_size)) {
      log::Error(log::apu_category(), "SDL_PutAudioStreamData() failed{}: {}",
                 has_frame ? "" : " while filling silence", SDL_GetError());
      return;
    }
  }
}

void Mixer::SkipFrames() {
  if (is_heard()) return;
  const std::lock_guard lock(mutex_);
  for (SDLAudioDriver* const driver : drivers_) {
    for (int i = 0; i < kUnheardFrames; ++i) driver->SkipFrame();
  }
}

bool Mixer::AwaitUse(const std::stop_token& stop) {
  std::unique_lock lock(mutex_);
  heard_until_ = kUntilOpened;  // the first frames are for the device that opens for them
  // A stop request also ends the wait, even with no driver there.
  is_used_.wait(lock, stop, [this] { return !drivers_.empty(); });
  heard_until_ = Clock::now() + patience_;
  return !stop.stop_requested();
}

bool Mixer::StaysInUse(const std::stop_token& stop, std::chrono::milliseconds time) {
  std::unique_lock lock(mutex_);
  // The predicate is never true, so a newly added driver does not cut the wait short; only the
  // time or a stop does.
  is_used_.wait_for(lock, stop, time, [] { return false; });
  return !drivers_.empty() && !stop.stop_requested();
}

}  // namespace orvane::audio::sdl
