/*
 * Starts a host program with posix_spawnp, turning the options into file actions that run in the
 * child in the order they were added. The result is the process id, or nothing after a message on
 * the error stream.
 */
#include "child_process.h"

#include <spawn.h>
#include <unistd.h>

#include <cstdio>
#include <cstring>

namespace compat {

// Needs at least one argument, as the first is also the program's name.
std::optional<pid_t> StartChild(std::vector<std::string> arguments, const ChildOptions& options) {
  std::vector<char*> pointers;
  for (std::string& argument : arguments) pointers.push_back(argument.data());
  pointers.push_back(nullptr);
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  if (options.output >= 0)
    posix_spawn_file_actions_adddup2(&actions, options.output, STDOUT_FILENO);
  if (!options.working_folder.empty()) {
    posix_spawn_file_actions_addchdir_np(&actions, options.working_folder.c_str());
  }
  // Must come after the dup2 above, or the output descriptor would be closed before it is copied.
  posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
  pid_t child;
  const int error = posix_spawnp(&child, pointers[0], &actions, nullptr, pointers.data(), environ);
  posix_spawn_file_actions_destroy(&actions);
  if (error == 0) return child;
  std::fprintf(stderr, "The program %s cannot be started: %s\n", pointers[0], std::strerror(error));
  return std::nullopt;
}

}  // namespace compat
