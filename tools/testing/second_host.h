// A second machine for a test that runs in a network of its own, with a cable between the two. The
// test is 10.9.0.1, and so are the programs that it starts; those that Enter starts are 10.9.0.2.
//
//   if (!IsInOwnNetwork()) return;
//   const SecondHost other;
//   std::system(other.Enter("./veyra").c_str());
#pragma once

#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

#include <functional>
#include <string>
#include <thread>

#include "testing/own_network.h"

namespace orvane::testing {

class SecondHost {
 public:
  static constexpr const char* kOwnAddress = "10.9.0.1";
  static constexpr const char* kAddress = "10.9.0.2";

  SecondHost() {
    if (!std::getenv("VEYRA_OWN_NETWORK")) std::abort();  // would wire up the real machine
    // The descriptor alone keeps the namespace, so nothing can be left behind.
    std::thread([&] {
      if (unshare(CLONE_NEWNET) == 0) space_ = open("/proc/thread-self/ns/net", O_CLOEXEC);
    }).join();
    Run("ip link add va type veth peer name vb netns " + path());
    Run(Configure("va", kOwnAddress));
    Run(Enter("sh -c 'ip link set lo up && " + Configure("vb", kAddress) + "'"));
    Run(AwaitCarrier("va"));
    Run(Enter("sh -c '" + AwaitCarrier("vb") + "'"));
  }
  ~SecondHost() { close(space_); }
  SecondHost(const SecondHost&) = delete;
  SecondHost& operator=(const SecondHost&) = delete;

  // The shell command that runs that program over there.
  std::string Enter(const std::string& program) const {
    return "nsenter --net=" + path() + " " + program;
  }
  // Calls the function with that machine's network. Sockets made there stay there.
  void Visit(const std::function<void()>& function) const {
    std::thread([&] {
      ASSERT_EQ(setns(space_, CLONE_NEWNET), 0);
      function();
    }).join();
  }

 private:
  static std::string Configure(const std::string& device, const std::string& address) {
    return "ip address add " + address + "/24 broadcast + dev " + device + " && ip link set " +
           device + " up";
  }
  static std::string AwaitCarrier(const std::string& device) {
    return "for i in $(seq 500); do ip link show " + device +
           " | grep -q \"state UP\" && exit; sleep 0.02; done; false";
  }
  static void Run(const std::string& command) {
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
  }
  std::string path() const {
    return "/proc/" + std::to_string(getpid()) + "/fd/" + std::to_string(space_);
  }

  int space_ = -1;
};

}  // namespace orvane::testing
