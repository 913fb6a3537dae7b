#include "cvar_registry.h"

#include <orvane/core/cvar_sources.h>
#include <orvane/core/log.h>

#include <cstdlib>

namespace orvane::cvar {

void ApplyEnvironment() {
  int applied = 0;
  for (const FlagEntry& entry : registry().entries) {
    std::string variable = "ORV_";
    for (char c : entry.name) variable += 'a' <= c && c <= 'z' ? static_cast<char>(c - 32) : c;
    const char* text = std::getenv(variable.c_str());
    if (!text) continue;
    if (entry.parse(text)) {
      log::Debug(log::core_category(), "Env: {} = {} (from {})", entry.name, text, variable);
      ++applied;
    } else {
      log::Warn(log::core_category(), "Env: failed to parse {} = {}", variable, text);
    }
  }
  if (applied > 0) {
    log::Info(log::core_category(), "Applied {} environment variable override(s)", applied);
  }
}

}  // namespace orvane::cvar
