// An audio system that plays all clients on SDL's default playback device.
#pragma once

#include <orvane/audio/audio_system.h>

#include <memory>

namespace orvane::audio::sdl {

class PlaybackDevice;

class SDLAudioSystem final : public AudioSystem {
 public:
  static std::unique_ptr<system::IAudioSystem> Create(runtime::FunctionDispatcher* dispatcher) {
    return std::make_unique<SDLAudioSystem>(dispatcher);
  }
  explicit SDLAudioSystem(runtime::FunctionDispatcher* dispatcher);
  ~SDLAudioSystem() override;

 private:
  std::unique_ptr<AudioDriver> CreateDriver(thread::Semaphore& client_semaphore) override;

  const std::unique_ptr<PlaybackDevice> device_;
};

}  // namespace orvane::audio::sdl
