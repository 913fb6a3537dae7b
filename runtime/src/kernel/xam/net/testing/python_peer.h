// Runs python_peer.py beside a test, which fails if the peer does.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <string>

namespace orvane::kernel::xam {

class PythonPeer {
 public:
  explicit PythonPeer(const std::string& command) : input_(popen(command.c_str(), "we")) {}
  ~PythonPeer() { EXPECT_EQ(pclose(input_), 0); }
  PythonPeer(const PythonPeer&) = delete;
  PythonPeer& operator=(const PythonPeer&) = delete;

 private:
  FILE* input_;
};

}  // namespace orvane::kernel::xam
