// How the text of a configuration variable is read as a value.
#pragma once

#include <charconv>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

namespace orvane::cvar {

inline bool ParseBool(std::string_view text) {
  return text == "1" || text == "yes" || text == "true";
}

// The digits at the start count, what follows them is ignored: "12ab" reads 12.
template <typename Integer>
std::optional<Integer> ParseInteger(std::string_view text) {
  Integer value{};
  const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
  if (result.ec != std::errc{}) return std::nullopt;
  return value;
}

inline std::optional<double> ParseDouble(std::string_view text) {
  if (text.empty()) return std::nullopt;
  const std::string terminated(text);
  char* end = nullptr;
  const double value = std::strtod(terminated.c_str(), &end);
  if (end != terminated.c_str() + terminated.size()) return std::nullopt;
  return value;
}

}  // namespace orvane::cvar
