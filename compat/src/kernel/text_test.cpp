/*
 * Checks the conversions and the comparison, through the string helpers as well as the Windows
 * calls: round trips, malformed input, code page 932, case, buffer sizes and error codes.
 */
#include "text.h"

#include <errhandlingapi.h>
#include <gtest/gtest.h>
#include <stringapiset.h>
#include <winerror.h>

namespace compat {
namespace {

TEST(Text, ConvertsBothWaysAndReplacesWhatIsMalformed) {
  const struct {
    int line;
    std::string narrow;
    std::u16string wide;
  } both_ways[] = {
      {__LINE__, "", u""},
      {__LINE__, "abc", u"abc"},
      {__LINE__, "\xC3\x84\xE2\x82\xAC", u"\u00C4\u20AC"},
      {__LINE__, "\xF0\x9F\x8E\xAE!", u"\U0001F3AE!"},
      {__LINE__, std::string("a\0b", 3), std::u16string(u"a\0b", 3)},
  };
  for (const auto& row : both_ways) {
    SCOPED_TRACE(row.line);
    EXPECT_EQ(ToUtf16(row.narrow), row.wide);
    EXPECT_EQ(ToUtf8(row.wide), row.narrow);
  }
  EXPECT_EQ(ToUtf16("a\xFFz"), u"a\uFFFDz");
  // A sequence cut off by the end gives one U+FFFD, not one for each of its bytes.
  EXPECT_EQ(ToUtf16("a\xE2\x82"), u"a\uFFFD");
  EXPECT_EQ(ToUtf8(std::u16string{u'a', 0xD83C, u'z'}), "a\xEF\xBF\xBDz");
  // A trail before a lead is no pair, so each is replaced by itself.
  EXPECT_EQ(ToUtf8(std::u16string{0xDFAE, 0xD83C}), "\xEF\xBF\xBD\xEF\xBF\xBD");
}

TEST(Text, ReadsCodePage932) {
  const auto convert = [](std::string_view text, DWORD flags) {
    WCHAR wide[8];
    return std::u16string(
        wide, MultiByteToWideChar(932, flags, text.data(), static_cast<int>(text.size()), wide, 8));
  };
  // The second byte of the first character is 5C, the same as a backslash, so it must be read
  // together with 83. Seven bytes become five units.
  EXPECT_EQ(convert("\x83\x5C\x5C~\xB1\x87\x40", MB_ERR_INVALID_CHARS), u"ソ\\~ｱ①");
  EXPECT_EQ(convert("a\x83", MB_ERR_INVALID_CHARS), u"");
  EXPECT_EQ(GetLastError(), ERROR_NO_UNICODE_TRANSLATION);
  EXPECT_EQ(convert("\x83 a\x83", 0), u"・ a・");
}

TEST(Text, ComparesWithOrWithoutCase) {
  // The length of 2 cuts the second text to its first two letters, while -1 reads the first up to
  // its NUL.
  EXPECT_EQ(CompareStringOrdinal(u"äb", -1, u"ÄBC", 2, TRUE), CSTR_EQUAL);
  EXPECT_EQ(CompareStringOrdinal(u"a", -1, u"B", -1, TRUE), CSTR_LESS_THAN);
  // By code unit, 0x61 is above 0x42; ignoring case turns the order around.
  EXPECT_EQ(CompareStringOrdinal(u"a", -1, u"B", -1, FALSE), CSTR_GREATER_THAN);
}

TEST(Text, SizesFirstThenConverts) {
  WCHAR wide[8] = {};
  EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "h\xC3\xA9", -1, nullptr, 0), 3) << "with its NUL";
  // Given its three bytes explicitly, the text has no NUL to convert, hence 2 and not 3.
  EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "h\xC3\xA9", 3, wide, 8), 2);
  EXPECT_EQ(wide[1], u'\u00E9');

  char narrow[3];
  EXPECT_EQ(WideCharToMultiByte(CP_UTF8, 0, u"\u20AC", 1, narrow, 3, nullptr, nullptr), 3);
  // The euro sign takes three bytes, one more than the room given.
  EXPECT_EQ(WideCharToMultiByte(CP_UTF8, 0, u"\u20AC", 1, narrow, 2, nullptr, nullptr), 0);
  EXPECT_EQ(GetLastError(), ERROR_INSUFFICIENT_BUFFER);
}

TEST(Text, RefusesMalformedTextWhenAsked) {
  const WCHAR lone = 0xD800;
  EXPECT_EQ(MultiByteToWideChar(CP_UTF8, MB_ERR_INVALID_CHARS, "\xC3", 1, nullptr, 0), 0);
  EXPECT_EQ(GetLastError(), ERROR_NO_UNICODE_TRANSLATION);
  // The check above left the same code behind, so it is cleared to show that the next call sets
  // it.
  SetLastError(0);
  EXPECT_EQ(
      WideCharToMultiByte(CP_UTF8, WC_ERR_INVALID_CHARS, &lone, 1, nullptr, 0, nullptr, nullptr),
      0);
  EXPECT_EQ(GetLastError(), ERROR_NO_UNICODE_TRANSLATION);
  EXPECT_EQ(MultiByteToWideChar(CP_UTF8, 0, "a", 0, nullptr, 0), 0);
  EXPECT_EQ(GetLastError(), ERROR_INVALID_PARAMETER);
}

}  // namespace
}  // namespace compat
