// Reads and writes bytes in a circle, over memory that somebody else owns. It does not keep a
// reader from passing the writer: callers look at read_count first. For one thread at a time.
#pragma once

#include <orvane/core/endian.h>

#include <cstddef>
#include <cstdint>

namespace orvane {

class RingBuffer {
 public:
  // Bytes in place. `second` is null unless the range reaches the end of the buffer.
  struct ReadRange {
    const uint8_t* first = nullptr;
    const uint8_t* second = nullptr;
    uint32_t first_length = 0;
    uint32_t second_length = 0;
  };

  RingBuffer(uint8_t* buffer, size_t capacity)
      : buffer_(buffer), capacity_(static_cast<uint32_t>(capacity)) {}

  uint8_t* buffer() const { return buffer_; }
  uint32_t capacity() const { return capacity_; }

  uint32_t read_offset() const { return read_offset_; }
  uint32_t write_offset() const { return write_offset_; }
  void set_read_offset(size_t offset) { read_offset_ = Wrap(offset); }
  void set_write_offset(size_t offset) { write_offset_ = Wrap(offset); }

  // Equal offsets mean empty, never full.
  uint32_t read_count() const {
    return write_offset_ - read_offset_ + (write_offset_ < read_offset_ ? capacity_ : 0);
  }
  bool empty() const { return read_offset_ == write_offset_; }

  void AdvanceRead(size_t count) { set_read_offset(read_offset_ + count); }
  void AdvanceWrite(size_t count) { set_write_offset(write_offset_ + count); }

  // These take the capacity at most, and say how much they took.
  ReadRange BeginRead(size_t count) const;
  void EndRead(const ReadRange& range) { AdvanceRead(range.first_length + range.second_length); }
  size_t Read(uint8_t* destination, size_t count);
  size_t Write(const uint8_t* source, size_t count);

  template <typename T>
  T ReadBigEndian() {
    if (read_offset_ + sizeof(T) < capacity_) [[likely]] {
      read_offset_ += uint32_t{sizeof(T)};
      return LoadBigEndian<T>(buffer_ + read_offset_ - sizeof(T));
    }
    be<T> value;
    Read(reinterpret_cast<uint8_t*>(&value), sizeof value);
    return value;
  }

 private:
  uint32_t Wrap(size_t offset) const {
    if (offset < capacity_) return static_cast<uint32_t>(offset);
    return capacity_ ? static_cast<uint32_t>(offset % capacity_) : 0;
  }

  uint8_t* buffer_;
  uint32_t capacity_;
  uint32_t read_offset_ = 0;
  uint32_t write_offset_ = 0;
};

}  // namespace orvane
