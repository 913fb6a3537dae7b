/*
 * Checks the parts of CPK reading from the bottom up: decoding of tables, making of paths, choice
 * of the offset base, and the message for each damaged part of an archive. The input is built in
 * memory by the builder, and damage is done by changing single bytes or by building odd tables.
 * Nothing here touches the disk.
 */
#include "game_import/cpk_archive.h"

#include <gtest/gtest.h>

#include <sstream>

#include "cpk_builder/cpk_builder.h"
#include "game_import/cpk_path.h"
#include "game_import/utf_table.h"

namespace veyra {
namespace {

using namespace orvane::cpk_builder;

TEST(UtfTable, DecodesEveryTypeInEveryStorage) {
  // Cut to 8, 16 or 32 bits this gives 0xFE, 0xFFFE and 0xBF80FFFE. The top bit is set at every
  // width, so each signed type reads it as negative.
  const uint64_t bits = 0xFFFFFFFF'BF80FFFE;
  Table table{"Name", 2};
  for (const Type type : {Type::kU8, Type::kS8, Type::kU16, Type::kS16, Type::kU32, Type::kS32,
                          Type::kU64, Type::kS64}) {
    // The column is named after the type's number; below, even names are the unsigned types and
    // odd ones the signed.
    table.columns.push_back(
        {std::to_string(static_cast<int>(type)), type, Storage::kPerRow, {uint64_t{1}, bits}});
  }
  // 0x3FC00000 is the float 1.5. Two columns are called "text", and the lookup has to give the
  // first.
  table.columns.insert(table.columns.end(),
                       {{"absent", Type::kU64, Storage::kAbsent},
                        {"float", Type::kFloat, Storage::kConstant, {uint64_t{0x3FC00000}}},
                        {"zero", Type::kText, Storage::kZero},
                        {"text", Type::kText, Storage::kPerRow, {"a", "b"}},
                        {"text", Type::kText, Storage::kConstant, {"second"}},
                        {"data", Type::kData, Storage::kPerRow, {Bytes{1}, Bytes{2, 3}}}});
  for (const Bytes& bytes : {BuildUtfTable(table), Mask(BuildUtfTable(table))}) {
    SCOPED_TRACE(bytes[0] == '@' ? "plain" : "masked");
    const std::optional<UtfTable> decoded = DecodeUtfTable(bytes);
    ASSERT_TRUE(decoded && decoded->row_count() == 2);
    EXPECT_EQ(decoded->name(), "Name");
    const UtfRow row{*decoded, 1};
    EXPECT_EQ(GetUtfUnsigned(row, "0"), 0xFEu);
    EXPECT_EQ(GetUtfUnsigned(row, "2"), 0xFFFEu);
    EXPECT_EQ(GetUtfUnsigned(row, "4"), 0xBF80FFFEu);
    EXPECT_EQ(GetUtfUnsigned(row, "6"), bits);
    // A signed cell is readable as unsigned while it is not negative: row 0 holds 1, row 1 a
    // negative number.
    for (const char* is_signed : {"1", "3", "5", "7"}) {
      EXPECT_EQ(GetUtfUnsigned({*decoded, 0}, is_signed), 1u);
      EXPECT_FALSE(GetUtfUnsigned(row, is_signed));
    }
    EXPECT_FALSE(decoded->Find(1, "absent"));
    EXPECT_EQ(std::get<double>(decoded->Find(1, "float").value()), 1.5);
    EXPECT_EQ(GetUtfUnsigned(row, "zero"), 0u);
    EXPECT_EQ(GetUtfString(row, "text"), "b");
    EXPECT_TRUE(std::ranges::equal(
        std::get<std::span<const uint8_t>>(decoded->Find(1, "data").value()), Bytes{2, 3}));
  }
  // Fixed values, since a mask that was wrong alike in builder and decoder would still pass the
  // round trip above.
  EXPECT_EQ(Mask({'@', 'U', 'T', 'F'}),
            (Bytes{0x40 ^ 0x5F, 0x55 ^ 0xCB, 0x54 ^ 0xA7, 0x46 ^ 0xB3}));
}

// Cells that are zero by declaration take no bytes in the rows, so a short table could claim any
// number of them. Two columns make 40 cells from 20 rows, which pass, and 80 from 40, which do
// not.
TEST(UtfTable, RefusesUnknownTypesAndMoreCellsThanBytes) {
  const Column zero{"z", Type::kU8, Storage::kZero};
  EXPECT_TRUE(DecodeUtfTable(BuildUtfTable({"", 20, {zero, zero}})));
  EXPECT_FALSE(DecodeUtfTable(BuildUtfTable({"", 40, {zero, zero}})));
  EXPECT_FALSE(
      DecodeUtfTable(BuildUtfTable({"", 1, {{"n", Type{9}, Storage::kPerRow, {uint64_t{0}}}}})));
  Bytes endless = BuildUtfTable({});
  std::fill_n(&endless[28], 4, 0xFF);
  EXPECT_FALSE(DecodeUtfTable(endless));
}

TEST(UtfTable, RefusesOneHugeTextInManyRows) {
  const auto decodes = [](size_t name_length, size_t text_length) {
    constexpr uint32_t kRows = 10'000;
    const Column text{std::string(name_length, 'n'),
                      Type::kText,
                      Storage::kConstant,
                      {std::string(text_length, 't')}};
    const Column size{"size", Type::kU64, Storage::kPerRow, std::vector<Value>(kRows, uint64_t{1})};
    return DecodeUtfTable(BuildUtfTable({"", kRows, {text, size}})).has_value();
  };
  EXPECT_TRUE(decodes(16, 260));
  EXPECT_FALSE(decodes(16, 100'000));
  EXPECT_FALSE(decodes(100'000, 260));
}

TEST(CpkPath, FollowsTheRulesOfWindowsOnTheDecodedText) {
  // A lone 0x83 is valid in neither encoding, so its name decodes to nothing. "./C:x" after "a/.."
  // looks harmless until the dots are gone and the drive letter stands first.
  const struct {
    const char* folder;
    const char* name;
    std::u16string expected;  // empty for a row that is left out
  } cases[] = {
      {"<NULL>", "a", u"a"},
      {"a//b/", "./c\\d", u"a\\b\\c\\d"},
      {"a/b", "../c", u"a\\c"},
      {"ä", "..x", u"ä\\..x"},
      {"\x83\x5C", "\x95\x5C.bin", u"ソ\\表.bin"},  // second bytes like a backslash
      {"", "\x83"},
      {"a", ""},
      {"a", "b/"},
      {"a/b", ".."},
      {"", "..\\..\\x"},
      {"a", "../../x"},
      {"..", "a/x"},
      {"a", "C:\\x"},
      {"c:", "x"},
      {"a/..", "./C:x"},
      {"a", "\\\\h\\x"},
      {"a", "/x"},
      {"/a", "x"},
  };
  for (const auto& row : cases) {
    EXPECT_EQ(MakeEntryPath(row.folder, row.name).value_or(u""), row.expected)
        << row.folder << " + " << row.name;
  }
}

TEST(CpkArchive, AnOffsetCountsFromTheFirstBaseThatFits) {
  // The content begins at 50, the table at 20, and the archive has 100 bytes.
  const auto resolve = [](uint64_t offset, uint64_t size) {
    return ResolveCpkDataOffset(offset, 50, 20, 100, size);
  };
  EXPECT_EQ(resolve(40, 10), 90u);
  // From the content it would end at 101, one byte too far, so the table's base is taken: 20 + 41.
  EXPECT_EQ(resolve(41, 10), 61u);
  EXPECT_EQ(resolve(71, 10), 71u);
  EXPECT_FALSE(resolve(91, 10));
  // As unsigned numbers these are just below 2^64, and an added base would wrap them into range.
  EXPECT_FALSE(resolve(-10, 10));
  EXPECT_FALSE(resolve(10, -10));
}

TEST(CpkArchive, SaysWhichPartIsDamaged) {
  constexpr size_t kToc = 2048;
  const Bytes good = BuildCpk({.files = {{"", "a", {1}}}});
  // Flips one bit of a good archive. Byte 11 belongs to the header's length, which becomes too
  // large in either byte order; byte 16 is the first of the table behind the header.
  const auto flipped = [&](size_t at) {
    Bytes bytes = good;
    bytes[at] ^= 0x40;
    return bytes;
  };
  const struct {
    Bytes bytes;
    std::u16string error;
  } cases[] = {
      {good, u""},
      {Bytes(31), u"The CPK archive is too small"},
      {flipped(0), u"The selected archive does not contain a valid CPK header"},
      {flipped(11), u"The selected archive does not contain a valid CPK header"},
      {flipped(16), u"The CPK metadata table could not be decoded"},
      {BuildChunk("CPK ", BuildUtfTable({})), u"The CPK metadata table could not be decoded"},
      {BuildChunk("CPK ", BuildUtfTable({"", 1})),
       u"This CPK uses an unsupported ID-only table (no TOC filenames)"},
      {flipped(kToc), u"The CPK TOC could not be read"},
      {flipped(kToc + 24), u"The CPK TOC metadata could not be decoded"},
      {BuildCpk({}), u"The CPK did not contain extractable named files"},
      {BuildCpk({.files = {{"", "empty", {}}, {"", "/x", {1}}}}),
       u"The CPK did not contain extractable named files"},
  };
  // The failure message shows the index of the case.
  for (const auto& row : cases) {
    std::istringstream stream(std::string(row.bytes.begin(), row.bytes.end()));
    EXPECT_EQ(ListCpkEntries(stream).error, row.error) << &row - cases;
  }
}

}  // namespace
}  // namespace veyra
