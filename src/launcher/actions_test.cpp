/*
 * Presses rows of the launcher's pages and checks what is left in the status line, the toasts, the
 * settings and the files. Choose stands for selecting a row and pressing A, so the row numbers
 * here follow the order of the pages' rows and must change with it. The fixture gives each test a
 * launcher with a folder of its own, in which the tests lay out games, caches and friends.
 */
#include "launcher/actions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "launcher/testing/test_launcher.h"
#include "testing/stand_in_program.h"
#include "user/x11/testing/test_desktop.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using enum LauncherPage;
using orvane::testing::ReadText;
using ::testing::HasSubstr;

// Among the sample friends, as they are listed.
constexpr int32_t kOnlineFriend = 0, kAskingFriend = 3, kOfflineFriend = 4;

struct Actions : TestLauncher, ::testing::Test {
  // Clears the toasts as well, so that the next check cannot see an old one. Without a toast the
  // caption is empty.
  std::u16string TakeToastCaption() {
    const std::u16string caption = launcher.toasts.current().value_or(LauncherToast{}).caption;
    launcher.toasts = {};
    return caption;
  }
};

TEST(InstallationCheck, KnowsEveryPlaceOfTheGame) {
  // Each case gets a new launcher, so only its one file can make the game start. The import is
  // found although its name is in capitals, and a folder named default.xex does not count as the
  // game. The status line stays empty exactly when the game starts.
  const struct {
    const char* file;
    bool starts;
  } kCases[] = {{"default.xex", true},           {"game/default.xex", true},
                {"named/default.xex", true},     {"imported/DEFAULT.XEX", true},
                {"default.xex/a folder", false}, {"elsewhere/default.xex", false}};
  for (const auto& [file, starts] : kCases) {
    TestLauncher test;
    ASSERT_TRUE(RecordImportedGamePath(test.folder.path(), test.folder / "imported"));
    test.MakeFile(file);
    EXPECT_EQ(StartGameFromLauncher(test.launcher), starts) << file;
    EXPECT_EQ(test.launcher.status_text.empty(), starts) << file;
  }
}

TEST_F(Actions, PresetsDifferInWhatTheyLeave) {
  // The values differ from both presets where it matters. The three Mods rows turn the tenth to
  // twelfth from true to false. The recommended preset must keep these, the 4 and the ninth, while
  // the defaults bring the 4 to 0 and flip the last five.
  launcher.settings = {0, 4, 3, 3, 0, 0, false, false, true, true, true, true, false};
  for (const int32_t row : {0, 2, 3}) Choose(Mods, row);
  Choose(Options, 0);
  EXPECT_EQ(launcher.settings,
            (LauncherSettings{1, 4, 1, 1, 1, 2, true, true, true, false, false, false, false}));
  EXPECT_EQ(launcher.status_text, u"RECOMMENDED SETTINGS APPLIED");
  Choose(Options, 1);
  EXPECT_EQ(launcher.settings,
            (LauncherSettings{1, 0, 1, 1, 1, 2, true, true, false, true, true, true, true}));
  EXPECT_EQ(launcher.status_text, u"DEFAULT SETTINGS RESTORED");
  // Neither preset saves, as that is left to leaving the page.
  EXPECT_FALSE(Has("veyra.toml"));
}

TEST_F(Actions, ToolsReportInTheStatusLine) {
  // The folder holds no cache yet, and clearing nothing counts as success.
  const std::pair<int32_t, std::u16string> kCases[] = {{2, u"NO ACTIVE SAVE FOUND"},
                                                       {4, u"SHADER CACHE CLEARED"},
                                                       {5, u"GAME IMPORT CANCELLED"},
                                                       {6, u"NO IMPORTED GAME INSTALLATION FOUND"}};
  for (const auto& [row, status] : kCases) {
    Choose(Options, row);
    // Tests run side by side, and the save tool takes another of this one for the game.
    if (launcher.status_text.starts_with(u"CLOSE THE GAME")) continue;
    EXPECT_EQ(launcher.status_text, status) << row;
  }
}

TEST_F(Actions, FoldersAreMadeAndOpened) {
  // Writes down the folder it is asked to open. The name with spaces and an umlaut shows that a
  // path comes through the conversion to UTF-16 whole.
  const orvane::testing::StandInProgram opener("xdg-open", R"(echo "$1" >"$HERE/opened")");
  MakeFile("Spiel für mich/default.xex");
  ASSERT_TRUE(RecordImportedGamePath(folder.path(), folder / "Spiel für mich"));
  const std::tuple<LauncherPage, int32_t, const char*> kCases[] = {
      {Mods, 1, "mods"}, {Options, 3, "saves"}, {Options, 6, "Spiel für mich"}};
  for (const auto& [page, row, name] : kCases) {
    Choose(page, row);
    const std::string expected = (folder / name).string() + '\n';
    // The opener is a process of its own, so its file may appear only after Choose has returned.
    EXPECT_TRUE(compat::Await([&] { return ReadText(opener / "opened") == expected; })) << name;
  }
}

TEST_F(Actions, ClearingTheShaderCacheTakesNothingElse) {
  const auto kGoing = {"cache/shaders/a/b", "shader_cache", "root/shaders/shareable/c"};
  const auto kStaying = {"cache/d", "root/e", "root/shaders/f", "outside/shareable/g"};
  for (const char* file : kGoing) MakeFile(file);
  for (const char* file : kStaying) MakeFile(file);
  // A link inside the cache goes with it, while the folder it leads to must keep its file.
  fs::create_symlink(folder / "outside", folder / "root/shaders/shareable/link");
  Choose(Options, 4);
  EXPECT_EQ(launcher.status_text, u"SHADER CACHE CLEARED");
  for (const char* file : kGoing) EXPECT_FALSE(Has(file)) << file;
  for (const char* file : kStaying) EXPECT_TRUE(Has(file)) << file;

  fs::remove_all(folder / "root/shaders");
  // Now the parent is the link, and root/shaders/shareable leads to outside/shareable. Deleting
  // there would take a file that is not the cache's, so the launcher has to refuse and say so.
  fs::create_symlink(folder / "outside", folder / "root/shaders");
  Choose(Options, 4);
  EXPECT_EQ(launcher.status_text, u"SHADER CACHE COULD NOT BE CLEARED");
  EXPECT_TRUE(Has("outside/shareable/g"));
}

TEST_F(Actions, FriendsAreAcceptedInvitedOrMadeFavourites) {
  // Made offline so that the kInvite below proves that accepting brings the friend online.
  launcher.friends[kAskingFriend].presence = FriendPresence::Offline;
  Choose(Friends, kAskingFriend);
  EXPECT_EQ(TakeToastCaption(), u"FRIEND ADDED");
  const FriendEntry accepted = LoadFriends(launcher.social_folder)[kAskingFriend];
  EXPECT_EQ(accepted.rich_presence, "Friend request accepted");
  EXPECT_EQ(ActionFor(accepted), FriendAction::kInvite);

  Choose(Friends, kOfflineFriend);
  EXPECT_EQ(TakeToastCaption(), u"FAVORITE ADDED");
  // The saved list is sorted again when it is loaded: the new favourite comes second, behind the
  // one who is also online. The launcher's own list keeps its order, so the row stays where the
  // player pressed.
  EXPECT_EQ(LoadFriends(launcher.social_folder)[1], launcher.friends[kOfflineFriend]);
  Choose(Friends, kOfflineFriend);
  EXPECT_EQ(TakeToastCaption(), u"FAVORITE REMOVED");

  Choose(Friends, kOnlineFriend);
  EXPECT_EQ(TakeToastCaption(), u"GAME INVITE QUEUED");
  const fs::directory_iterator outbox(folder / "social/invites/outbox");
  ASSERT_NE(outbox, fs::directory_iterator());
  EXPECT_THAT(ReadText(outbox->path()), HasSubstr(launcher.friends[kOnlineFriend].xuid));
}

TEST_F(Actions, WhatCannotBeWrittenHasNotHappened) {
  fs::remove_all(folder / "social");
  // A file where the folder should be makes every save fail. No toast may then claim success, and
  // the list in memory must stay as it was.
  MakeFile("social");
  const std::vector<FriendEntry> before = launcher.friends;
  for (const int32_t row : {kOnlineFriend, kAskingFriend, kOfflineFriend}) Choose(Friends, row);
  EXPECT_FALSE(launcher.toasts.current());
  EXPECT_EQ(launcher.friends, before);
}

}  // namespace
}  // namespace veyra
