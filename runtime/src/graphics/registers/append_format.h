/*
 * Formats text into a buffer with room for 128 characters, which grows on the heap if needed, and
 * appends it to a StringBuffer in one call.
 */
#pragma once

#include <fmt/format.h>
#include <orvane/platform/string_buffer.h>

#include <iterator>
#include <utility>

namespace orvane::graphics {

template <typename... Args>
void AppendFormat(StringBuffer& out, fmt::format_string<Args...> format, Args&&... args) {
  fmt::basic_memory_buffer<char, 128> text;
  fmt::format_to(std::back_inserter(text), format, std::forward<Args>(args)...);
  out.Append(text.data(), text.size());
}

}  // namespace orvane::graphics
