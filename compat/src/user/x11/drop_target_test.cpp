/*
 * Runs URI lists through LocalFilesOf and compares the whole result, order included, for escapes,
 * hosts, broken escapes and names that have to be refused.
 */
#include "drop_target.h"

#include <gtest/gtest.h>

namespace compat::x11 {
namespace {

TEST(DropTarget, TakesOnlyFilesOfThisMachine) {
  const struct {
    // Printed on failure, since the cases share one assertion.
    int line;
    std::string_view list;
    std::vector<std::u16string> files;
  } cases[] = {
      {__LINE__, "file:///a%20b\r\nfile://localhost/%c3%A9\nfile:/c", {u"/a b", u"/é", u"/c"}},
      {__LINE__, "# file:///a\r\nhttp://example/b\r\nfile://elsewhere/c\r\nfile:d\r\nfile://", {}},
      {__LINE__, "file:///100%\r\nfile:///%4z%4", {u"/100%", u"/%4z%4"}},
      {__LINE__, "file:///a%00b\r\nfile:///%FF\r\n", {}},
  };
  for (const auto& c : cases) EXPECT_TRUE(LocalFilesOf(c.list) == c.files) << c.line;
}

}  // namespace
}  // namespace compat::x11
