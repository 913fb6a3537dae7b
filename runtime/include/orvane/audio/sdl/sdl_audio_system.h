// The console's sound over SDL. Until the real one is there, there is none.
#pragma once

#include <orvane/system/interfaces.h>

#include <memory>

namespace orvane::audio::sdl {

class SDLAudioSystem {
 public:
  static std::unique_ptr<system::IAudioSystem> Create(runtime::FunctionDispatcher*) {
    return nullptr;
  }
};

}  // namespace orvane::audio::sdl
