// Text that is built up piece by piece, as for disassembly. There is always a NUL after it.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace orvane {

class StringBuffer {
 public:
  explicit StringBuffer(size_t initial_capacity = 0);
  ~StringBuffer();
  StringBuffer(const StringBuffer&) = delete;
  StringBuffer& operator=(const StringBuffer&) = delete;

  size_t length() const { return length_; }
  size_t capacity() const { return capacity_; }
  const char* buffer() const { return buffer_; }

  // Empties the text and keeps the memory.
  void Reset();
  // Room for that many more bytes.
  void Reserve(size_t additional);

  void Append(char character) { Append(&character, 1); }
  void Append(const char* text, size_t length);
  void Append(const char* text) { Append(std::string_view(text)); }
  void Append(std::string_view text) { Append(text.data(), text.size()); }
  void AppendRepeated(char character, size_t count);
  // Text from elsewhere is an argument, never the format.
  [[gnu::format(printf, 2, 0)]] void AppendVarargs(const char* format, va_list arguments);

  std::string to_string() const { return std::string(to_string_view()); }
  // Valid until the next change.
  std::string_view to_string_view() const { return {buffer_, length_}; }
  std::vector<uint8_t> to_bytes() const { return {buffer_, buffer_ + length_}; }

 private:
  // The end of the text, with room for that many more bytes and the NUL.
  char* Grow(size_t additional);
  void Reallocate(size_t capacity);

  char* buffer_ = nullptr;
  size_t length_ = 0;
  size_t capacity_ = 0;
};

}  // namespace orvane
