/*
 * Converts text between UTF-16 and UTF-8, reads code page 932 through iconv and compares strings,
 * behind the Windows calls for these. Both conversion calls check their arguments, view the input,
 * convert it into a string of their own and let Deliver copy that or report its length. Failure is
 * a return of 0 with the reason in SetLastError.
 */
#include "text.h"

#include <errhandlingapi.h>
#include <iconv.h>
#include <stringapiset.h>
#include <utf8.h>
#include <winerror.h>

#include <cstring>
#include <iterator>
#include <optional>

#include "files/host_path.h"

namespace compat {
namespace {

constexpr char32_t kReplacement = 0xFFFD;
constexpr UINT kShiftJis = 932;
constexpr char16_t kShiftJisReplacement = 0x30FB;

bool IsLead(char16_t unit) {
  return (unit & 0xFC00) == 0xD800;
}
bool IsTrail(char16_t unit) {
  return (unit & 0xFC00) == 0xDC00;
}

// A lead counts only with a trail right after it, and the pair is stepped over as one. A lead at
// the very end or a trail on its own fails.
bool IsWellFormed(std::u16string_view text) {
  for (size_t i = 0; i < text.size(); ++i) {
    if (IsLead(text[i]) && i + 1 < text.size() && IsTrail(text[i + 1])) {
      ++i;
    } else if (IsLead(text[i]) || IsTrail(text[i])) {
      return false;
    }
  }
  return true;
}

// Hands a converted text out as both conversions do: the length alone when no room is given.
template <typename Unit>
int Deliver(const std::basic_string<Unit>& text, Unit* out, int out_size) {
  if (out_size == 0) return static_cast<int>(text.size());
  // Checked before copying, so a buffer that is too small is left untouched.
  if (text.size() > static_cast<size_t>(out_size)) {
    SetLastError(ERROR_INSUFFICIENT_BUFFER);
    return 0;
  }
  std::memcpy(out, text.data(), text.size() * sizeof(Unit));
  return static_cast<int>(text.size());
}

// Length 0 is refused and -1 is the only negative length. Out may be null only with an out_size of
// 0, which is what lets Deliver copy without a check of its own.
template <typename Unit>
bool IsValidCall(bool is_known_page, const Unit* text, int length, const void* out, int out_size) {
  if (is_known_page && text && length != 0 && length >= -1 && out_size >= 0 &&
      (out || out_size == 0)) {
    return true;
  }
  SetLastError(ERROR_INVALID_PARAMETER);
  return false;
}

// A length of -1 means the text with its NUL.
template <typename Unit>
std::basic_string_view<Unit> ViewOf(const Unit* text, int length) {
  return {text,
          length < 0 ? std::char_traits<Unit>::length(text) + 1 : static_cast<size_t>(length)};
}

std::optional<std::u16string> FromUtf8(std::string_view text, bool is_strict) {
  if (is_strict && !utf8::is_valid(text.begin(), text.end())) return std::nullopt;
  return ToUtf16(text);
}

std::optional<std::u16string> FromShiftJis(std::string_view text, bool is_strict) {
  const iconv_t converter = iconv_open("UTF-16LE", "CP932");
  // This fails a call that isn't strict, too.
  if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
  std::u16string result(text.size(), kShiftJisReplacement);  // at most a unit for each byte
  char* in = const_cast<char*>(text.data());
  char* out = reinterpret_cast<char*>(result.data());
  size_t in_left = text.size(), out_left = result.size() * sizeof(char16_t);
  // The result is prefilled with the replacement, so stepping over a unit where iconv stops leaves
  // one there. For the bytes 83 20 61 83, both 83s are stepped over and the others converted,
  // which gives four units. A strict call stops at the first error instead, with input left over.
  while (iconv(converter, &in, &in_left, &out, &out_left) == static_cast<size_t>(-1) &&
         !is_strict) {
    ++in, --in_left;
    out += sizeof(char16_t), out_left -= sizeof(char16_t);
  }
  iconv_close(converter);
  if (in_left != 0) return std::nullopt;
  // Characters of two bytes take one unit, so the unused tail is cut: 83 5C starts with two units
  // and keeps one.
  result.resize(result.size() - out_left / sizeof(char16_t));
  return result;
}

}  // namespace

std::string ToUtf8(std::u16string_view text) {
  std::string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t code_point = text[i];
    if (IsLead(text[i]) && i + 1 < text.size() && IsTrail(text[i + 1])) {
      // D83C DFAE gives 0x10000 + 0xF000 + 0x3AE = 0x1F3AE.
      code_point = 0x10000 + ((text[i] & 0x3FFu) << 10) + (text[i + 1] & 0x3FFu);
      ++i;
    } else if (IsLead(text[i]) || IsTrail(text[i])) {
      code_point = kReplacement;
    }
    // The unchecked append needs a valid code point, which holds since lone surrogates were
    // replaced above.
    utf8::unchecked::append(code_point, std::back_inserter(result));
  }
  return result;
}

std::u16string ToUtf16(std::string_view text) {
  std::string valid;
  valid.reserve(text.size());
  // Has to come first, since the unchecked conversion below relies on valid input.
  utf8::replace_invalid(text.begin(), text.end(), std::back_inserter(valid), kReplacement);
  std::u16string result;
  result.reserve(valid.size());
  utf8::unchecked::utf8to16(valid.begin(), valid.end(), std::back_inserter(result));
  return result;
}

}  // namespace compat

int MultiByteToWideChar(UINT code_page, DWORD flags, LPCSTR text, int length, LPWSTR out,
                        int out_size) {
  using namespace compat;
  const bool is_known_page = code_page == CP_UTF8 || code_page == kShiftJis;
  if (!IsValidCall(is_known_page, text, length, out, out_size)) return 0;
  const auto convert = code_page == CP_UTF8 ? FromUtf8 : FromShiftJis;
  // Of the flags only MB_ERR_INVALID_CHARS matters here; any nonzero result makes the conversion
  // strict.
  const auto wide = convert(ViewOf(text, length), flags & MB_ERR_INVALID_CHARS);
  if (!wide) {
    SetLastError(ERROR_NO_UNICODE_TRANSLATION);
    return 0;
  }
  return Deliver(*wide, out, out_size);
}

int WideCharToMultiByte(UINT code_page, DWORD flags, LPCWSTR text, int length, LPSTR out,
                        int out_size, LPCSTR default_char, BOOL* used_default_char) {
  if (!compat::IsValidCall(code_page == CP_UTF8, text, length, out, out_size)) return 0;
  if (default_char || used_default_char) {  // UTF-8 can write every character
    SetLastError(ERROR_INVALID_PARAMETER);
    return 0;
  }
  const std::u16string_view view = compat::ViewOf(text, length);
  // Without the flag, ToUtf8 turns lone surrogates into U+FFFD instead.
  if (flags & WC_ERR_INVALID_CHARS && !compat::IsWellFormed(view)) {
    SetLastError(ERROR_NO_UNICODE_TRANSLATION);
    return 0;
  }
  return compat::Deliver(compat::ToUtf8(view), out, out_size);
}

int CompareStringOrdinal(LPCWSTR a, int a_length, LPCWSTR b, int b_length, BOOL ignore_case) {
  if (!a || !b || a_length < -1 || b_length < -1) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return 0;
  }
  const auto view = [](LPCWSTR text, int length) {
    // Unlike in the conversions, a length of -1 leaves the NUL out.
    return length < 0 ? std::u16string_view(text) : std::u16string_view(text, length);
  };
  const std::u16string_view first = view(a, a_length), second = view(b, b_length);
  const int order = ignore_case ? compat::CompareNames(first, second) : first.compare(second);
  // The three results are nonzero, which keeps 0 for failure.
  return order < 0 ? CSTR_LESS_THAN : order > 0 ? CSTR_GREATER_THAN : CSTR_EQUAL;
}
