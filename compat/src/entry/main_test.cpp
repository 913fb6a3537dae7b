/*
 * Stands in for a program: its wWinMain keeps what the entry point hands over, then runs the tests
 * that check it.
 */
#include <gtest/gtest.h>
#include <libloaderapi.h>
#include <winbase.h>

#include <string>

namespace {

struct {
  HINSTANCE instance;
  std::u16string arguments;
} started;

TEST(Entry, HandsOverTheModuleAndTheArgumentsWithoutTheProgram) {
  EXPECT_EQ(started.instance, GetModuleHandleW(nullptr));
  const std::u16string line = GetCommandLineW();
  EXPECT_TRUE(line.ends_with(started.arguments));
  EXPECT_EQ(started.arguments.find(u"compat_entry_test"), std::u16string::npos);
}

}  // namespace

int wWinMain(HINSTANCE instance, HINSTANCE, LPWSTR arguments, int) {
  // Before the tests run, since they read it.
  started = {instance, arguments};
  testing::InitGoogleTest();
  return RUN_ALL_TESTS();
}
