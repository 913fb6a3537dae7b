// An audio system that plays nothing. Its clients are called as often as the queue is deep, and
// never again.
#pragma once

#include <orvane/audio/audio_system.h>

namespace orvane::audio::nop {

class NopAudioSystem final : public AudioSystem {
 public:
  static std::unique_ptr<system::IAudioSystem> Create(runtime::FunctionDispatcher* dispatcher) {
    return std::make_unique<NopAudioSystem>(dispatcher);
  }
  explicit NopAudioSystem(runtime::FunctionDispatcher* dispatcher) : AudioSystem(dispatcher) {}

 private:
  struct NopAudioDriver final : AudioDriver {
    void SubmitFrame(const AudioFrame&, uint32_t) override {}
  };

  std::unique_ptr<AudioDriver> CreateDriver(thread::Semaphore&) override {
    return std::make_unique<NopAudioDriver>();
  }
};

}  // namespace orvane::audio::nop
