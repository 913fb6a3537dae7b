#include <gtest/gtest.h>
#include <orvane/platform/processors.h>
#include <windows.h>

namespace orvane::thread {
namespace {

TEST(Processors, AreAllAllowedAgain) {
  DWORD_PTR process_mask, system_mask;
  ASSERT_TRUE(GetProcessAffinityMask(GetCurrentProcess(), &process_mask, &system_mask));
  const DWORD_PTR lowest = system_mask & -system_mask;
  ASSERT_TRUE(SetProcessAffinityMask(GetCurrentProcess(), lowest));
  EnableAllProcessorsAffinity();
  ASSERT_TRUE(GetProcessAffinityMask(GetCurrentProcess(), &process_mask, &system_mask));
  EXPECT_EQ(process_mask, system_mask);
}

}  // namespace
}  // namespace orvane::thread
