/*
 * Checks that a library which cannot be loaded leaves one log line with its file name and the
 * system's error code, and that lookups in it give null.
 */
#include <gtest/gtest.h>
#include <orvane/core/log.h>
#include <orvane/system/shared_library.h>

#include "testing/captured_log.h"

namespace orvane::system {
namespace {

TEST(SharedLibrary, SaysWhyAFileCannotBeLoaded) {
  SharedLibrary library;
  testing::CapturedLog log(log::sys_category());
  EXPECT_FALSE(library.Load("no_such_library"));
  EXPECT_EQ(library.GetSymbol("anything"), nullptr);
  ASSERT_EQ(log.lines().size(), 1u);
  EXPECT_NE(log.lines()[0].find("no_such_library.dll': "), std::string::npos);
  EXPECT_TRUE(log.lines()[0].ends_with("(error 126)")) << log.lines()[0];
}

TEST(SharedLibrary, CodesWithoutTextStandForThemselves) {
  // 0x20001234 is 536875572. Bit 29 marks codes that applications define, so Windows has no text
  // of its own for it.
  EXPECT_EQ(FormatSystemErrorMessage(0x20001234), "error 536875572");
}

}  // namespace
}  // namespace orvane::system
