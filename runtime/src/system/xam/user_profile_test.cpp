/*
 * Checks the profile's identity, the records it makes for guests, and the way of title settings to
 * the disk and back. Tests with files build a RunningTitle, then write through the profile and
 * read the file directly, or prepare files and links and ask the profile. That works because
 * settings are loaded on request, so a folder can be arranged after the title has started but
 * before the first GetSetting.
 */
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>
#include <orvane/system/xam/user_profile.h>

#include <algorithm>
#include <set>
#include <string>

#include "testing/running_title.h"

namespace orvane::system::xam {
namespace {

using Bytes = std::vector<uint8_t>;
using ::testing::ElementsAre;
using namespace std::literals;

// One of the binary settings that a profile has from the start, without a value. Its file is named
// by the same eight digits.
constexpr uint32_t kTitleSetting = 0x63E83FFF;

class UserProfileTest : public ::testing::Test {
 protected:
  // The flags outlive a test, so a name or XUID set here would reach the profiles of later tests.
  void TearDown() override { cvar::ResetAllFlags(); }

  static Bytes ValueOf(UserProfile& profile) {
    return profile.GetSetting(kTitleSetting)->Serialize();
  }
  // Drops the result, as one test makes the save fail on purpose.
  static void Write(UserProfile& profile, Bytes value) {
    profile.AddSetting(std::make_unique<UserProfile::BinarySetting>(kTitleSetting, value));
  }
};

// Either case of digits, a 0x prefix and leading zeros are accepted, even beyond 16 digits.
// Refused are blanks, a sign, a prefix alone, zero, and a number of more than 64 bits. The two
// values with 004 and 008 in front fit into 64 bits and are refused all the same.
TEST_F(UserProfileTest, TakesOnlyAValidXuid) {
  constexpr uint64_t kFallback = UserProfile::kFallbackXuid;
  const std::pair<const char*, uint64_t> kCases[] = {
      {"0XaB", 0xAB},
      {"0000E000000000000001", 0xE000000000000001},
      {"0x", kFallback},
      {"", kFallback},
      {"0", kFallback},
      {" 1", kFallback},
      {"1 ", kFallback},
      {"-1", kFallback},
      {"0040000000000000", kFallback},
      {"0080000000000000", kFallback},
      {"10000000000000001", kFallback},
  };
  for (const auto& [text, xuid] : kCases) {
    ASSERT_TRUE(cvar::SetFlagByName("user_profile_xuid", text));
    // The flag is read in the constructor, so each case needs a profile of its own.
    EXPECT_EQ(UserProfile().xuid(), xuid) << text;
  }
}

TEST_F(UserProfileTest, HasANameThatFitsAndLeadsNowhereElse) {
  // A name has room for 15 bytes. Of 16 characters the last is dropped, and a two-byte letter
  // after 14 others goes whole. The name itself may hold a slash or be "..", but the folder gets
  // underscores there, so that it stays below "profile".
  const struct {
    const char *configured, *name, *folder;
  } kCases[] = {
      {"", "User", "User"},
      {"0123456789abcdef", "0123456789abcde", "0123456789abcde"},
      {"0123456789abcd\u00E4", "0123456789abcd", "0123456789abcd"},
      {"../\u00E4 x", "../\u00E4 x", ".._\u00E4 x"},
      {"..", "..", "__"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.configured);
    // Has to come before the title, whose profile reads the name when it is built.
    cvar::SetFlagByName("user_profile_name", c.configured);
    testing::RunningTitle title;
    EXPECT_EQ(title.state().user_profile()->name(), c.name);
    Write(*title.state().user_profile(), {'h', 'i'});
    EXPECT_EQ(testing::ReadText(title.user_data() / "4F560001/profile" / c.folder / "63E83FFF"),
              "hi");
  }
}

TEST_F(UserProfileTest, AppendsValuesWhileThereIsRoom) {
  UserProfile profile;
  Bytes room(10, 0xEE);
  // Ten bytes at guest address 0x5000. The filling of 0xEE shows which of them were not written.
  UserProfile::ExtraData extra = {{room.data(), room.size()}, 0x5000};
  const auto append = [&](const UserProfile::Setting& setting) {
    X_USER_DATA record{};
    setting.Append(record, extra);
    // Read as one big number, a record has its integer or float in the upper half. For texts and
    // binary values that half is the size and the lower one the address.
    return std::pair(int(record.type), record.Get<uint64_t>());
  };
  using Result = std::pair<int, uint64_t>;
  EXPECT_EQ(profile.GetSetting(0x10040001), nullptr);
  EXPECT_EQ(append(*profile.GetSetting(0x10040006)), Result(1, 250ull << 32));
  EXPECT_EQ(append(UserProfile::FloatSetting(1, 1.0f)), Result(5, 0x3F800000'00000000));
  // The empty text takes no room, or the next value would not start at 0x5000.
  EXPECT_EQ(append(*profile.GetSetting(0x402C0011)), Result(4, 0));
  // Two letters and the terminating zero, at two bytes each, make 6.
  EXPECT_EQ(append(UserProfile::UnicodeSetting(1, u"ab")), Result(4, 0x6'00005000));
  // Only 4 bytes are left, so 5 are refused. The record keeps its type but has neither size nor
  // address, and the 3 bytes after it start at 0x5006.
  EXPECT_EQ(append(UserProfile::BinarySetting(1, Bytes(5, 1))), Result(6, 0));
  EXPECT_EQ(append(UserProfile::BinarySetting(1, Bytes(3, 2))), Result(6, 0x3'00005006));
  EXPECT_THAT(room, ElementsAre(0, 'a', 0, 'b', 0, 0, 2, 2, 2, 0xEE));
}

TEST_F(UserProfileTest, KeepsATitlesSettingForTheNextRunOrAtLeastForThisOne) {
  testing::RunningTitle title;
  UserProfile& profile = *title.state().user_profile();
  EXPECT_FALSE(profile.GetSetting(kTitleSetting)->has_value);
  Write(profile, {1, 2});
  // A folder in the place of the temporary file keeps the replacement from being written, so {3}
  // reaches the memory but not the disk.
  create_directory(title.user_data() / "4F560001/profile/User/63E83FFF.tmp");  // saves fail
  Write(profile, {3});
  // The failed save has still marked the slot as loaded, so the file with {1, 2} is not read over
  // the newer value.
  EXPECT_THAT(ValueOf(profile), ElementsAre(3));

  // A second profile for the same title starts with empty slots and has to read the disk. It finds
  // the older value whole, because the failed save did not touch the file.
  UserProfile next_run;
  next_run.set_kernel_state(&title.state());
  EXPECT_THAT(ValueOf(next_run), ElementsAre(1, 2));
}

TEST_F(UserProfileTest, SavesNothingThroughALinkThatCameWithTheFolder) {
  testing::RunningTitle title;
  const std::filesystem::path folder = title.user_data() / "4F560001/profile/User";
  const std::filesystem::path elsewhere = title.user_data().parent_path() / "elsewhere";
  create_directories(folder);
  testing::WriteText(elsewhere, "untouched");
  // Here the setting's own file is the link, while the folders above it are real.
  create_symlink(elsewhere, folder / "63E83FFF");
  UserProfile& profile = *title.state().user_profile();
  EXPECT_FALSE(profile.GetSetting(kTitleSetting)->has_value);
  EXPECT_FALSE(
      profile.AddSetting(std::make_unique<UserProfile::BinarySetting>(kTitleSetting, Bytes{1})));
  EXPECT_EQ(testing::ReadText(elsewhere), "untouched");
}

TEST_F(UserProfileTest, SettingsThatALinkHidesStayAtTheirDefaults) {
  const testing::TempFolder elsewhere;
  // Lies just where a followed link would lead, so that both a read and a write through it would
  // show.
  const std::filesystem::path hidden = elsewhere / "profile/User/63E83FFF";
  create_directories(hidden.parent_path());
  testing::WriteText(hidden, "untouched");
  // Links take the place of the title's folder, of "profile" and of the player's folder. Their
  // targets are a fitting folder, nothing at all, the link itself and a plain file.
  const std::pair<const char*, std::filesystem::path> kLinks[] = {
      {"4F560001", elsewhere.path()},
      {"4F560001", "/nowhere"},
      {"4F560001", "4F560001"},  // in a circle
      {"4F560001", hidden},
      {"4F560001/profile", elsewhere / "profile"},
      {"4F560001/profile/User", elsewhere / "profile/User"},
  };
  for (const auto& [name, target] : kLinks) {
    SCOPED_TRACE(name + (" -> " + target.string()));
    testing::RunningTitle title;
    const std::filesystem::path link = title.user_data() / name;
    // Settings of an earlier name would be there to fall back on in the last case, where the link
    // replaces just the player's folder. In the others this goes with the folder that is removed
    // for the link.
    create_directories(title.user_data() / "4F560001/profile/Earlier name");
    testing::WriteText(title.user_data() / "4F560001/profile/Earlier name/63E83FFF", "old");
    remove_all(link);
    create_symlink(target, link);

    UserProfile& profile = *title.state().user_profile();
    ::testing::internal::CaptureStderr();
    // Asks twice, since a setting that was not loaded is looked up again. With the save below that
    // makes three attempts, of which the log may tell once.
    for (int times = 0; times < 2; ++times) {
      EXPECT_FALSE(profile.GetSetting(kTitleSetting)->has_value);
    }
    EXPECT_FALSE(
        profile.AddSetting(std::make_unique<UserProfile::BinarySetting>(kTitleSetting, Bytes{1})));
    const std::string told = ::testing::internal::GetCapturedStderr();
    EXPECT_THAT(told, ::testing::StartsWith(link.string() + " is a link"));
    EXPECT_EQ(std::ranges::count(told, '\n'), 1);
  }
  EXPECT_EQ(testing::ReadText(hidden), "untouched");
}

// Or a small file that came with the folder would write as many as it names.
TEST_F(UserProfileTest, FinishesOnlySettingsThatItKnows) {
  testing::RunningTitle title;
  const std::filesystem::path folder = title.user_data() / "4F560001/profile/User";
  create_directories(folder);
  // Two settings of one byte each: 63E83FFF with '!', which the profile knows, and 63E83F00 with
  // '?', which it does not. The s suffix keeps the zero bytes, at which a plain C string would
  // end.
  const std::string unfinished = "\x63\xE8\x3F\xFF\0\0\0\x01!\x63\xE8\x3F\0\0\0\0\x01?"s;
  UserProfile& profile = *title.state().user_profile();
  const auto file_names = [&] {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
      names.insert(entry.path().filename());
    }
    return names;
  };
  testing::WriteText(folder / "unfinished", unfinished);
  // The request finishes the save: the known setting gets its file, the other is dropped, and
  // "unfinished" is gone.
  EXPECT_THAT(ValueOf(profile), ElementsAre('!'));
  EXPECT_THAT(file_names(), ElementsAre("63E83FFF"));
  testing::WriteText(folder / "unfinished", unfinished);
  // The same through a save, which merges the known leftover with its own value before finishing
  // both.
  Write(profile, {'w'});
  EXPECT_THAT(file_names(), ElementsAre("63E83FFF"));
}

TEST_F(UserProfileTest, KeepsTheTitlesSettingsUnderAnotherName) {
  testing::RunningTitle title;  // the player is "User" by now
  const std::filesystem::path folders = title.user_data() / "4F560001/profile";
  for (const char* name : {"Ann", "Annie", "Anna"}) {
    create_directories(folders / name);
    testing::WriteText(folders / name / "63E83FFF", name);
  }
  const auto now = std::filesystem::file_time_type::clock::now();
  for (const char* name : {"Ann", "Anna"}) {
    // Set after the files are written, since making a file renews its folder's time. Annie's
    // folder is left as the latest, which is the one to be used.
    last_write_time(folders / name, now - std::chrono::hours(1));
  }
  UserProfile& profile = *title.state().user_profile();
  EXPECT_THAT(ValueOf(profile), ElementsAre('A', 'n', 'n', 'i', 'e'));
  Write(profile, {'n', 'e', 'w'});
  EXPECT_EQ(testing::ReadText(folders / "Annie/63E83FFF"), "new");
  // The new value went to the folder that was found, so none is made for the present name.
  EXPECT_FALSE(exists(folders / "User"));
}

}  // namespace
}  // namespace orvane::system::xam
