/*
 * Lets environment variables set configuration variables, at start-up for those registered by then
 * and singly for those that come later.
 */
#include "cvar_registry.h"

#include <orvane/core/cvar_sources.h>
#include <orvane/core/log.h>

#include <algorithm>
#include <cstdlib>

namespace orvane::cvar {

bool ApplyEnvironmentTo(const FlagEntry& variable) {
  std::string name = "ORV_";
  // Lowercase ASCII lies 32 above uppercase: source_switch is looked up as ORV_SOURCE_SWITCH.
  for (char c : variable.name) name += 'a' <= c && c <= 'z' ? static_cast<char>(c - 32) : c;
  const char* text = std::getenv(name.c_str());
  // Set to nothing is not the same as unset, and goes on as empty text.
  if (!text) return false;
  if (!SetForThisRun(variable, text)) {
    log::Warn(log::core_category(), "Env: failed to parse {} = {}", name, text);
    return false;
  }
  log::Debug(log::core_category(), "Env: {} = {} (from {})", variable.name, text, name);
  return true;
}

void ApplyEnvironment() {
  Registry& all = registry();
  // Marked even if nothing applies, for variables still to register.
  all.reads_environment = true;
  const auto applied = std::ranges::count_if(all.entries, ApplyEnvironmentTo);
  if (applied > 0) {
    log::Info(log::core_category(), "Applied {} environment variable override(s)", applied);
  }
}

}  // namespace orvane::cvar
