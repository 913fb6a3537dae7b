// The one place where SDL's subsystems are started and quit. Audio, the gamepad driver and XInput
// share them, from any thread.
#pragma once

#include <cstdint>

namespace compat {

// `subsystems` are SDL_INIT_ flags. After false, SDL_GetError says why. The program's signals stay
// its own.
bool StartSdl(uint32_t subsystems);
// Once for each start that succeeded.
void QuitSdl(uint32_t subsystems);

// SDL keeps a little for each thread that calls it, and frees that only for its own threads. After
// this it goes when the calling thread ends.
void UseSdlOnThisThread();

}  // namespace compat
