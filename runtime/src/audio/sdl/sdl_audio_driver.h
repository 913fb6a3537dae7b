// Feeds one client's frames to an SDL audio stream, whose thread asks for them. Where the game is
// late, silence is played. Either lets the client go on, as it would on the console.
#pragma once

#include <SDL3/SDL_audio.h>
#include <orvane/audio/audio_driver.h>
#include <orvane/platform/semaphore.h>
#include <orvane/platform/timer_queue.h>

#include <chrono>
#include <condition_variable>
#include <list>
#include <memory>
#include <mutex>

namespace orvane::audio::sdl {

class PlaybackDevice;

class SDLAudioDriver : public AudioDriver {
 public:
  // For how long a request may wait for the client: a server that has run empty takes all that is
  // queued and at once asks for more, while the client is only being called. A frame lasts longer,
  // so no device runs empty meanwhile.
  static constexpr std::chrono::milliseconds kPatience{4};

  // The depth is how many frames the client may be ahead.
  SDLAudioDriver(PlaybackDevice& device, thread::Semaphore& client_semaphore, int queue_depth,
                 std::chrono::milliseconds patience = kPatience)
      : device_(device),
        client_semaphore_(client_semaphore),
        queue_depth_(queue_depth),
        patience_(patience) {}
  ~SDLAudioDriver() override;

  bool Initialize();
  void SubmitFrame(const AudioFrame& frame, uint32_t guest_address) override;

  // For the device alone:
  SDL_AudioStream* stream() const { return stream_; }
  // Returns what has failed, or null.
  const char* Open();
  void Close();
  void LoseStream();  // to SDL's end
  // Until the device asks for frames, they pass at its pace.
  void PlayUnheard();
  void StopUnheard();

 protected:
  // How many the device itself has.
  virtual int QueryChannelCount(SDL_AudioDeviceID device);

 private:
  using SteadyTime = std::chrono::steady_clock::time_point;

  bool OpenStream(int channel_count);
  static void SDLCallback(void* driver, SDL_AudioStream* stream, int wanted_bytes, int);
  // A device that takes more at once than the client may submit would play a hole each time.
  void ProvideFor(int frames_at_once);
  // Gives the stream one frame, or as much silence when none comes in time. False when it takes
  // nothing.
  bool PutChunk(SDL_AudioStream* stream, SteadyTime deadline);
  // Lets the client submit the next one. `out` stays as it is for silence, and is null where nobody
  // hears.
  bool TakeFrame(float* out, SteadyTime deadline);

  PlaybackDevice& device_;
  thread::Semaphore& client_semaphore_;
  int queue_depth_;  // guarded by the mutex
  const std::chrono::milliseconds patience_;
  SDL_AudioStream* stream_ = nullptr;
  int channel_count_ = 0;
  bool was_heard_ = false;  // the last request got a frame
  std::weak_ptr<thread::TimerQueueWaitItem> unheard_;

  // Frames move between the two, so that nothing is allocated once the sound runs.
  std::mutex mutex_;
  std::condition_variable has_frames_;
  std::list<AudioFrame> queue_;
  std::list<AudioFrame> pool_;
};

}  // namespace orvane::audio::sdl
