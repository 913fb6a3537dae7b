// The only file that includes the command-line parser, which takes seconds to compile.
#include "cvar_registry.h"

#include <orvane/core/cvar_sources.h>
#include <CLI/CLI.hpp>

#include <algorithm>
#include <cstdio>
#include <utility>

namespace orvane::cvar {

std::vector<std::string> ApplyArguments(std::vector<std::string> arguments,
                                        std::span<const FlagEntry> variables) {
  CLI::App parser;
  parser.allow_extras();
  for (const FlagEntry& entry : variables) {
    const std::string option = "--" + entry.name;
    if (entry.type == FlagType::Bool) {
      CLI::Option* const flag = parser.add_flag_function(
          option + ",!--no-" + entry.name,
          [&entry](int64_t count) { entry.parse(count > 0 ? "true" : "false"); },
          entry.description);
      flag->check(CLI::TypeValidator<bool>());  // or newer parsers take any word for false
    } else {
      parser.add_option_function<std::string>(
          option, [&entry](const std::string& value) { entry.parse(value); }, entry.description);
    }
  }
  std::ranges::reverse(arguments);  // the parser takes them from the back
  try {
    parser.parse(std::move(arguments));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "cvar: CLI11  parse error: %s\n", error.what());
  }
  return parser.remaining();
}

std::vector<std::string> Init(int argc, char** argv) {
  Registry& all = registry();
  all.unknown_arguments = ApplyArguments({argv + 1, argv + argc}, all.entries);
  return all.unknown_arguments;
}

}  // namespace orvane::cvar
