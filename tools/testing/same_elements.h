// For comparisons of whole pictures and sounds, whose values nobody wants to read: they name the
// first difference only, and in hexadecimal.
//
//   EXPECT_TRUE(SameElements(gpu.Presented().pixels, expected));
//   EXPECT_TRUE(AllElementsAre(gpu.Presented().pixels, 0xFF00FF00));
#pragma once

#include <gtest/gtest.h>

#include <cstddef>
#include <iomanip>
#include <ranges>
#include <sstream>
#include <type_traits>

namespace orvane::testing {

template <typename T>
::testing::AssertionResult Differs(size_t index, size_t size, const T& actual, const T& expected) {
  using Bits = std::make_unsigned_t<T>;
  // Goes through the unsigned type so that negative values keep their width: an int16_t of -2
  // reads 0xFFFE. The unary plus makes a number of a byte, which the stream would otherwise print
  // as a character.
  const auto write = [](T value) {
    std::ostringstream text;
    text << "0x" << std::hex << std::uppercase << std::setfill('0') << std::setw(2 * sizeof(T))
         << +static_cast<Bits>(value);
    return text.str();
  };
  return ::testing::AssertionFailure() << "element " << index << " of " << size << " is "
                                       << write(actual) << " instead of " << write(expected);
}

template <std::ranges::sized_range Range>
::testing::AssertionResult SameElements(const Range& actual, const Range& expected) {
  // Must come before the loop, which indexes both ranges by the size of `actual`. Two empty ranges
  // count as the same.
  if (std::size(actual) != std::size(expected)) {
    return ::testing::AssertionFailure()
           << std::size(actual) << " elements instead of " << std::size(expected);
  }
  for (size_t i = 0; i < std::size(actual); ++i) {
    if (actual[i] != expected[i]) return Differs(i, std::size(actual), actual[i], expected[i]);
  }
  return ::testing::AssertionSuccess();
}

// `expected` takes no part in deducing Range, so a plain literal converts to the element type.
template <std::ranges::sized_range Range>
::testing::AssertionResult AllElementsAre(const Range& actual,
                                          std::ranges::range_value_t<Range> expected) {
  // Without this an empty picture would pass, as the loop would find nothing to object to.
  if (std::size(actual) == 0) return ::testing::AssertionFailure() << "there are no elements";
  for (size_t i = 0; i < std::size(actual); ++i) {
    if (actual[i] != expected) return Differs(i, std::size(actual), actual[i], expected);
  }
  return ::testing::AssertionSuccess();
}

}  // namespace orvane::testing
