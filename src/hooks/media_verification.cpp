// The hook in the game's media verification at its start.
#include <orvane/core/cvar.h>
#include <veyra/hooks.h>

namespace veyra {

bool ShouldSkipMediaVerificationWait() {
  return orvane::cvar::GetFlagValue("veyra_fast_media_verification") != "false";
}

}  // namespace veyra
