// Random tests run briefly with the others, and at full length when VEYRA_LONG_TESTS is set.
#pragma once

#include <cstdlib>

namespace orvane::testing {

inline int Rounds(int brief, int full) {
  return std::getenv("VEYRA_LONG_TESTS") ? full : brief;
}

}  // namespace orvane::testing
