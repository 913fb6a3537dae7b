// For tests that need network devices: they run once more, in a network namespace of their own.
// Any user may make one, unless the machine forbids it. Then they are skipped.
//
//   if (!IsInOwnNetwork(kOneAdapter)) return;
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace orvane::testing {

// 10.9.0.1, on a cable that leads nowhere.
inline constexpr const char* kOneAdapter =
    "ip link add va type veth peer name vb; ip address add 10.9.0.1/24 broadcast + dev va; "
    "ip link set va up; ip link set vb up";

// Goes before a program, which then runs in a new network: its loopback device is up, and the shell
// commands have run there.
inline std::string InNewNetwork(const std::string& commands) {
  return "unshare -rn sh -ec 'PATH=$PATH:/usr/sbin:/sbin; ip link set lo up; " + commands +
         "; exec \"$@\"' sh ";
}

// Where it is false, the test has been skipped. Some machines give namespaces but no devices.
inline bool RequireNetworkNamespaces() {
  static const bool has = std::system((InNewNetwork(kOneAdapter) + "true").c_str()) == 0;
  if (!has) [] { GTEST_SKIP() << "This machine refuses network namespaces or veth devices."; }();
  return has;
}

// True inside the namespace. Outside, the test has passed, failed or been skipped by the time this
// returns.
inline bool IsInOwnNetwork(const std::string& commands = "true") {
  if (std::getenv("VEYRA_OWN_NETWORK")) return true;
  if (!RequireNetworkNamespaces()) return false;
  const ::testing::TestInfo& test = *::testing::UnitTest::GetInstance()->current_test_info();
  // As a part of a divided run, it would leave its one test to another part, and pass.
  const std::string command =
      "env -u GTEST_TOTAL_SHARDS -u GTEST_SHARD_INDEX VEYRA_OWN_NETWORK=1 " +
      InNewNetwork(commands) + "'" + std::filesystem::read_symlink("/proc/self/exe").string() +
      "' --gtest_brief=1 --gtest_filter=" + test.test_suite_name() + "." + test.name();
  EXPECT_EQ(std::system(command.c_str()), 0);
  return false;
}

}  // namespace orvane::testing
