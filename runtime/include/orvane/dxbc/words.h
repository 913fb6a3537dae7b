// Texts inside the words of a shader: NUL, then 0xAB up to a whole word.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>
#include <vector>

namespace orvane::graphics::dxbc {

constexpr uint32_t PaddedTextWords(std::string_view text) {
  return static_cast<uint32_t>(text.size() / 4 + 1);
}

inline void AppendText(std::vector<uint32_t>& words, std::string_view text) {
  const size_t start = words.size();
  words.resize(start + PaddedTextWords(text), 0xABABABAB);
  auto* bytes = reinterpret_cast<char*>(words.data() + start);
  std::memcpy(bytes, text.data(), text.size());
  bytes[text.size()] = 0;
}

}  // namespace orvane::graphics::dxbc
