// For tests that need network devices: they run once more, in a network namespace of their own.
//
//   if (!IsInOwnNetwork("ip link add va type veth peer name vb")) return;
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace orvane::testing {

inline bool HasNetworkNamespaces() {
  static const bool has = std::system("unshare -rn true 2>/dev/null") == 0;
  return has;
}

// True inside the namespace, whose loopback device is up and where the shell commands have run.
// Outside, the test has passed, failed or been skipped by the time this returns.
inline bool IsInOwnNetwork(const std::string& commands = "true") {
  if (std::getenv("VEYRA_OWN_NETWORK")) return true;
  if (!HasNetworkNamespaces()) {
    [] { GTEST_SKIP() << "This machine refuses network namespaces."; }();
    return false;
  }
  const ::testing::TestInfo& test = *::testing::UnitTest::GetInstance()->current_test_info();
  const std::string command =
      "VEYRA_OWN_NETWORK=1 PATH=\"$PATH:/usr/sbin:/sbin\" unshare -rn sh -ec 'ip link set lo up; " +
      commands + "; exec \"$0\" --gtest_brief=1 --gtest_filter=" + test.test_suite_name() + "." +
      test.name() + "' '" + std::filesystem::read_symlink("/proc/self/exe").string() + "'";
  EXPECT_EQ(std::system(command.c_str()), 0);
  return false;
}

}  // namespace orvane::testing
