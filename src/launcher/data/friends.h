// The friends list and the invitations, as files in the social folder. They are staged only:
// nothing is sent or received. Texts are UTF-8. For the launcher's thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

namespace veyra {

enum class FriendPresence : int32_t { Offline, Online, InMenus, InOnlineLobby, InMatch };

struct FriendEntry {
  bool operator==(const FriendEntry&) const = default;

  std::string xuid;
  std::string gamertag = "Unknown";
  std::string radmin_ip;
  FriendPresence presence = FriendPresence::Offline;
  std::string rich_presence;
  std::string avatar = "default";
  int32_t battle_points = 0;
  int32_t wins = 0;
  int32_t losses = 0;
  bool favorite = false;
  bool joinable = false;
  bool pending_incoming = false;
  bool pending_outgoing = false;
};

struct GameInvite {
  std::string id;  // names its file
  std::string from_xuid;
  std::string from_gamertag;
  std::string to_xuid;
  std::string session_id;
  std::string radmin_ip;
  uint16_t port = 0;
  std::string created_utc;
  bool consumed = false;
};

// The sample friend who is "Waiting in Player Match".
inline constexpr char kWaitingSampleFriend[] = "Larkspur";

void EnsureSocialFolders(const std::filesystem::path& social_folder);
// Writes five sample friends when there is no list yet.
void SeedSampleFriends(const std::filesystem::path& social_folder);
// Favourites first, then those who are online, then those who can be joined. Empty when the file
// cannot be read.
std::vector<FriendEntry> LoadFriends(const std::filesystem::path& social_folder);
// After false the file is as it was.
[[nodiscard]] bool SaveFriends(const std::filesystem::path& social_folder,
                               const std::vector<FriendEntry>& friends);

// Puts it into the outbox, in place of one with the same id.
[[nodiscard]] bool QueueGameInvite(const std::filesystem::path& social_folder,
                                   const GameInvite& invite);

}  // namespace veyra
