/*
 * Keeps the friends list and the outgoing game invites as TOML files below the social folder.
 * Tables of keys and member pointers drive both ReadEntry and TableOf, so that reading and writing
 * cannot drift apart. LoadFriends sorts what it reads, while SaveFriends writes the whole list
 * anew in the order it is given. A missing folder is created on the way, and a failure shows in
 * the result of the write.
 */
#include "launcher/data/friends.h"

#include <orvane/platform/filesystem.h>

#include <algorithm>
#include <functional>

#include "launcher/data/settings_table.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;

constexpr char kFriendsFile[] = "friends.toml";
constexpr char kOutbox[] = "invites/outbox";
constexpr char kInbox[] = "invites/inbox";
constexpr int kFileVersion = 1;

struct PresenceName {
  FriendPresence presence;
  std::string_view word;
  std::string_view display_text;
};
// The first row is also what FindPresence falls back on, so Offline has to stay first.
constexpr PresenceName kPresenceNames[] = {
    {FriendPresence::Offline, "offline", "Offline"},
    {FriendPresence::Online, "online", "Online"},
    {FriendPresence::InMenus, "menus", "In Menus"},
    {FriendPresence::InOnlineLobby, "lobby", "In Online Lobby"},
    {FriendPresence::InMatch, "match", "In Match"},
};

// What is not known is offline.
template <typename T>
const PresenceName& FindPresence(T PresenceName::*field, std::type_identity_t<T> value) {
  // Searches by whichever field is given, so the same table turns a word into a presence and a
  // presence into its word.
  const auto found = std::ranges::find(kPresenceNames, value, field);
  return found == std::end(kPresenceNames) ? kPresenceNames[0] : *found;
}

// A new field of one of these types needs just a row in its table to be both loaded and saved.
template <typename T>
struct Field {
  std::string_view key;
  T FriendEntry::*member;
};
constexpr Field<std::string> kTexts[] = {
    {"xuid", &FriendEntry::xuid},           {"gamertag", &FriendEntry::gamertag},
    {"radmin_ip", &FriendEntry::radmin_ip}, {"rich_presence", &FriendEntry::rich_presence},
    {"avatar", &FriendEntry::avatar},
};
constexpr Field<int32_t> kCounters[] = {
    {"battle_points", &FriendEntry::battle_points},
    {"wins", &FriendEntry::wins},
    {"losses", &FriendEntry::losses},
};
constexpr Field<bool> kFlags[] = {
    {"favorite", &FriendEntry::favorite},
    {"joinable", &FriendEntry::joinable},
    {"pending_incoming", &FriendEntry::pending_incoming},
    {"pending_outgoing", &FriendEntry::pending_outgoing},
};

FriendEntry ReadEntry(const toml::table& table) {
  const PresenceName& name =
      FindPresence(&PresenceName::word, ReadSettingString(table, "presence", ""));
  // The presence's display text goes in first, and the loop below keeps it if the file has no text
  // of its own. An entry with only the presence "lobby" thus reads "In Online Lobby".
  FriendEntry entry{.presence = name.presence, .rich_presence = std::string(name.display_text)};
  for (const auto& [key, member] : kTexts)
    entry.*member = ReadSettingString(table, key, entry.*member);
  // Unlike settings, these take no value of another type.
  for (const auto& [key, member] : kCounters) {
    // A missing key gives 0, and so does a value such as "12" or 12.0.
    entry.*member = static_cast<int32_t>(table[key].value_exact<int64_t>().value_or(0));
  }
  for (const auto& [key, member] : kFlags)
    entry.*member = table[key].value_exact<bool>().value_or(false);
  return entry;
}

toml::table TableOf(const FriendEntry& entry) {
  // Built from nothing, so keys that the program does not know are gone from the file after the
  // next save.
  toml::table table;
  table.insert("presence", FindPresence(&PresenceName::presence, entry.presence).word);
  for (const auto& [key, member] : kTexts) table.insert(key, entry.*member);
  for (const auto& [key, member] : kCounters) table.insert(key, entry.*member);
  for (const auto& [key, member] : kFlags) table.insert(key, entry.*member);
  return table;
}

auto RankOf(const FriendEntry& entry) {
  // Compared from left to right: a favourite who is offline still comes before anyone online who
  // is not a favourite.
  return std::tuple(entry.favorite, entry.presence != FriendPresence::Offline, entry.joinable);
}

std::vector<FriendEntry> SampleFriends() {
  // The order is that of the file, not of the screen. The fourth is offline, so after loading the
  // fifth stands before it.
  return {
      {.xuid = "0009000000000001",
       .gamertag = kWaitingSampleFriend,
       .radmin_ip = "26.14.80.21",
       .presence = FriendPresence::InOnlineLobby,
       .rich_presence = "Waiting in Player Match",
       .avatar = "amber",
       .battle_points = 18420,
       .wins = 128,
       .losses = 47,
       .favorite = true,
       .joinable = true},
      {.xuid = "0009000000000002",
       .gamertag = "Quillon",
       .radmin_ip = "26.52.7.113",
       .presence = FriendPresence::InMatch,
       .rich_presence = "Ranked Match - Round 2",
       .avatar = "cobalt",
       .battle_points = 12110,
       .wins = 86,
       .losses = 52},
      {.xuid = "0009000000000003",
       .gamertag = "Mossbank",
       .presence = FriendPresence::Online,
       .rich_presence = "Tavric Veyra Recomp",
       .avatar = "olive",
       .battle_points = 7650,
       .wins = 44,
       .losses = 31},
      {.xuid = "0009000000000004",
       .gamertag = "Driftwood",
       .presence = FriendPresence::Offline,
       .rich_presence = "Last seen 2 hours ago",
       .avatar = "slate",
       .battle_points = 22130,
       .wins = 192,
       .losses = 80},
      {.xuid = "0009000000000005",
       .gamertag = "Tinderbox",
       .radmin_ip = "26.190.33.8",
       .presence = FriendPresence::Online,
       .rich_presence = "Friend request received",
       .avatar = "coral",
       .battle_points = 9400,
       .wins = 61,
       .losses = 35,
       .pending_incoming = true},
  };
}

}  // namespace

void EnsureSocialFolders(const fs::path& social_folder) {
  // Errors are dropped here because the write that follows fails as well and reports it.
  std::error_code ignored;
  fs::create_directories(social_folder / kOutbox, ignored);
  fs::create_directories(social_folder / kInbox, ignored);
}

// Writes the samples only where there is no list yet. A list that the player has emptied is still
// a file and is left alone.
void SeedSampleFriends(const fs::path& social_folder) {
  std::error_code ignored;
  const fs::file_status status =
      fs::status(orvane::filesystem::SpellAsOnDisk(social_folder / kFriendsFile), ignored);
  // When the query fails, a list may well be there.
  if (!fs::status_known(status) || fs::is_regular_file(status)) return;
  (void)SaveFriends(social_folder, SampleFriends());
}

std::vector<FriendEntry> LoadFriends(const fs::path& social_folder) {
  EnsureSocialFolders(social_folder);
  const toml::table root = LoadSettingsTable(social_folder / kFriendsFile);
  std::vector<FriendEntry> friends;
  // Without an array of that name the list is empty, and elements that are not tables are skipped.
  if (const toml::array* elements = root.get_as<toml::array>("friends")) {
    for (const toml::node& element : *elements) {
      if (element.is_table()) friends.push_back(ReadEntry(*element.as_table()));
    }
  }
  // std::greater puts true before false. The sort is stable, so friends of equal rank keep their
  // order from the file and do not jump about between loads.
  std::ranges::stable_sort(friends, std::greater(), RankOf);
  return friends;
}

bool SaveFriends(const fs::path& social_folder, const std::vector<FriendEntry>& friends) {
  EnsureSocialFolders(social_folder);
  toml::array elements;
  for (const FriendEntry& entry : friends) elements.push_back(TableOf(entry));
  // The file is replaced in one go, so a reader finds either the old list or the new one, never
  // half of one.
  return WriteTomlFileAtomically(
      social_folder / kFriendsFile,
      toml::table{{"version", kFileVersion}, {"friends", std::move(elements)}});
}

bool QueueGameInvite(const fs::path& social_folder, const GameInvite& invite) {
  EnsureSocialFolders(social_folder);
  // TOML integers have 64 bits, so the port is widened explicitly.
  const toml::table table{
      {"id", invite.id},
      {"from_xuid", invite.from_xuid},
      {"from_gamertag", invite.from_gamertag},
      {"to_xuid", invite.to_xuid},
      {"session_id", invite.session_id},
      {"radmin_ip", invite.radmin_ip},
      {"port", int64_t{invite.port}},
      {"created_utc", invite.created_utc},
      {"consumed", invite.consumed},
  };
  // The id names the file, so it must be fit for a file name, and a second invite with the same id
  // replaces the first.
  return WriteTomlFileAtomically(social_folder / kOutbox / (invite.id + ".toml"), table);
}

}  // namespace veyra
