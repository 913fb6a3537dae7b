// Puts the fields of the words that the command stream library writes in their places.
#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <type_traits>

namespace orvane::graphics::cmd {

// Throws when the value does not fit: a test must not quietly say something else than it means.
template <typename T>
uint32_t Bits(T value, uint32_t first, uint32_t count = 1) {
  const auto number = static_cast<int64_t>(value);
  const int64_t least = std::is_signed_v<T> ? -(int64_t{1} << (count - 1)) : 0;
  if (number < least || number >= least + (int64_t{1} << count)) {
    throw std::logic_error(std::to_string(number) + " does not fit in " + std::to_string(count) +
                           " bits");
  }
  return static_cast<uint32_t>(number & ((int64_t{1} << count) - 1)) << first;
}

}  // namespace orvane::graphics::cmd
