/*
 * Calls the exports for users, profile settings, achievements and sessions as a game does, and
 * checks both the result codes and the exact words left in guest memory. The fixture supplies a
 * title with texts in two languages and three achievements. User 0 is the one signed in. Settings
 * go in through Write or as files on disk and come back through the read exports, whose buffers
 * hold a header, then the records, then the binary values.
 */
#include <orvane/core/cvar.h>
#include <orvane/kernel/xam/achievements.h>

#include "kernel/xam/testing/xam_test.h"

namespace orvane::testing {
namespace {

constexpr uint32_t kEnglish = 1, kGerman = 3;
constexpr uint32_t kTitleSetting = 0x63E83FFF;  // binary, of 1,000 bytes

// Text 2 is longer than the room an achievement item can offer, and text 3 ends in a byte that is
// not valid UTF-8. German has only text 1, next to the title's name.
struct XamUser : XamTest {
  XamUser()
      : XamTest(
            {.strings = {{kEnglish,
                          {{image_builder::kTitleName, "Game"},
                           {1, "One"},
                           {2, std::string(250, 'x')},
                           {3, "b\xFF"}}},
                         {kGerman, {{image_builder::kTitleName, "Spiel"}, {1, "Eins"}}}},
             .achievements = {{.id = 4, .name = 1, .image_id = 40, .gamerscore = 10, .flags = 1},
                              {.id = 5, .name = 1},
                              {.id = 6, .name = 1, .description = 2, .locked_text = 3}}}) {}

  static uint64_t Write(uint32_t id, uint32_t type, uint32_t size, uint32_t address) {
    // The record has 40 bytes: the id at 16, the type in the first byte at 24, the size at 32 and
    // the address of the value at 36.
    const GuestBlock record{0, 0, 0, 0, id, 0, type << 24, 0, size, address};
    return Call(__imp__XamUserWriteProfileSettings, 0, 0, 1, record);
  }
};

TEST_F(XamUser, EachExportHasItsOwnRuleForUsers) {
  // 0x525 is 1317 and 0x57 is 87, so these are the same two errors as HRESULTs. Some exports
  // extend the sign over the 64-bit register and others do not; comparing whole registers tells
  // them apart.
  constexpr uint64_t kNoUser = 0x80070525, kInvalid = 0x80070057, kSign = 0xFFFFFFFF00000000;
  const GuestBlock out;
  const struct {
    // Names the failing case, since all of them share one EXPECT_EQ.
    int line;
    PPCFunc* function;
    std::vector<uint64_t> arguments;  // after the user
    std::vector<uint64_t> results;    // for the users 0, 3, 4 and 255
  } kCases[] = {
      {__LINE__,
       __imp__XamUserGetXUID,
       {1, out},
       {0, kSign | kNoUser, kSign | kInvalid, kSign | kInvalid}},
      {__LINE__,
       __imp__XamUserGetXUID,
       {4, out},
       {kSign | kNoUser, kSign | kNoUser, kSign | kInvalid, kSign | kInvalid}},
      {__LINE__, __imp__XamUserGetSigninState, {}, {2, 0, 0, 0}},
      {__LINE__,
       __imp__XamUserGetSigninInfo,
       {0, out},
       {0, kSign | kNoUser, kSign | kNoUser, kSign | kNoUser}},
      {__LINE__, __imp__XamUserGetName, {out, 16}, {0, kNoUser, kInvalid, kInvalid}},
      {__LINE__, __imp__XamUserGetName, {0, 16}, {kInvalid, kNoUser, kInvalid, kInvalid}},
      {__LINE__, __imp__XamUserGetGamerTag, {out, 15}, {kInvalid, kNoUser, kInvalid, kInvalid}},
      {__LINE__, __imp__XamUserCheckPrivilege, {0, out}, {0, 1317, 87, 0}},
      {__LINE__, __imp__XamUserContentRestrictionGetFlags, {out}, {0, 1317, 1317, 1317}},
      {__LINE__, __imp__XamUserContentRestrictionGetRating, {0, out, 0}, {87, 1317, 1317, 1317}},
      {__LINE__, __imp__XamUserIsOnlineEnabled, {}, {1, 0, 0, 0}},
      {__LINE__, __imp__XamUserGetMembershipTier, {}, {6, 1317, 87, 87}},
      {__LINE__, __imp__XamUserAreUsersFriends, {0, 0, out}, {0, 1317, 87, 87}},
      {__LINE__, __imp__XamReadTileToTexture, {0, 1, 0, out, 0x10000, 0x10000}, {87, 87, 87, 87}},
  };
  for (const auto& c : kCases) {
    std::vector<uint64_t> results;
    for (const uint64_t user : {0, 3, 4, 255}) {
      std::vector<uint64_t> arguments = c.arguments;
      arguments.insert(arguments.begin(), user);
      results.push_back(GuestCaller()(c.function, arguments));
    }
    EXPECT_EQ(results, c.results) << "line " << c.line;
  }
}

TEST_F(XamUser, IsSignedInAsConfigured) {
  cvar::SetFlagByName("system_link_virtual_live_profile", "false");
  // The filler shows where an export stops writing.
  const GuestBlock out(std::string(64, '#'));
  Call(__imp__XamUserGetSigninInfo, 0, 0, out);
  EXPECT_EQ(out.Long(), xuid());
  // 0x55736572 is "User". The last word, at offset 40, is still filler, so the record ends there.
  EXPECT_THAT(out.At(8).Words(9), ElementsAre(0, 1, 0, 0, 0x55736572, 0, 0, 0, 0x23232323));
  // The capacity counts the terminator, so 4 leaves room for three letters.
  Call(__imp__XamUserGetName, 0, out, 4);
  EXPECT_EQ(out.Text(), "Use");
  Call(__imp__XamUserGetGamerTag, 0, out, 16);
  EXPECT_EQ(out.WideText(), u"User");
  Call(__imp__XamUserCheckPrivilege, 0, 254, out);
  EXPECT_EQ(out.Word(), 0u);
}

TEST_F(XamUser, SettingsComeBackAsWritten) {
  const GuestBlock value("0123456789"), ids{kTitleSetting, 0x10041234}, size, out;
  EXPECT_EQ(Write(kTitleSetting, 6, 10, value), 0u);
  EXPECT_EQ(Write(kTitleSetting, 1, 4, 0), 0u);  // these three change nothing
  EXPECT_EQ(Write(kTitleSetting, 6, 4096, 0), 87u);
  // The address plus 16 wraps past the end of the 32-bit address space.
  EXPECT_EQ(Write(kTitleSetting, 6, 16, 0xFFFFFFF8), 87u);

  EXPECT_EQ(Call(__imp__XamUserReadProfileSettings, 0, 0, 0, 0, 2, ids, size, 0, 0), 122u);
  // 8 for the header, 2 * 40 for the records and 1,000 for the binary setting. Room is asked for
  // its full size, though only 10 bytes are stored.
  EXPECT_EQ(size.Word(), 1088u);
  EXPECT_EQ(Call(__imp__XamUserReadProfileSettings, 0, 1, 0, 0, 2, ids, size, out, 0), 1317u);
  EXPECT_EQ(Call(__imp__XamUserReadProfileSettings, 0, 0, 0, 0, 2, ids, size, out, 0), 0u);
  // The second setting was never written, so its record has the id and otherwise zeros. The value
  // of the first begins at 88, after both records.
  EXPECT_THAT(out.Words(22), ElementsAre(2, out + 8,                                              //
                                         2, 0, 0, 0, kTitleSetting, 0, 6 << 24, 0, 10, out + 88,  //
                                         0, 0, 0, 0, 0x10041234, 0, 0, 0, 0, 0));
  EXPECT_EQ(out.At(88).Text(), "0123456789");

  const GuestBlock xuids{7, 8, 9, 10};
  const Overlapped block;
  // The size is still 1,088, too little for two users, and this is reported at once despite the
  // overlapped block.
  EXPECT_EQ(Call(__imp__XamUserReadProfileSettingsEx, 0, 9, 2, xuids, 2, ids, size, 0, out, block),
            122u);
  // 8 + 4 * 40 + 2 * 1,000: a record for each pair of user and setting, and the binary value once
  // for each user.
  size.Put({2168});
  EXPECT_EQ(Call(__imp__XamUserReadProfileSettingsEx, 0, 9, 2, xuids, 2, ids, size, 0, out, block),
            997u);
  EXPECT_EQ(out.Long(16), xuids.Long());
  EXPECT_EQ(out.Word(44), out + 168);
}

TEST_F(XamUser, SettingsThatCannotBeSavedAreReportedAndHold) {
  // A file now stands where the folder should be, so saving fails with 5. The value is still
  // expected back from the read that follows.
  WriteText(title_.user_data(), "no folder");
  const GuestBlock value("0123456789"), id{kTitleSetting}, size{1048}, out;
  EXPECT_EQ(Write(kTitleSetting, 6, 10, value), 5u);
  EXPECT_EQ(Call(__imp__XamUserReadProfileSettings, 0, 0, 0, 0, 1, id, size, out, 0), 0u);
  EXPECT_EQ(out.At(48).Text(), "0123456789");
}

TEST_F(XamUser, AValueThatIsTooLongIsLeftOut) {
  // The ids allow 4 bytes each (the digits 004), so the size is 8 + 2 * 40 + 2 * 4 = 96.
  const GuestBlock value("0123456789"), ids{0x60040001, 0x60040002}, size{96}, out;
  Write(0x60040001, 6, 9, value);
  Write(0x60040002, 6, 4, value);
  EXPECT_EQ(Call(__imp__XamUserReadProfileSettings, 0, 0, 0, 0, 2, ids, size, out, 0), 0u);
  // Size and address of the first record are both 0: a value of 9 bytes is dropped whole, not cut
  // to 4.
  EXPECT_EQ(out.Long(40), 0u);
  EXPECT_EQ(out.Follow(84).Text(), "0123");
  // The first word past the buffer is untouched.
  EXPECT_EQ(out.Word(96), 0u);
}

TEST_F(XamUser, ASettingsFileOfAnyLengthStaysInsideTheBuffer) {
  const auto folder = title_.user_data() / "4F560001/profile/User";
  create_directories(folder);
  // Each id allows 1,000 bytes (the digits 3E8). One byte more gives a size of 0 rather than the
  // first 1,000 bytes.
  const struct {
    uint32_t id, stored_size, size;
  } kCases[] = {{0x63E83FFF, 1000, 1000}, {0x63E83FFE, 1001, 0}, {0x63E83FFD, 1 << 20, 0}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.stored_size);
    WriteText(folder / fmt::format("{:08X}", c.id), std::string(c.stored_size, 'x'));
    const GuestBlock id{c.id}, size{1048}, out;
    EXPECT_EQ(Call(__imp__XamUserReadProfileSettings, 0, 0, 0, 0, 1, id, size, out, 0), 0u);
    EXPECT_EQ(out.Word(40), c.size);
    EXPECT_EQ(out.At(48).Text(), std::string(c.size, 'x'));
  }
}

TEST_F(XamUser, AchievementsAreListedWithTheTextsThatFit) {
  ASSERT_TRUE(kernel::xam::UnlockAchievement(&title_.state(), 0, 4));
  const GuestBlock out, items;
  const auto create = [&](uint32_t flags) {
    EXPECT_EQ(Call(__imp__XamUserCreateAchievementEnumerator, 0, 0, 0, flags, 0, 2, out, out.At(4)),
              0u);
  };
  const auto next = [&] { return Call(__imp__XamEnumerate, out.Word(4), 0, items); };
  create(7);
  // Two items of 500 bytes: 36 for the record and 464 for its texts.
  EXPECT_EQ(out.Word(), 1000u);
  next();
  // The texts begin after both records, at 72. "One" with its terminator takes 8 bytes and the
  // empty description 2, which gives 80 and 82.
  EXPECT_THAT(items.Words(6), ElementsAre(4, items + 72, items + 80, items + 82, 40, 10));
  EXPECT_NE(items.Long(24), 0u);
  // The fixture's flag 1, with 0x20000 added by the unlocking.
  EXPECT_EQ(items.Word(32), 0x20001u);
  EXPECT_THAT(items.At(60).Words(3), ElementsAre(0, 0, 0));
  next();  // one item, so room for 232 characters
  // The description of 250 characters does not fit and gets address 0, while the shorter text
  // after it is still written, directly behind the label.
  EXPECT_THAT(items.Words(4), ElementsAre(6, items + 72, 0, items + 80));
  EXPECT_EQ(items.Follow(12).WideText(), u"b\uFFFD");
  EXPECT_EQ(next(), 18u);

  cvar::SetFlagByName("user_language", std::to_string(kGerman));
  create(1);
  next();
  EXPECT_EQ(items.Follow(4).WideText(), u"Eins");
  // Flag 1 asks for the label alone, so the description has no address.
  EXPECT_EQ(items.Word(8), 0u);

  // 0x10000000 items of 500 bytes are about 134 billion, which does not fit 32 bits.
  Call(__imp__XamUserCreateAchievementEnumerator, 0, 0, 0, 7, 0, 0x10000000, out, out.At(4));
  EXPECT_EQ(next(), 87u);  // no buffer has that much room
}

TEST_F(XamUser, ASessionOutlivesOneClosing) {
  const GuestBlock handle, object;
  ASSERT_EQ(Call(__imp__XamSessionCreateHandle, handle), 0u);
  // The handle has to survive this: only the second closing makes the lookup fail with 6.
  Close(handle.Word());
  ASSERT_EQ(Call(__imp__XamSessionRefObjByHandle, handle.Word(), object), 0u);
  EXPECT_EQ(object.Follow(0).Word(), handle.Word());
  Close(handle.Word());
  EXPECT_EQ(Call(__imp__XamSessionRefObjByHandle, handle.Word(), object), 6u);
  // An open handle of another kind of object is refused as well.
  EXPECT_EQ(Call(__imp__XamSessionRefObjByHandle, Overlapped().event->handle(), object), 6u);
}

}  // namespace
}  // namespace orvane::testing
