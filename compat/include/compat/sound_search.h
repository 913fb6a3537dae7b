// For programs that look for sound again and again. SDL by itself would let ALSA's library print
// why it opens no card, and PulseAudio's start a server by a fork of the whole program, each time.
#pragma once

namespace compat {

// ALSA's library prints nothing from here on.
void SilenceSoundCards();

// Whether a server for PulseAudio's clients says within a second that it has a device to play on.
// PipeWire has none before its session manager, and those who open one too soon wait for long.
bool HasPulseDevice();

}  // namespace compat
