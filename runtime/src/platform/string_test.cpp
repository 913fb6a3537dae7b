#include <gtest/gtest.h>
#include <orvane/platform/string.h>
#include <utf8.h>

#include <cstdlib>

namespace orvane::string {
namespace {

constexpr char kUmlautUpper[] = "\xC3\x84";
constexpr char kUmlautLower[] = "\xC3\xA4";
constexpr char kEuro[] = "\xE2\x82\xAC";

TEST(String, ConvertsAndRefusesMalformedText) {
  EXPECT_EQ(ToUtf16("a\xF0\x9F\x8E\xAE"), u"a\U0001F3AE");
  EXPECT_EQ(ToUtf8(u"a\U0001F3AE"), "a\xF0\x9F\x8E\xAE");
  EXPECT_THROW(ToUtf16("\xFF"), utf8::exception);
  EXPECT_THROW(ToUtf8(std::u16string(1, 0xD800)), utf8::exception);
  EXPECT_THROW(Equals("ab", "x\xFF"), utf8::exception);
  EXPECT_THROW(StartsWith("ab\xE2\x82", "a"), utf8::exception);
  EXPECT_THROW(Hash("\xC0\x80"), utf8::exception) << "longer than it need be";
}

TEST(String, Trims) {
  EXPECT_EQ(TrimLeft("  a b ", " "), "a b ");
  EXPECT_EQ(TrimRight("  a b\r\n", "\r\n"), "  a b");
  EXPECT_EQ(Trim("\t a\t", " \t"), "a");
  EXPECT_EQ(Trim(std::string_view("  "), " ").data(), nullptr);
  const std::string owned = Trim(std::string(" temporary "), " ");
  EXPECT_EQ(owned, "temporary");
}

TEST(String, ComparesByCodePoint) {
  const struct {
    int line;
    std::string_view text, other;
    bool equal, equal_folded, starts, starts_folded, ends, ends_folded;
  } rows[] = {
      {__LINE__, "", "", true, true, true, true, true, true},
      {__LINE__, "a", "", false, false, true, true, true, true},
      {__LINE__, "", "a", false, false, false, false, false, false},
      {__LINE__, "ABC", "abc", false, true, false, true, false, true},
      {__LINE__, "game:\\x", "game:", false, false, true, true, false, false},
      {__LINE__, "x.XEX", ".xex", false, false, false, false, false, true},
      {__LINE__, kUmlautUpper, kUmlautLower, false, false, false, false, false, false},
      {__LINE__, {"ab\0", 3}, "ab", false, false, true, true, false, false},
      {__LINE__, "@[`{", "`{@[", false, false, false, false, false, false},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    EXPECT_EQ(Equals(row.text, row.other), row.equal);
    EXPECT_EQ(EqualsCaseInsensitive(row.text, row.other), row.equal_folded);
    EXPECT_EQ(StartsWith(row.text, row.other), row.starts);
    EXPECT_EQ(StartsWithCaseInsensitive(row.text, row.other), row.starts_folded);
    EXPECT_EQ(EndsWith(row.text, row.other), row.ends);
    EXPECT_EQ(EndsWithCaseInsensitive(row.text, row.other), row.ends_folded);
  }
  EXPECT_TRUE(StartsWithCodePoint(kEuro, U'\u20AC'));
  EXPECT_FALSE(StartsWithCodePoint("", 0));
}

TEST(String, HashesCodePoints) {
  constexpr uint64_t kBasis = 0xCBF29CE484222325;
  constexpr uint64_t kPrime = 0x100000001B3;
  EXPECT_EQ(Hash(""), kBasis);
  // U+20AC: AC, 20, 0, 0.
  uint64_t euro = kBasis;
  for (const uint64_t byte : {0xAC, 0x20, 0, 0}) euro = (euro ^ byte) * kPrime;
  EXPECT_EQ(Hash(kEuro), euro);
  EXPECT_NE(Hash("A"), Hash("a"));
  EXPECT_EQ(HashCaseInsensitive("A"), HashCaseInsensitive("a"));
  EXPECT_NE(HashCaseInsensitive(kUmlautUpper), HashCaseInsensitive(kUmlautLower));
}

TEST(String, FindsByteOffsets) {
  const std::string text = std::string(kEuro) + "xABx";
  EXPECT_EQ(Find(text, "AB"), 4u);
  EXPECT_EQ(Find(text, "ab"), npos);
  EXPECT_EQ(Find(text, ""), 0u);
  EXPECT_EQ(Find("", "a"), npos);
  EXPECT_EQ(FindCaseInsensitive(text, "ab"), 4u);
  EXPECT_EQ(FindCaseInsensitive(text, "ac"), npos);
  EXPECT_EQ(FindFirstOf(text, "Bx"), 3u);
  EXPECT_EQ(FindFirstOf(text, "b"), npos);
  EXPECT_EQ(FindFirstOf(text, ""), 0u);
  EXPECT_EQ(FindFirstOfCaseInsensitive(text, "b"), 5u);
  EXPECT_EQ(CountCodePoints(text), 5u);
  EXPECT_EQ(FromCodePoint(0x20AC), kEuro);
  EXPECT_THROW(FromCodePoint(0xD800), utf8::invalid_code_point);
  EXPECT_THROW(FromCodePoint(0x110000), utf8::invalid_code_point);
}

TEST(String, WrapsTheCLibrary) {
  EXPECT_EQ(stricmp("Name", "nAME"), 0);
  EXPECT_LT(stricmp("a", "B"), 0);
  EXPECT_GT(stricmp("ab", "A"), 0);
  EXPECT_EQ(strnicmp("abX", "ABy", 2), 0);
  EXPECT_NE(strnicmp("abX", "ABy", 3), 0);
  char* copy = orvane::string::strdup("text");
  EXPECT_STREQ(copy, "text");
  std::free(copy);

  char buffer[4] = "???";
  strncpy_s(buffer, 0, "x", 1);
  EXPECT_STREQ(buffer, "???");
  strncpy_s(buffer, 4, "abcdef", 0);
  EXPECT_STREQ(buffer, "abc");
  strncpy_s(buffer, 4, "xyz", 2);
  EXPECT_STREQ(buffer, "xy");
  strncpy_s(buffer, 4, "abcdef", 5);
  EXPECT_STREQ(buffer, "");
}

}  // namespace
}  // namespace orvane::string
