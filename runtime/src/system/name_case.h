// Names from the guest, compared without regard to the case of ASCII letters. They may hold any
// bytes, well-formed text or not.
#pragma once

#include <string>
#include <string_view>

namespace orvane::system {

inline std::string FoldName(std::string_view name) {
  std::string folded(name);
  for (char& c : folded) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  return folded;
}

inline bool IsSameName(std::string_view a, std::string_view b) {
  return FoldName(a) == FoldName(b);
}

}  // namespace orvane::system
