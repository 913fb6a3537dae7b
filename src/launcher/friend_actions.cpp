// What the A button does on a friend. A toast reports only what has been written.
#include <orvane/platform/lossy_text.h>
#include <sysinfoapi.h>
#include <winuser.h>

#include <optional>
#include <utility>

#include "launcher/actions.h"

namespace veyra {
namespace {

// After false the list is as it was.
bool SaveWith(LauncherWindow& launcher, size_t index, FriendEntry entry) {
  // SaveFriends takes the whole list, so the change must be in it before the save. The swap leaves
  // the old entry in the parameter, from where a failed save puts it back.
  std::swap(launcher.friends[index], entry);
  if (SaveFriends(launcher.social_folder, launcher.friends)) return true;
  std::swap(launcher.friends[index], entry);
  return false;
}

// Nothing sends invitations yet, so sender and session are placeholders.
GameInvite InvitationFor(const FriendEntry& entry) {
  return {.id = "preview_" + std::to_string(GetTickCount64()),
          .from_xuid = "0009000000000000",
          .from_gamertag = "LocalPlayer",
          .to_xuid = entry.xuid,
          .session_id = "VEYRA_PREVIEW_SESSION",
          .radmin_ip = entry.radmin_ip,
          .port = 3074,
          .created_utc = "pending-runtime-hookup",
          .consumed = false};
}

// Returns the toast for a deed that was written, or nothing when writing failed: the breaks below
// lead to that. The index must be within the list.
std::optional<LauncherToast> TryAction(LauncherWindow& launcher, size_t index) {
  // Works on a copy, so the list does not change unless SaveWith puts the copy in.
  FriendEntry entry = launcher.friends[index];
  const std::u16string name = orvane::string::ToUtf16Lossy(entry.gamertag);
  switch (ActionFor(entry)) {
    case FriendAction::kAccept:
      entry.pending_incoming = false;
      entry.presence = FriendPresence::Online;
      entry.rich_presence = "Friend request accepted";
      if (!SaveWith(launcher, index, entry)) break;
      return LauncherToast{u"FRIEND ADDED", name + u" is now on your friends list"};
    case FriendAction::kInvite:
      // An invitation is only queued and leaves the list as it is, so there is nothing to put back
      // on failure.
      if (!QueueGameInvite(launcher.social_folder, InvitationFor(entry))) break;
      return LauncherToast{u"GAME INVITE QUEUED",
                           name + u" will receive it when social networking is connected"};
    case FriendAction::kToggleFavorite:
      entry.favorite = !entry.favorite;
      if (!SaveWith(launcher, index, entry)) break;
      // The flag has been flipped already, so this reads the new state. SaveWith takes the entry
      // by value, and its swaps do not reach this copy.
      return LauncherToast{entry.favorite ? u"FAVORITE ADDED" : u"FAVORITE REMOVED", name};
  }
  return std::nullopt;
}

}  // namespace

// A waiting request comes first, even from a friend who is offline, since neither of the other
// actions would answer it. The friends' panel takes its hint from here as well.
FriendAction ActionFor(const FriendEntry& entry) {
  if (entry.pending_incoming) return FriendAction::kAccept;
  return entry.presence != FriendPresence::Offline ? FriendAction::kInvite
                                                   : FriendAction::kToggleFavorite;
}

// The player hears of either result: a toast when the change was written, a beep when it was not.
void ActOnFriend(LauncherWindow& launcher, size_t index) {
  if (std::optional<LauncherToast> toast = TryAction(launcher, index)) {
    launcher.toasts.Show(std::move(*toast));
  } else {
    MessageBeep(MB_ICONERROR);
  }
}

}  // namespace veyra
