// Where configuration variables take their values from at start-up, in this order, each source
// overwriting the one before: the command line, the environment, the configuration file. The
// first two store what they are given; the file's values are checked. Variables that register later
// get what the sources said of them then.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace orvane::cvar {

// Applies --name VALUE, and --name or --no-name for switches. Returns the arguments that name no
// variable, in their order. Call this and ApplyEnvironment before there are other threads.
std::vector<std::string> Init(int argc, char** argv);
// Applies ORV_NAME for every variable.
void ApplyEnvironment();

// Applies a TOML file. A key in a table is joined to the table's name: [log] level is log_level.
// False when there is no such file or it is not valid; then nothing is applied. Call it all the
// same: SaveConfig keeps what others have put there since.
bool LoadConfig(const std::filesystem::path& path);

// Tells people on the error stream when LoadConfig would not take the file, and returns what is
// wrong in which line. Empty when it would, or when there is no file.
std::string ReportConfigError(const std::filesystem::path& path);

// Writes every modified variable to the file, with whatever else it held, such as [log.levels].
// What the command line or the environment has set is for this run only, unless it has been set
// again since. Values that only others have changed in the file since it was loaded stay. A file
// that already leads to the present values is left alone, with the user's comments; one that is not
// valid TOML is kept under another name. False, with the reason in the log, when it could not be
// saved; the file is then as it was. The variables in `also` are written even at their defaults,
// unless others have changed them.
[[nodiscard]] bool SaveConfig(const std::filesystem::path& path,
                              std::span<const std::string_view> also = {});

// Modified variables as lines of the file, in the order of registration.
std::string SerializeModifiedFlags();
std::string SerializeModifiedFlagsInCategory(std::string_view category);

}  // namespace orvane::cvar
