// The only file that includes the command-line parser, which takes seconds to compile.
#include "cvar_registry.h"

#include <orvane/core/cvar_sources.h>
#include <CLI/CLI.hpp>

#include <cstdio>

namespace orvane::cvar {

std::vector<std::string> Init(int argc, char** argv) {
  CLI::App parser;
  parser.allow_extras();
  for (const FlagEntry& entry : registry().entries) {
    const std::string option = "--" + entry.name;
    if (entry.type == FlagType::Bool) {
      parser.add_flag_function(
          option + ",!--no-" + entry.name,
          [&entry](int64_t count) { entry.parse(count > 0 ? "true" : "false"); },
          entry.description);
    } else {
      parser.add_option_function<std::string>(
          option, [&entry](const std::string& value) { entry.parse(value); }, entry.description);
    }
  }
  try {
    parser.parse(argc, argv);
  } catch (const CLI::ParseError& error) {
    std::fprintf(stderr, "cvar: CLI11  parse error: %s\n", error.what());
  }
  return parser.remaining();
}

}  // namespace orvane::cvar
