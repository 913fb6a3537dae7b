// Who is signed in, and what they may do. The exports differ in what they answer for the other
// user indices, and games may count on each of these answers.
#include <kernel/export_stubs.h>
#include <orvane/core/cvar.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/system/xnotify_listener.h>

#include <algorithm>

#include "kernel/xam/user/local_user.h"

ORVANE_CVAR(uint32_t, user_language, 1, "Kernel", "User's language ID");
ORVANE_CVAR(bool, system_link_virtual_live_profile, true, "Network",
            "Expose the local profile as signed in for system-link play only")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);
ORVANE_CVAR(bool, system_link_allow_privileges, true, "Network",
            "Grant multiplayer privileges to the local system-link profile")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::kernel::xam {
namespace {

// Games receive these as the numbers 0, 1 and 2, so their order must stay.
enum SigninState : u32 { kSignedOut, kSignedInLocally, kSignedInOnline };

constexpr u32 kNameCapacity = 16;  // with the terminator
// Either of the two bits is enough for a request to be answered.
constexpr u32 kOfflineOrOnlineXuid = 0x3;
constexpr u32 kMembershipTier = 6;
constexpr u32 kHighestRating = 63;

// Guest layout, in bytes: 8 + 4 + 4 + 8 + 16 = 40.
struct X_USER_SIGNIN_RECORD {
  be_u64 xuid;
  be_u32 unknown_08;
  be_u32 signin_state;
  be_u64 unknown_10;
  char name[kNameCapacity];
};
static_assert(sizeof(X_USER_SIGNIN_RECORD) == 40);

// Tells apart two failures: indices 1 to 3 are places where nobody is signed in, while 4 and above
// are no places at all. Exports that compare with kLocalUser themselves do not make this
// distinction.
X_RESULT CheckUser(u32 user_index) {
  if (user_index >= kUserCount) return X_ERROR_INVALID_PARAMETER;
  return user_index == kLocalUser ? X_ERROR_SUCCESS : X_ERROR_NO_SUCH_USER;
}

int32_t SignedHResultOf(X_RESULT result) {
  return static_cast<int32_t>(HResultOf(result));
}

SigninState LocalSigninState() {
  return cvars::system_link_virtual_live_profile() ? kSignedInOnline : kSignedInLocally;
}

// Both settings must be on. Without the virtual profile, allowing privileges has no effect.
bool HasPrivileges() {
  return cvars::system_link_virtual_live_profile() && cvars::system_link_allow_privileges();
}

}  // namespace

int32_t XamUserGetXUID_entry(u32 user_index, u32 kinds, MappedPtr<be_u64> out_xuid) {
  if (!out_xuid) return SignedHResultOf(X_ERROR_INVALID_PARAMETER);
  X_RESULT result = CheckUser(user_index);
  // The kinds matter only for a user who exists, so a bad index keeps its own error. A request for
  // kinds 0x4 alone finds no user, and the XUID is then written as 0.
  if (result == X_ERROR_SUCCESS && !(kinds & kOfflineOrOnlineXuid)) result = X_ERROR_NO_SUCH_USER;
  *out_xuid = result == X_ERROR_SUCCESS ? Profile().xuid() : 0;
  return SignedHResultOf(result);
}
ORVANE_EXPORT(XamUserGetXUID);

u32 XamUserGetSigninState_entry(u32 user_index) {
  // This export has no error to return: index 7 is signed out, just as index 1 is.
  return user_index == kLocalUser ? LocalSigninState() : kSignedOut;
}
ORVANE_EXPORT(XamUserGetSigninState);

int32_t XamUserGetSigninInfo_entry(u32 user_index, u32, MappedPtr<X_USER_SIGNIN_RECORD> record) {
  if (!record) return SignedHResultOf(X_ERROR_INVALID_PARAMETER);
  *record = {};
  // The record has been cleared by now, so a caller that ignores the error reads an empty name and
  // a signed-out state. Indices past the last place get this same answer.
  if (user_index != kLocalUser) return SignedHResultOf(X_ERROR_NO_SUCH_USER);
  record->xuid = Profile().xuid();
  record->signin_state = LocalSigninState();
  WriteGuestText(record->name, Profile().name());
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamUserGetSigninInfo);

u32 XamUserGetName_entry(u32 user_index, mapped_string buffer, u32 capacity) {
  // The name exports wrap the error in an HRESULT, whereas XamUserCheckPrivilege returns the plain
  // code.
  if (const X_RESULT error = CheckUser(user_index)) return HResultOf(error);
  if (capacity != 0 && !buffer) return X_E_INVALIDARG;
  // The capacity limits the write only below 16: a buffer of 8 is used as 8, one of 64 as 16. With
  // a capacity of 0 the span is empty, which is why a null buffer passes the check above.
  WriteGuestText({buffer.get(), std::min(capacity, kNameCapacity)}, Profile().name());
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamUserGetName);

u32 XamUserGetGamerTag_entry(u32 user_index, mapped_wstring buffer, u32 capacity) {
  if (const X_RESULT error = CheckUser(user_index)) return HResultOf(error);
  // Unlike XamUserGetName, this refuses a buffer of fewer than 16 characters instead of using what
  // there is.
  if (!buffer || capacity < kNameCapacity) return X_E_INVALIDARG;
  WriteGuestText({buffer.get(), kNameCapacity}, string::ToUtf16Lossy(Profile().name()));
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamUserGetGamerTag);

u32 XamUserCheckPrivilege_entry(u32 user_index, u32 /*privilege*/, mapped_u32 out_has_it) {
  if (!out_has_it) return X_ERROR_INVALID_PARAMETER;
  // This has to precede CheckUser, which would otherwise judge the special value as an ordinary
  // index.
  if (user_index == kEveryUser) user_index = kLocalUser;
  // On an error the output is not written. The privilege asked for plays no part, so each one gets
  // the same answer.
  if (const X_RESULT error = CheckUser(user_index)) return error;
  *out_has_it = HasPrivileges();
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamUserCheckPrivilege);

u32 XamUserContentRestrictionGetFlags_entry(u32 user_index, mapped_u32 out_flags) {
  // The user is checked before the pointer, so a null pointer for another user still gives
  // X_ERROR_NO_SUCH_USER.
  if (user_index != kLocalUser) return X_ERROR_NO_SUCH_USER;
  if (!out_flags) return X_ERROR_INVALID_PARAMETER;
  *out_flags = 0;
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamUserContentRestrictionGetFlags);

u32 XamUserContentRestrictionGetRating_entry(u32 user_index, u32, mapped_u32 out_rating,
                                             mapped_u32 out_second) {
  if (user_index != kLocalUser) return X_ERROR_NO_SUCH_USER;
  if (!out_rating || !out_second) return X_ERROR_INVALID_PARAMETER;
  *out_rating = kHighestRating;
  *out_second = 0;
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamUserContentRestrictionGetRating);

// Returns its result even when a block has it too.
u32 XamUserContentRestrictionCheckAccess_entry(u32, u32, u32, u32, u32, mapped_u32 out_has_access,
                                               u32 overlapped) {
  // The first five arguments are not looked at: access is granted for whatever they name.
  if (!out_has_access) return X_ERROR_INVALID_PARAMETER;
  *out_has_access = 1;
  Deliver(X_ERROR_SUCCESS, overlapped);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamUserContentRestrictionCheckAccess);

u32 XamUserIsOnlineEnabled_entry(u32 user_index) {
  // Becomes 1 or 0. Other indices are simply not enabled, with no error.
  return user_index == kLocalUser && HasPrivileges();
}
ORVANE_EXPORT(XamUserIsOnlineEnabled);

u32 XamUserGetMembershipTier_entry(u32 user_index) {
  const X_RESULT error = CheckUser(user_index);
  // The tier and the error share the return value, so the caller gets either 6 or an error code.
  return error ? error : kMembershipTier;
}
ORVANE_EXPORT(XamUserGetMembershipTier);

// No users are friends. With a block, the answer is its length.
u32 XamUserAreUsersFriends_entry(u32 user_index, u32, u32, mapped_u32 out_are_friends,
                                 u32 overlapped) {
  const X_RESULT error = CheckUser(user_index);
  // The pointer takes precedence: when it is given, the answer is immediate and the block is left
  // alone, even if there is one.
  if (out_are_friends) {
    *out_are_friends = 0;
    return error;
  }
  if (overlapped == 0) return X_ERROR_INVALID_PARAMETER;
  // The block gets a general failure as its result and the precise reason as the extended error.
  // The last argument is the length, and 0 there means that they are not friends.
  kernel_state()->CompleteOverlappedImmediateEx(
      overlapped, error ? X_ERROR_FUNCTION_FAILED : X_ERROR_SUCCESS, HResultOf(error), 0);
  return X_ERROR_IO_PENDING;
}
ORVANE_EXPORT(XamUserAreUsersFriends);

// As if the screen had been shown and the player had signed in.
u32 XamShowSigninUI_entry() {
  // No profile state changes here. The game only hears of a sign-in first and of the UI after it.
  kernel_state()->BroadcastNotification(system::XN_SYS_SIGNIN, 1);
  kernel_state()->BroadcastNotification(system::XN_SYS_UI, 0);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamShowSigninUI);

u32 XamParseGamerTileKey_entry(u32, mapped_u32 first, mapped_u32 second, mapped_u32 third) {
  // All three pointers are checked before the first write, so a refused call changes nothing. The
  // values are constant, whatever the key.
  if (!first || !second || !third) return X_ERROR_INVALID_PARAMETER;
  *first = 0xC0DE0001;
  *second = 0xC0DE0002;
  *third = 0xC0DE0003;
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(XamParseGamerTileKey);

// Every tile is white.
u32 XamReadTileToTexture_entry(u32, u32, u64 tile_id, u32, MappedPtr<uint8_t> texels, u32 pitch,
                               u32 height, u32 overlapped) {
  // Widened before multiplying: a pitch and height of 0x10000 each would wrap to 0 in 32 bits and
  // get past the buffer check.
  const uint64_t size = uint64_t{pitch} * height;
  if (tile_id == 0 || !IsGuestBuffer(texels, size)) return X_ERROR_INVALID_PARAMETER;
  std::fill_n(texels.get(), size, uint8_t{0xFF});
  return Deliver(X_ERROR_SUCCESS, overlapped);
}
ORVANE_EXPORT(XamReadTileToTexture);

u32 XamWriteGamerTile_entry(u32, u32, u32, u32, u32, u32 overlapped) {
  // The tile is not stored. The caller is told of success, through the block if it gave one.
  return Deliver(X_ERROR_SUCCESS, overlapped);
}
ORVANE_EXPORT(XamWriteGamerTile);

}  // namespace orvane::kernel::xam

XAM_USER_STUBS;
