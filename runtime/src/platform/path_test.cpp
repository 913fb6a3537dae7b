#include <gtest/gtest.h>
#include <orvane/platform/path.h>
#include <utf8.h>

namespace orvane::string {
namespace {

using Pieces = std::vector<std::string_view>;

TEST(Path, Splits) {
  EXPECT_EQ(Split("a,,b,", ",", false), (Pieces{"a", "", "b"}));
  EXPECT_EQ(Split("a,,b", ",", true), (Pieces{"a", "b"}));
  EXPECT_EQ(Split(",a;b", ";,", false), (Pieces{"", "a", "b"}));
  EXPECT_EQ(Split("", ",", false), Pieces{});
  EXPECT_EQ(Split("a\xE2\x82\xAC"
                  "b\xE2\x82\xAD",
                  "\xE2\x82\xAC", false),
            (Pieces{"a", "b\xE2\x82\xAD"}));
  EXPECT_EQ(SplitPath("\\Device/Harddisk0\\\\x/"), (Pieces{"Device", "Harddisk0", "x"}));
}

TEST(Path, Joins) {
  EXPECT_EQ(JoinPaths("a/", "b", U'/'), "a/b");
  EXPECT_EQ(JoinPaths("a", "/b", U'/'), "a//b");
  EXPECT_EQ(JoinPaths("", "b", U'/'), "b");
  EXPECT_EQ(JoinPaths("a", "", U'/'), "a");
  EXPECT_EQ(Join(std::vector<std::string>{"game:", "x", "y"}, U'\\'), "game:\\x\\y");
  EXPECT_EQ(Join(Pieces{}, U'/'), "");
  EXPECT_THROW(JoinPaths("a", "b", 0xD800), utf8::invalid_code_point);
}

TEST(Path, TakesApartAndNormalises) {
  using Function = std::string(std::string_view, char32_t);
  const struct {
    int line;
    Function* function;
    std::string_view path;
    char32_t separator;
    std::string_view result;
  } rows[] = {
      {__LINE__, FixPathSeparators, "\\\\a\\b//c\\", U'/', "/a/b/c/"},
      {__LINE__, FixPathSeparators, "/a/\\b", U'\\', "\\a\\b"},
      {__LINE__, FixPathSeparators, "abc", U'/', "abc"},
      {__LINE__, FixPathSeparators, "", U'/', ""},
      {__LINE__, FixPathSeparators, "///", U'/', "/"},

      {__LINE__, FindNameFromPath, "a/b/", U'/', "b"},
      {__LINE__, FindNameFromPath, "a\\b", U'/', "a\\b"},
      {__LINE__, FindNameFromPath, "//", U'/', ""},
      {__LINE__, FindNameFromPath, "game:\\default.xex", U'\\', "default.xex"},

      {__LINE__, FindNameWithoutExtension, "dir/.hidden", U'/', ".hidden"},
      {__LINE__, FindNameWithoutExtension, "dir/x.tar.gz", U'/', "x.tar"},
      {__LINE__, FindNameWithoutExtension, "dir.x/name", U'/', "name"},
      {__LINE__, FindNameWithoutExtension, "", U'/', ""},

      {__LINE__, FindBasePathFromPath, "a/b//c", U'/', "a/b"},
      {__LINE__, FindBasePathFromPath, "a/b//c//", U'/', "a/b"},
      {__LINE__, FindBasePathFromPath, "game:/x", U'/', "game:/"},
      {__LINE__, FindBasePathFromPath, "game:\\a\\b", U'\\', "game:\\a"},
      {__LINE__, FindBasePathFromPath, "/x", U'/', ""},
      {__LINE__, FindBasePathFromPath, "x", U'/', ""},
      {__LINE__, FindBasePathFromPath, "", U'/', ""},

      {__LINE__, CanonicalizePath, "/a/./b/../c/", U'/', "/a/c"},
      {__LINE__, CanonicalizePath, "game:/../x", U'/', "game:/x"},
      {__LINE__, CanonicalizePath, "\\a\\b", U'/', "a/b"},
      {__LINE__, CanonicalizePath, "a/b/../..", U'/', ""},
      {__LINE__, CanonicalizePath, "a/../../b", U'\\', "b"},
      {__LINE__, CanonicalizePath, "", U'/', ""},
  };
  for (const auto& row : rows) {
    EXPECT_EQ(row.function(row.path, row.separator), row.result) << row.line;
  }
}

TEST(Path, NamesModules) {
  EXPECT_EQ(NormalizeModulePath("game:/Modules/../Foo.DLL"), "foo.dll");
  EXPECT_EQ(NormalizeModulePath("game:\\Modules\\..\\Foo.DLL"), "foo.dll");
  EXPECT_EQ(NormalizeModulePath("//Bar/Baz.xex"), "bar/baz.xex");
  EXPECT_EQ(NormalizeModulePath("\\Device\\Cdrom0\\default.xex"), "device/cdrom0/default.xex");
  EXPECT_EQ(NormalizeModulePath("game:default.xex"), "game:default.xex");
  EXPECT_EQ(NormalizeModulePath(""), "");
}

}  // namespace
}  // namespace orvane::string
