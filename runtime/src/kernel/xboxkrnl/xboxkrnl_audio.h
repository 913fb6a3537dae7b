// What the exports for sound and those for the XMA decoder share.
#pragma once

#include <orvane/audio/audio_system.h>

namespace orvane::kernel::xboxkrnl {

// Null when the runtime has none.
audio::AudioSystem* FindAudioSystem();

}  // namespace orvane::kernel::xboxkrnl
