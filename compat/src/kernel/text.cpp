#include "text.h"

#include <errhandlingapi.h>
#include <stringapiset.h>
#include <utf8.h>
#include <winerror.h>

#include <cstring>
#include <iterator>

namespace compat {
namespace {

constexpr char32_t kReplacement = 0xFFFD;

bool IsLead(char16_t unit) {
  return (unit & 0xFC00) == 0xD800;
}
bool IsTrail(char16_t unit) {
  return (unit & 0xFC00) == 0xDC00;
}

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
  if (text.size() > static_cast<size_t>(out_size)) {
    SetLastError(ERROR_INSUFFICIENT_BUFFER);
    return 0;
  }
  std::memcpy(out, text.data(), text.size() * sizeof(Unit));
  return static_cast<int>(text.size());
}

template <typename Unit>
bool IsValidCall(UINT code_page, const Unit* text, int length, const void* out, int out_size) {
  if (code_page == CP_UTF8 && text && length != 0 && length >= -1 && out_size >= 0 &&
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

}  // namespace

std::string ToUtf8(std::u16string_view text) {
  std::string result;
  result.reserve(text.size());
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t code_point = text[i];
    if (IsLead(text[i]) && i + 1 < text.size() && IsTrail(text[i + 1])) {
      code_point = 0x10000 + ((text[i] & 0x3FFu) << 10) + (text[i + 1] & 0x3FFu);
      ++i;
    } else if (IsLead(text[i]) || IsTrail(text[i])) {
      code_point = kReplacement;
    }
    utf8::unchecked::append(code_point, std::back_inserter(result));
  }
  return result;
}

std::u16string ToUtf16(std::string_view text) {
  std::string valid;
  valid.reserve(text.size());
  utf8::replace_invalid(text.begin(), text.end(), std::back_inserter(valid), kReplacement);
  std::u16string result;
  result.reserve(valid.size());
  utf8::unchecked::utf8to16(valid.begin(), valid.end(), std::back_inserter(result));
  return result;
}

}  // namespace compat

int MultiByteToWideChar(UINT code_page, DWORD flags, LPCSTR text, int length, LPWSTR out,
                        int out_size) {
  if (!compat::IsValidCall(code_page, text, length, out, out_size)) return 0;
  const std::string_view view = compat::ViewOf(text, length);
  if (flags & MB_ERR_INVALID_CHARS && !utf8::is_valid(view.begin(), view.end())) {
    SetLastError(ERROR_NO_UNICODE_TRANSLATION);
    return 0;
  }
  return compat::Deliver(compat::ToUtf16(view), out, out_size);
}

int WideCharToMultiByte(UINT code_page, DWORD flags, LPCWSTR text, int length, LPSTR out,
                        int out_size, LPCSTR default_char, BOOL* used_default_char) {
  if (!compat::IsValidCall(code_page, text, length, out, out_size)) return 0;
  if (default_char || used_default_char) {  // UTF-8 can write every character
    SetLastError(ERROR_INVALID_PARAMETER);
    return 0;
  }
  const std::u16string_view view = compat::ViewOf(text, length);
  if (flags & WC_ERR_INVALID_CHARS && !compat::IsWellFormed(view)) {
    SetLastError(ERROR_NO_UNICODE_TRANSLATION);
    return 0;
  }
  return compat::Deliver(compat::ToUtf8(view), out, out_size);
}
