// A player's XUID as a text: in settings, in lists, and as the name of the folder with the saves.
#pragma once

#include <charconv>
#include <cstdint>
#include <optional>
#include <string_view>

namespace orvane::system::xam {

// Hexadecimal digits of either case, with or without "0x", and nothing else.
inline std::optional<uint64_t> ParseXuid(std::string_view text) {
  if (text.starts_with("0x") || text.starts_with("0X")) text.remove_prefix(2);
  const char* const end = text.data() + text.size();
  uint64_t xuid = 0;
  const auto [stop, error] = std::from_chars(text.data(), end, xuid, 16);
  return error == std::errc() && stop == end ? std::optional(xuid) : std::nullopt;
}

// Somebody's, and not that of a guest account.
constexpr bool IsPlayerXuid(uint64_t xuid) {
  constexpr uint64_t kGuestAccountBits = 0x00C0000000000000;
  return xuid != 0 && (xuid & kGuestAccountBits) == 0;
}

}  // namespace orvane::system::xam
