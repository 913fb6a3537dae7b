/*
 * Exercises the registry of configuration variables through a fixed set defined here and a few
 * that one test registers at run time. Text goes in by SetFlagByName, which returns whether it was
 * accepted, and the value comes back by GetFlagValue, the typed getters or the accessors in cvars.
 * The registry is shared by the whole process, so the fixture resets it after each test. The last
 * two tests read the accessors while a second thread changes the values.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <orvane/core/cvar.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

using orvane::cvar::Lifecycle;

ORVANE_CVAR(bool, test_bool, false, "Test", "A switch");
ORVANE_CVAR(int32_t, test_int, 5, "Test", "A ranged number").range(1, 100);
// Each variable in Test/Free must accept the text 1, since NumbersMayBeReadWhileTheyChange sets
// the whole category to it, and DescribesItself lists the category in full.
ORVANE_CVAR(uint32_t, test_unsigned, 7, "Test/Free", "Any number");
ORVANE_CVAR(int64_t, test_long, -1, "Test/Free", "Any long number");
ORVANE_CVAR(uint64_t, test_unsigned_long, 1, "Test/Free", "Any long number");
ORVANE_CVAR(double, test_double, 60, "Test", "A ranged fraction").range(0, 240);
ORVANE_CVAR(double, test_free_double, 0.5, "Test/Free", "Any fraction");
ORVANE_CVAR(std::string, test_text, "plain", "Test/Free", "Any text");
ORVANE_CVAR(std::string, test_choice, "one", "Test", "One of two").allowed({"one", "two"});
ORVANE_CVAR(bool, test_init_only, false, "Test", "Fixed early").lifecycle(Lifecycle::InitOnly);
ORVANE_CVAR(bool, test_restart, false, "Test", "Read at the start")
    .lifecycle(Lifecycle::RequiresRestart);
ORVANE_CVAR(bool, test_debug, true, "Test", "For developers").debug_only();

namespace orvane::cvar {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Not;

class CvarTest : public ::testing::Test {
 protected:
  // Also undoes FinalizeInit, without which test_init_only could no longer be set in a later test.
  ~CvarTest() override { ResetToInitialState(); }
};

TEST_F(CvarTest, ReadsTextByTheRuleOfItsType) {
  // Null stands for refused text, as distinct from an empty string, which is an accepted value.
  // Only the pointer is compared with it, not the characters.
  constexpr auto kRefused = static_cast<const char*>(nullptr);
  // The line tells which row failed. 4294967301 is 2^32 + 5: cut to 32 bits it would pass as 5,
  // within the range of test_int. For test_bool the words TRUE and on are accepted and read as
  // false, while numbers refuse what they cannot read.
  const struct {
    int line;
    const char* name;
    const char* text;
    const char* value;  // afterwards, as text
  } kCases[] = {
      {__LINE__, "test_bool", "true", "true"},
      {__LINE__, "test_bool", "yes", "true"},
      {__LINE__, "test_bool", "1", "true"},
      {__LINE__, "test_bool", "TRUE", "false"},
      {__LINE__, "test_bool", "on", "false"},
      {__LINE__, "test_int", "50abc", "50"},
      {__LINE__, "test_int", "1", "1"},
      {__LINE__, "test_int", "100", "100"},
      {__LINE__, "test_int", "0", kRefused},
      {__LINE__, "test_int", "101", kRefused},
      {__LINE__, "test_int", "4294967301", kRefused},
      {__LINE__, "test_int", "abc", kRefused},
      {__LINE__, "test_int", "+5", kRefused},
      {__LINE__, "test_int", " 5", kRefused},
      {__LINE__, "test_int", "-", kRefused},
      {__LINE__, "test_int", "", kRefused},
      {__LINE__, "test_unsigned", "4294967295", "4294967295"},
      {__LINE__, "test_unsigned", "4294967296", kRefused},
      {__LINE__, "test_unsigned", "-1", kRefused},
      {__LINE__, "test_long", "-9223372036854775808", "-9223372036854775808"},
      {__LINE__, "test_long", "9223372036854775808", kRefused},
      {__LINE__, "test_unsigned_long", "18446744073709551615", "18446744073709551615"},
      {__LINE__, "test_unsigned_long", "18446744073709551616", kRefused},
      {__LINE__, "test_double", "1e2", "100.000000"},
      {__LINE__, "test_double", " 2.5", "2.500000"},
      {__LINE__, "test_double", "2.5x", kRefused},
      {__LINE__, "test_double", "", kRefused},
      {__LINE__, "test_double", "inf", kRefused},
      {__LINE__, "test_double", "nan", kRefused},
      {__LINE__, "test_free_double", "inf", "inf"},
      {__LINE__, "test_free_double", "nan", "nan"},
      {__LINE__, "test_free_double", "1e-7", "0.000000"},
      {__LINE__, "test_text", "a \"b\" \\c", "a \"b\" \\c"},
      {__LINE__, "test_text", "", ""},
      {__LINE__, "test_choice", "two", "two"},
      {__LINE__, "test_choice", "TWO", kRefused},
      {__LINE__, "test_choice", "", kRefused},
  };
  for (const auto& c : kCases) {
    ResetFlag(c.name);
    const std::string before = GetFlagValue(c.name);
    EXPECT_EQ(SetFlagByName(c.name, c.text), c.value != kRefused) << "line " << c.line;
    EXPECT_EQ(GetFlagValue(c.name), c.value ? c.value : before) << "line " << c.line;
  }
}

TEST_F(CvarTest, AccessorsSeeTheValue) {
  EXPECT_EQ(cvars::test_int(), 5);
  EXPECT_EQ(cvars::test_text(), "plain");
  SetFlagByName("test_int", "6");
  SetFlagByName("test_text", "other");
  EXPECT_EQ(cvars::test_int(), 6);
  EXPECT_EQ(cvars::test_text(), "other");
  // The accessor can be assigned to, past the parsing of text, and the getters by name see it at
  // once. They also convert: the int32_t 7 is read as uint64_t and as double.
  cvars::test_int() = 7;
  EXPECT_EQ(GetFlagInt32("test_int"), 7);
  EXPECT_EQ(GetFlagUInt64("test_int"), 7u);
  EXPECT_EQ(GetFlagDouble("test_int"), 7);
}

// The getters answer an unknown name with the empty value of their type, so a result of 0 does not
// prove that the variable exists; FindFlag does tell.
TEST_F(CvarTest, UnknownNamesAreEmpty) {
  EXPECT_FALSE(SetFlagByName("test_unknown", "1"));
  EXPECT_EQ(GetFlagValue("test_unknown"), "");
  EXPECT_EQ(GetFlagInt32("test_unknown"), 0);
  EXPECT_FALSE(GetFlagBool("test_unknown"));
  EXPECT_FALSE(IsFlagModified("test_unknown"));
  EXPECT_EQ(FindFlag("test_unknown"), nullptr);
}

TEST_F(CvarTest, DescribesItself) {
  const FlagEntry* entry = FindFlag("test_double");
  ASSERT_NE(entry, nullptr);
  EXPECT_EQ(entry->type, FlagType::Double);
  EXPECT_EQ(entry->category, "Test");
  EXPECT_EQ(entry->description, "A ranged fraction");
  // The default is kept as text, and doubles become text with six decimals.
  EXPECT_EQ(entry->default_value, "60.000000");
  EXPECT_EQ(entry->constraints.max, 240);
  EXPECT_EQ(entry->lifecycle, Lifecycle::Live);
  EXPECT_TRUE(FindFlag("test_debug")->debug_only);
  // Sorted by name: test_unsigned is defined first but comes fourth. The category must match in
  // full, since the variables in Test are not listed.
  EXPECT_THAT(ListFlagsInCategory("Test/Free"),
              ElementsAre("test_free_double", "test_long", "test_text", "test_unsigned",
                          "test_unsigned_long"));
  EXPECT_THAT(ListFlagsWithLifecycle(Lifecycle::RequiresRestart), Contains("test_restart"));
}

// Only the default counts, not whether something was set: putting false back by hand is as good as
// ResetFlag.
TEST_F(CvarTest, IsModifiedWhileItsTextDiffersFromTheDefault) {
  EXPECT_THAT(GetModifiedFlags(), IsEmpty());
  SetFlagByName("test_text", "other");
  SetFlagByName("test_bool", "true");
  EXPECT_TRUE(IsFlagModified("test_bool"));
  EXPECT_THAT(GetModifiedFlags(), ElementsAre("test_bool", "test_text"))
      << "in the order of registration";
  SetFlagByName("test_bool", "false");
  EXPECT_FALSE(IsFlagModified("test_bool"));
  ResetFlag("test_text");
  EXPECT_THAT(GetModifiedFlags(), IsEmpty());
}

TEST_F(CvarTest, TellsCallbacksOfAcceptedChangesOnly) {
  std::vector<std::string> seen;
  AddChangeCallback("test_int", [&](std::string_view name, std::string_view value) {
    seen.push_back(std::string(name) + "=" + std::string(value));
    // A callback may use the registry, its own entry included.
    SetFlagByName("test_bool", "true");
    AddChangeCallback("test_int", [](std::string_view, std::string_view) {});
  });
  // 9 is accepted and reported, 900 is beyond 100 and refused, and the reset to 5 is not reported,
  // which leaves one entry.
  SetFlagByName("test_int", "9");
  SetFlagByName("test_int", "900");
  ResetFlag("test_int");
  EXPECT_THAT(seen, ElementsAre("test_int=9"));
  EXPECT_TRUE(cvars::test_bool());
  // The callback holds seen by reference, so it must not be called once this test is over.
  RemoveChangeCallbacks("test_int");
  SetFlagByName("test_int", "9");
  EXPECT_EQ(seen.size(), 1u);
}

TEST_F(CvarTest, InitOnlyIsFixedAfterInitialization) {
  EXPECT_TRUE(SetFlagByName("test_init_only", "true"));
  FinalizeInit();
  EXPECT_FALSE(SetFlagByName("test_init_only", "false"));
  EXPECT_TRUE(cvars::test_init_only());
  {
    InitOverrideScope override;
    EXPECT_TRUE(SetFlagByName("test_init_only", "false"));
  }
  EXPECT_FALSE(SetFlagByName("test_init_only", "true"));
  ResetToInitialState();
  EXPECT_TRUE(SetFlagByName("test_init_only", "true"));
}

TEST_F(CvarTest, ListsWhatWaitsForARestartOnce) {
  for (const char* value : {"true", "false", "true"}) SetFlagByName("test_restart", value);
  EXPECT_THAT(GetPendingRestartFlags(), ElementsAre("test_restart"));
  ClearPendingRestartFlags();
  EXPECT_THAT(GetPendingRestartFlags(), IsEmpty());
}

// Builds an entry that keeps its value in the caller's string. Both functions capture the pointer,
// so the string must outlive the registration. Any text is accepted.
FlagEntry Entry(const std::string& name, std::string* value) {
  FlagEntry entry;
  entry.name = name;
  entry.type = FlagType::String;
  entry.parse = [value](std::string_view text) { return *value = text, true; };
  entry.get = [value] { return *value; };
  entry.lifecycle = Lifecycle::RequiresRestart;
  return entry;
}

TEST_F(CvarTest, RegistersAndRemovesAtRunTime) {
  std::string values[4];
  {
    const FlagRegistrar second(Entry("test_b", &values[1]));
    {
      const FlagRegistrar first(Entry("test_a", &values[0]));
      const FlagRegistrar third(Entry("test_c", &values[2]));
      // The name test_c is taken, so this registrar is refused, and its range must not reach the
      // entry that third owns.
      const FlagRegistrar duplicate = FlagRegistrar(Entry("test_c", &values[3])).range(5, 6);
      EXPECT_FALSE(FindFlag("test_c")->constraints.min) << "a refused registrar changes nothing";
      SetFlagByName("test_a", "a");
    }
    // The registrars of the inner block took their entries with them, and test_a must not linger
    // among the pending restarts.
    EXPECT_EQ(FindFlag("test_a"), nullptr);
    EXPECT_THAT(GetPendingRestartFlags(), IsEmpty());
    SetFlagByName("test_b", "b");
    EXPECT_EQ(values[1], "b") << "positions moved up";
  }
  EXPECT_THAT(ListFlags(), Not(Contains("test_b")));
  EXPECT_EQ(values[3], "");
}

// For the thread sanitizer: nothing puts the reads and the changes in an order.
TEST_F(CvarTest, NumbersMayBeReadWhileTheyChange) {
  std::thread writer([] {
    for (const std::string& name : ListFlagsInCategory("Test/Free")) SetFlagByName(name, "1");
    SetFlagByName("test_bool", "1");
  });
  const double sum = cvars::test_bool() + cvars::test_unsigned() + double(cvars::test_long()) +
                     double(cvars::test_unsigned_long()) + cvars::test_free_double();
  writer.join();
  // The least sum mixes defaults and new values: 0 + 1 - 1 + 1 + 0.5 = 1.5.
  EXPECT_GE(sum, 1.5) << "each is at its default or 1";
  EXPECT_TRUE(cvars::test_bool());
}

TEST_F(CvarTest, TextMayBeReadWhileItChanges) {
  // Both are too long for the buffer inside a string object, so an unguarded read could meet freed
  // memory or a mix of both letters.
  const std::string long_texts[] = {std::string(100, 'a'), std::string(200, 'b')};
  std::atomic<bool> done = false;
  std::thread writer([&] {
    for (int i = 0; i < 20'000; ++i) SetFlagByName("test_text", long_texts[i % 2]);
    done = true;
  });
  while (!done) {
    // A copy, so that the three comparisons see the same text. ADD_FAILURE does not leave the
    // test, which would destroy the thread before it is joined and end the process.
    const std::string text = cvars::test_text();
    if (text != "plain" && text != long_texts[0] && text != long_texts[1]) ADD_FAILURE() << text;
  }
  writer.join();
}

}  // namespace
}  // namespace orvane::cvar
