/*
 * Runs the save tool on a small made-up player folder and compares whole files before and after.
 * Player builds a save of the smallest accepted size together with a matching profile and table,
 * and the failure cases then spoil one thing each. The check for a running game is tested once on
 * plain lists and once with real processes, for which the test program copies itself under a new
 * name and starts that copy.
 */
#include "launcher/data/save_unlock.h"

#include <gmock/gmock.h>
#include <sys/prctl.h>
#include <sys/wait.h>

#include <functional>

#include "launcher/data/running_game.h"
#include "testing/hardships.h"
#include "testing/temp_folder.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using namespace orvane::testing;

constexpr std::u16string_view kUnlocked = u"ALL CONTENT UNLOCKED + MAX MOZA";
constexpr std::u16string_view kNoSave = u"NO ACTIVE SAVE FOUND";
constexpr std::u16string_view kNoBackup = u"BACKUP FAILED - SAVE WAS NOT CHANGED";
constexpr std::u16string_view kFailed = u"UNLOCK FAILED - BACKUP IS SAFE";

struct Player {
  Player() {
    fs::create_directories(save.parent_path());
    SetXuid("'B13E00000000ABCD'");
    std::string bytes = "\x82\x05\x6A\x38";
    while (bytes.size() < 74752) bytes += static_cast<char>(bytes.size() * 7 % 251);
    WriteText(save, bytes);
  }
  void SetXuid(const std::string& value) const {
    WriteText(folder / "saves/profile.toml", "user_profile_xuid = " + value);
  }
  std::vector<fs::path> Backups() const {
    std::error_code none;
    return {fs::directory_iterator(folder / "saves/backups", none), {}};
  }

  // The folder has to be declared before the save, whose initializer uses it. The disk comes last
  // so that it is destroyed before the folder is cleaned up.
  TempFolder folder;
  fs::path save = folder / "saves/B13E00000000ABCD/00AB0001/00000001/slot/pyral_k.s";
  // Three records and a line end: 003702, 32DA04 and 34FFFF. The last one addresses 0xEF00 +
  // 0x34FF = 0x123FF, the final byte of a save of 0x12400 bytes, and so tests the upper limit from
  // inside.
  SaveUnlockData data{0xAB0001, "00370232DA0434FFFF\n"};
  std::optional<FullDisk> disk;
};

TEST(SaveUnlock, ChangesOnlyTheTablesBytesAndTheMoneyAfterABackup) {
  const Player player;
  std::string expected = ReadText(player.save);
  ASSERT_EQ(UnlockActiveSave(player.folder.path(), player.data), kUnlocked);
  ASSERT_EQ(player.Backups().size(), 1u);
  EXPECT_THAT(player.Backups()[0].filename(),
              testing::MatchesRegex("PYRAL_K_before_unlock_[0-9]{8}_[0-9]{6}\\.bak"));
  EXPECT_TRUE(ReadText(player.Backups()[0]) == expected);
  const std::string original = expected;
  expected[0xEF37] = 2;
  expected[0x121DA] = 4;
  expected.back() = '\xFF';
  // The length is given because the text begins with a zero byte. 0x0098967F is 9,999,999, with
  // the highest byte first.
  expected.replace(0x11C68, 4, "\x00\x98\x96\x7F", 4);
  EXPECT_TRUE(ReadText(player.save) == expected);

  // Most likely within the same second, when the backup's name is taken.
  const bool ran_again = UnlockActiveSave(player.folder.path(), player.data) == kUnlocked;
  const std::vector<fs::path> backups = player.Backups();
  EXPECT_EQ(backups.size(), ran_again ? 2u : 1u);
  // The date and time in the names have fixed widths, so the smallest name is the earliest backup.
  // It must still hold the bytes from before the first unlock.
  EXPECT_TRUE(ReadText(std::ranges::min(backups)) == original);
}

TEST(SaveUnlock, OfSeveralSavesTheFirstByNameIsTheActiveOne) {
  const Player player;
  const fs::path slot = player.save.parent_path();
  const std::string before = ReadText(player.save);
  // Some suffixes begin with a space or a dot, which sort before the slash. Comparing whole path
  // strings would put "slot - Copy/" ahead of "slot/"; comparing paths part by part puts "slot"
  // first.
  for (const char* copy : {" - Copy", " - Copy (2)", "2", ".old", "_", "a", "b", "c"}) {
    fs::copy(slot, slot.string() + copy);
  }
  ASSERT_EQ(UnlockActiveSave(player.folder.path(), player.data), kUnlocked);
  EXPECT_TRUE(ReadText(player.save) != before);
}

TEST(SaveUnlock, AnyFailureLeavesTheSaveByteForByte) {
  const struct {
    int line;
    std::u16string_view status;
    std::function<void(Player&)> spoil;
  } cases[] = {
      {__LINE__, kNoSave, [](Player& p) { p.data.title_id.reset(); }},
      {__LINE__, kNoSave, [](Player& p) { p.SetXuid("1234567890123456"); }},
      {__LINE__, kNoSave, [](Player& p) { fs::resize_file(p.save, 74751); }},
      {__LINE__, kNoSave,
       [](Player& p) {
         // The text is exactly 16 characters long and the link leads to a real save, so only the
         // rule that allows letters and digits alone can refuse it.
         fs::create_directory_symlink("saves/B13E00000000ABCD", p.folder / "somewhereelse");
         p.SetXuid("'../somewhereelse'");
       }},
      {__LINE__, u"SAVE FORMAT DID NOT MATCH",
       [](Player& p) { WriteText(p.save, std::string(74752, 'x')); }},
      {__LINE__, kNoBackup, [](Player& p) { WriteText(p.folder / "saves/backups", ""); }},
      {__LINE__, kNoBackup, [](Player& p) { p.disk.emplace(70000); }},
      {__LINE__, kFailed, [](Player& p) { p.data.unlock_table = ""; }},
      {__LINE__, kFailed, [](Player& p) { p.data.unlock_table = "0037020038ff"; }},
      {__LINE__, kFailed, [](Player& p) { p.data.unlock_table = "003702003"; }},
      {__LINE__, kFailed, [](Player& p) { p.data.unlock_table = "003702350001"; }},
      {__LINE__, kFailed, [](Player& p) { fs::permissions(p.save, fs::perms::owner_read); }},
      {__LINE__, kFailed, [](Player& p) { fs::create_directory(p.save.string() + ".tmp"); }},
  };
  // In the table rows, "0037020038ff" and "003702003" have a good first record and a bad second
  // one, so a partly applied table is covered. "003702350001" reaches 0xEF00 + 0x3500 = 0x12400,
  // one byte past the end.
  for (const auto& row : cases) {
    SCOPED_TRACE(row.line);
    Player player;
    row.spoil(player);
    // Read after the spoiling, since some rows change the save itself.
    const std::string before = ReadText(player.save);
    const std::u16string status(UnlockActiveSave(player.folder.path(), player.data));
    player.disk.reset();
    EXPECT_EQ(status, row.status);
    EXPECT_TRUE(ReadText(player.save) == before);
    // A backup exists exactly when the failure came after the backup stage; a backup that did not
    // fit on the disk must leave nothing behind.
    EXPECT_EQ(player.Backups().size(), row.status == kFailed ? 1u : 0u);
  }
}

TEST(SaveUnlock, TheGameGoesByItsUsualNameOrByOurs) {
  const auto is_game = [](const char16_t* name) {
    return IsGameAmong(std::vector<RunningProcess>{{1, name}, {2, u"Our.exe"}}, 2);
  };
  EXPECT_TRUE(is_game(u"tavricpyralveyra.EXE"));
  EXPECT_TRUE(is_game(u"OUR.exe"));
  EXPECT_FALSE(is_game(u"Ours.exe"));
}

// Started by the next test, in a copy of this program that has a name of its own.
TEST(SaveUnlock, DISABLED_InAProgramOfItsOwn) {
  const Player player;
  const std::string before = ReadText(player.save);
  const pid_t second_copy = fork();
  ASSERT_GE(second_copy, 0);
  if (second_copy == 0) {
    // Ends the child when its parent dies, so a test that stops early leaves no endless process.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    for (;;) pause();
  }
  EXPECT_EQ(RunSaveUnlock(player.folder.path(), player.data),
            u"CLOSE THE GAME BEFORE EDITING THE SAVE");
  EXPECT_TRUE(ReadText(player.save) == before);
  kill(second_copy, SIGKILL);
  // A killed process stays in the process table until its parent has waited for it, so the next
  // run must not start before this.
  waitpid(second_copy, nullptr, 0);
  EXPECT_EQ(RunSaveUnlock(player.folder.path(), player.data), kUnlocked);
}

TEST(SaveUnlock, WaitsForASecondCopyOfTheProgramToEnd) {
  const TempFolder folder;
  // Named after the temporary folder, so that no unrelated process, the outer test program
  // included, shares the copy's name and passes for the game.
  const fs::path copy = folder.path() / folder.path().filename();
  fs::copy_file("/proc/self/exe", copy);
  const std::string command =
      copy.string() + " --gtest_also_run_disabled_tests --gtest_filter=*InAProgramOfItsOwn >" +
      (folder / "output").string();
  EXPECT_EQ(std::system(command.c_str()), 0);
  // The exit code alone is not enough, since a filter that matches no test can also end with 0.
  EXPECT_THAT(ReadText(folder / "output"), testing::HasSubstr("[  PASSED  ] 1 test"));
}

}  // namespace
}  // namespace veyra
