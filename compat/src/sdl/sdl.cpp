#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_init.h>
#include <SDL3/SDL_thread.h>
#include <compat/sdl.h>

#include <mutex>

namespace compat {
namespace {

constinit std::mutex subsystems_lock;

}  // namespace

void UseSdlOnThisThread() {
  static thread_local const struct Cleanup {
    ~Cleanup() { SDL_CleanupTLS(); }
  } cleanup;
}

bool StartSdl(uint32_t subsystems) {
  UseSdlOnThisThread();
  std::lock_guard lock(subsystems_lock);
  // SDL would turn SIGINT and SIGTERM into an event that nobody reads.
  SDL_SetHintWithPriority(SDL_HINT_NO_SIGNAL_HANDLERS, "1", SDL_HINT_OVERRIDE);
  return SDL_InitSubSystem(subsystems);
}

void QuitSdl(uint32_t subsystems) {
  std::lock_guard lock(subsystems_lock);
  SDL_QuitSubSystem(subsystems);
}

}  // namespace compat
