/*
 * Checks the shared library wrapper against real loads: the logged reason for a failure, the
 * refusal to load over a live handle, the transfer of ownership by a move, and the fallback text
 * for unknown codes. The second test needs the sample library in the executable's folder.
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
  // Exactly one line also shows that GetSymbol on an empty library logs nothing.
  ASSERT_EQ(log.lines().size(), 1u);
  EXPECT_NE(log.lines()[0].find("no_such_library.dll': "), std::string::npos);
  // Windows reports 126 when a module cannot be found.
  EXPECT_TRUE(log.lines()[0].ends_with("(error 126)")) << log.lines()[0];
}

TEST(SharedLibrary, HoldsOneUntilItIsClosedOrMoved) {
  constexpr const char* kName = "translated_library_sample";
  constexpr const char* kSymbol = "OrvaneModule_Register";
  SharedLibrary library;
  ASSERT_TRUE(library.Load(kName));
  void* const symbol = library.GetSymbol(kSymbol);
  EXPECT_NE(symbol, nullptr);
  EXPECT_EQ(library.GetSymbol("no_such_symbol"), nullptr);
  {
    testing::CapturedLog log(log::sys_category());
    EXPECT_FALSE(library.Load(kName));
    EXPECT_EQ(log.lines(),
              std::vector<std::string>{"error: SharedLibrary::Load called over a live handle"});
  }
  SharedLibrary target = std::move(library);
  EXPECT_EQ(target.GetSymbol(kSymbol), symbol);
  EXPECT_EQ(library.GetSymbol(kSymbol), nullptr);
  target.Close();
  EXPECT_TRUE(library.Load(kName)) << "an empty one serves again";
}

TEST(SharedLibrary, CodesWithoutTextStandForThemselves) {
  // Bit 29 marks application-defined codes, for which the system has no message; 0x20001234 is
  // 536875572 in decimal.
  EXPECT_EQ(FormatSystemErrorMessage(0x20001234), "error 536875572");
}

}  // namespace
}  // namespace orvane::system
