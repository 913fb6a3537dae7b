// The console has four places for players. The first is always signed in, the others never are.
#pragma once

#include <orvane/core/cvar_declare.h>
#include <orvane/system/xam/user_profile.h>

#include "kernel/xam/export_support.h"

ORVANE_CVAR_DECLARE(uint32_t, user_language);

namespace orvane::kernel::xam {

inline constexpr u32 kLocalUser = 0;
inline constexpr u32 kUserCount = 4;
inline constexpr u32 kGameInterfaceAppId = 0xFB;

inline system::xam::UserProfile& Profile() {
  return *kernel_state()->user_profile();
}

}  // namespace orvane::kernel::xam
