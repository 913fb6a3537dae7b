// The hook in the check of the game's disc, of which there is none.
#include <orvane/core/cvar.h>
#include <veyra/hooks.h>

namespace veyra {

bool ShouldSkipMediaVerificationWait() {
  return orvane::cvar::GetFlagValue("veyra_fast_media_verification") != "false";
}

}  // namespace veyra
