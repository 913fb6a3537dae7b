// A place in a buffer that somebody else owns, from which records are read or to which they are
// written one after the other, in the host's byte order. An access that would pass the end is
// refused and ends the stream: nothing more is read or written, and ok() says so, so a caller may
// look once, when it is through.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

namespace orvane::stream {

template <typename T>
concept RawValue = std::is_trivially_copyable_v<T> && !std::is_pointer_v<T> && !std::is_array_v<T>;

class ByteStream {
 public:
  ByteStream(uint8_t* data, size_t data_length, size_t offset = 0)
      : data_(data), data_length_(data_length), offset_(offset) {}

  uint8_t* data() const { return data_; }
  size_t data_length() const { return data_length_; }
  size_t offset() const { return offset_; }
  void set_offset(size_t offset) { offset_ = offset; }
  bool ok() const { return ok_; }

  void Advance(size_t length) { offset_ += length; }

  // The length, or 0 when refused.
  size_t Read(void* to, size_t length);
  size_t Write(const void* from, size_t length);

  // A value that is refused reads as zero.
  template <RawValue T>
  T Read() {
    T value{};
    Read(&value, sizeof value);
    return value;
  }
  template <RawValue T>
  void Write(const T& value) {
    Write(&value, sizeof value);
  }

  // Texts follow the number of their units.
  template <typename T>
  requires std::same_as<T, std::string> || std::same_as<T, std::u16string> T Read() {
    using Unit = typename T::value_type;
    const size_t length = Read<uint32_t>() * sizeof(Unit);
    if (!Allows(length)) return {};
    T text(length / sizeof(Unit), 0);
    Read(text.data(), length);
    return text;
  }
  void Write(std::string_view text) { WriteText(text); }
  void Write(std::u16string_view text) { WriteText(text); }

 private:
  // Ends the stream when that many bytes do not follow.
  bool Allows(size_t length);

  template <typename Unit>
  void WriteText(std::basic_string_view<Unit> text) {
    Write(static_cast<uint32_t>(text.size()));
    Write(text.data(), text.size() * sizeof(Unit));
  }

  uint8_t* data_;
  size_t data_length_;
  size_t offset_;
  bool ok_ = true;
};

}  // namespace orvane::stream
