/*
 * Checks the key table in both directions, then follows two binds through key presses while their
 * flags change and one of them is unregistered.
 */
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>
#include <orvane/ui/key_bindings.h>

#include <set>

namespace orvane::ui {
namespace {

TEST(KeyNames, LeadToCodesAndBack) {
  const struct {
    int line;
    const char* name;
    uint16_t code;
  } rows[] = {
      {__LINE__, "F1", 0x70},
      {__LINE__, "F24", 0x87},
      {__LINE__, "A", 0x41},
      {__LINE__, "Z", 0x5A},
      {__LINE__, "0", 0x30},
      {__LINE__, "9", 0x39},
      {__LINE__, "Numpad9", 0x69},
      {__LINE__, "Backtick", 0xC0},
      {__LINE__, "LMB", 0x01},
      {__LINE__, "Return", 0x0D},
      {__LINE__, "f3", 0},
      {__LINE__, "F25", 0},
      {__LINE__, "NumpadEnter", 0x0D},
      {__LINE__, "", 0},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    EXPECT_EQ(ParseKeyName(row.name), row.code);
    if (row.code != 0) {
      // Codes are compared, not names, since "NumpadEnter" comes back as "Return".
      EXPECT_EQ(ParseKeyName(KeyNameFromVirtualKey(row.code)), row.code);
    }
  }
  EXPECT_EQ(KeyNameFromVirtualKey(0x6E), "") << "the keypad's decimal point has none";

  std::set<std::string> names;
  for (int code = 0; code < 0x100; ++code) {
    names.insert(KeyNameFromVirtualKey(static_cast<uint16_t>(code)));
  }
  // The table has 44 + 24 + 10 + 10 + 26 = 114 names. "NumpadEnter" is not reached from its code,
  // and the codes without a name add the empty string, which makes 114 again.
  EXPECT_EQ(names.size(), 114u) << "all names but one that shares its code, and the empty one";
}

TEST(KeyBindings, RunTheFirstActionOfTheirKey) {
  std::string ran;
  RegisterBind("bind_first", "F3", "The first", [&] { ran += '1'; });
  RegisterBind("bind_second", "Backtick", "The second", [&] { ran += '2'; });
  // Returns what ran, and checks that the result and event.handled both agree with it.
  const auto press = [&](uint16_t key) {
    ran.clear();
    KeyEvent event{{nullptr}, key};
    const bool has_run = HandleKeyBinds(event);
    EXPECT_EQ(has_run, !ran.empty());
    EXPECT_EQ(event.handled, !ran.empty());
    return ran;
  };
  constexpr uint16_t kF3 = 0x72, kF5 = 0x74, kBacktick = 0xC0;
  EXPECT_EQ(press(kF3), "1");
  EXPECT_EQ(press(kBacktick), "2");
  EXPECT_EQ(press(kF5), "");

  EXPECT_FALSE(cvar::IsFlagModified("bind_second"));
  // Now both binds are on F3, and the order of registration decides.
  EXPECT_TRUE(cvar::SetFlagByName("bind_second", "F3"));
  EXPECT_EQ(press(kF3), "1") << "it came first";
  EXPECT_EQ(press(kBacktick), "");
  // The flag keeps the unknown name, but the first bind drops out, so F3 reaches the second.
  EXPECT_TRUE(cvar::SetFlagByName("bind_first", "no such key"));
  EXPECT_EQ(cvar::GetFlagValue("bind_first"), "no such key");
  EXPECT_EQ(press(kF3), "2");

  UnregisterBind("bind_second");
  EXPECT_EQ(press(kF3), "");
  EXPECT_EQ(cvar::GetFlagValue("bind_second"), "F3") << "the setting stays";
}

}  // namespace
}  // namespace orvane::ui
