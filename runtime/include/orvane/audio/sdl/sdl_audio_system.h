// An audio system that gives each client a stream on SDL's default playback device.
#pragma once

#include <orvane/audio/audio_system.h>

namespace orvane::audio::sdl {

class SDLAudioSystem final : public AudioSystem {
 public:
  static std::unique_ptr<system::IAudioSystem> Create(runtime::FunctionDispatcher* dispatcher) {
    return std::make_unique<SDLAudioSystem>(dispatcher);
  }
  explicit SDLAudioSystem(runtime::FunctionDispatcher* dispatcher) : AudioSystem(dispatcher) {}

 private:
  std::unique_ptr<AudioDriver> CreateDriver(thread::Semaphore& client_semaphore) override;
};

}  // namespace orvane::audio::sdl
