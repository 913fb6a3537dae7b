/*
 * Checks that command lines are split by the Windows quoting rules and that JoinArguments and
 * CommandLineToArgvW undo each other. Split does the work for most tests: it calls the real
 * function, copies the result and frees the block. The last test looks at the line of the running
 * test program itself.
 */
#include "command_line.h"

#include <gtest/gtest.h>
#include <shellapi.h>
#include <winbase.h>

namespace compat {
namespace {

std::vector<std::u16string> Split(const std::u16string& line) {
  int count = 0;
  LPWSTR* arguments = CommandLineToArgvW(line.c_str(), &count);
  // Copies the texts, since they lie in the block that is freed below.
  std::vector<std::u16string> result(arguments, arguments + count);
  EXPECT_EQ(arguments[count], nullptr);
  EXPECT_EQ(LocalFree(arguments), nullptr);
  return result;
}

TEST(CommandLine, FollowsTheQuotingRules) {
  const struct {
    // Names the failing row in the test's output.
    int line;
    std::u16string text;
    std::vector<std::u16string> arguments;
  } rows[] = {
      {__LINE__, uR"(p a  b	c)", {u"p", u"a", u"b", u"c"}},
      {__LINE__, uR"("C:\My Games\p.exe" "" x)", {uR"(C:\My Games\p.exe)", u"", u"x"}},
      {__LINE__, uR"(p "abc" d e)", {u"p", u"abc", u"d", u"e"}},
      {__LINE__, uR"(p a\\\b d"e f"g h)", {u"p", uR"(a\\\b)", u"de fg", u"h"}},
      {__LINE__, uR"(p a\\\"b c d)", {u"p", uR"(a\"b)", u"c", u"d"}},
      {__LINE__, uR"(p a\\\\"b c" d e)", {u"p", uR"(a\\b c)", u"d", u"e"}},
      {__LINE__, uR"(p C:\folder\ "open)", {u"p", uR"(C:\folder\)", u"open"}},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(row.line);
    EXPECT_EQ(Split(row.text), row.arguments);
  }
}

// Covers what quoting could damage: empty texts, blanks, backslashes at the end or before a quote,
// and characters outside ASCII. The first one has a blank because the program's name takes a
// different path through the code.
TEST(CommandLine, JoinedArgumentsComeBackUnchanged) {
  const std::vector<std::u16string> arguments = {u"/opt/my games/veyra",
                                                 u"",
                                                 u"plain",
                                                 u"two words",
                                                 uR"(ends in \)",
                                                 uR"(a "quoted\" b\\)",
                                                 uR"(\\server\share)",
                                                 u"\u00C4\u20AC",
                                                 u"\t"};
  EXPECT_EQ(Split(JoinArguments(arguments)), arguments);
}

// The name cannot hold a quote, so it is dropped. What matters is that the arguments after it are
// still split correctly.
TEST(CommandLine, AQuoteInTheProgramsPathLeavesTheArgumentsAlone) {
  EXPECT_EQ(Split(JoinArguments({u"/opt/12\" discs/veyra", u"--a", u"b c"})),
            (std::vector<std::u16string>{u"/opt/12 discs/veyra", u"--a", u"b c"}));
}

TEST(CommandLine, IsThisProcess) {
  int count = 0;
  LPWSTR* arguments = CommandLineToArgvW(GetCommandLineW(), &count);
  ASSERT_GE(count, 1);
  // Depends on the file name of the test program.
  EXPECT_TRUE(std::u16string(arguments[0]).ends_with(u"compat_kernel_test"));
  LocalFree(arguments);
}

}  // namespace
}  // namespace compat
