// Names from the guest, compared without regard to the case of ASCII letters. They may hold any
// bytes, well-formed text or not.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace orvane::system {

constexpr char FoldLetter(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c;
}

inline std::string FoldName(std::string_view name) {
  std::string folded(name);
  std::ranges::transform(folded, folded.begin(), FoldLetter);
  return folded;
}

inline bool IsSameName(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, FoldLetter, FoldLetter);
}

}  // namespace orvane::system
