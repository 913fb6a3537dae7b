#include <orvane/platform/string.h>
#include <utf8.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

namespace orvane::string {
namespace {

template <typename Unit>
constexpr Unit Fold(Unit unit) {
  return unit >= 'A' && unit <= 'Z' ? static_cast<Unit>(unit - 'A' + 'a') : unit;
}

constexpr bool EqualFolded(char a, char b) {
  return Fold(a) == Fold(b);
}

// In valid UTF-8 equal texts have equal bytes, and no character hides inside another; so once both
// sides are checked, comparing and searching bytes is exact.
void Check(std::string_view text) {
  CountCodePoints(text);
}
void Check(std::string_view a, std::string_view b) {
  Check(a);
  Check(b);
}

// Calls action(code_point, offset) until it returns true; npos when it never does.
template <typename Action>
size_t FindCodePoint(std::string_view text, Action&& action) {
  for (auto next = text.begin(); next != text.end();) {
    const auto offset = static_cast<size_t>(next - text.begin());
    if (action(static_cast<char32_t>(utf8::next(next, text.end())))) return offset;
  }
  return npos;
}

template <typename Map>
uint64_t HashCodePoints(std::string_view text, Map&& map) {
  constexpr uint64_t kOffsetBasis = 0xCBF29CE484222325;
  constexpr uint64_t kPrime = 0x100000001B3;
  uint64_t hash = kOffsetBasis;
  FindCodePoint(text, [&](char32_t code_point) {
    const char32_t value = map(code_point);
    for (int shift = 0; shift < 32; shift += 8) hash = (hash ^ (value >> shift & 0xFF)) * kPrime;
    return false;
  });
  return hash;
}

size_t OffsetOf(std::string_view text, std::string_view::iterator found) {
  return found == text.end() ? npos : static_cast<size_t>(found - text.begin());
}

}  // namespace

std::string ToUtf8(std::u16string_view text) {
  std::string result;
  result.reserve(text.size());
  utf8::utf16to8(text.begin(), text.end(), std::back_inserter(result));
  return result;
}

std::u16string ToUtf16(std::string_view text) {
  std::u16string result;
  result.reserve(text.size());
  utf8::utf8to16(text.begin(), text.end(), std::back_inserter(result));
  return result;
}

std::string_view TrimLeft(std::string_view text, std::string_view set) {
  const size_t first = text.find_first_not_of(set);
  return first == npos ? std::string_view() : text.substr(first);
}

std::string_view TrimRight(std::string_view text, std::string_view set) {
  const size_t last = text.find_last_not_of(set);
  return last == npos ? std::string_view() : text.substr(0, last + 1);
}

std::string_view Trim(std::string_view text, std::string_view set) {
  return TrimLeft(TrimRight(text, set), set);
}

std::string LowerAscii(std::string_view text) {
  Check(text);
  std::string result(text);
  std::ranges::transform(text, result.begin(), Fold<char>);
  return result;
}

uint64_t Hash(std::string_view text) {
  return HashCodePoints(text, [](char32_t code_point) { return code_point; });
}
uint64_t HashCaseInsensitive(std::string_view text) {
  return HashCodePoints(text, Fold<char32_t>);
}

bool Equals(std::string_view a, std::string_view b) {
  Check(a, b);
  return a == b;
}
bool EqualsCaseInsensitive(std::string_view a, std::string_view b) {
  Check(a, b);
  return std::ranges::equal(a, b, EqualFolded);
}

bool StartsWith(std::string_view text, std::string_view prefix) {
  Check(text, prefix);
  return text.starts_with(prefix);
}
bool StartsWithCaseInsensitive(std::string_view text, std::string_view prefix) {
  Check(text, prefix);
  return text.size() >= prefix.size() &&
         std::ranges::equal(text.substr(0, prefix.size()), prefix, EqualFolded);
}
bool StartsWithCodePoint(std::string_view text, char32_t code_point) {
  return !text.empty() &&
         static_cast<char32_t>(utf8::peek_next(text.begin(), text.end())) == code_point;
}

bool EndsWith(std::string_view text, std::string_view suffix) {
  Check(text, suffix);
  return text.ends_with(suffix);
}
bool EndsWithCaseInsensitive(std::string_view text, std::string_view suffix) {
  Check(text, suffix);
  return text.size() >= suffix.size() &&
         std::ranges::equal(text.substr(text.size() - suffix.size()), suffix, EqualFolded);
}

size_t Find(std::string_view text, std::string_view needle) {
  Check(text, needle);
  return text.find(needle);
}
size_t FindCaseInsensitive(std::string_view text, std::string_view needle) {
  Check(text, needle);
  if (needle.empty()) return 0;
  return OffsetOf(text, std::ranges::search(text, needle, EqualFolded).begin());
}

size_t FindFirstOf(std::string_view text, std::string_view set) {
  Check(text, set);
  if (set.empty()) return 0;
  return FindCodePoint(text, [&](char32_t wanted) {
    return FindCodePoint(set, [&](char32_t member) { return member == wanted; }) != npos;
  });
}
size_t FindFirstOfCaseInsensitive(std::string_view text, std::string_view set) {
  return FindFirstOf(LowerAscii(text), LowerAscii(set));
}

size_t CountCodePoints(std::string_view text) {
  return static_cast<size_t>(utf8::distance(text.begin(), text.end()));
}

std::string FromCodePoint(char32_t code_point) {
  std::string text;
  utf8::append(code_point, std::back_inserter(text));
  return text;
}

int strnicmp(const char* a, const char* b, size_t count) {
  for (; count != 0; --count, ++a, ++b) {
    const int difference =
        Fold(static_cast<unsigned char>(*a)) - Fold(static_cast<unsigned char>(*b));
    if (difference != 0 || *a == 0) return difference;
  }
  return 0;
}
int stricmp(const char* a, const char* b) {
  return strnicmp(a, b, npos);
}

char* strdup(const char* text) {
  const size_t size = std::strlen(text) + 1;
  auto* const copy = static_cast<char*>(std::malloc(size));
  if (copy) std::memcpy(copy, text, size);
  return copy;
}

void strncpy_s(char* dest, size_t dest_size, const char* source, size_t count) {
  if (dest_size == 0) return;
  const char* const end = std::find(source, source + (count ? count : dest_size - 1), 0);
  const auto length = static_cast<size_t>(end - source);
  dest[0] = 0;
  if (length >= dest_size) return;
  std::memcpy(dest, source, length);
  dest[length] = 0;
}

}  // namespace orvane::string
