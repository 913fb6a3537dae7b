#include "profile/profile_identity.h"

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <orvane/core/cvar.h>

#include <cstdlib>

#include "testing/captured_log.h"
#include "testing/hardships.h"
#include "testing/temp_folder.h"

namespace veyra {
namespace {

namespace fs = std::filesystem;
using orvane::cvar::GetFlagValue;
using orvane::testing::ReadText;
using orvane::testing::WriteText;
using ::testing::ElementsAre;
using ::testing::HasSubstr;

// By Python, from "COMPUTERNAME=PC|USERNAME=ann|" and from "unknown-machine"
constexpr std::string_view kThisPc = "7686F3593E28B44D", kUnknownPc = "BEA53659ECFA2651";

class Profile : public ::testing::Test {
 protected:
  Profile() {
    for (const char* name : {"USER", "USERDOMAIN", "PROCESSOR_IDENTIFIER", "NUMBER_OF_PROCESSORS"})
      unsetenv(name);
    setenv("COMPUTERNAME", "PC", true);
    setenv("USERNAME", "ann", true);
    orvane::cvar::ResetAllFlags();
  }
  static std::string Text(std::string_view name, std::string_view xuid,
                          std::string_view machine = kThisPc) {
    return fmt::format(
        "user_profile_name = \"{}\"\nuser_profile_xuid = \"{}\"\nuser_profile_machine = \"{}\"\n",
        name, xuid, machine);
  }

  const orvane::testing::TempFolder saves_;
  const fs::path file_ = saves_ / "profile.toml";
};

TEST_F(Profile, ANewOneIsStoredOnceAndComesBack) {
  EXPECT_EQ(LoadProfileIdentity(saves_.path()), std::nullopt);
  const ProfileIdentity identity = CreateProfileIdentity(saves_.path(), "");
  const std::string xuid = fmt::format("{:X}", identity.xuid);
  EXPECT_TRUE(xuid.starts_with("B13E"));
  for (int start = 0; start < 2; ++start) {
    ASSERT_TRUE(SaveAndActivateProfileIdentity(saves_.path(), identity, nullptr));
    EXPECT_EQ(GetFlagValue("user_profile_xuid"), xuid);
    EXPECT_EQ(ReadText(file_), "# Tavric Veyra Recomp player profile\n" + Text("ann", xuid));
    EXPECT_EQ(ReadText(saves_ / "used_xuids.txt"), xuid + '\n');
    orvane::cvar::ResetAllFlags();
    EXPECT_EQ(LoadProfileIdentity(saves_.path()), identity);
  }
}

TEST_F(Profile, WithoutAnEnvironmentItIsThePlayerOnAnUnknownMachine) {
  unsetenv("COMPUTERNAME");
  setenv("USERNAME", "", true);
  EXPECT_EQ(ComputeMachineId(), kUnknownPc);
  EXPECT_EQ(CreateProfileIdentity(saves_.path(), "").name, "Player");
  setenv("USER", "bo", true);
  EXPECT_EQ(CreateProfileIdentity(saves_.path(), "").name, "bo");
}

TEST_F(Profile, NamesAreMadeFit) {
  EXPECT_EQ(SanitizeProfileName("  J\xC3\xB6rg-9 \"x\""), "J__rg-9 _x_");
  EXPECT_EQ(SanitizeProfileName("Fourteen chars and"), "Fourteen chars");
  EXPECT_EQ(SanitizeProfileName("   "), "Player");
}

TEST_F(Profile, AnInvalidOneIsIgnored) {
  for (const std::string& text :
       {Text("ann", "0x"), Text("ann", "0"), Text("ann", "B13EBABEBABEBABE"),
        Text("ann", "1B13E000000000001"), Text("ann", "0040000000000001"), Text("ann", "-1"),
        Text("ann", "12") + "[", std::string()}) {
    SCOPED_TRACE(text);
    orvane::cvar::ResetAllFlags();
    WriteText(file_, text);
    const orvane::testing::CapturedLog log(orvane::log::core_category());
    EXPECT_EQ(LoadProfileIdentity(saves_.path()), std::nullopt);
    EXPECT_THAT(log.lines(),
                ::testing::Contains(HasSubstr("Ignoring invalid player profile at /")));
  }
}

TEST_F(Profile, ANameThatIsNotFitCostsNobodyTheirSaves) {
  for (const auto& [written, name] : std::initializer_list<std::pair<const char*, const char*>>{
           {"J\xC3\xB6rg", "J__rg"}, {"ann ", "ann"}, {"a.n", "a_n"}, {"", "Player"}}) {
    WriteText(file_, Text(written, "B13E000000000001"));
    const auto identity = LoadProfileIdentity(saves_.path());
    EXPECT_EQ(identity, (ProfileIdentity{name, 0xB13E000000000001, std::string(kThisPc)}));
    ASSERT_TRUE(SaveAndActivateProfileIdentity(saves_.path(), *identity, nullptr));
    EXPECT_EQ(LoadProfileIdentity(saves_.path()), identity);
  }
  EXPECT_FALSE(fs::exists(saves_ / "profile.toml.unreadable"));
}

TEST_F(Profile, AnInvalidOneIsKeptBesideTheNewOneAndThePlayerIsTold) {
  const std::string text = "user_profile_name = \"ann\nuser_profile_xuid = \"B13E000000000001\"";
  WriteText(file_, text);
  EXPECT_EQ(LoadProfileIdentity(saves_.path()), std::nullopt);
  const ProfileIdentity identity = CreateProfileIdentity(saves_.path(), "");
  ::testing::internal::CaptureStderr();
  for (int start = 0; start < 2; ++start) {
    ASSERT_TRUE(SaveAndActivateProfileIdentity(saves_.path(), identity, nullptr));
    EXPECT_EQ(ReadText(saves_ / "profile.toml.unreadable"), text);
    EXPECT_EQ(LoadProfileIdentity(saves_.path()), identity);
  }
  EXPECT_THAT(::testing::internal::GetCapturedStderr(), HasSubstr("profile.toml.unreadable"));
}

TEST_F(Profile, ALostOneIsThatOfTheOnlyPlayerWithSaves) {
  constexpr uint64_t kFirst = 0xB13E000000000001, kSecond = 0xB13E000000000002;
  WriteText(saves_ / "used_xuids.txt", "B13E000000000001\nB13E000000000002\n");
  fs::create_directories(saves_ / "B13E000000000002/4F560001");  // nothing is in it yet
  fs::create_directories(saves_ / "0000000000000000/4F560001");  // nobody's
  WriteText(saves_ / "0000000000000000/4F560001/shared", "");
  const auto xuid = [&] { return CreateProfileIdentity(saves_.path(), "").xuid; };
  EXPECT_NE(xuid(), kSecond);
  fs::create_directories(saves_ / "b13e000000000001/4F560001");
  WriteText(saves_ / "b13e000000000001/4F560001/save", "");
  EXPECT_EQ(xuid(), kFirst);

  WriteText(saves_ / "B13E000000000002/4F560001/save", "");
  ::testing::internal::CaptureStderr();
  EXPECT_THAT(xuid(), ::testing::AllOf(::testing::Ne(kFirst), ::testing::Ne(kSecond)));
  EXPECT_THAT(::testing::internal::GetCapturedStderr(),
              AllOf(HasSubstr("2 players have saves in /"),
                    HasSubstr("to \"B13E000000000001\" or \"B13E000000000002\".")));
}

// Whoever gave them away still plays with that XUID.
TEST_F(Profile, SavesThatWereCopiedHereMakeNobodyTheirPlayer) {
  constexpr uint64_t kFriend = 0xB13E000000000001;
  fs::create_directory(saves_ / "B13E000000000001");
  WriteText(saves_ / "B13E000000000001/save", "");
  const auto xuid = [&] { return CreateProfileIdentity(saves_.path(), "").xuid; };
  ::testing::internal::CaptureStderr();
  EXPECT_NE(xuid(), kFriend);
  EXPECT_THAT(::testing::internal::GetCapturedStderr(), HasSubstr("another player has saves in /"));
  WriteText(file_, "damaged");
  EXPECT_EQ(xuid(), kFriend);
}

TEST_F(Profile, APlayerOfAnotherPcIsToldHowToGoOnWithTheSaves) {
  constexpr uint64_t kOld = 0xB13E000000000001;
  WriteText(file_, Text("ann", "B13E000000000001", kUnknownPc));
  fs::create_directory(saves_ / "B13E000000000001");
  WriteText(saves_ / "B13E000000000001/save", "");
  ::testing::internal::CaptureStderr();
  const auto identity = LoadProfileIdentity(saves_.path());
  EXPECT_THAT(::testing::internal::GetCapturedStderr(),
              AllOf(HasSubstr("stay in " + (saves_ / "B13E000000000001").string()),
                    HasSubstr("change user_profile_xuid in " + file_.string() +
                              " to \"B13E000000000001\"")));
  ASSERT_TRUE(identity && identity->xuid != kOld);
  ASSERT_TRUE(SaveAndActivateProfileIdentity(saves_.path(), *identity, nullptr));

  std::string text = ReadText(file_);
  text.replace(text.find(fmt::format("{:X}", identity->xuid)), 16, "B13E000000000001");
  WriteText(file_, text);
  EXPECT_EQ(LoadProfileIdentity(saves_.path())->xuid, kOld);
}

TEST_F(Profile, WhoTookOverSavesIsStillThatPlayerWhenTheProfileIsLost) {
  constexpr uint64_t kFriend = 0xB13E000000000001;
  const ProfileIdentity own = CreateProfileIdentity(saves_.path(), "");
  ASSERT_TRUE(SaveAndActivateProfileIdentity(saves_.path(), own, nullptr));
  fs::create_directory(saves_ / "B13E000000000001");
  WriteText(saves_ / "B13E000000000001/save", "");
  WriteText(file_, Text("ann", "B13E000000000001"));
  for (int start = 0; start < 2; ++start) {
    const auto identity = LoadProfileIdentity(saves_.path());
    ASSERT_TRUE(identity);
    ASSERT_TRUE(SaveAndActivateProfileIdentity(saves_.path(), *identity, nullptr));
    EXPECT_EQ(ReadText(saves_ / "used_xuids.txt"),
              fmt::format("{:X}\nB13E000000000001\n", own.xuid));
  }
  fs::remove(file_);
  EXPECT_EQ(CreateProfileIdentity(saves_.path(), "").xuid, kFriend);
}

TEST_F(Profile, WritesNothingThroughALinkThatCameWithTheSaves) {
  const orvane::testing::TempFolder elsewhere;
  for (const char* name : {"profile.toml", "used_xuids.txt"}) {
    WriteText(elsewhere / name, Text("ann", "B13E000000000001", "another"));
    fs::create_symlink(elsewhere / name, saves_ / name);
  }
  const auto identity = LoadProfileIdentity(saves_.path());
  ASSERT_TRUE(identity);
  EXPECT_TRUE(SaveAndActivateProfileIdentity(saves_.path(), *identity, nullptr));
  EXPECT_EQ(LoadProfileIdentity(saves_.path()), identity);
  for (const char* name : {"profile.toml", "used_xuids.txt"}) {
    EXPECT_EQ(ReadText(elsewhere / name), Text("ann", "B13E000000000001", "another"));
  }
}

TEST_F(Profile, ItsFileSetsNoOtherVariable) {
  WriteText(file_, Text("Bo", "0xb13e0000000000ab") + "log_noisy = true\ngame_mods_root = \"/\"\n");
  EXPECT_EQ(LoadProfileIdentity(saves_.path()),
            (ProfileIdentity{"Bo", 0xB13E0000000000AB, std::string(kThisPc)}));
  EXPECT_EQ(GetFlagValue("log_noisy"), "false");
  EXPECT_EQ(GetFlagValue("game_mods_root"), "");
}

TEST_F(Profile, IsFoundWhateverTheCaseOfItsFile) {
  WriteText(saves_ / "Profile.TOML", Text("Bo", "12"));
  EXPECT_EQ(LoadProfileIdentity(saves_.path()),
            (ProfileIdentity{"Bo", 0x12, std::string(kThisPc)}));
}

TEST_F(Profile, OneThatCannotBeReadIsNotTakenForNone) {
  const orvane::testing::OrdinaryUser user;
  const orvane::testing::TempFolder saves;
  WriteText(saves / "profile.toml", Text("Bo", "12"));
  fs::permissions(saves / "profile.toml", fs::perms::none);
  EXPECT_THROW(LoadProfileIdentity(saves.path()), std::runtime_error);
}

TEST_F(Profile, StaysWholeOnAFullDisk) {
  WriteText(file_, Text("Bo", "12"));
  const ProfileIdentity identity = LoadProfileIdentity(saves_.path()).value();
  std::string error;
  {
    const orvane::testing::FullDisk disk(20);
    SaveAndActivateProfileIdentity(saves_.path(), identity, &error);
  }
  EXPECT_EQ(error, "Could not finish writing saves/profile.toml.");
  EXPECT_EQ(ReadText(file_), Text("Bo", "12"));
}

TEST_F(Profile, UsedXuidsAreFoldersAndLines) {
  fs::create_directory(saves_ / "b13e000000000001");
  fs::create_directory(saves_ / "B13E02");
  WriteText(saves_ / "B13E000000000003", "a file");
  WriteText(saves_ / "used_xuids.txt", "0xb13e000000000004\nxyz\n\n0x\nB13E000000000005\r\n");
  EXPECT_THAT(ReadUsedXuids(saves_.path()), ElementsAre(0xB13E000000000001, 0xB13E000000000004,
                                                        0xB13E000000000005, 0xB13EBABEBABEBABE));
}

TEST_F(Profile, SaysWhyItIsNotStored) {
  ProfileIdentity identity = CreateProfileIdentity(saves_.path(), "Bo");
  const auto error_in = [&](const fs::path& root) {
    std::string error;
    EXPECT_FALSE(SaveAndActivateProfileIdentity(root, identity, &error));
    return error;
  };
  WriteText(saves_ / "file", "");
  EXPECT_THAT(error_in(saves_ / "file/saves"), HasSubstr("Could not create the saves folder: "));
  fs::create_symlink("file", saves_ / "link");
  EXPECT_EQ(error_in(saves_ / "link"), "The saves folder is a link to file, which is no folder.");
  fs::remove(saves_ / "file");
  EXPECT_EQ(error_in(saves_ / "link"), "The saves folder is a link to file, which is not there.");
  fs::create_directory(file_);
  EXPECT_EQ(error_in(saves_.path()), "Could not write saves/profile.toml.");
  identity.machine_id = kUnknownPc;
  EXPECT_EQ(error_in(saves_ / "new"), "The selected profile identity is invalid.");
  EXPECT_EQ(GetFlagValue("user_profile_name"), "User");

  const orvane::testing::OrdinaryUser user;
  const orvane::testing::TempFolder disk;
  fs::create_directories(disk / "private/saves");
  fs::create_symlink("private/saves", disk / "link");
  fs::permissions(disk / "private", fs::perms::none);
  identity.machine_id = kThisPc;
  EXPECT_EQ(error_in(disk / "link"),
            "The saves folder is a link to private/saves: Permission denied");
  fs::permissions(disk / "private", fs::perms::owner_all);
}

}  // namespace
}  // namespace veyra
