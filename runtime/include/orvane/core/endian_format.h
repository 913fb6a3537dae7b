// Lets big-endian fields be formatted, as in log lines, like the values that they stand for.
#pragma once

#include <fmt/format.h>
#include <orvane/core/endian.h>

template <typename T>
struct fmt::formatter<orvane::be<T>> : fmt::formatter<T> {
  template <typename Context>
  auto format(const orvane::be<T>& value, Context& context) const {
    return fmt::formatter<T>::format(value.get(), context);
  }
};
