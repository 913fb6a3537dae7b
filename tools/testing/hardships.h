// What a player's machine does to file calls, and a test's machine would not. Each lasts as long as
// the object.
#pragma once

#include <signal.h>
#include <sys/fsuid.h>
#include <sys/resource.h>
#include <unistd.h>

namespace orvane::testing {

// Permissions count for the calling thread even if the test runs as root. Make it before the files.
class OrdinaryUser {
 public:
  OrdinaryUser() {
    constexpr uid_t kNobody = 65534;
    if (geteuid() == 0) setfsuid(kNobody);
  }
  ~OrdinaryUser() { setfsuid(geteuid()); }
};

// No file of the process grows beyond that many bytes.
class FullDisk {
 public:
  explicit FullDisk(rlim_t room) : old_handler_(signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &old_limit_);
    const rlimit limit{room, old_limit_.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() {
    setrlimit(RLIMIT_FSIZE, &old_limit_);
    signal(SIGXFSZ, old_handler_);
  }

 private:
  sighandler_t old_handler_;
  rlimit old_limit_;
};

}  // namespace orvane::testing
