#include <gtest/gtest.h>
#include <orvane/platform/string_buffer.h>

namespace orvane {
namespace {

[[gnu::format(printf, 2, 3)]] void AppendFormat(StringBuffer& buffer, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  buffer.AppendVarargs(format, arguments);
  va_end(arguments);
}

TEST(StringBuffer, GrowsInStepsOf16KiB) {
  EXPECT_EQ(StringBuffer(100).capacity(), 16384u);
  EXPECT_EQ(StringBuffer(20000).capacity(), 20000u);

  StringBuffer buffer;
  buffer.AppendRepeated('x', 16383);
  EXPECT_EQ(buffer.capacity(), 16384u);
  buffer.Append('y');
  EXPECT_EQ(buffer.capacity(), 32768u);
  EXPECT_EQ(buffer.buffer()[16384], 0);

  StringBuffer jump;
  jump.Append(std::string(40000, 'z'));
  EXPECT_EQ(jump.capacity(), 49152u);

  StringBuffer reserved;
  reserved.Reserve(16384);
  EXPECT_EQ(reserved.capacity(), 16384u);
  reserved.Reserve(16385);
  EXPECT_EQ(reserved.capacity(), 32768u);
}

TEST(StringBuffer, BuildsText) {
  StringBuffer buffer;
  buffer.Append("r0");
  AppendFormat(buffer, "%s", "");
  AppendFormat(buffer, ", c%d.%s", 12, "xyzw");
  buffer.Append(std::string_view("!?", 1));
  EXPECT_EQ(buffer.to_string(), "r0, c12.xyzw!");
  EXPECT_EQ(buffer.to_bytes().size(), 13u);
  AppendFormat(buffer, "%20000d", 7);
  EXPECT_EQ(buffer.length(), 20013u);
  buffer.Reset();
  EXPECT_EQ(buffer.to_string_view(), "");
  EXPECT_STREQ(buffer.buffer(), "");
}

}  // namespace
}  // namespace orvane
