// Programs of the host that do what Windows has built in. From any thread.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

namespace compat {

struct ChildOptions {
  int output = -1;  // a descriptor in place of our own output
  std::string working_folder;
};

// By its name on PATH, which is the first argument; no shell sees any of them. The caller must wait
// for it. One that cannot be started is named on the error stream.
std::optional<pid_t> StartChild(std::vector<std::string> arguments, const ChildOptions& options);

}  // namespace compat
