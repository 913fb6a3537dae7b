// Holds one client's frames until they are played. Where the game is late, silence is played.
// Either lets the client go on, as it would on the console.
#pragma once

#include <orvane/audio/audio_driver.h>
#include <orvane/platform/semaphore.h>

#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>

namespace orvane::audio::sdl {

class Mixer;

class SDLAudioDriver : public AudioDriver {
 public:
  // For how long a request may wait for the client: a server that has run empty takes all that is
  // queued and at once asks for more, while the client is only being called. A frame lasts longer,
  // so no device runs empty meanwhile.
  static constexpr std::chrono::milliseconds kPatience{4};

  // The depth is how many frames the client may be ahead.
  SDLAudioDriver(Mixer& mixer, thread::Semaphore& client_semaphore, int queue_depth,
                 std::chrono::milliseconds patience = kPatience);
  ~SDLAudioDriver() override;

  void SubmitFrame(const AudioFrame& frame, uint32_t guest_address) override;

  // For the mixer alone. A request is told first, and then takes its frames.
  void OnRequest(int frame_count);
  // Adds the next frame to what the others play, or nothing when none comes in time.
  bool MixFrame(float* out, int channel_count);
  // For one that nobody hears.
  void SkipFrame();

 private:
  using SteadyTime = std::chrono::steady_clock::time_point;

  // Lets the client submit the next one. `out` is null where nobody hears.
  bool TakeFrame(float* out, int channel_count, SteadyTime deadline);

  Mixer& mixer_;
  thread::Semaphore& client_semaphore_;
  int queue_depth_;  // guarded by the mutex
  const std::chrono::milliseconds patience_;
  bool was_heard_ = false;  // the last request got a frame
  SteadyTime deadline_;     // of this one

  // Frames move between the two, so that nothing is allocated once the sound runs.
  std::mutex mutex_;
  std::condition_variable has_frames_;
  std::list<AudioFrame> queue_;
  std::list<AudioFrame> pool_;
};

}  // namespace orvane::audio::sdl
