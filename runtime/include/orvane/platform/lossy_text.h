// Text from the game, a file or a peer, which may be malformed. Nothing here throws: what is not
// text becomes U+FFFD.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace orvane::string {

inline constexpr char32_t kReplacementCharacter = 0xFFFD;

std::string ToUtf8Lossy(std::u16string_view text);
std::u16string ToUtf16Lossy(std::string_view text);
std::string ToValidUtf8(std::string_view text, char32_t replacement = kReplacementCharacter);

// At most that many bytes from the start, without a character cut in two.
std::string_view CutUtf8(std::string_view text, size_t max_bytes);

}  // namespace orvane::string
