// Runs python_peer.py beside a test, which fails if the peer does.
#pragma once

#include <gtest/gtest.h>
#include <poll.h>

#include <cstdio>
#include <string>

namespace orvane::kernel::xam {

class PythonPeer {
 public:
  explicit PythonPeer(const std::string& command) : input_(popen(command.c_str(), "we")) {}
  ~PythonPeer() { EXPECT_EQ(pclose(input_), 0); }
  PythonPeer(const PythonPeer&) = delete;
  PythonPeer& operator=(const PythonPeer&) = delete;

  // Whoever waits for it asks this, or would wait for good for one that failed to start.
  bool IsRunning() const {
    pollfd pipe = {.fd = fileno(input_), .events = 0, .revents = 0};
    return poll(&pipe, 1, 0) <= 0;
  }

 private:
  FILE* input_;
};

}  // namespace orvane::kernel::xam
