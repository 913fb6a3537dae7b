/*
 * Runs the reader on a small database made by BuildTitleDatabase, first whole and then damaged at
 * random. The first test compares results with what Database() put in, the second checks that
 * results stay within the size of the data.
 */
#include <gtest/gtest.h>
#include <image_builder/title_database.h>
#include <orvane/system/xam/xdbf_reader.h>

#include <random>

#include "testing/long_tests.h"

namespace orvane::kernel::util {
namespace {

using image_builder::Bytes;
using image_builder::kTitleName;

// Language 2 has a text but no title name. In language 3 an empty text comes before number 7, so
// the search has to get past a record of length zero.
Bytes Database(std::optional<uint32_t> default_language) {
  return image_builder::BuildTitleDatabase(
      {.strings = {{2, {{7, "nameless"}}}, {3, {{5, ""}, {7, "Sieg"}, {kTitleName, "Schach"}}}},
       .achievements = {{.id = 9}, {1, 7, 8, 9, 0x10203, 25, 0x40506}},
       .default_language = default_language});
}

TEST(XdbfReader, FindsTextsAndAchievements) {
  const Bytes bytes = Database(3);
  const XdbfReader reader(bytes.data(), bytes.size());
  EXPECT_EQ(reader.GetStringTableEntry(3, 7), "Sieg");
  EXPECT_EQ(reader.GetStringTableEntry(3, 8), "");
  EXPECT_EQ(reader.GetStringTableEntry(4, 7), "");
  // Language 2 lacks the title's name, so the database's default is taken.
  EXPECT_EQ(reader.GetExistingLanguage(2), 3u);
  const auto achievements = reader.GetAchievements();
  ASSERT_EQ(achievements.size(), 2u);
  EXPECT_EQ(achievements[1].locked_text_id, 9);
  EXPECT_EQ(achievements[1].gamerscore, 25);
  EXPECT_EQ(achievements[1].flags, 0x40506u);

  const Bytes plain = Database(std::nullopt);
  // Without a default the answer is the reader's own fallback, but language 3 is still found by
  // its title name.
  EXPECT_EQ(XdbfReader(plain.data(), plain.size()).GetExistingLanguage(2), 1u);
  EXPECT_EQ(XdbfReader(plain.data(), plain.size()).GetExistingLanguage(3), 3u);
  EXPECT_FALSE(XdbfReader(plain.data(), 24).is_valid());
  // With the last byte gone the table's entry no longer fits, and none of it is read.
  EXPECT_EQ(XdbfReader(plain.data(), plain.size() - 1).GetStringTableEntry(3, 7), "");
}

TEST(XdbfReader, StaysInsideADamagedDatabase) {
  const Bytes whole = Database(3);
  // The fixed seed repeats the same damage in each run, so that a failure can be found again.
  std::mt19937 random(1);
  for (int round = testing::Rounds(20'000, 1'000'000); round != 0; --round) {
    // Every fourth round also cuts up to 199 bytes off the end.
    Bytes bytes(whole.begin(), whole.end() - (round % 4 == 0 ? random() % 200 : 0));
    // Overwrites one to five bytes, by the round's number.
    for (int i = round % 5; i >= 0; --i) bytes[random() % bytes.size()] = uint8_t(random());
    const XdbfReader reader(bytes.data(), bytes.size());
    const auto entry = reader.GetEntry(XdbfReader::kStringTables, 3);
    ASSERT_TRUE(entry.empty() || entry.data() + entry.size() <= bytes.data() + bytes.size());
    ASSERT_LE(reader.GetStringTableEntry(reader.GetExistingLanguage(2), 7).size(), bytes.size());
    ASSERT_LE(reader.GetAchievements().size() * sizeof(XdbfAchievement), bytes.size());
  }
}

}  // namespace
}  // namespace orvane::kernel::util
