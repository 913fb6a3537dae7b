#include <gtest/gtest.h>
#include <orvane/core/fatal_error.h>

namespace orvane {
namespace {

TEST(FatalErrorDeathTest, TextsAreNeverTakenForFormats) {
  EXPECT_DEATH(FatalError("100%s"), "^FATAL ERROR: 100%s\n$");
  EXPECT_DEATH(AssertionFailed("a.cpp", 7, "x %d 2", "Two at most"),
               "^Assertion failed: Two at most\n  Expression: x %d 2\n  Location: a.cpp:7\n$");
}

}  // namespace
}  // namespace orvane
