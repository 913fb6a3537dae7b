/*
 * Converts between UTF-8 and UTF-16 when the input may be malformed, by replacing what is invalid
 * before the strict conversion sees it. It also shortens UTF-8 without splitting a character.
 */
#include <orvane/platform/lossy_text.h>
#include <orvane/platform/string.h>
#include <utf8.h>

#include <iterator>

namespace orvane::string {

std::string ToUtf8Lossy(std::u16string_view text) {
  const auto is_lead = [](char16_t unit) { return (unit & 0xFC00) == 0xD800; };
  const auto is_trail = [](char16_t unit) { return (unit & 0xFC00) == 0xDC00; };
  std::u16string valid(text);
  for (size_t i = 0; i < valid.size(); ++i) {
    // Reading one past the last unit is defined for a std::u16string and gives 0, so a lead at the
    // end counts as unpaired. The copy matters: a string_view has no such terminator.
    if (is_lead(valid[i]) && is_trail(valid[i + 1])) {
      ++i;
    } else if (is_lead(valid[i]) || is_trail(valid[i])) {
      valid[i] = kReplacementCharacter;
    }
  }
  return ToUtf8(valid);
}

std::u16string ToUtf16Lossy(std::string_view text) {
  return ToUtf16(ToValidUtf8(text));
}

std::string ToValidUtf8(std::string_view text, char32_t replacement) {
  std::string valid;
  utf8::replace_invalid(text.begin(), text.end(), std::back_inserter(valid), replacement);
  return valid;
}

std::string_view CutUtf8(std::string_view text, size_t max_bytes) {
  if (text.size() <= max_bytes) return text;
  while (max_bytes != 0 && (text[max_bytes] & 0xC0) == 0x80) --max_bytes;
  return text.substr(0, max_bytes);
}

}  // namespace orvane::string
