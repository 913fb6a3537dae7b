// The one registry of configuration variables, for the files that implement it.
#pragma once

#include <orvane/core/cvar.h>

#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace orvane::cvar {

// Made on first use, while the first variable registers, and never destroyed: variables are
// removed, and other threads may read, until the very end of the process.
struct Registry {
  std::recursive_mutex lock;  // guards all but the two marks
  std::vector<FlagEntry> entries;
  std::map<std::string, size_t, std::less<>> index;  // name to position in `entries`
  std::map<std::string, std::vector<ChangeCallback>, std::less<>> callbacks;
  std::vector<std::string> pending_restart;
  // Set by the command line or the environment, and by nothing since. Saving them would make an
  // option that was given once last for ever.
  std::vector<std::string> for_this_run;
  // What the sources say of variables that do not exist yet, such as key bindings, which register
  // when there is a window. Registering applies it.
  std::vector<std::string> unknown_arguments;  // of the command line
  bool reads_environment = false;
  std::map<std::string, std::string, std::less<>> unknown_keys;  // of the configuration file
  // How things stood when the configuration file was last loaded or saved.
  struct KnownValue {
    std::optional<std::string> in_file;
    std::string here;
  };
  std::map<std::string, KnownValue, std::less<>> known_values;
  std::atomic<bool> finalized = false;
  std::atomic<bool> init_override = false;

  FlagEntry* Find(std::string_view name);
};
Registry& registry();

// Stores a value that no save is to keep, or refuses the text.
bool SetForThisRun(const FlagEntry& variable, std::string_view text);

// The sources that store values without looking at constraints, for some of the variables.
// Returns the arguments that name none of them.
std::vector<std::string> ApplyArguments(std::vector<std::string> arguments,
                                        std::span<const FlagEntry> variables);
// False when the environment does not set the variable, or to nothing of its type.
bool ApplyEnvironmentTo(const FlagEntry& variable);

inline bool IsModified(const FlagEntry& entry) {
  return entry.get() != entry.default_value;
}

// Gives a variable what the sources said at start-up, in their order.
void ApplySourcesToLate(const FlagEntry& variable);

}  // namespace orvane::cvar
