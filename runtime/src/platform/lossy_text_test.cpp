/*
 * Checks the replacement of malformed text and the cutting of UTF-8 at character boundaries.
 */
#include <gtest/gtest.h>
#include <orvane/platform/lossy_text.h>

namespace orvane::string {
namespace {

TEST(LossyText, ReplacesWhatIsNotText) {
  EXPECT_EQ(ToUtf8Lossy(u"a\U0001F600"), "a\U0001F600");
  EXPECT_EQ(ToUtf8Lossy(u"\xDC00-\xD800-\xD800"), "\uFFFD-\uFFFD-\uFFFD");
  // The encoded surrogate and the character cut off at the end each become one replacement
  // character, not one per byte.
  EXPECT_EQ(ToUtf16Lossy("\xFF-\xED\xA0\x80-\xC3\xA4\xE2\x82"), u"\uFFFD-\uFFFD-\u00E4\uFFFD");
  EXPECT_EQ(ToValidUtf8("a\x80", U'?'), "a?");
}

TEST(LossyText, CutsBetweenCharacters) {
  EXPECT_EQ(CutUtf8("a\u20ACb", 3), "a");
  EXPECT_EQ(CutUtf8("a\u20ACb", 4), "a\u20AC");
  EXPECT_EQ(CutUtf8("\u20AC", 2), "");
}

}  // namespace
}  // namespace orvane::string
