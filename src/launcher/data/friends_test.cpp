/*
 * Checks the friends list and the outbox against real files in a temporary folder. Lists are
 * written by hand, by the seeding or by SaveFriends and then read back through LoadFriends, while
 * a Python expression checks the saved TOML independently of that loader. The failure cases look
 * at what is left on the disk, because a list that cannot be read must survive both seeding and a
 * failed save.
 */
#include "launcher/data/friends.h"

#include <gtest/gtest.h>

#include "testing/hardships.h"
#include "testing/python_toml.h"
#include "testing/temp_folder.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using namespace orvane::testing;

TEST(Friends, SamplesComeOnceAndAreRanked) {
  const TempFolder folder;
  const fs::path social = folder / "social";
  SeedSampleFriends(social);
  std::string order;
  for (const FriendEntry& entry : LoadFriends(social)) order += entry.xuid.back();
  EXPECT_EQ(order, "12354");
  EXPECT_TRUE(fs::is_directory(social / "invites/inbox"));

  // An empty file, a broken one and one where friends is a table instead of an array still count
  // as an existing list: each loads as empty, yet seeding again must leave its text alone.
  for (const char* text : {"", "friends = ", "[friends]\nxuid = '1'"}) {
    WriteText(social / "friends.toml", text);
    SeedSampleFriends(social);
    EXPECT_TRUE(LoadFriends(social).empty());
    EXPECT_EQ(ReadText(social / "friends.toml"), text);
  }
}

TEST(Friends, AListInAnotherCaseIsNotReplacedBySamples) {
  const TempFolder folder;
  WriteText(folder / "Friends.toml", "friends = [{gamertag = 'Bo'}]");
  SeedSampleFriends(folder.path());
  ASSERT_EQ(LoadFriends(folder.path()).size(), 1u);
}

TEST(Friends, AListThatCannotBeQueriedIsNeitherReadNorReplaced) {
  const TempFolder folder;
  // The link points to itself, so asking for the file's status fails instead of reporting that it
  // is missing. Seeding must not take that failure for an absent list.
  fs::create_symlink("friends.toml", folder / "friends.toml");
  SeedSampleFriends(folder.path());
  EXPECT_TRUE(LoadFriends(folder.path()).empty());
  EXPECT_TRUE(fs::is_symlink(folder / "friends.toml"));
}

TEST(Friends, ValuesOfAnotherTypeCountAsMissing) {
  const TempFolder folder;
  WriteText(folder / "friends.toml", R"(friends = [
      {presence = "Online", wins = 4294967297, losses = 2.0, favorite = 1, gamertag = 5}, 7,
      {joinable = true}, {presence = "lobby", battle_points = true}, {favorite = true}])");
  // Ranked as favourite, online, joinable, then the rest; the bare 7 is dropped. The last entry's
  // wins were 4294967297, which is 2^32 + 1 and keeps only its low 32 bits, 1. Its "Online" is not
  // a spelling that the loader knows, so it counts as offline.
  const std::vector<FriendEntry> expected = {
      {.rich_presence = "Offline", .favorite = true},
      {.presence = FriendPresence::InOnlineLobby, .rich_presence = "In Online Lobby"},
      {.rich_presence = "Offline", .joinable = true},
      {.gamertag = "Unknown", .rich_presence = "Offline", .avatar = "default", .wins = 1}};
  EXPECT_EQ(LoadFriends(folder.path()), expected);
}

TEST(Friends, AnyNameIsSavedUnchanged) {
  const TempFolder folder;
  std::vector<FriendEntry> friends;
  // All five entries rank equally, so the comparison after loading also shows that ties keep their
  // order. The empty name must stay empty: only a missing one becomes "Unknown".
  for (const char* name : {"\"\"\" '''", "\na\r\nb\n", "<b>&amp;</b>\\", "\U0001F3AE\x7F\t", ""}) {
    friends.push_back({"1", name, "26.0.0.1", FriendPresence::InMenus, name, "a", -1, 2, 3, true,
                       false, true, true});
  }
  ASSERT_TRUE(SaveFriends(folder.path(), friends));
  EXPECT_EQ(LoadFriends(folder.path()), friends);
  EXPECT_TRUE(PythonFinds(folder / "friends.toml", R"(t["version"] == 1 and
      all(len(f) == 13 and f["presence"] == "menus" for f in t["friends"]) and
      [f["gamertag"] for f in t["friends"]] ==
      ["\x22\x22\x22 \x27\x27\x27", "\na\r\nb\n", "<b>&amp;</b>\\", "\U0001F3AE\x7F\t", ""])"));
  {
    const FullDisk disk(10);
    EXPECT_FALSE(SaveFriends(folder.path(), {}));
  }
  EXPECT_EQ(LoadFriends(folder.path()), friends);
  ASSERT_TRUE(SaveFriends(folder.path(), {}));
  EXPECT_TRUE(PythonFinds(folder / "friends.toml", R"(t == {"version": 1, "friends": []})"));
}

TEST(Friends, AnInvitationLandsInTheOutbox) {
  const TempFolder folder;
  ASSERT_TRUE(
      QueueGameInvite(folder / "social", {"p_1", "from", "me", "to", "s", "", 65535, "now"}));
  EXPECT_TRUE(PythonFinds(folder / "social/invites/outbox/p_1.toml", R"(t == dict(
      id="p_1", from_xuid="from", from_gamertag="me", to_xuid="to", session_id="s", radmin_ip="",
      port=65535, created_utc="now", consumed=False))"));
  WriteText(folder / "file", "");
  EXPECT_FALSE(QueueGameInvite(folder / "file", {.id = "p_2"}));
}

}  // namespace
}  // namespace veyra
