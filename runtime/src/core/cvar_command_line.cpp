// The only file that includes the command-line parser, which takes seconds to compile.
#include "cvar_registry.h"

#include <orvane/core/cvar_sources.h>
#include <CLI/CLI.hpp>

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <string_view>
#include <utility>

namespace orvane::cvar {
namespace {

// To the parser, "--name=" has its value still to come, and it would take the next option for it.
void SeparateEmptyValues(std::vector<std::string>& arguments,
                         std::span<const FlagEntry> variables) {
  const auto takes_value = [&](std::string_view option) {
    return option.starts_with("--") && std::ranges::any_of(variables, [&](const FlagEntry& entry) {
             return entry.type != FlagType::Bool && entry.name == option.substr(2);
           });
  };
  for (size_t i = 0; i < arguments.size() && arguments[i] != "--"; ++i) {
    std::string& argument = arguments[i];
    if (argument.ends_with('=') &&
        takes_value(std::string_view(argument).substr(0, argument.size() - 1))) {
      argument.pop_back();
      arguments.insert(arguments.begin() + static_cast<ptrdiff_t>(i) + 1, "");
    }
    if (takes_value(arguments[i])) ++i;  // the next one is its value, whatever it looks like
  }
}

}  // namespace

std::vector<std::string> ApplyArguments(std::vector<std::string> arguments,
                                        std::span<const FlagEntry> variables) {
  CLI::App parser;
  parser.allow_extras();
  // Each option is applied as it is read, so that an error takes none of those before it away.
  for (const FlagEntry& entry : variables) {
    const std::string option = "--" + entry.name;
    if (entry.type == FlagType::Bool) {
      CLI::Option* const flag = parser.add_flag_function(
          option + ",!--no-" + entry.name,
          [&entry](int64_t count) { SetForThisRun(entry, count > 0 ? "true" : "false"); },
          entry.description);
      flag->check(CLI::TypeValidator<bool>());  // or newer parsers take any word for false
      flag->trigger_on_parse();
    } else {
      parser
          .add_option_function<std::string>(
              option, [&entry](const std::string& value) { SetForThisRun(entry, value); },
              entry.description)
          ->trigger_on_parse();
    }
  }
  SeparateEmptyValues(arguments, variables);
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
