// A shell script that takes the place of a program of the desktop as long as this lives, by
// standing first on PATH. Make it while the test has one thread.
#pragma once

#include <cstdlib>
#include <string>
#include <string_view>

#include "testing/temp_folder.h"

namespace orvane::testing {

class StandInProgram {
 public:
  // For the script, $HERE is a folder of its own.
  StandInProgram(std::string_view name, const std::string& script) : path_(std::getenv("PATH")) {
    const std::string here = folder_.path().string();
    WriteText(folder_ / name, "#!/bin/sh\nHERE='" + here + "'\n" + script + '\n');
    std::filesystem::permissions(folder_ / name, std::filesystem::perms::owner_all);
    setenv("PATH", (here + ':' + path_).c_str(), 1);
  }
  ~StandInProgram() { setenv("PATH", path_.c_str(), 1); }

  std::filesystem::path operator/(std::string_view name) const { return folder_ / name; }

 private:
  const TempFolder folder_;
  const std::string path_;
};

}  // namespace orvane::testing
