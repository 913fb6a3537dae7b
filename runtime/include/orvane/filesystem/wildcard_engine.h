// Finds out whether a name fits a pattern, in which '*' stands for any text and '?' for any one
// character. The case of ASCII letters does not count.
#pragma once

#include <string>
#include <string_view>

namespace orvane::filesystem {

// Without a pattern every name fits.
class WildcardEngine {
 public:
  void SetRule(std::string_view pattern);
  bool Match(std::string_view name) const;

 private:
  std::string rule_;  // in lower case
};

}  // namespace orvane::filesystem
