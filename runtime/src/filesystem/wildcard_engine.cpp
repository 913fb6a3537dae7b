#include <orvane/filesystem/wildcard_engine.h>

#include "platform/name_case.h"

namespace orvane::filesystem {
namespace {

// Where the character after this one begins.
size_t NextCharacter(std::string_view text, size_t at) {
  const auto is_continuation = [](char c) { return (c & 0xC0) == 0x80; };
  do {
    ++at;
  } while (at < text.size() && is_continuation(text[at]));
  return at;
}

}  // namespace

void WildcardEngine::SetRule(std::string_view pattern) {
  // Games mean every file by this, also those without a dot.
  rule_ = pattern == "*.*" ? "*" : system::FoldName(pattern);
}

bool WildcardEngine::Match(std::string_view name) const {
  if (rule_.empty()) return true;
  const std::string text = system::FoldName(name);
  size_t at = 0, in_rule = 0;
  // The last star takes one character more whenever the rest does not fit.
  size_t after_star = std::string::npos, star_end = 0;
  while (at < text.size()) {
    const char wanted = in_rule < rule_.size() ? rule_[in_rule] : '\0';
    if (wanted == '*') {
      after_star = ++in_rule;
      star_end = at;
    } else if (wanted == '?') {
      at = NextCharacter(text, at);
      ++in_rule;
    } else if (in_rule < rule_.size() && wanted == text[at]) {
      ++at;
      ++in_rule;
    } else if (after_star != std::string::npos) {
      in_rule = after_star;
      at = star_end = NextCharacter(text, star_end);
    } else {
      return false;
    }
  }
  return rule_.find_first_not_of('*', in_rule) == std::string::npos;
}

}  // namespace orvane::filesystem
