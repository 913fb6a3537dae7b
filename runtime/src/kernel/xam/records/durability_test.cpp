// Everything that is saved for the player, when the process is killed or the disk fails.
#include <gmock/gmock.h>
#include <orvane/core/toml_file.h>
#include <orvane/kernel/xam/achievements.h>
#include <orvane/system/xam/user_profile.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>
#include <random>
#include <thread>

#include "lan_database.h"
#include "record_files.h"
#include "testing/captured_log.h"
#include "testing/long_tests.h"
#include "testing/running_title.h"

namespace orvane::kernel::xam {
namespace {

using namespace system::xam;  // NOLINT: half of what is saved
using testing::ReadText;
using Files = std::map<std::filesystem::path, std::string>;

constexpr size_t kValueSize = 20'000;  // more than one write
// Every achievement ID fits the uint8_t that SaveEverything takes, so each number below 250 can
// stand for one unlock.
constexpr uint16_t kAchievementCount = 250;
// Three consecutive IDs. SaveBlock writes all of them in one AddSettings call; the last is also
// the one that SaveEverything fills.
constexpr uint32_t kBlock[] = {0x63E83FFD, 0x63E83FFE, 0x63E83FFF};

image_builder::TitleDatabase ManyAchievements() {
  image_builder::TitleDatabase database;
  for (uint16_t id = 0; id < kAchievementCount; ++id) database.achievements.push_back({.id = id});
  return database;
}

class DurabilityTest : public ::testing::Test {
 protected:
  // One of each kind of file; those that are not TOML are full of the number. Returns the results
  // of those that have one.
  std::tuple<X_RESULT, X_RESULT, bool> SaveEverything(uint8_t number) {
    // All bytes are the same number, so a file mixed from two saves shows up as two different
    // bytes.
    const std::vector<uint8_t> value(kValueSize, number);
    title_.state().user_profile()->AddSetting(
        std::make_unique<UserProfile::BinarySetting>(0x63E83FFF, value));
    // The name differs from pass to pass because EnsureLanPlayer saves only when the player is new
    // or renamed.
    database_.EnsureLanPlayer(1, std::to_string(number));
    // An empty match ends at the clock's epoch with handle 0, so each call wants the same name and
    // FreeName has to count on to the next number.
    CommitLocalMatchRecord(title_.state(), {});
    XCONTENT_OWNED_DATA record = {{.content_type = kSavedGameContent, .file_name = "save"}};
    record.title_id = kRunningTitle;
    record.display_name[0] = number;
    // A braced list is evaluated from left to right: thumbnail, header, then the unlock. The last
    // is true only while this achievement is still locked.
    return {content_.SetContentThumbnail(1, record, value), content_.WriteContentHeader(1, record),
            UnlockAchievement(&title_.state(), 0, number)};
  }
  Files ReadEverything() {
    Files files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_)) {
      if (entry.is_regular_file()) files[entry] = ReadText(entry);
    }
    return files;
  }
  // Another process saves one number after the other, up to the last one, and is killed somewhere
  // in the passes that follow the first, however fast this machine is.
  void SaveUntilKilled(uint8_t last, const std::function<void(uint8_t)>& save) {
    // The pipe tells the parent when the first pass is done. Nothing is written to it; the child
    // closes its end, and that is the signal.
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const auto start = std::chrono::steady_clock::now();
    const pid_t child = fork();
    if (child == 0) {
      for (uint8_t number = 0; number < last; ++number) {
        save(number);
        if (number == 0) close(ready[1]);
      }
      // Leaves without running destructors or exit handlers, so the child neither tears down what
      // it shares with the parent nor goes on with the test.
      _exit(0);
    }
    // The parent holds a copy of the write end too. While that is open, the read below would never
    // see the end of the pipe.
    close(ready[1]);
    char nothing;
    // 0 means the end of the pipe: no writer is left.
    ASSERT_EQ(read(ready[0], &nothing, 1), 0);
    close(ready[0]);
    // Waits between 0 and 1.99 times as long as the first pass took. If that was 10 ms and the
    // random number is 150, the kill comes 15 ms later.
    std::this_thread::sleep_for((std::chrono::steady_clock::now() - start) * (random_() % 200) /
                                100);
    // SIGKILL cannot be caught, so nothing gets flushed or tidied up. A child that has already
    // finished remains a zombie until waitpid, so its process ID cannot belong to anyone else yet.
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
  }
  void SaveBlock(uint8_t number) {
    std::vector<std::unique_ptr<UserProfile::Setting>> settings;
    for (const uint32_t id : kBlock) {
      settings.push_back(
          std::make_unique<UserProfile::BinarySetting>(id, std::vector<uint8_t>(1000, number)));
    }
    title_.state().user_profile()->AddSettings(std::move(settings));
  }
  // Files cannot grow beyond 50 bytes meanwhile.
  static void WithTightDisk(const std::function<void()>& save) {
    // Only the soft limit is lowered. With the hard limit left alone, an ordinary user may raise
    // the soft one again afterwards.
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit tight = {50, usual.rlim_max};
    // Writing past the limit raises SIGXFSZ, which by default ends the process. When it is
    // ignored, the write fails with EFBIG instead, whose text is "File too large".
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &tight);
    save();
    setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
  }
  // Each kind of file has its own sign of being complete: TOML parses, has its version and ends
  // with a newline; a header has the size of its struct; anything else is 20,000 equal bytes. An
  // empty file fails all three.
  void ExpectWhole(const std::filesystem::path& path, const std::string& bytes) {
    SCOPED_TRACE(path);
    if (path.extension() == ".toml") {
      ASSERT_EQ(ParseToml(bytes).table["version"].value_or(0), 1);
      ASSERT_TRUE(bytes.ends_with('\n'));
    } else if (path.extension() == ".header") {
      ASSERT_EQ(bytes.size(), sizeof(XCONTENT_OWNED_DATA));
    } else {
      ASSERT_TRUE(bytes == std::string(kValueSize, bytes[0]));
    }
  }

  // Must come first: the members below are initialized from it in the order of their declaration.
  testing::RunningTitle title_{ManyAchievements()};
  ContentManager& content_ = *title_.state().content_manager();
  LanDatabase database_{title_.state()};
  const std::filesystem::path folder_ = title_.user_data().parent_path();
  // The fixed seed gives the same series of delay factors in each run, though the moments of the
  // kills still depend on the machine.
  std::mt19937 random_{1};
};

TEST_F(DurabilityTest, EveryFileIsWholeAfterAKill) {
  for (int round = testing::Rounds(20, 1000); round != 0; --round) {
    ASSERT_NO_FATAL_FAILURE(
        SaveUntilKilled(kAchievementCount, [&](uint8_t number) { SaveEverything(number); }));
    Files files = ReadEverything();
    // A kill in the middle of a save may leave a temporary file behind. It may be incomplete; only
    // the files under their final names have to be whole.
    std::erase_if(files, [](const auto& file) { return file.first.extension() == ".tmp"; });
    // Setting, leaderboard, match record, thumbnail, header and achievements: SaveUntilKilled lets
    // the first pass finish, so all six are there.
    ASSERT_GE(files.size(), 6u);
    for (const auto& [path, bytes] : files) ASSERT_NO_FATAL_FAILURE(ExpectWhole(path, bytes));
    ASSERT_EQ(content_.ListContent(1, kSavedGameContent).size(), 1u);
    // Each pass adds another match record, and FreeName tries the taken names one by one, so the
    // rounds would get slower and slower.
    remove_all(folder_ / "replays");
    remove_all(folder_ / "user/achievements");  // or there is soon nothing left to unlock
  }
}

TEST_F(DurabilityTest, SettingsOfOneBlockAreAllOfOneSaveAfterAKill) {
  for (int round = testing::Rounds(30, 300); round != 0; --round) {
    ASSERT_NO_FATAL_FAILURE(SaveUntilKilled(UINT8_MAX, [&](uint8_t number) { SaveBlock(number); }));
    // A fresh profile has nothing in memory and must take the values from disk, as after a
    // restart.
    UserProfile next_run;
    next_run.set_kernel_state(&title_.state());
    const auto value = [&](uint32_t id) { return next_run.GetSetting(id)->Serialize(); };
    // Rules out that the three values agree only because all of them are missing.
    ASSERT_EQ(value(kBlock[0]).size(), 1000u);
    for (const uint32_t id : kBlock) {
      ASSERT_EQ(value(id), value(kBlock[0])) << round;
      // For programs that know nothing of blocks
      const auto file = title_.user_data() / "4F560001/profile/User" / Hex32(id);
      // The file of each single setting is checked after next_run has loaded that setting, and
      // must begin with the same number. An empty file makes at() throw.
      ASSERT_EQ(static_cast<uint8_t>(ReadText(file).at(0)), value(id)[0]) << round;
    }
  }
}

// One copy unlocks the 125 even IDs and the other the 125 odd ones, all in the same store. If
// either saved without first taking in what the other had written, the count would fall short of
// 250.
TEST_F(DurabilityTest, CopiesOfTheProgramLoseNoneOfEachOthersAchievements) {
  std::vector<pid_t> copies;
  for (uint16_t first : {0, 1}) {
    copies.push_back(fork());
    // The parent goes on to the next fork; only a child gets past this line.
    if (copies.back() != 0) continue;
    for (uint16_t id = first; id < kAchievementCount; id += 2) {
      UnlockAchievement(&title_.state(), 0, id);
    }
    _exit(0);
  }
  for (const pid_t copy : copies) waitpid(copy, nullptr, 0);
  int count = 0;
  for (uint16_t id = 0; id < kAchievementCount; ++id) {
    count += QueryAchievementUnlock(&title_.state(), title_.state().user_profile()->xuid(),
                                    title_.kTitleId, id)
                 .has_value();
  }
  EXPECT_EQ(count, kAchievementCount);
}

TEST_F(DurabilityTest, AWriteThatFailsHalfwayLosesNothingAndIsReported) {
  ASSERT_EQ(SaveEverything(1), std::tuple(0u, 0u, true));
  const Files before = ReadEverything();
  const testing::CapturedLog kernel_log(log::krnl_category()), system_log(log::sys_category());

  std::tuple<X_RESULT, X_RESULT, bool> results;
  WithTightDisk([&] { results = SaveEverything(2); });

  EXPECT_EQ(results, std::tuple(2u, 2u, false));
  // Compares the set of paths as well as their bytes, so neither a leftover temporary file nor a
  // half-written match record may appear.
  EXPECT_TRUE(ReadEverything() == before);
  const auto too_large = ::testing::Contains(::testing::EndsWith("File too large"));
  // The leaderboard and the match record account for two of these lines, since both log their
  // errors in this category.
  EXPECT_THAT(kernel_log.lines(), too_large.Times(3));
  EXPECT_THAT(system_log.lines(), too_large.Times(1));
  // Achievement 2 can still be unlocked, so the failed attempt did not leave it marked as
  // unlocked.
  EXPECT_EQ(SaveEverything(2), std::tuple(0u, 0u, true));
}

TEST_F(DurabilityTest, SettingsThatBelongTogetherAreSavedTogetherOrNotAtAll) {
  const auto save = [&](uint8_t number) {
    std::vector<std::unique_ptr<UserProfile::Setting>> settings;
    // The first ID comes twice, hence two files and not three. Under the limit of 50 bytes, the
    // values of 1 and 2 bytes would fit but the one of 100 does not, and then the small ones must
    // not change either.
    for (const auto& [id, size] : {std::pair(0x63E83FFDu, 1), {0x63E83FFE, 100}, {0x63E83FFD, 2}}) {
      settings.push_back(std::make_unique<UserProfile::BinarySetting>(
          id, std::vector<uint8_t>(static_cast<size_t>(size), number)));
    }
    title_.state().user_profile()->AddSettings(std::move(settings));
  };
  save(1);
  const Files before = ReadEverything();
  EXPECT_EQ(before.size(), 2u);
  WithTightDisk([&] { save(2); });
  EXPECT_TRUE(ReadEverything() == before);
}

TEST_F(DurabilityTest, AFolderThatCannotBeMadeIsReported) {
  // Empty files take the names of the folders, so creating anything below them fails with "Not a
  // directory".
  for (const char* name : {"user", "network", "replays"}) testing::WriteText(folder_ / name, "");
  const testing::CapturedLog kernel_log(log::krnl_category(), LogLevel::kError);
  EXPECT_EQ(SaveEverything(1), std::tuple(2u, 5u, false));
  EXPECT_THAT(kernel_log.lines(),
              ::testing::Contains(::testing::EndsWith("Not a directory")).Times(3));
}

}  // namespace
}  // namespace orvane::kernel::xam
