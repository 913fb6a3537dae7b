/*
 * Copies bytes in and out of a fixed buffer whose ends are joined, so one transfer may take two
 * pieces. A read goes from BeginRead through the copy to EndRead, which moves the offset.
 */
#include <orvane/core/ring_buffer.h>

#include <algorithm>

namespace orvane {

RingBuffer::ReadRange RingBuffer::BeginRead(size_t count) const {
  const auto length = static_cast<uint32_t>(std::min<size_t>(count, capacity_));
  if (length == 0) return {};
  const uint32_t to_end = capacity_ - read_offset_;
  // A read that stops exactly at the end takes the second form: with capacity 16, offset 12 and
  // count 4, second is buffer_ and its length is 0.
  if (length < to_end) return {buffer_ + read_offset_, nullptr, length, 0};
  return {buffer_ + read_offset_, buffer_, to_end, length - to_end};
}

size_t RingBuffer::Read(uint8_t* destination, size_t count) {
  const ReadRange range = BeginRead(count);
  std::copy_n(range.first, range.first_length, destination);
  std::copy_n(range.second, range.second_length, destination + range.first_length);
  EndRead(range);
  return range.first_length + range.second_length;
}

size_t RingBuffer::Write(const uint8_t* source, size_t count) {
  count = std::min<size_t>(count, capacity_);
  const size_t first_length = std::min<size_t>(count, capacity_ - write_offset_);
  std::copy_n(source, first_length, buffer_ + write_offset_);
  std::copy_n(source + first_length, count - first_length, buffer_);
  AdvanceWrite(count);
  return count;
}

}  // namespace orvane
