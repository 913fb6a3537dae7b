// UTF-8 text: conversion, comparison and search by code points. Folding case touches the letters A
// to Z only. Malformed text raises an exception of the UTF-8 library (utf8::exception), wherever in
// the text it is.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace orvane::string {

inline constexpr size_t npos = std::string_view::npos;

std::string ToUtf8(std::u16string_view text);
std::u16string ToUtf16(std::string_view text);

// Without the leading and trailing bytes that are in the set. Views are into the text; a string
// gives a string of its own.
std::string_view TrimLeft(std::string_view text, std::string_view set);
std::string_view TrimRight(std::string_view text, std::string_view set);
std::string_view Trim(std::string_view text, std::string_view set);
template <std::same_as<std::string> T>
std::string Trim(const T& text, std::string_view set) {
  return std::string(Trim(std::string_view(text), set));
}

std::string LowerAscii(std::string_view text);

// FNV-1a over the code points, four bytes each.
uint64_t Hash(std::string_view text);
uint64_t HashCaseInsensitive(std::string_view text);

// A NUL is a character like any other: cut padded fields before comparing them.
bool Equals(std::string_view a, std::string_view b);
bool EqualsCaseInsensitive(std::string_view a, std::string_view b);
bool StartsWith(std::string_view text, std::string_view prefix);
bool StartsWithCaseInsensitive(std::string_view text, std::string_view prefix);
bool StartsWithCodePoint(std::string_view text, char32_t code_point);
bool EndsWith(std::string_view text, std::string_view suffix);
bool EndsWithCaseInsensitive(std::string_view text, std::string_view suffix);

// Byte offsets, npos when there is none.
size_t Find(std::string_view text, std::string_view needle);
size_t FindCaseInsensitive(std::string_view text, std::string_view needle);
// The first code point that the set holds.
size_t FindFirstOf(std::string_view text, std::string_view set);
size_t FindFirstOfCaseInsensitive(std::string_view text, std::string_view set);

size_t CountCodePoints(std::string_view text);
std::string FromCodePoint(char32_t code_point);

// For containers whose keys differ only by more than case.
struct CaseInsensitiveHash {
  using is_transparent = void;
  size_t operator()(std::string_view text) const { return HashCaseInsensitive(text); }
};
struct CaseInsensitiveEqual {
  using is_transparent = void;
  bool operator()(std::string_view a, std::string_view b) const {
    return EqualsCaseInsensitive(a, b);
  }
};

// The C library's, under one name on every system. They fold like the functions above.
int stricmp(const char* a, const char* b);
int strnicmp(const char* a, const char* b, size_t count);
// To be freed with free.
char* strdup(const char* text);
// Copies at most count bytes; a count of 0 copies what fits. Text that does not fit leaves an empty
// destination.
void strncpy_s(char* dest, size_t dest_size, const char* source, size_t count);

}  // namespace orvane::string
