/*
 * Checks that TOML text is refused when it is nested too deeply, that saved tables read back
 * equal, and that saving keeps damaged files and holds up under several threads. The cases go
 * through ParseToml and FormatToml for text, and through SaveTomlFile and ReadTomlFile for files
 * in a TempFolder.
 */
#include <gtest/gtest.h>
#include <orvane/core/toml_file.h>

#include <thread>
#include <vector>

#include "testing/temp_folder.h"

namespace orvane {
namespace {

using testing::ReadText;
using testing::TempFolder;
using testing::WriteText;
using namespace std::literals;
using State = TomlDocument::State;

std::string Repeat(std::string_view text, int count) {
  std::string all;
  while (count-- != 0) all += text;
  return all;
}

TEST(TomlFile, RefusesDepthButNotWhatOnlyLooksLikeIt) {
  const std::string deep_key = Repeat("a.", 100'000) + "a";
  // Inside strings and comments these 100 dots and 200 open brackets must not count towards the
  // limit of 32.
  const std::string noise = Repeat(".[{", 100);
  // In x = '''a'''' the fourth quote ends the string. If it were taken for the start of another
  // one, the deep key after it would be skipped up to the last quote and reach the library.
  const struct {
    int line;
    std::string text;
    State state;
  } kCases[] = {
      {__LINE__, deep_key + " = 1", State::kInvalid},
      {__LINE__, "[" + deep_key + "]", State::kInvalid},
      {__LINE__, Repeat("\"=\".',' . ", 50'000) + "a = 1", State::kInvalid},
      {__LINE__, "x = " + Repeat("[", 100) + Repeat("]", 100), State::kInvalid},
      {__LINE__, "x = '''a''''\n" + deep_key + " = 1 # '", State::kInvalid},
      {__LINE__, "x = 'a\\'\n" + deep_key + " = 1 # '", State::kInvalid},
      {__LINE__, "x = \"\"\n# \"\n" + deep_key + " = 1", State::kInvalid},
      {__LINE__, "x = \"\\\"" + noise + "\" # " + noise, State::kRead},
      {__LINE__, "x = '''\n'" + noise + "'''", State::kRead},
      {__LINE__, "x = [" + Repeat("[1.5], ", 100) + "]", State::kRead},
      {__LINE__, "x = ", State::kInvalid},
      // Every quote is looked at once, or this would take the whole day.
      {__LINE__, "x = " + Repeat("\"", 20'000'000), State::kInvalid},
  };
  for (const auto& c : kCases) EXPECT_EQ(ParseToml(c.text).state, c.state) << "line " << c.line;
}

TEST(TomlFile, ReadsBackEveryTextThatItSaved) {
  const TempFolder folder;
  EXPECT_EQ(ReadTomlFile(folder / "file").state, State::kMissing);
  // A folder exists but cannot be read as a file, which is told apart from a missing one.
  EXPECT_EQ(ReadTomlFile(folder.path()).state, State::kUnreadable);
  const toml::table table{{"name", "a\n'''b\"\\\x01"}};
  EXPECT_EQ(SaveTomlFile(folder / "file", table, {.first_line = "# Hello"}), "");
  EXPECT_TRUE(ReadText(folder / "file").starts_with("# Hello\nname = "));
  EXPECT_NE(SaveTomlFile(folder / "missing/file", table), "");
  EXPECT_EQ(ReadTomlFile(folder / "file").table, table);
}

TEST(TomlFile, ReadsBackEveryKeyThatItSaved) {
  std::string many = "x = '" + Repeat(" ", 30'000) + "'\n";
  // Each key added here holds an apostrophe, so FormatToml has to mark all 30,000 of them.
  for (int i = 0; i < 30'000; ++i) many += '"' + std::to_string(i) + "'\" = 1\n";
  for (const std::string& text : {
           many,  // if they cost as much as they are long each, this takes the whole day
           R"("it's" = 1)"s,
           R"("a\nb" = "  x    y  ")"s,
           R"("a'  " = { "b\tc" = [ { "d'" = "'  '" } ] })"s,
           "[a.\"b's\".c]\nx = 1\n[[\"o'k\"]]\ny = 1\n[[\"o'k\"]]\n"s,
       }) {
    const TomlDocument document = ParseToml(text);
    ASSERT_EQ(document.state, State::kRead) << text;
    // Compares tables, since the text may be laid out differently.
    EXPECT_EQ(ParseToml(FormatToml(document.table)).table, document.table) << text;
  }
}

TEST(TomlFile, KeepsEveryDamagedFile) {
  const TempFolder folder;
  // Neither text is valid TOML. The second finds the name file.damaged taken and gets a number.
  for (const char* damaged : {"first", "second"}) {
    WriteText(folder / "file", damaged);
    EXPECT_EQ(SaveTomlFile(folder / "file", toml::table{{"a", 1}}, {.keep_old_file = true}), "");
  }
  EXPECT_EQ(ReadText(folder / "file.damaged"), "first");
  EXPECT_EQ(ReadText(folder / "file.damaged2"), "second");
  EXPECT_EQ(ReadText(folder / "file"), "a = 1\n");
}

TEST(TomlFile, IsSavedByOneThreadAtATime) {
  const TempFolder folder;
  // Declared after the folder, so the threads are joined before the folder goes away.
  std::vector<std::jthread> threads;
  for (size_t length : {1, 100, 10'000, 100'000}) {
    threads.emplace_back([&folder, length] {
      for (int round = 0; round < 10; ++round) {
        EXPECT_EQ(SaveTomlFile(folder / "file", toml::table{{"a", std::string(length, 'x')}}), "");
        // A missing or damaged file would give an empty table, so one entry shows a complete save.
        EXPECT_EQ(ReadTomlFile(folder / "file").table.size(), 1u);
      }
    });
  }
}

}  // namespace
}  // namespace orvane
